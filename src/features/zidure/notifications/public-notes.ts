/*
 * Turns what the inbox and the public activity hold into entries for the notification list. Each
 * item becomes a find with its own time and a function that makes the entry once its time is
 * settled. Likes and reposts also give a name, under which the caller looks up when they were
 * first noticed on this device. The visit decides what is marked as new. Ids have to come out the
 * same each time, because deleted entries are recognized by them and unchanged ones are reused.
 */
import type { AppState } from "#core/hall.ts";
import { PublicEcho } from "#records/zidure/public-echo.ts";
import type { VoiceMention } from "#records/zidure/public-notices.ts";
import { EchoPost, VoiceRef, WaveCard } from "#records/zidure/public-post.ts";
import type { CountItem, ReplyItem } from "../activity/public-activity.ts";
import { addresses, mediaIds } from "../service/echo-api.ts";
import {
  inOneLine,
  type NotifFace,
  type NotifFound,
  type NotifPicture,
  titleOrWords,
  verbatimIfAny,
} from "./notif-entry.ts";

/** What was new when the user opened the list. It stays marked until they leave. */
export interface Visit {
  /**
   * The time as it was before this visit moved it on. A reply made at exactly this time counts as
   * seen.
   */
  readonly repliesSeenAt: number;
  readonly mentionsSeenAt: number;
  /**
   * Posts whose likes were unread at some point in this visit. They are collected before the
   * activity marks them as seen, and keep the mark from then on.
   */
  readonly likedPosts: ReadonlySet<string>;
  readonly repostedPosts: ReadonlySet<string>;
}

/** What others did with the user's public posts, and where they named the user. */
export function publicNotes({ zidure }: AppState, visit: Visit): NotifFound[] {
  const { activity, inbox } = zidure;
  return [
    ...inbox.voiceMentions.map((mention) => mentionNote(mention, visit)),
    ...activity.repliesToMe().map((reply) => replyNote(reply, visit)),
    ...activity.ampMilestones().map((item) => likesNote(item, visit)),
    ...activity.repostsOfMine().map((item) => repostsNote(item, visit)),
  ];
}

function mentionNote({ at, card, id }: VoiceMention, visit: Visit): NotifFound {
  const { echo, post } = card;
  const { face, name } = posterOf(card);
  const words = post.title ? `${post.title}. ${post.body}` : post.body;
  return {
    own: at,
    // There is no noticed name here, so the caller passes the mention's own time back in.
    entryAt: (at) => ({
      id: `mention-${id}`,
      kind: "mentions",
      at,
      title: ["{0} mentioned you", name],
      body: verbatimIfAny(inOneLine(words)),
      detail: PublicEcho.display(echo),
      face,
      picture: pictureOf(card, `notif-thumb-mention-${id}`),
      target: { to: "post", echo: echo.id, post: post.id },
      isNew: at > visit.mentionsSeenAt,
      mention: id,
      testId: `mention-${id}`,
    }),
  };
}

function replyNote({ echo, mine, reply }: ReplyItem, visit: Visit): NotifFound {
  const card = { echo, post: reply };
  const id = `reply-${echo.id}-${reply.id}`;
  const { face, name } = posterOf(card);
  const thumb = `notif-thumb-reply-${reply.id}`;
  return {
    own: reply.created,
    // The thumbnail is the reply's, or that of the user's own post if the reply has none. Newness
    // goes by when the reply was made.
    entryAt: (at) => ({
      id,
      kind: "replies",
      at,
      title: ["{0} replied to your post", name],
      body: verbatimIfAny(inOneLine(reply.body)),
      detail: [PublicEcho.display(echo), wordsOf(mine)].filter(Boolean).join(" · "),
      face,
      picture: pictureOf(card, thumb) ?? pictureOf({ echo, post: mine }, thumb),
      target: { to: "thread", echo: echo.id, post: reply.id },
      isNew: reply.created > visit.repliesSeenAt,
      testId: id,
    }),
  };
}

function likesNote({ count, echo, post, unread }: CountItem, visit: Visit): NotifFound {
  // The post's own time says nothing about when the likes came, so it is only the fallback for the
  // noticed one. The count is part of the name and the id: when it rises, a new entry appears even
  // if the earlier one was deleted.
  return {
    own: post.created,
    noticed: `m:${post.id}:${count}`,
    entryAt: (at) => ({
      id: `milestone-${post.id}-${count}`,
      kind: "likes",
      at,
      title: ["{0} likes on your post", count],
      face: { icon: "favorite" },
      ...aboutMine({ echo, post }),
      picture: pictureOf({ echo, post }, `notif-thumb-like-${post.id}`),
      isNew: unread || visit.likedPosts.has(post.id),
      testId: `milestone-${post.id}`,
    }),
  };
}

function repostsNote({ count, echo, post, unread }: CountItem, visit: Visit): NotifFound {
  return {
    own: post.created,
    noticed: `r:${post.id}:${count}`,
    // After one more repost, repost-p-1 becomes repost-p-2: another entry, with a time of its own.
    // The testId leaves the count out and stays the same.
    entryAt: (at) => ({
      id: `repost-${post.id}-${count}`,
      kind: "reposts",
      at,
      title: count === 1 ? "Your post was reposted once" : ["Your post was reposted {0} times", count],
      face: { icon: "repeat" },
      ...aboutMine({ echo, post }),
      picture: pictureOf({ echo, post }, `notif-thumb-repost-${post.id}`),
      isNew: unread || visit.repostedPosts.has(post.id),
      testId: `repost-${post.id}`,
    }),
  };
}

/**
 * What likes and reposts have in common, as both are about the user's own post. "as const" keeps
 * "thread" a literal, which the type of the target needs.
 */
function aboutMine({ echo, post }: WaveCard) {
  return {
    body: verbatimIfAny(wordsOf(post)),
    detail: PublicEcho.display(echo),
    target: { to: "thread", echo: echo.id, post: post.id },
  } as const;
}

function wordsOf({ body, title }: EchoPost): string {
  return titleOrWords({ title, words: body });
}

/** Under which name and face somebody posted: those of their @handle, or of their mark. */
function posterOf(card: WaveCard): { name: string; face: NotifFace } {
  const { echo, post } = card;
  const voice = WaveCard.authorOf(card);
  const face = { tag: EchoPost.tag(post), voice, pav: post.pav, photo: EchoPost.photoIn(post, echo.id) };
  // Without a voice, the letters of the post's mark stand in for the name.
  return { name: voice ? VoiceRef.nameOf(voice) : EchoPost.letters(post), face };
}

function pictureOf({ echo, post }: WaveCard, testId: string): NotifPicture | undefined {
  // A removed post shows no picture. Otherwise the first medium that isn't audio is taken: of a
  // recording followed by a video, the video.
  const media = post.removed ? undefined : post.media.find((id) => !mediaIds.isAudio(id));
  if (!media) return undefined;
  const isClip = mediaIds.isVideo(media);
  // A video is shown by its poster picture, and isClip tells the row that there is a video behind
  // it.
  const address = addresses.media(echo.id, isClip ? mediaIds.posterOf(media) : media);
  return { address, isClip, testId };
}
