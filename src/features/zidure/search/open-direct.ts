import { VelmuraPostLink } from "#records/post-link.ts";
import type { Place } from "#ui/over/place.ts";
import { openPublicPost } from "../cards/open-post.ts";

const ownLink = "velmura-post:";

/** Opens the post that a text is the address of. False for any other text. */
export function openDirect(here: Place, text: string): boolean {
  const { build } = here.app.program;
  const link = VelmuraPostLink.tryParse(text, build.hosts.web);
  const [echo, post, ...others] = text.startsWith(ownLink) ? text.slice(ownLink.length).split("/") : [];
  if (link && !link.community) void openPublicPost(here, link.echoId, link.postId);
  else if (echo && post && others.length === 0) void openPublicPost(here, echo, post);
  else return false;
  return true;
}
