import type { CallEndReason, CallPhase, CallSession } from "./call-session.ts";
import type { CallMessage } from "./signalling/call-messages.ts";

/** What is heard before a call connects: the callee's ring, or the caller's ringback. */
export type CallTone = "ring" | "ringback";

/** What the engine tells the rest of the feature. Its state has changed by then, and nobody is waited for. */
export interface CallEventMap {
  /** A message has come, for whichever call. The engine reads it next. */
  control(from: string, message: CallMessage, relayAt: number | undefined): void;
  /** `call` is the one that it is about, also when the phase is "idle" now. */
  phase(phase: CallPhase, before: CallPhase, call: CallSession): void;
  /** Without a tone, the one that was playing stops. */
  tone(tone: CallTone | undefined, call: CallSession): void;
  /** An offer seems to come too late. By a clock that was just set, it may still ring. */
  late(call: CallSession): void;
  /** An offer doesn't ring: its call is known to be over, another one is going on, or it came too late. */
  ringOver(why: "over" | "busy" | "stale", call: CallSession): void;
  /** The microphone is open, or a voice call has become a video call. */
  mediaOpened(call: CallSession): void;
  /** Once for each call that belongs in the log. One that gave way to another with the same peer doesn't. */
  ended(call: CallSession, reason: CallEndReason, seconds: number): void;
  /** The peer has taken the call into a group. It ends next. */
  moved(peer: string, groupId: string): void;
}

export class CallEvents<Events extends Record<keyof Events, (...about: never[]) => void> = CallEventMap> {
  readonly #listeners = new Set<Partial<Events>>();

  constructor(private readonly failed: (error: unknown) => void) {}

  /** Returns a function that removes the listener. */
  follow(listener: Partial<Events>): () => void {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  }

  /** A listener that fails never fails the call. */
  emit<Name extends keyof Events>(name: Name, ...about: Parameters<Events[Name]>): void {
    for (const listener of this.#listeners) {
      const hear = listener[name];
      try {
        if (hear) Reflect.apply(hear, listener, about);
      } catch (error) {
        this.failed(error);
      }
    }
  }
}
