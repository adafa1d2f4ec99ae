/*
 * Opens the connection of one call and turns its state changes into phases of the call. `prepare`
 * may fetch the servers early, and `open` must come before an offer is made or a description
 * applied, because `connection` throws until then. Applying the peer's first description lets the
 * waiting candidates through. While the call is being set up a failure ends it, but once it is
 * active the restarts may save it. The helpers built in the constructor reach the connection
 * through this object, so they can exist before it does.
 */
import { currentNetworkGuess } from "#net/health/network-guess.ts";
import { PlatformError } from "#platform/platform.ts";
import type {
  IceServer,
  RtcCandidate,
  RtcConnection,
  RtcDescription,
  RtcReport,
  RtcState,
} from "#platform/rtc.ts";
import type { CallScope } from "../call-scope.ts";
import type { Readers } from "../signalling/call-messages.ts";
import { Candidates } from "./candidates.ts";
import { candidateFacts, fingerprintOf, turnUrlsOf } from "./log-facts.ts";
import { MediaE2ee } from "./media-e2ee.ts";
import { Negotiation } from "./negotiation.ts";
import { NetWatch } from "./net-watch.ts";
import { Restarts } from "./restarts.ts";
import { readingOf } from "./statistics.ts";

const connectMs = 30_000;
/** How long the "end" of a peer who has closed the connection is waited for. It may name a group to go on in. */
const farewellMs = 2500;

/** What the parts of a link have of it. */
export interface Link {
  /** Fails before the call has one. */
  readonly connection: RtcConnection;
  readonly isOpen: boolean;
  iceServers(): Promise<readonly IceServer[]>;
  /** The connection's statistics. None when they can't be read. */
  stats(): Promise<RtcReport[]>;
}

/** The connection of one call: it makes it, follows its state, and has the parts that keep it going. */
export class CallLink implements Link {
  readonly candidates: Candidates;
  readonly negotiation: Negotiation;
  readonly e2ee: MediaE2ee;
  readonly restarts: Restarts;
  readonly readers: Readers;
  readonly #net: NetWatch;
  #connection: RtcConnection | undefined;
  /**
   * Kept as a promise, so that `open` joins a request that is still under way.
   */
  #prefetched: Promise<readonly IceServer[]> | undefined;

  constructor(
    private readonly call: CallScope,
    /** Once, when the call becomes active. */
    private readonly onConnected: () => void,
  ) {
    // `Candidates` gets the link and not a connection, and looks the connection up when it adds a
    // path.
    this.candidates = new Candidates(call.clock, this, (cands) => call.send({ kind: "ice_batch", cands }));
    this.negotiation = new Negotiation(call, this);
    this.e2ee = new MediaE2ee(call, this);
    const { peer } = call.state;
    this.#net = new NetWatch(call, {
      stats: async () => [[peer, await this.stats()]],
      tell: (q) => call.send({ kind: "netq", q }),
      // Reads `#net` when the change comes, since the field isn't assigned while `NetWatch` is
      // being built.
      changed: () => call.set({ peerNet: this.#net.netOf(peer) }),
    });
    // Made last, because it takes the negotiation, the candidates and the network watch.
    this.restarts = new Restarts(call, this, this.negotiation, this.candidates, this.#net);
    this.readers = {
      ice: ({ cand }) => this.takeCandidates([cand]),
      ice_batch: ({ cands }) => this.takeCandidates(cands),
      mk_off: () => this.e2ee.peerGaveUp(),
      netq: ({ q }) => this.#net.hear(peer, q),
      ...this.restarts.readers,
    };
    // A call that ends before `open` has connected has nothing to close here.
    call.onEnd(() => this.#connection?.close());
  }

  get connection(): RtcConnection {
    if (!this.#connection) throw new PlatformError("missing", "the call has no connection yet");
    return this.#connection;
  }

  /**
   * Stays true after the connection has closed, as the field is never emptied.
   */
  get isOpen(): boolean {
    return this.#connection !== undefined;
  }

  iceServers(): Promise<readonly IceServer[]> {
    return this.call.app.calls.iceServers.callIceServers();
  }

  /** Asks for the servers while the call rings or the microphone opens, so that `open` needn't wait. */
  prepare(): void {
    if (this.call.app.program.platform.rtc.available) this.#prefetched = this.iceServers();
  }

  /**
   * The servers come from `prepare` if it has run, and are otherwise asked for now.
   */
  async open(): Promise<void> {
    const { call } = this;
    const { log, program } = call.app;
    const servers = await call.step(this.#prefetched ?? this.iceServers());
    const turn = turnUrlsOf(servers).length;
    // Not awaited: guessing the network is for the log and mustn't delay the connection.
    void call.attempt("ice_cfg_fail", async () => {
      log("call", "ice_cfg", {
        turn: turn > 0,
        turn_urls: turn,
        net: await currentNetworkGuess(program.platform.net),
      });
    });
    this.#connection = program.platform.rtc.connect(servers, {
      // The phase is looked up at each change, so the same "failed" can end a call that is
      // connecting and start a restart in one that is active.
      state: (state) =>
        call.state.phase === "active" ? this.#followWhileActive(state) : this.#followWhileConnecting(state),
      candidate: (candidate) => {
        log("call", "cand_out", candidateFacts(candidate.candidate));
        this.candidates.found(candidate);
      },
      progress: (of, s) => log("call", of === "gathering" ? "ice_gather" : "ice_state", { s }),
      track(track) {
        if (track.kind !== "video") return;
        call.log("remote_video");
        call.set({ remoteVideoTrack: track });
      },
    });
  }

  /**
   * Candidates beyond the limit are neither added nor logged. An empty one is passed on but has no
   * facts to log.
   */
  takeCandidates(candidates: readonly RtcCandidate[]): void {
    for (const { candidate } of this.candidates.take(candidates))
      if (candidate) this.call.app.log("call", "cand_in", candidateFacts(candidate));
  }

  async makeOffer(): Promise<RtcDescription> {
    const offer = await this.call.step(this.connection.offer());
    this.#logFingerprint(offer);
    return offer;
  }

  /** Applies the offer or the answer with which the call begins. */
  async applyFirst(description: RtcDescription): Promise<void> {
    // The release must follow the description, since a connection can't add the other side's
    // candidates without it. If applying fails, they stay held.
    this.#logFingerprint(description);
    await this.call.step(this.connection.applyRemote(description));
    this.candidates.release();
  }

  /**
   * The timer isn't cancelled on success; it checks the phase when it fires. The 30 seconds run
   * from the sent or applied answer, not from the ring.
   */
  expectConnection(): void {
    const { call } = this;
    call.clock.after(connectMs, () => {
      if (call.state.phase !== "connecting") return;
      call.log("connect_timeout");
      call.fail();
    });
  }

  /**
   * The first reason wins, and later calls return at once. On the caller's side that is either
   * sound in the statistics or the callee's "media_up", whichever comes sooner.
   */
  startClock(why: "stats" | "media_up" | "media_up_sent"): void {
    const { call } = this;
    const { clock, reconnecting } = call.state;
    if (clock.started || call.isOver) return;
    const now = call.clock.now();
    clock.start(now);
    // Started and paused at the same instant, so time without a path isn't counted.
    if (reconnecting) clock.pause(now);
    call.log("clock_start", { why });
    call.set({ connectedAt: now });
    // `connectedAt` is replaced as the clock goes on. It serves for display and isn't a lasting
    // record of when sound began.
    clock.follow(call.clock, () => call.set({ connectedAt: clock.displayStart(call.clock.now()) }));
  }

  /**
   * A missing connection and a failed reading both give an empty list, so callers needn't catch
   * anything.
   */
  async stats(): Promise<RtcReport[]> {
    return (await this.#connection?.stats().catch(() => undefined)) ?? [];
  }

  /**
   * One received packet is enough; a report without a count is taken as 0.
   */
  async hearsSound(): Promise<boolean> {
    return (readingOf(await this.stats()).received ?? 0) > 0;
  }

  /**
   * "disconnected" is passed over here, and the limit from `expectConnection` covers a connection
   * that never comes. The phase changes before `onConnected`, so the parts that it tells find the
   * call active.
   */
  #followWhileConnecting(state: RtcState): void {
    if (state === "failed") this.#fail();
    if (state !== "connected") return;
    this.call.log("connected");
    this.call.enter("active");
    this.#net.start();
    this.onConnected();
  }

  /**
   * "disconnected" leads to a restart or a recovery, while "failed" does so only if the peer has
   * said that it can restart. "closed" waits 2.5 seconds, so that the peer's own "end" can arrive
   * first.
   */
  #followWhileActive(state: RtcState): void {
    const { call, restarts } = this;
    if (state === "connected") restarts.recovered();
    else if (state === "disconnected") restarts.lost(state);
    else if (state === "closed") call.clock.after(farewellMs, () => call.end("hangup"));
    else if (state === "failed" && restarts.peerRestarts) {
      call.log("pc_failed_live");
      restarts.lost(state);
    } else if (state === "failed") this.#fail();
  }

  #fail(): void {
    this.call.log("pc_failed");
    this.call.fail();
  }

  #logFingerprint({ sdp }: RtcDescription): void {
    const fp = fingerprintOf(sdp);
    if (fp) this.call.log("dtls_fp", { fp });
  }
}
