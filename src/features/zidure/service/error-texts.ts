/*
 * Turns the code of a refusal into a sentence for the user. Codes come from `EchoApiError`: either
 * the service's own word, such as "muted", which is a key of the table here, or the name of the
 * call with its status. Sentences shared with other tables are taken from their constants, so that
 * the same trouble reads the same everywhere.
 */
import { turnedAwayTitles } from "#features/messaging/connection/relay-connection.ts";
import { notAvailable, notOnline, slowDown, textFor, unproved } from "./refusal-texts.ts";

/** What communities and the wallet say of a refusal, by its code. */
const sentences = {
  taken: "That name is taken — pick another.",
  reserved: "That name is reserved.",
  invite_required: "This community is found only through its invite link.",
  code_used: "That code has already been used.",
  no_code: "That code is not valid here.",
  codes_cap:
    "You have as many unused codes as a community may hold. Revoke some or wait until they are used.",
  no_need: "Your membership here has no end date. Keep the code for someone else.",
  removed: "You were removed from this community.",
  community_full: "This community is full for now.",
  ceiling: "This community has had its posts for today. Try again tomorrow.",
  muted: "You are blocked from posting in this community for now.",
  forbidden: "You are not allowed to do that here.",
  no_echo: notAvailable,
  no_post: "That post is no longer there.",
  not_member: "You are not a member of this community.",
  lapsed: "Your paid time has run out — renew to read again.",
  paid_closed: "Paid communities are not open yet.",
  wallet_closed: "The Velm wallet is not open yet.",
  funds: "Not enough Velm in your wallet.",
  spent: "Those Velm were already used.",
  bad_amount: "The price has changed — open the community again.",
  not_refundable: "Not refundable yet.",
  refund_first: "Take your Velm back first, then ask again.",
  stale_epoch: "The community has a new key — try again.",
  closed: "This community is closed.",
  duplicate: "Already done.",
  pow: unproved,
  rate_limited: slowDown,
  offline: notOnline,
  device_removed: turnedAwayTitles.device_removed,
  echoes_closed: "Zidure are switched off on this rail right now.",
};

/**
 * Gives a sentence for whatever code comes in, so callers need no fallback of their own. When
 * `textFor` finds nothing, the code is shown as it is: "inbox_500" would read "Something went
 * wrong (inbox_500)." A new code of the service therefore needs a row in `sentences` to be
 * explained.
 */
export function errText(code: string): string {
  return textFor(code, sentences) ?? `Something went wrong (${code}).`;
}
