import type { VelmuraPostLink } from "#records/post-link.ts";
import type { Place } from "#ui/over/place.ts";
import { showVelmuraSnack } from "#ui/over/snacks.ts";
import { openPublicPost } from "./open-post.ts";

/** Opens what the link of a post leads to, in a chat or from outside. */
export async function openPostLink(here: Place, link: VelmuraPostLink): Promise<void> {
  if (link.community) showVelmuraSnack(here, "That post is not available.", { kind: "error" });
  else await openPublicPost(here, link.echoId, link.postId);
}
