import type { CallSession } from "./call-session.ts";

/** How long a call rings, in seconds. */
export const ringSeconds = 45;
const shortestRing = 10;
/** Seconds. */
export const staleAfter = 60;

export interface OfferAge {
  readonly seconds: number;
  /** Whose clock says so. */
  readonly by: "relay" | "caller";
}

/**
 * The relay's clock is believed before the caller's, and `now` is by the relay's too. `relayAt` and `now` are in milliseconds,
 * `ts` in seconds.
 */
export function ageOfOffer(
  now: number,
  relayAt: number | undefined,
  ts: number | undefined,
): OfferAge | undefined {
  if (relayAt !== undefined) return { seconds: Math.trunc((now - relayAt) / 1000), by: "relay" };
  return ts === undefined ? undefined : { seconds: Math.trunc(now / 1000) - ts, by: "caller" };
}

/** What is left of the caller's patience, but enough to reach for the button. */
export function ringSecondsLeft(age: OfferAge | undefined): number {
  return Math.max(shortestRing, ringSeconds - Math.max(0, age?.seconds ?? 0));
}

/** When two people call each other at once, both come to the same result without another word. */
function glareLoses(ownId: string, offeredId: string): boolean {
  return ownId < offeredId;
}

export type OfferVerdict =
  | "ring"
  | "repeat"
  | "over"
  | "stale"
  | "busy"
  /** Two people are calling each other, and the own call goes on. */
  | "glareWon"
  | "glareLost"
  /** The peer has given up the call that this side still has, and calls anew. */
  | "supersedes";

export interface OfferFacts extends Pick<CallSession, "peer" | "callId"> {
  readonly isOver: boolean;
  readonly age: OfferAge | undefined;
  /** The user is in the call of a group. */
  readonly inGroupCall?: boolean;
}

/** What becomes of an offer, given the call that is going on. One that won't ring never ends that call. */
export function judgeOffer(
  offer: OfferFacts,
  live: Pick<CallSession, "peer" | "callId" | "phase" | "reconnecting"> | undefined,
): OfferVerdict {
  if (live?.peer === offer.peer && live.callId === offer.callId) return "repeat";
  if (offer.isOver) return "over";
  if (offer.age && offer.age.seconds > staleAfter) return "stale";
  if (offer.inGroupCall) return "busy";
  if (!live) return "ring";
  if (live.peer !== offer.peer) return "busy";
  if (live.phase === "outgoing") return glareLoses(live.callId, offer.callId) ? "glareLost" : "glareWon";
  return live.phase !== "active" || live.reconnecting ? "supersedes" : "busy";
}
