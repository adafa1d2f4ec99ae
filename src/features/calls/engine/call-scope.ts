import type { AppState } from "#core/hall.ts";
import type { Fields } from "#platform/platform.ts";
import { Lifetime } from "../lifetime.ts";
import type { CallEvents, CallTone } from "./call-events.ts";
import type { CallEndReason, CallState } from "./call-session.ts";
import { shortCallId } from "./signalling/call-id.ts";
import type { CallKind, CallWords } from "./signalling/call-messages.ts";
import type { CallSignals } from "./signalling/call-signals.ts";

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
export class CallScope extends Lifetime {
  /** On the callee's side, from the moment of accepting: the name of this device in this call. */
  myAid: string | undefined;
  tone: CallTone | undefined;

  constructor(
    readonly host: CallHost,
    readonly state: CallState,
  ) {
    super(host.app);
  }

  /** The connection has broken, and a new path is looked for. */
  get isCut(): boolean {
    return this.state.reconnecting;
  }

  /** `unsent` is called when the message can't leave. */
  send(words: CallWords, unsent?: () => void): void {
    if (this.isOver) return;
    const { callId, peer, phase } = this.state;
    const endsRing = words.kind === "end" && phase === "outgoing";
    const isWanted = () => !this.isOver;
    this.host.signals.send(peer, callId, this.#signed(words), { endsRing, isWanted, unsent });
  }

  /** Leaves within so many milliseconds or never. Gives whether the relay has taken it, which may take longer. */
  sayNow(words: CallWords, ms: number): Promise<boolean> {
    const { callId, peer } = this.state;
    return this.host.signals.sayNow(peer, callId, this.#signed(words), ms);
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

  #signed(words: CallWords): CallWords {
    return signed.has(words.kind) && this.myAid ? { ...words, aid: this.myAid } : words;
  }

  end(reason: CallEndReason, ending: Ending = {}): void {
    if (this.isOver) return;
    if (ending.tell) this.send({ kind: "end", reason: ending.tell });
    this.finish();
    this.host.tearDown(reason, ending);
  }

  fail(): void {
    this.end("failed", { tell: "failed" });
  }
}
