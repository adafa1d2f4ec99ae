/*
 * Negotiates a WebRTC data channel between two devices, whose signals the caller carries. `open`
 * makes the connection, and the side that begins also makes the channel and the offer; `#apply`
 * takes what the other side signals and answers an offer. Both sides then wait for `#found`, which
 * is settled once, by an opened channel, a lost connection, a failed signal or `dispose`. Signals
 * may come before `open` has a connection: they wait for `#whenReady`, and candidates wait further
 * in `#early` until the other side's description is set.
 */
import * as v from "valibot";
import { minute } from "#core/durations.ts";
import type { AppState } from "#core/hall.ts";
import { Serial } from "#core/serial.ts";
import { upTo } from "#features/messaging/kinds/wire-fields.ts";
import { logError } from "#platform/log-error.ts";
import type { ChannelName, DataChannel, RtcCandidate, RtcConnection, RtcState } from "#platform/rtc.ts";
import { type Frame, SyncFailure, type SyncTransport } from "./transport.ts";

const sdp = upTo(65_536);
const index = v.pipe(v.number(), v.integer());
/**
 * What comes from the other device is checked before it reaches the connection. A missing or
 * malformed `sdpMid` or `sdpMLineIndex` becomes null and the candidate is kept, while any other
 * mismatch drops the whole signal.
 */
const signalOf = v.variant("op", [
  v.object({ op: v.literal("offer"), sdp }),
  v.object({ op: v.literal("answer"), sdp }),
  v.object({
    op: v.literal("ice"),
    c: v.object({
      candidate: upTo(1024),
      sdpMid: v.fallback(v.nullable(upTo(64)), null),
      sdpMLineIndex: v.fallback(v.nullable(index), null),
    }),
  }),
]);

/** What two devices tell each other to find a way between them. */
export type LinkSignal =
  { op: "offer" | "answer"; sdp: string; type: string } | { op: "ice"; c: RtcCandidate };

export interface DataLinkOptions {
  readonly channel: ChannelName;
  /** Takes a signal to the other device. */
  readonly signal: (signal: LinkSignal) => void;
  readonly log: (event: "ice" | "signal_fail", fields: Record<string, string>) => void;
  /** Milliseconds until `open` gives up. */
  readonly limit?: number;
  readonly onState?: (state: RtcState) => void;
}

/** Far more than a machine with many networks finds. */
const mostCandidates = 256;

/** Opens a data channel to another device of the user. It serves one attempt. */
export class DataLink {
  #connection: RtcConnection | undefined;
  #channel: DataChannel | undefined;
  #disposed = false;
  #hasTheirs = false;
  /**
   * Candidates that came before the other side's description, which WebRTC needs before it can
   * take them. Those beyond `mostCandidates` are dropped.
   */
  readonly #early: RtcCandidate[] = [];
  readonly #signals = new Serial();
  /**
   * Has to stand before `#whenReady`: fields are set in order, and the promise puts its `resolve`
   * here at once. Declared later, the empty function would overwrite it. The same holds for
   * `#give` and `#fail` below.
   */
  #ready = () => {};
  readonly #whenReady = new Promise<void>((resolve) => {
    this.#ready = resolve;
  });
  #give = (_: DataChannel) => {};
  #fail = (_: Error) => {};
  readonly #found = new Promise<DataChannel>((resolve, reject) => {
    this.#give = resolve;
    this.#fail = reject;
  });

  constructor(
    private readonly app: AppState,
    private readonly options: DataLinkOptions,
  ) {
    // `#found` may be rejected before `open` waits for it, or when nobody does. This keeps that
    // from counting as an unhandled rejection, and `open` still gets the error.
    this.#found.catch(() => {});
  }

  /** The side that begins makes the channel and the offer. Fails with a `SyncFailure`, or with "timeout". */
  async open(begins: boolean): Promise<SyncTransport> {
    const { calls, clock, program } = this.app;
    const { channel: name, limit = minute, log, onState, signal } = this.options;
    const servers = await calls.iceServers.callIceServers();
    // `dispose` may have run during the wait for the servers, when there was no connection to
    // close. One made now would stay open.
    if (this.#disposed) throw new SyncFailure("cancelled");
    const connection = program.platform.rtc.connect(servers, {
      state: (state) => {
        log("ice", { s: state });
        onState?.(state);
        // A computer that was switched off closes nothing.
        if (state === "failed" || state === "closed") this.#lose();
      },
      candidate: (c) => signal({ op: "ice", c }),
      track: (track) => track.stop(),
      progress: () => {},
      // Here the side that doesn't begin gets its channel.
      channel: (channel) => this.#hear(channel),
    });
    this.#connection = connection;
    // Comes after `#connection` is set, because the waiting signals read it as soon as they are
    // let go.
    this.#ready();
    // When time runs out, just the waiting ends; the connection stays until `dispose`.
    return clock.within(limit, async () => {
      if (begins) {
        // The channel has to exist before the offer is made, or the offer would describe no data
        // connection.
        this.#hear(connection.openChannel(name));
        const { sdp, type } = await connection.offer();
        signal({ op: "offer", sdp, type });
      }
      return transportOn(await this.#found);
    });
  }

  /** Applies the other device's signals in the order in which it has sent them. */
  onSignal(signal: unknown): void {
    void this.#signals.run(() => this.#apply(signal));
  }

  /** Close the transport before, or what was sent last may not arrive. */
  dispose(): void {
    this.#disposed = true;
    // Lets waiting signals go on. They find no connection and return, where otherwise they would
    // wait for good.
    this.#ready();
    // Has no effect if a channel was found before, as a promise settles once.
    this.#fail(new SyncFailure("cancelled"));
    this.#connection?.close();
    this.#connection = undefined;
  }

  /**
   * Serves both phases: before the channel is open it makes `open` fail, and later it closes the
   * channel, so that whoever reads or sends there notices.
   */
  #lose(): void {
    this.#fail(new SyncFailure("the other device could not connect"));
    void this.#channel?.close().catch(() => {});
  }

  #hear(channel: DataChannel): void {
    this.#channel = channel;
    channel.opened.then(
      () => this.#give(channel),
      () => this.#fail(new SyncFailure("the other device could not connect")),
    );
  }

  async #apply(from: unknown): Promise<void> {
    await this.#whenReady;
    const connection = this.#connection;
    const { output: signal, success } = v.safeParse(signalOf, from);
    if (!connection || !success) return;
    try {
      if (signal.op === "ice") {
        if (this.#hasTheirs) await connection.addCandidate(signal.c);
        else if (this.#early.length < mostCandidates) this.#early.push(signal.c);
        return;
      }
      await connection.applyRemote({ type: signal.op, sdp: signal.sdp });
      this.#hasTheirs = true;
      // `splice(0)` empties the list while it hands the candidates over. One that is refused
      // doesn't stop the others, as a single working path is enough.
      for (const candidate of this.#early.splice(0)) await connection.addCandidate(candidate).catch(() => {});
      if (signal.op === "answer") return;
      const { sdp, type } = await connection.answer();
      this.options.signal({ op: "answer", sdp, type });
    } catch (error) {
      // Closing the connection can make a step that is still running fail. That is expected and
      // isn't logged.
      if (this.#disposed) return;
      logError(this.app.log, "data_link", error);
      this.options.log("signal_fail", { op: signal.op });
      this.#fail(new SyncFailure("the other device could not connect"));
    }
  }
}

/**
 * Turns a failed send into a `SyncFailure`, so that callers see one kind of error. Closing
 * swallows errors, and `cut` starts the same closing without waiting for it.
 */
function transportOn(channel: DataChannel): SyncTransport {
  const send = async (frame: Frame) => {
    try {
      await channel.send(frame);
    } catch {
      throw new SyncFailure("closed");
    }
  };
  const close = () => channel.close().catch(() => {});
  return { frames: channel.frames, sendText: send, sendBytes: send, close, cut: () => void close() };
}
