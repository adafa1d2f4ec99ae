import { inviteCode } from "#crypto/identity/invite-code.ts";
import { VelmuraPostLink } from "#records/zidure/post-link.ts";
import { EchoText } from "#records/zidure/post-text.ts";
import { attempt } from "#ui/attempt.ts";
import { showVelmuraSnack } from "#ui/over/notices/snacks.ts";
import type { Place } from "#ui/over/place.ts";
import { communityLink } from "../communities/joining/community-link.ts";
import { openInvite } from "../communities/joining/open-invite.ts";
import { openPublicPost } from "../post-cards/open-post.ts";
import { openPostLink } from "../post-cards/open-post-link.ts";

const patience = 3000;

/** The address of a post. One that names none leads nowhere, and isn't searched as words either. */
const ownLink = /^velmura-post:(?:([\w-]+)\/([\w-]+)$)?/;

/**
 * Opens what a text is the address of: a post, a hashtag, or a community by its link or one of its codes. False for any
 * other text.
 */
export function openDirect(here: Place, text: string): boolean {
  const { build } = here.app.program;
  const link = VelmuraPostLink.tryParse(text, build.hosts.web);
  const [isOwn, echo, post] = ownLink.exec(text) ?? [];
  const invite = communityLink.inviteIn(text);
  if (link) void attempt(here, () => openPostLink(here, link));
  else if (echo && post) void openPublicPost(here, echo, post);
  else if (/^[#~]/.test(text)) openHashtag(here, text);
  else if (invite !== undefined) void attempt(here, () => openInvite(here, invite));
  else if (isOwn === undefined) return false;
  return true;
}

/**
 * For a text that was submitted: opens what it is the address of, or else runs `find`. Words such as "market trends" have the letters of a
 * code, so only the service knows whether they are one.
 */
export async function openOrFind(here: Place, text: string, find: () => unknown): Promise<void> {
  if (openDirect(here, text)) return;
  const { clock, zidure } = here.app;
  const { communities, search, ways } = zidure;
  const turn = ++search.submitted;
  // Most of them are words, which can be found without the service.
  const asked = async () => (await clock.within(patience, () => communities.joining.byInvite(text))).info;
  const info = inviteCode.looksLikeCode(text) ? await asked().catch(() => undefined) : undefined;
  if (here.gone || turn !== search.submitted) return;
  if (info) await ways.openCommunity(here, info.id, { info, invite: inviteCode.codeOf(text) });
  else await find();
}

function openHashtag(here: Place, typed: string): void {
  const { search, ways } = here.app.zidure;
  search.rememberSearch(typed);
  if (EchoText.normTag(typed)) void ways.openFrequency(here, typed);
  else showVelmuraSnack(here, "That is not a hashtag.", { kind: "error" });
}
