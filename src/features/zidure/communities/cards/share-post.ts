/*
 * Shares a community post by one of three ways: copying its link, sending it to chats as a card,
 * or handing it to something outside the app. A sheet asks for the way first; link, title and
 * words are then put together once and used as that way needs them.
 */
import { hasPublicPages } from "#build";
import { showForwardPickerMulti } from "#features/sharing/forwarding/show-forward-picker.ts";
import { shortened } from "#records/cards/link-preview.ts";
import { CommunityInfo } from "#records/zidure/communities/community-info.ts";
import type { CommunityPost } from "#records/zidure/communities/community-post.ts";
import type { Membership } from "#records/zidure/communities/membership.ts";
import { VelmuraPostLink } from "#records/zidure/post-link.ts";
import { copyText, shareOrCopy } from "#ui/copy-text.ts";
import type { Place } from "#ui/over/place.ts";
import { showEchoShareSheet, textOutside } from "../../post-cards/sheets/share-post.tsx";

/**
 * Limits only the description on the chat card; text shared outside is given the words uncut.
 */
const longestText = 220;

/** Hands on the link of a post that anybody may read. */
export async function shareCommunityPost(
  here: Place,
  { id, info }: Membership,
  post: CommunityPost,
): Promise<void> {
  const { build, lang } = here.app.program;
  const choice = await showEchoShareSheet(here, {
    chatSubtitle: "As a card; a tap opens it in Zidure",
    outSubtitle: hasPublicPages(build) ? "Its words, with a link that opens Velmura" : "Its words",
    keyPrefix: "share-cpost",
  });
  // Stops when the sheet was dismissed or the place it was opened from has gone, before anything
  // is copied or sent.
  if (!choice || here.gone) return;
  const host = build.hosts.web;
  const link = { echoId: id, postId: post.id, video: false, community: true };
  const url = VelmuraPostLink.toWebUri(link, host);
  const title = lang.tx("{0} on Velmura", CommunityInfo.display(info));
  const words = wordsOf(post);
  if (choice === "copy") return copyText(here, url, "Link copied");
  if (choice === "chat") {
    const description = shortened(words, longestText);
    const extraCard = { url, host, title, description, image: undefined };
    return showForwardPickerMulti(here, [], { title: "Send to", extraText: url, extraCard });
  }
  // Whatever is neither copy nor chat ends up here.
  await shareOrCopy(here, { title, text: textOutside(build, title, url, words) });
}

/** The title and the words of a post. */
export function wordsOf({ text = "", title = "" }: CommunityPost): string {
  // Empty parts are dropped before joining, so no stray line break remains: the title "Hello" with
  // the text " Hi " gives "Hello", a line break and "Hi", while the text alone gives just "Hi".
  return [title, text.trim()].filter(Boolean).join("\n");
}
