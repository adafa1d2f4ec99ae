/*
 * Turns the user's memberships into findings for the notification list, each with its own time and
 * a function that builds the entry once the final time is settled. Likes on the user's posts and
 * the standing of the membership are told community by community. Replies are gathered from all
 * communities first, then sorted and cut together. News that has no moment of its own carries a
 * name under which its first notice is remembered, and that name changes when the news does. It
 * works on the posts that the memberships already hold.
 */
import { day } from "#core/durations.ts";
import type { AppState } from "#core/hall.ts";
import type { CommunityPost } from "#records/zidure/communities/community-post.ts";
import { Membership } from "#records/zidure/communities/membership.ts";
import type { IconName } from "#ui/elements/icons/icon.tsx";
import type { Words } from "#ui/language/lang.ts";
import { type NotifFound, type NotifPicture, titleOrWords, verbatimIfAny } from "./notif-entry.ts";

/**
 * Counted over all communities together, so a busy one can take up all of the room.
 */
const mostReplies = 30;
/**
 * A plan with this much time left or more gives no warning about the balance.
 */
const renewsSoon = 7 * day;

/** Something about a community that the user may want to act on. */
interface CommunityNews {
  /**
   * Goes into the entry's id, by which deleted entries are known, so renaming one would bring them
   * back.
   */
  readonly tag: string;
  /** Under this name it is remembered when it began. */
  readonly noticed?: string;
  /**
   * For most news this is the time of the call, which moves on with each call. The remembered name
   * is what holds such an entry in its place.
   */
  readonly own: number;
  readonly title: Words;
  readonly body: Words | undefined;
  readonly icon: IconName;
  readonly danger?: boolean;
}

/** What happened in the user's communities: likes and replies there, and how they stand in each. */
export function communityNotes({ clock, zidure }: AppState): NotifFound[] {
  const { communities, wallet } = zidure;
  const now = clock.now();
  const replies: { membership: Membership; mine: CommunityPost; reply: CommunityPost }[] = [];
  const notes: NotifFound[] = [];
  for (const membership of communities.memberships.mine.values()) {
    const isMine = ({ pn }: CommunityPost) => communities.marks.isMine(membership.id, pn);
    // The likes of old posts would pass for news whenever the user reads on to them.
    const isNewest = ({ id }: CommunityPost) => communities.reading.isNewest(membership, id);
    // Holds only posts on the community's page. Likes on the user's own replies, and answers to
    // those replies, therefore give no note. It is keyed by id for the lookup by parent below.
    const mine = new Map(
      membership.posts
        .filter((post) => isMine(post) && isUp(post) && isNewest(post))
        .map((post) => [post.id, post]),
    );
    for (const post of mine.values()) if (post.amp > 0) notes.push(likesNote(membership, post));
    for (const reply of membership.posts) {
      // A reply counts if its parent is in the map and someone else wrote it. One whose text is
      // undefined is left out, while an empty text passes.
      const answered = mine.get(reply.parent ?? "");
      if (answered && !isMine(reply) && !reply.removed && reply.text !== undefined && zidure.wants(reply))
        replies.push({ membership, mine: answered, reply });
    }
    const facts = { now, unread: communities.memberships.unreadOf(membership), balance: wallet.balance };
    notes.push(...newsOf(membership, facts).map((news) => newsNote(membership, news)));
  }
  // Sorting has to come before the cut, or the communities that come first would fill it. With 12
  // replies in one and 25 in another, the 7 oldest of the 37 are dropped.
  replies.sort((one, other) => other.reply.created - one.reply.created);
  // The result as a whole isn't in order of time: only the replies at its end are.
  return [...notes, ...replies.slice(0, mostReplies).map(replyNote)];
}

/** All names under which news of a community is remembered begin like this. */
export function newsNames(community: string): string {
  // The closing colon keeps apart ids of which one begins another: `cu:ab:` doesn't match a name
  // of `abc`. The names for likes begin with `cl:` and don't fall under this.
  return `cu:${community}:`;
}

/**
 * Checks nearly every standing by itself, so one community can give several pieces of news at
 * once; only "lapsed" and "low" exclude each other. When 2 people waiting become 3, the name
 * changes from `waiting:2` to `waiting:3`, and the news gets a new time.
 */
export function newsOf(
  membership: Membership,
  { balance, now, unread }: { now: number; unread: number; balance: number },
): CommunityNews[] {
  const { info, lapsed, muted, pendingRequests, plan, refundable, state, until } = membership;
  const news: CommunityNews[] = [];
  const name = (text: string) => `${newsNames(membership.id)}${text}`;
  const { handle } = info;
  if (pendingRequests > 0)
    news.push({
      tag: "waiting",
      noticed: name(`waiting:${pendingRequests}`),
      own: now,
      title: ["{0} waiting to join :::{1}", pendingRequests, handle],
      body: "Approve or decline them in the community's tools.",
      icon: "personAdd",
    });
  if (Membership.isActive(membership) && !muted && unread > 0) {
    // Without the 0, an empty list would give -Infinity. With it the result is 0, and the present
    // time is used instead.
    const newest = Math.max(0, ...membership.posts.filter(isUp).map(({ created }) => created));
    news.push({
      tag: "new",
      own: newest || now,
      title: ["{0} new in :::{1}", unread, handle],
      body: verbatimIfAny(info.title),
      icon: "forum",
    });
  }
  if (state === "requested")
    news.push({
      tag: "requested",
      noticed: name("requested"),
      own: now,
      title: ["Asked to join :::{0}", handle],
      body: "Waiting for a Conductor.",
      icon: "hourglassTop",
    });
  if (state === "paid")
    news.push({
      tag: "paid",
      noticed: name("paid"),
      own: now,
      title: ["Paid for :::{0}", handle],
      body: "You are let in as soon as a Conductor's device is online.",
      icon: "hourglassTop",
    });
  // A payment that can be taken back counts as declined whatever the state is, and the text then
  // points to the refund.
  if (state === "declined" || refundable)
    news.push({
      tag: "declined",
      noticed: name("declined"),
      own: now,
      title: [":::{0} did not let you in", handle],
      body: refundable ? "Take your Velm back from the community's menu." : "You can ask again later.",
      icon: "undo",
      danger: true,
    });
  // Other plans, and prices that aren't set, count as 0, which a balance of 0 or more never falls
  // below, so they give no warning.
  const price = plan === "month" || plan === "year" ? (info.prices[plan] ?? 0) : 0;
  // The end of the time is part of the name, so running out again after a renewal is noticed anew.
  // The warning below needs an active membership: with 3 days left, a price of 500 and a balance
  // of 300 it shows, with a balance of 500 it doesn't.
  if (lapsed)
    news.push({
      tag: "lapsed",
      noticed: name(`lapsed:${until ?? 0}`),
      own: now,
      title: ["Your time in :::{0} ran out", handle],
      body: "Renew from the community's menu.",
      icon: "eventBusy",
    });
  else if (
    Membership.isActive(membership) &&
    until !== undefined &&
    until - now < renewsSoon &&
    balance < price
  )
    news.push({
      tag: "low",
      noticed: name(`low:${until}`),
      own: now,
      title: ["Low on Velm for :::{0}", handle],
      body: ["Your plan renews soon for {0} Velm; your wallet holds {1}.", price, balance],
      icon: "accountBalanceWallet",
    });
  return news;
}

/**
 * The time is part of the id, so the same news noticed again later is an entry of its own, even if
 * the earlier one was deleted.
 */
function newsNote({ id: community }: Membership, news: CommunityNews): NotifFound {
  const { body, danger = false, icon, noticed, own, tag, title } = news;
  return {
    own,
    ...(noticed && { noticed }),
    entryAt: (at) => ({
      id: `cupdate-${community}-${tag}-${at}`,
      kind: "update",
      at,
      title,
      body,
      face: { icon, danger },
      target: tag === "low" ? { to: "wallet" } : { to: "community", community },
      testId: `v4-notif-cupdate-${community}-${tag}`,
    }),
  };
}

/**
 * The count is in both the name and the id. When 4 likes become 5, a new entry with a new time
 * replaces the old, and having deleted the one for 4 doesn't hide it.
 */
function likesNote({ id: community, info }: Membership, post: CommunityPost): NotifFound {
  const { amp, created, id } = post;
  return {
    own: created,
    noticed: `cl:${community}:${id}:${amp}`,
    entryAt: (at) => ({
      id: `clike-${community}-${id}-${amp}`,
      kind: "likes",
      at,
      title:
        amp === 1
          ? ["1 like on your post in :::{1}", amp, info.handle]
          : ["{0} likes on your post in :::{1}", amp, info.handle],
      body: verbatimIfAny(wordsOf(post)),
      face: { icon: "favoriteBorder" },
      picture: pictureOf(post, `notif-thumb-clike-${id}`),
      target: { to: "communityThread", community, post: id },
      testId: `v4-notif-clike-${community}-${id}`,
    }),
  };
}

function replyNote({
  membership: { id: community, info },
  mine,
  reply,
}: {
  membership: Membership;
  mine: CommunityPost;
  reply: CommunityPost;
}): NotifFound {
  // Shared by both pictures below, since the one of the answered post is used only where the reply
  // has none.
  const thumb = `notif-thumb-creply-${reply.id}`;
  return {
    own: reply.created,
    entryAt: (at) => ({
      id: `creply-${community}-${reply.id}`,
      kind: "replies",
      at,
      title: ["Reply in :::{0}", info.handle],
      body: verbatimIfAny(wordsOf(reply)),
      face: { icon: "reply" },
      picture: pictureOf(reply, thumb) ?? pictureOf(mine, thumb),
      target: { to: "communityThread", community, post: mine.id },
      testId: `v4-notif-creply-${community}-${reply.id}`,
    }),
  };
}

/** Whether a post stands on the page of its community. */
function isUp({ parent, removed }: CommunityPost): boolean {
  return !parent && !removed;
}

function wordsOf({ text, title }: CommunityPost): string {
  return titleOrWords({ title, words: text ?? "" });
}

function pictureOf({ community, media, removed }: CommunityPost, testId: string): NotifPicture | undefined {
  // An image wins over a video wherever it stands in the list. A video alone gives no file, just
  // the sign that it is a clip.
  const file = media.find(({ kind }) => kind === "image");
  if (removed) return undefined;
  if (file) return { sealed: { community, file }, isClip: false, testId };
  return media.some(({ kind }) => kind === "video") ? { isClip: true, testId } : undefined;
}
