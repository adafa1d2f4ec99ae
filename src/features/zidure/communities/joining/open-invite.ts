/*
 * Takes a typed code or link value through consent and a lookup, then opens the community or shows
 * why it can't.
 */
import { inviteCode } from "#crypto/identity/invite-code.ts";
import { showVelmuraSnack } from "#ui/over/notices/snacks.ts";
import type { Place } from "#ui/over/place.ts";
import { openConsent } from "../../front/onboarding/open-consent.ts";

/** Opens the community to which a link or a code leads. */
export async function openInvite(here: Place, typed: string): Promise<void> {
  if (!(await openConsent(here))) return;
  const { communities, search, ways } = here.app.zidure;
  const invite = inviteCode.codeOf(typed);
  // If another call raises this count from 5 to 6 during the lookup, turn 5 is dropped below
  // without a word.
  const turn = ++search.submitted;
  const { error, info } = await communities.joining.byInvite(invite);
  if (here.gone || turn !== search.submitted) return;
  if (info) return ways.openCommunity(here, info.id, { info, invite });
  // `byInvite` gives neither `info` nor `error` for an unknown invite, so this text fills in.
  const unknown = inviteCode.looksLikeCode(invite)
    ? "That code is not valid, or has been used."
    : "That invite link is not valid any more.";
  showVelmuraSnack(here, error ?? unknown, { kind: "error" });
}
