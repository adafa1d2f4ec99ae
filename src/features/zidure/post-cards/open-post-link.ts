import type { VelmuraPostLink } from "#records/zidure/post-link.ts";
import { showVelmuraSnack } from "#ui/over/notices/snacks.ts";
import type { Place } from "#ui/over/place.ts";
import { openConsent } from "../front/onboarding/open-consent.ts";
import { noAnswer } from "../service/refusal-texts.ts";
import { showPublicPost } from "./open-post.ts";

/** Opens what the link of a post leads to, in a chat or from outside. */
export async function openPostLink(
  here: Place,
  { community, echoId, postId }: VelmuraPostLink,
): Promise<void> {
  if (!(await openConsent(here))) return;
  const { access, communities, ways } = here.app.zidure;
  const isKnown = community || communities.memberships.communityOf(echoId) !== undefined;
  const problem = isKnown
    ? (access.publicGate ?? "That post is not available.")
    : await showPublicPost(here, echoId, postId);
  if (problem === undefined || here.gone) return;
  // The link may not say that it leads to a community. Over a dead line, that would only keep the user waiting once more.
  const found = problem === noAnswer ? undefined : await communities.reading.communityPost(echoId, postId);
  if (here.gone) return;
  if (found) await ways.openCommunityThread(here, echoId, postId);
  else showVelmuraSnack(here, problem, { kind: "error" });
}
