import type { GroupCallSession } from "./call/group-call-state.ts";

export type GroupCallPhase = "idle" | "active";

/** What a stay in a call was like, once it is over. */
interface GroupCallRecord {
  readonly gid: string;
  readonly cid: string;
  readonly video: boolean;
  /** This device has begun the call. */
  readonly outgoing: boolean;
  /** Somebody else has answered. */
  readonly answered: boolean;
  readonly durationSec: number;
}

/** What the engine tells the rest of the feature. Its state has changed by then, and nobody is waited for. */
export interface GroupCallEvents {
  phase(phase: GroupCallPhase, call: GroupCallSession): void;
  /** The microphone is open. */
  mediaOpened(): void;
  ended(record: GroupCallRecord): void;
  /** A member rings for a call of the group, in which this device is in another. */
  otherRing(cid: string): void;
  /** The user has called a group in which somebody else's call goes on, and is in that one now. */
  moved(gid: string): void;
}
