import type { AppState } from "#core/hall.ts";
import { AccountClock, type Clock, type Timer } from "#platform/clock.ts";
import { logError } from "#platform/log-error.ts";
import { errorText } from "#platform/log-text.ts";
import type { Fields } from "#platform/platform.ts";
import type { CallEvents, CallTone } from "./call-events.ts";
import type { CallEndReason, CallState } from "./call-session.ts";
import { shortCallId } from "./signalling/call-id.ts";
import type { CallKind, CallWords } from "./signalling/call-messages.ts";
import type { CallSignals } from "./signalling/call-signals.ts";

/** Thrown by a step that the end of its call has overtaken. It is nobody's fault, and ends nothing. */
export class Abandoned extends Error {}

export interface Ending {
  /** The reason of the "end" that the peer is sent. Without one it is sent nothing. */
  readonly tell?: string;
  /** The user of this device chose the end. */
  readonly mine?: boolean;
  /** It gives way to another call with the same peer, and leaves no trace. */
  readonly unlogged?: boolean;
  /** The user didn't allow the microphone. */
  readonly refused?: boolean;
}

/** What a call has of the engine. */
export interface CallHost {
  readonly app: AppState;
  readonly events: CallEvents;
  readonly signals: CallSignals;
  /** Rises over all calls. */
  nextRestartNumber(): number;
  tearDown(reason: CallEndReason, ending: Ending): void;
}

/** In these the callee says which of its devices is speaking. */
const signed: ReadonlySet<CallKind> = new Set([
  "accepting",
  "answer",
  "accept_fail",
  "end",
  "ice_batch",
  "rsreq",
  "rsanswer",
  "media_up",
]);

/**
 * What all parts of one call share. Once the call is over its timers never fire, its steps never go on and nothing more is
 * sent for it, so no part has to check whether it is still the present call.
 */
export class CallScope {
  readonly #end = new AbortController();
  readonly app: AppState;
  readonly clock: Clock;
  /** On the callee's side, from the moment of accepting: the name of this device in this call. */
  myAid: string | undefined;
  tone: CallTone | undefined;

  constructor(
    readonly host: CallHost,
    readonly state: CallState,
  ) {
    this.app = host.app;
    this.clock = new AccountClock(
      this.app.clock,
      (error) => logError(this.app.log, "timer", error),
      this.#end.signal,
    );
  }

  get isOver(): boolean {
    return this.#end.signal.aborted;
  }

  /** Every `await` of a call goes through here. `release` frees a result that came too late. */
  async step<T>(work: Promise<T>, release?: (late: T) => void): Promise<T> {
    const result = await work.catch((error: unknown) => {
      throw this.isOver ? new Abandoned() : error;
    });
    if (!this.isOver) return result;
    release?.(result);
    throw new Abandoned();
  }

  /** For steps without which the call goes on: a failure is logged under this event. Gives whether they were done. */
  async attempt(event: string, work: () => Promise<unknown>, fields: Fields = {}): Promise<boolean> {
    try {
      await work();
      return true;
    } catch (error) {
      if (!this.isOver) this.app.log("error", event, { err: errorText(error), ...fields });
      return false;
    }
  }

  /** Whatever a part holds beyond memory is freed here. */
  onEnd(release: () => void): void {
    this.#end.signal.addEventListener("abort", () => {
      try {
        release();
      } catch (error) {
        logError(this.app.log, "call_release_fail", error);
      }
    });
  }

  send(words: CallWords): void {
    if (this.isOver) return;
    const { callId, peer, phase } = this.state;
    const aid = signed.has(words.kind) && this.myAid ? { aid: this.myAid } : {};
    this.host.signals.send(peer, callId, { ...words, ...aid }, words.kind === "end" && phase === "outgoing");
  }

  log(event: string, fields: Fields = {}): void {
    this.app.log("call", event, { call: shortCallId(this.state.callId), ...fields });
  }

  /** Changes what is shown. */
  set(change: Partial<CallState>): void {
    Object.assign(this.state, change);
    this.app.changed();
  }

  enter(phase: "connecting" | "active"): void {
    const before = this.state.phase;
    this.set({ phase });
    this.play(undefined);
    this.host.events.emit("phase", phase, before, this.state);
  }

  play(tone: CallTone | undefined): void {
    if (tone === this.tone) return;
    this.tone = tone;
    this.host.events.emit("tone", tone, this.state);
  }

  end(reason: CallEndReason, ending: Ending = {}): void {
    if (this.isOver) return;
    if (ending.tell) this.send({ kind: "end", reason: ending.tell });
    this.#end.abort();
    this.host.tearDown(reason, ending);
  }

  fail(): void {
    this.end("failed", { tell: "failed" });
  }

  newAlarm(): Alarm {
    return new Alarm(this.clock);
  }
}

/** A timer that replaces itself when it is set again. */
export class Alarm {
  #timer: Timer | undefined;

  constructor(private readonly clock: Clock) {}

  set(seconds: number, run: () => unknown): void {
    this.stop();
    this.#timer = this.clock.after(seconds * 1000, run);
  }

  stop(): void {
    this.#timer?.stop();
  }
}
