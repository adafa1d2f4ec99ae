import { writeFile } from "node:fs/promises";
import type { CallFilm, CallTape } from "#platform/call-tape.ts";
import { PlatformError } from "#platform/platform.ts";
import type {
  AudioOutput,
  Capture,
  DataChannel,
  FrameKey,
  FrameReport,
  IceServer,
  Rtc,
  RtcCandidate,
  RtcConnection,
  RtcDescription,
  RtcListener,
  RtcReport,
  RtcSender,
  RtcState,
  RtcTrack,
  TrackKind,
  WantedCapture,
} from "#platform/rtc.ts";
import type { CallServerJoin, ServerLink, ServerLinkEvents } from "#platform/server-link.ts";

type Device = "microphone" | "camera" | "screen";

/** A phone's microphone, camera and connections. Nothing flows, and nothing takes time unless the test says so. */
export class ScriptedRtc implements Rtc {
  available = true;
  readonly devices: Record<Device, "works" | "refused" | "missing"> = {
    microphone: "works",
    camera: "works",
    screen: "works",
  };
  /** All that were ever opened. */
  readonly tracks: ScriptedTrack[] = [];
  readonly connections: ScriptedConnection[] = [];
  /** False while no path to the other side can be found. */
  hasPath = true;
  /** While true, texts pass through this phone's channels, and the files that it sends stay on their way. */
  holdsFiles = false;
  output: string | undefined;
  /** The one that this phone reaches, if any. */
  callServer: { enter(events: ServerLinkEvents): ServerLink } | undefined;
  #outputs: AudioOutput[] = [];
  readonly #followers = new Set<() => void>();
  #question: Promise<void> | undefined;

  /** The devices that are in use. */
  get open(): Device[] {
    return this.tracks.filter(({ isLive }) => isLive).map(({ device }) => device);
  }

  /** The latest. */
  get connection(): ScriptedConnection {
    const connection = this.connections.at(-1);
    if (!connection) throw new Error("this phone has made no connection");
    return connection;
  }

  /** The browser asks before it opens anything, until the function that this returns is called. */
  ask(): () => void {
    let allow = () => {};
    this.#question = new Promise((resolve) => {
      allow = resolve;
    });
    return allow;
  }

  async capture({ microphone, camera }: WantedCapture): Promise<Capture> {
    await this.#mayOpen(microphone && "microphone", camera && "camera");
    return {
      microphone: microphone && this.#track("microphone", microphone.id),
      camera: camera && this.#track("camera"),
    };
  }

  async nextCamera(): Promise<RtcTrack> {
    await this.#mayOpen("camera");
    return this.#track("camera");
  }

  async captureScreen(): Promise<RtcTrack> {
    await this.#mayOpen("screen");
    return this.#track("screen");
  }

  connect(iceServers: readonly IceServer[], listener: RtcListener): RtcConnection {
    this.connections.push(new ScriptedConnection(this, iceServers, listener));
    return this.connection;
  }

  async openServerLink(_: CallServerJoin, events: ServerLinkEvents): Promise<ServerLink> {
    if (!this.callServer) throw new PlatformError("refused", "no call server");
    return this.callServer.enter(events);
  }

  /** All recordings that were ever begun. */
  readonly tapes: ScriptedTape[] = [];
  canRecord = true;
  /** What is in them. Without a film, this phone can't record pictures. */
  recorded: { sound: Uint8Array; ms: number; film?: Uint8Array; fails?: PlatformError } = {
    sound: new Uint8Array(5000).fill(7),
    ms: 3000,
  };

  async record(path: string, lost: () => void): Promise<CallTape> {
    await this.#mayOpen("microphone");
    await writeFile(path, this.recorded.sound);
    const tape = new ScriptedTape(this, lost);
    this.tapes.push(tape);
    return tape;
  }

  async playThrough(output: string | undefined): Promise<void> {
    if (output && !this.#outputs.some(({ id }) => id === output))
      throw new PlatformError("failed", "no such output");
    this.output = output;
  }

  async outputs(): Promise<AudioOutput[]> {
    return this.#outputs;
  }

  /** Each headset has one, with its own name. */
  async microphoneOf(output: string): Promise<string | undefined> {
    return output;
  }

  followOutputs(change: () => void): () => void {
    this.#followers.add(change);
    return () => void this.#followers.delete(change);
  }

  /** From now on the phone has these outputs beside its default, each with its label as its id. */
  plugIn(...labels: string[]): void {
    this.#outputs = labels.map((label) => ({ id: label, label }));
    for (const change of this.#followers) change();
  }

  async #mayOpen(...wanted: (Device | undefined)[]): Promise<void> {
    await this.#question;
    for (const how of wanted.map((device) => device && this.devices[device]))
      if (how && how !== "works") throw new PlatformError(how === "refused" ? "refused" : "failed", how);
  }

  #track(device: Device, id?: string): ScriptedTrack {
    const track = new ScriptedTrack(device, id);
    this.tracks.push(track);
    return track;
  }
}

export class ScriptedTrack implements RtcTrack {
  readonly kind: TrackKind;
  enabled = true;
  isLive = true;
  #ended = () => {};

  constructor(
    readonly device: Device,
    /** None for the default one. */
    readonly id?: string,
  ) {
    this.kind = device === "microphone" ? "audio" : "video";
  }

  stop(): void {
    this.isLive = false;
  }

  /** As the browser's own "Stop sharing" does. */
  end(): void {
    this.stop();
    this.#ended();
  }

  onEnded(ended: () => void): void {
    this.#ended = ended;
  }

  showIn(): () => void {
    return () => {};
  }
}

interface Described {
  connection: number;
  search: number;
  lanes: TrackKind[];
  channel?: number;
}

/**
 * It connects once an offer is answered and a candidate of that search has come. Like a browser's, it refuses descriptions
 * and candidates that come out of turn.
 */
export class ScriptedConnection implements RtcConnection {
  static readonly #open = new Map<number, ScriptedConnection>();
  static #count = 0;
  readonly #id = ++ScriptedConnection.#count;
  state: RtcState = "new";
  signalling: "stable" | "own offer" | "their offer" = "stable";
  readonly sending = new Map<TrackKind, RtcTrack | undefined>();
  readonly candidates: RtcCandidate[] = [];
  frameKey: Uint8Array | undefined;
  /** What the statistics say, besides the frames that were sent. */
  reports: RtcReport[] = [];
  encodes = true;
  #report: ((report: FrameReport) => void) | undefined;
  #frames = 0;
  /** Counts the searches for a path: the first one, and each restart. */
  #search = 0;
  #theirs: Described | undefined;
  #pathOfSearch: number | undefined;
  /** Its own, or that of the other side. */
  #channel: ScriptedChannel | undefined;
  #gathered: number | undefined;

  constructor(
    private readonly rtc: ScriptedRtc,
    public iceServers: readonly IceServer[],
    private readonly listener: RtcListener,
  ) {
    ScriptedConnection.#open.set(this.#id, this);
  }

  /** What a test says of the path. */
  become(state: RtcState): void {
    if (this.state === "closed" || this.state === state) return;
    this.state = state;
    if (state !== "connected") this.#pathOfSearch = undefined;
    else this.#channel?.open();
    this.listener.state(state);
  }

  /** Both sides lose the path between them. */
  fail(): void {
    for (const end of [this.#other, this]) end?.become("failed");
  }

  get #other(): ScriptedConnection | undefined {
    return ScriptedConnection.#open.get(this.#theirs?.connection ?? 0);
  }

  reportFrames(report: FrameReport): void {
    this.#report?.(report);
  }

  addSender(kind: TrackKind): RtcSender {
    this.sending.set(kind, undefined);
    return { send: async (track) => void this.sending.set(kind, track) };
  }

  async offer({ restartIce = false } = {}): Promise<RtcDescription> {
    this.#turn(["stable", "own offer"], "own offer");
    if (restartIce) this.#search++;
    return this.#describe("offer");
  }

  async answer(): Promise<RtcDescription> {
    this.#turn(["their offer"], "stable");
    this.#search = this.#theirs?.search ?? 0;
    return this.#describe("answer");
  }

  async applyRemote({ sdp, type }: RtcDescription): Promise<void> {
    const theirs: Described = JSON.parse(sdp);
    if (type === "offer") this.#turn(["stable", "own offer"], "their offer");
    else this.#turn(["own offer"], "stable");
    for (const kind of theirs.lanes.filter((lane) => !this.#theirs?.lanes.includes(lane)))
      this.listener.track(new ScriptedTrack(kind === "audio" ? "microphone" : "camera"));
    this.#theirs = theirs;
    if (this.#channel || theirs.channel === undefined) return;
    this.#channel = ScriptedChannel.otherEndOf(theirs.channel, this.rtc);
    if (this.#channel) this.listener.channel?.(this.#channel);
  }

  openChannel(): DataChannel {
    this.#channel = new ScriptedChannel(this.rtc);
    return this.#channel;
  }

  async addCandidate(candidate: RtcCandidate): Promise<void> {
    if (!this.#theirs) throw new PlatformError("failed", "InvalidStateError");
    this.candidates.push(candidate);
    if (candidate.candidate === candidateOf(this.#theirs.search)) this.#pathOfSearch = this.#theirs.search;
    this.#connect();
  }

  setIceServers(iceServers: readonly IceServer[]): void {
    this.iceServers = iceServers;
  }

  async stats(): Promise<RtcReport[]> {
    if (this.encodes && this.sending.get("video")) this.#frames++;
    return [...this.reports, { type: "outbound-rtp", kind: "video", framesEncoded: this.#frames }];
  }

  async encryptFrames({ secret }: FrameKey, report: (report: FrameReport) => void): Promise<number> {
    this.frameKey = secret;
    this.#report = report;
    return this.sending.size * 2;
  }

  stopEncryptingFrames(): void {
    this.frameKey = undefined;
  }

  /** What is on its way is lost. The other side hears of it, as long as there is a path. */
  close(): void {
    const other = this.#other;
    if (this.state === "connected" && other?.state === "connected")
      setImmediate(() => other.become("closed"));
    ScriptedConnection.#open.delete(this.#id);
    this.state = "closed";
    this.#channel?.cut();
  }

  #turn(from: ScriptedConnection["signalling"][], to: ScriptedConnection["signalling"]): void {
    if (this.state === "closed" || !from.includes(this.signalling))
      throw new PlatformError("failed", "InvalidStateError");
    this.signalling = to;
  }

  #describe(type: RtcDescription["type"]): RtcDescription {
    const search = this.#search;
    if (this.#gathered !== search)
      this.listener.candidate({ candidate: candidateOf(search), sdpMid: "0", sdpMLineIndex: 0 });
    this.#gathered = search;
    this.#connect();
    return {
      type,
      sdp: JSON.stringify({
        connection: this.#id,
        search,
        lanes: [...this.sending.keys()],
        channel: this.#channel?.id,
      }),
    };
  }

  /** The answer of a connection that answered another one leads nowhere. */
  #connect(): void {
    const other = this.#other;
    const isPair = other && (!other.#theirs || other.#theirs.connection === this.#id);
    if (isPair && this.rtc.hasPath && this.signalling === "stable" && this.#pathOfSearch === this.#search)
      setImmediate(() => this.become("connected"));
  }
}

function candidateOf(search: number): string {
  return `candidate:${search} 1 udp 1 127.0.0.1 9 typ host`;
}

/** One end of a channel. What is sent arrives in a later turn, as on a real one. */
class ScriptedChannel implements DataChannel {
  static readonly #offered = new Map<number, ScriptedChannel>();
  static #count = 0;
  readonly id = ++ScriptedChannel.#count;
  readonly frames: ReadableStream<string | Uint8Array>;
  readonly opened: Promise<void>;
  open = () => {};
  #fail = (_: Error) => {};
  incoming: ReadableStreamDefaultController<string | Uint8Array> | undefined;
  other: ScriptedChannel | undefined;
  #isOver = false;

  constructor(private readonly rtc: ScriptedRtc) {
    this.frames = new ReadableStream({
      start: (incoming) => {
        this.incoming = incoming;
      },
      cancel: () => {
        this.incoming = undefined;
      },
    });
    this.opened = new Promise((resolve, reject) => {
      this.open = resolve;
      this.#fail = reject;
    });
    this.opened.catch(() => {});
    ScriptedChannel.#offered.set(this.id, this);
  }

  static otherEndOf(id: number, rtc: ScriptedRtc): ScriptedChannel | undefined {
    const offered = ScriptedChannel.#offered.get(id);
    ScriptedChannel.#offered.delete(id);
    if (!offered) return undefined;
    const end = new ScriptedChannel(rtc);
    ScriptedChannel.#offered.delete(end.id);
    end.other = offered;
    offered.other = end;
    return end;
  }

  async send(frame: string | Uint8Array): Promise<void> {
    while (typeof frame !== "string" && this.rtc.holdsFiles && !this.#isOver) await new Promise(setImmediate);
    if (this.#isOver) throw new PlatformError("failed", "InvalidStateError");
    const copy = typeof frame === "string" ? frame : frame.slice();
    setImmediate(() => this.other?.incoming?.enqueue(copy));
    // As slow as the other side is.
    while ((this.other?.incoming?.desiredSize ?? 1) < -32) await new Promise(setImmediate);
  }

  async close(): Promise<void> {
    this.end();
    await new Promise(setImmediate);
    this.other?.end();
  }

  cut(): void {
    this.end();
    this.other?.end();
  }

  end(): void {
    this.#isOver = true;
    ScriptedChannel.#offered.delete(this.id);
    this.#fail(new PlatformError("reset", "closed"));
    this.incoming?.close();
    this.incoming = undefined;
  }
}

/** The recorder of a phone: it writes what the test gives it. */
export class ScriptedTape implements CallTape {
  /** The files that it has begun: the sound, and then the pictures. */
  readonly films: string[] = [];
  isOver = false;

  constructor(
    private readonly rtc: ScriptedRtc,
    readonly lost: () => void,
  ) {}

  async film(path: string): Promise<CallFilm> {
    const { film } = this.rtc.recorded;
    if (!film) throw new PlatformError("not-available", "no video");
    this.films.push(path);
    return { addCall: async () => true, addFrame: async () => {}, stop: () => writeFile(path, film) };
  }

  filmTrack(path: string): Promise<CallFilm> {
    return this.film(path);
  }

  async stop(): Promise<number> {
    this.isOver = true;
    const { fails, ms } = this.rtc.recorded;
    if (fails) throw fails;
    return ms;
  }
}
