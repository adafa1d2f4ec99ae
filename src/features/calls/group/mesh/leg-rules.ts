/** What becomes of an offer: it is applied to the connection that there is, dropped, or answered on a new connection. */
export type GroupOfferAction = "apply" | "ignore" | "replace";

export function judgeGroupOffer(
  leg: { hasConnection: boolean; offerPending: boolean; hasRemote: boolean } | undefined,
  { fresh, keepsOwn }: { fresh: boolean; keepsOwn: boolean },
): GroupOfferAction {
  if (!leg?.hasConnection) return "apply";
  if (leg.offerPending) return keepsOwn ? "ignore" : "replace";
  return fresh && leg.hasRemote ? "replace" : "apply";
}

/** When two members offer at once, the offer of the one whose id sorts first stands. */
export function impoliteToward(me: string, member: string): boolean {
  return me < member;
}

export type GroupLegRecovery = "wait" | "iceRestart" | "rebuild" | "giveUp";

const mostAttempts = 5;

/** What comes next for a broken connection. Whoever has opened it repairs it. */
export function recoveryStep(
  attempt: number,
  { hasRemote, offerer }: { hasRemote: boolean; offerer: boolean },
): GroupLegRecovery {
  if (attempt >= mostAttempts) return "giveUp";
  if (!offerer) return "wait";
  // Over a narrow line, an answer takes longer than one look. A new connection couldn't use it.
  if (!hasRemote && attempt % 2 === 0) return "wait";
  return attempt === 0 ? "iceRestart" : "rebuild";
}

/** Seconds until the next look. */
export function recoveryDelay(attempt: number): number {
  return 8 + 4 * attempt;
}
