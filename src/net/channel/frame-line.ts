import type { Clock, Timer } from "#platform/clock.ts";
import { logError } from "#platform/log-error.ts";
import type { OpenSocket, Platform } from "#platform/platform.ts";
import type { NetMeter } from "../health/net-meter.ts";
import type { VelmuraHttp } from "../http-client.ts";
import { BackOff, type Pause, type PauseWishes } from "./back-off.ts";
import { type FrameReply, joinRef, readFrame, readReply, type SentFrame } from "./frames.ts";

const joinLimit = 11_000;
const heartbeatEvery = 30_000;
const heartbeatLimit = 8000;
/** A reply that hasn't come after so long is given up with the next heartbeat. */
const replyLimit = 30_000;
/** In characters for each millisecond. On a slower line, the relay would give up before a long text is there. */
const slowestLine = 10;

export interface LineParts {
  clock: Clock;
  http: Pick<VelmuraHttp, "dialSocket">;
  log: Platform["log"];
  netMeter: Pick<NetMeter, "out" | "into" | "reconnect">;
}

interface LineOptions<Event> {
  relayUrl: string;
  path: string;
  topic: string;
  onEvent: (event: Event) => unknown;
}

type TimerName = "join" | "heartbeat" | "answer" | "retry";

/**
 * A lasting line to the relay. It has one WebSocket at a time, joins a topic on it, keeps it alive with heartbeats,
 * and dials again when it breaks. Whatever a socket still says after it was given up isn't heard.
 */
export abstract class FrameLine<Event> {
  #active = false;
  #joined = false;
  #disposed = false;
  #over = new AbortController();
  #socket: OpenSocket | undefined;
  #timers = new Map<TimerName, Timer>();
  #backOff = new BackOff();
  #lastRef = Number(joinRef);
  /** Frames whose senders wait for the reply, by reference. */
  readonly #asked = new Map<string, { at: number; hear: (reply?: FrameReply) => void }>();
  /** The lengths of the frames behind the last one that was answered, by reference. */
  readonly #leaving = new Map<string, number>();
  /** When something came last, if only a part of a frame. */
  #heardAt = 0;
  #awaitingJoin: ((joined: boolean) => void)[] = [];

  constructor(
    protected readonly parts: LineParts,
    private readonly line: LineOptions<Event>,
  ) {}

  protected abstract joinPayload(): object;
  /** The relay has let this device in. */
  protected abstract accepted(response: Record<string, unknown>): void;
  /** The relay has answered a push, or doesn't let this device in. */
  protected abstract replied(ref: string, reply: FrameReply): void;
  protected abstract heard(event: string, payload: unknown): void;
  protected abstract unreadable(why: string): void;
  /** The connection is over. There is a reason unless the relay simply ended it. */
  protected abstract ended(why?: string): void;

  /** The relay has let this device in, and the connection stands. */
  get joined(): boolean {
    return this.#joined;
  }

  /** Whether it is joined, once the present attempt or the next one is over. False at once while it rests. */
  async whenJoined(): Promise<boolean> {
    if (this.#joined || !this.#active) return this.#joined;
    return new Promise((resolve) => this.#awaitingJoin.push(resolve));
  }

  /** For when the computer has come into another network: tests a connection that stands, and dials anew at once where none does. */
  renew(): void {
    if (this.#joined) this.beat();
    else if (this.#active) {
      this.forgetFailures();
      this.open();
    }
  }

  /** Ends it for good: it no longer dials, sends or emits events. */
  dispose(): void {
    this.#disposed = true;
    this.close();
  }

  protected get disposed(): boolean {
    return this.#disposed;
  }

  /** Whether the line is connected, or will connect by itself. */
  protected get active(): boolean {
    return this.#active;
  }

  /** The relay has yet to say whether this device may come in. */
  protected get joining(): boolean {
    return this.#timers.has("join");
  }

  protected get awaitsReplies(): boolean {
    return this.#asked.size > 0;
  }

  /** Fires when the present connection is given up. */
  protected get over(): AbortSignal {
    return this.#over.signal;
  }

  /** Dials, in place of whatever was there. */
  protected open(): void {
    this.#hangUp();
    if (this.#disposed) return;
    this.#active = true;
    this.#over = new AbortController();
    this.#awaitJoin();
    const heartbeat = this.parts.clock.every(heartbeatEvery, () => {
      this.#giveUpAsked(this.parts.clock.steady() - this.#timeFor(replyLimit));
      this.beat();
    });
    this.#timers.set("heartbeat", heartbeat);
    this.#live(this.over);
  }

  /** Closes the present connection without emitting an event. */
  protected close(): void {
    this.#hangUp();
    this.#tellJoined();
  }

  #hangUp(): void {
    this.#giveUpAsked(Number.POSITIVE_INFINITY);
    this.#leaving.clear();
    this.#over.abort();
    this.#socket = undefined;
    this.#active = false;
    this.#joined = false;
    this.stopTimers("join", "heartbeat", "answer", "retry");
  }

  /** Gives the connection up. */
  protected fail(why?: string): void {
    this.close();
    this.ended(why);
  }

  /** Dials again after a pause, and returns that pause. */
  protected retry(wishes?: PauseWishes): Pause {
    const pause = this.#backOff.next(wishes);
    this.parts.netMeter.reconnect();
    this.#active = true;
    this.#after("retry", pause.ms, () => this.open());
    return pause;
  }

  /** The next failure counts as the first one. */
  protected forgetFailures(): void {
    this.#backOff.reset();
  }

  /** Asks once more to be let in, over the same connection. */
  protected joinAgain(): void {
    this.#awaitJoin();
    this.#join();
  }

  /** Sends a heartbeat. Further calls don't extend the time that the relay has to answer. */
  protected beat(): void {
    if (!this.#socket) return;
    if (!this.#timers.has("answer")) this.#awaitAnswer();
    this.#send([null, this.#nextRef(), "phoenix", "heartbeat", {}]);
  }

  /** Sends at once, and gives the reference under which the answer will come. */
  protected push(event: string, payload: object): string {
    const ref = this.#nextRef();
    this.#send([joinRef, ref, this.line.topic, event, payload]);
    return ref;
  }

  /** Sends at once or not at all, and gives the relay's reply: none when the connection ends first, or it takes too long. */
  protected async ask(event: string, payload: object): Promise<FrameReply | undefined> {
    if (!this.#joined) return undefined;
    const at = this.parts.clock.steady();
    return new Promise((hear) => this.#asked.set(this.push(event, payload), { at, hear }));
  }

  /**
   * Replies come in order. As long as anything comes, what was sent after the last frame that was answered is still on its way over a
   * slow line, or its answer is.
   */
  #giveUpAsked(sentBy: number): void {
    for (const [ref, { at, hear }] of this.#asked) {
      if (at > sentBy || (this.#heardAt > sentBy && this.#leaving.has(ref))) return;
      this.#asked.delete(ref);
      hear();
    }
  }

  /** The first of what is leaving may be long, and until it is there, nothing is answered. */
  #timeFor(limit: number): number {
    const [first = 0] = this.#leaving.values();
    return Math.max(limit, first / slowestLine);
  }

  #tellJoined(): void {
    for (const tell of this.#awaitingJoin.splice(0)) tell(this.#joined);
  }

  protected stopTimers(...names: TimerName[]): void {
    for (const name of names) {
      this.#timers.get(name)?.stop();
      this.#timers.delete(name);
    }
  }

  /** Passes an event to the owner: in order, and only after the calling code has finished. */
  protected async emit(event: Event): Promise<void> {
    await undefined;
    if (this.#disposed) return;
    try {
      await this.line.onEvent(event);
    } catch (error) {
      logError(this.parts.log, "relay_event", error);
    }
  }

  async #live(over: AbortSignal): Promise<void> {
    const why = await this.#converse(over).catch(withoutQueries);
    if (!over.aborted) this.fail(why);
  }

  /** One connection, from its dialling to its end. */
  async #converse(over: AbortSignal): Promise<undefined> {
    const socket = await this.parts.http.dialSocket({
      url: socketUrl(this.line),
      signal: over,
      onMessage: (data) => over.aborted || this.#take(data),
      onPart: () => over.aborted || this.#hear(),
    });
    // Not awaited, since a dead connection never answers the closing handshake.
    const hangUp = () => socket.close().catch(() => {});
    if (over.aborted) hangUp();
    else {
      over.addEventListener("abort", hangUp);
      this.#socket = socket;
      this.#join();
    }
    await socket.closed();
  }

  #awaitAnswer(): void {
    this.#after("answer", this.#timeFor(heartbeatLimit), () => this.fail("heartbeat timeout"));
  }

  /** What comes may be ahead of an answer. It is none itself: after a change of network, the relay may still reach this computer, but not hear it. */
  #hear(): void {
    if (this.#timers.has("answer")) this.#awaitAnswer();
    this.#heardAt = this.parts.clock.steady();
  }

  #take(data: string | Uint8Array): void {
    this.#hear();
    try {
      const { ref, topic, event, payload } = readFrame(data);
      this.parts.netMeter.into(event, data.length);
      if (event !== "phx_reply") this.heard(event, payload);
      else {
        this.stopTimers("answer");
        for (const sent of this.#leaving.keys()) if (Number(sent) <= Number(ref)) this.#leaving.delete(sent);
        if (topic === this.line.topic) this.#answered(String(ref), readReply(payload));
      }
    } catch (error) {
      this.unreadable(String(error));
    }
  }

  #answered(ref: string, reply: FrameReply): void {
    this.#asked.get(ref)?.hear(reply);
    this.#asked.delete(ref);
    const letIn = ref === joinRef && reply.ok;
    if (!letIn) this.replied(ref, reply);
    else if (!this.#joined) {
      this.#joined = true;
      this.stopTimers("join");
      this.forgetFailures();
      this.accepted(reply.response);
      this.#tellJoined();
    }
  }

  #awaitJoin(): void {
    this.#after("join", joinLimit, () => this.fail("connect timeout"));
  }

  #join(): void {
    this.#send([joinRef, joinRef, this.line.topic, "phx_join", this.joinPayload()]);
  }

  #send(frame: SentFrame): void {
    const { log, netMeter } = this.parts;
    const kind = frame[3];
    const text = JSON.stringify(frame);
    this.#socket?.send(text).catch((error) => log("relay", "sink_fail", { kind, err: String(error) }));
    this.#leaving.set(frame[1], text.length);
    netMeter.out(kind, text.length);
  }

  #nextRef(): string {
    this.#lastRef++;
    return String(this.#lastRef);
  }

  #after(name: TimerName, ms: number, run: () => void): void {
    this.stopTimers(name);
    const timer = this.parts.clock.after(ms, () => {
      this.#timers.delete(name);
      run();
    });
    this.#timers.set(name, timer);
  }
}

export function socketUrl({ relayUrl, path }: { relayUrl: string; path: string }): string {
  const { protocol, host } = new URL(relayUrl);
  return `${protocol === "https:" ? "wss" : "ws"}://${host}${path}`;
}

/** An error's text without the queries of addresses, which hold the account's token. */
function withoutQueries(error: unknown): string {
  const text = error instanceof Error ? error.message : String(error);
  return text.replace(/(\w+:\/\/[^\s?#"]+)[?#][^\s"]*/g, "$1");
}
