import { asText } from "#core/json.ts";
import { orNone } from "#core/or-none.ts";
import { VelmuraPostLink } from "#records/zidure/post-link.ts";
import { EchoPost, WaveCard } from "#records/zidure/public-post.ts";
import { EchoTopics } from "#records/zidure/topics.ts";
import type { EchoFocus, SavedPost } from "../state/v4-records.ts";

/** What somebody wrote in a saved post. */
export function wordsOf({ c, card }: SavedPost): string {
  const text = asText(c ? card.text : card.body) ?? "";
  return `${asText(card.title) ?? ""} ${text}`.trim();
}

/** Nothing for a topic that there is no longer. */
export function topicOf(post: SavedPost) {
  const card = cardOf(post);
  return card && EchoTopics.byCode(WaveCard.topicOf(card) ?? "");
}

/** Nothing for a card that can't be read, as from a later version. */
export function cardOf({ c, card }: SavedPost): WaveCard | undefined {
  return c ? undefined : orNone(() => WaveCard.fromJson(card));
}

/** "1 post", "2 posts" */
export function countOf({ keys }: EchoFocus): string {
  return keys.length === 1 ? "{0} post" : "{0} posts";
}

/** A collection as plain text, with a link to each post. `host` is the website of the build. */
export function focusText(
  { name }: EchoFocus,
  posts: readonly SavedPost[],
  { host, postIn }: { host: string; postIn: string },
): string {
  const entries = posts.map((post) => {
    if (post.c) return `\n· ${postIn} :::${asText(post.card.name) ?? ""}\n`;
    const card = cardOf(post);
    return `\n· ${card ? writerOf(card) : ""}: ${wordsOf(post)}\n  ${linkOf(post.key, host)}\n`;
  });
  return `${name}\n${entries.join("")}`;
}

/** In a Varo, all stand under its name. */
function writerOf(card: WaveCard): string {
  if (card.echo.kind !== "voice") return card.echo.handle;
  return WaveCard.signedBy(card) ?? EchoPost.letters(card.post);
}

function linkOf(key: string, host: string): string {
  const [echoId, postId, ...others] = key.split("/");
  if (!echoId || !postId || others.length > 0) return `velmura-post:${key}`;
  return VelmuraPostLink.toWebUri({ echoId, postId, community: false, video: false }, host);
}
