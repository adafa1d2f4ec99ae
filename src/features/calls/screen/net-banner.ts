/*
 * Chooses the one connection trouble that a call shows, or undefined when both sides are good.
 */
import type { Words } from "#ui/language/lang.ts";
import type { CallNet } from "../engine/call-session.ts";

export type Trouble = Exclude<CallNet, "good">;

export interface NetBanner {
  /** The trouble is on this side. */
  readonly mine: boolean;
  readonly net: Trouble;
  readonly text: Words;
}

const troubles: Record<Trouble, { mine: string; theirs: string }> = {
  poor: { mine: "Poor connection", theirs: "{0} has a poor connection" },
  reconnecting: { mine: "Reconnecting…", theirs: "{0} is reconnecting…" },
  offline: { mine: "Network unavailable", theirs: "{0}’s network is unavailable" },
};

/** This side's trouble comes before the peer's. */
export function callNetBanner(own: CallNet, peer: CallNet, peerName: string): NetBanner | undefined {
  // With "poor" here and "offline" there, the banner says "Poor connection" and leaves the peer
  // out.
  if (own !== "good") return { mine: true, net: own, text: troubles[own].mine };
  // The peer's name travels beside the sentence and fills its "{0}".
  if (peer !== "good") return { mine: false, net: peer, text: [troubles[peer].theirs, peerName] };
  return undefined;
}
