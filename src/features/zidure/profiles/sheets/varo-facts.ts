/*
 * Reduces both kinds of Varo to the same two shapes, a look and a set of counts, so that the sheet
 * can draw them alike. Private counts are read from the message store and arrive later; public
 * ones are worked out at once from the record and the posts held in memory. The last two functions
 * turn a time and a review setting into words.
 */
import { day, hour } from "#core/durations.ts";
import type { AppState } from "#core/hall.ts";
import type { Conversation } from "#records/conversation.ts";
import { type Group, isAdmin } from "#records/group.ts";
import { PublicEcho } from "#records/zidure/public-echo.ts";
import type { Words } from "#ui/language/lang.ts";
import { amplified } from "../../private-varos/private-varos.ts";

/**
 * In both kinds, today covers the last 24 hours rather than the calendar day.
 */
export interface VaroStats {
  readonly likes: number;
  readonly posts: number;
  readonly replies: number;
  readonly today: number;
  /** When it began, and when somebody last posted. */
  readonly first: number | undefined;
  /**
   * Undefined where there is no post to date it by, which the sheet tells as "none yet".
   */
  readonly last: number | undefined;
}

/** What its sheet shows of a Varo, whichever kind it is. */
export interface VaroLook {
  readonly name: string;
  readonly title: string;
  readonly blurb: string;
  readonly topics: readonly string[];
  /** The user runs it, or helps to. */
  readonly conducts: boolean;
  readonly moderates: boolean;
  readonly ended: boolean;
  readonly reach: number;
  readonly myTag: string | undefined;
}

/**
 * A conversation whose group is certain to be there, so the functions below need not check for it.
 */
export type PrivateVaro = Conversation & { group: Group };

export function privateLook({ relayAccountId: me, zidure }: AppState, { group }: PrivateVaro): VaroLook {
  // Group admins count as both conductor and moderator; a public Varo keeps the two roles apart.
  const conducts = isAdmin(group, me);
  return {
    name: `:::${group.echo?.hd ?? ""}`,
    title: group.name,
    blurb: group.description,
    topics: group.echo?.tp ?? [],
    conducts,
    moderates: conducts,
    ended: group.ended,
    reach: group.members.length,
    myTag: zidure.privateVaros.echoTagFor(group.id) || undefined,
  };
}

/**
 * Roles and the user's tag come from the app's state, the rest from the record itself.
 */
export function publicLook({ zidure }: AppState, echo: PublicEcho): VaroLook {
  return {
    name: PublicEcho.display(echo),
    title: echo.title,
    blurb: echo.blurb,
    topics: echo.topics,
    conducts: zidure.activity.isConductorOf(echo),
    moderates: zidure.activity.isModOf(echo),
    ended: echo.closed,
    reach: echo.reach,
    myTag: zidure.keys.myTagIn(echo.id),
  };
}

export async function privateStats({ clock, messageStore }: AppState, chat: string): Promise<VaroStats> {
  // The third argument is the start of the 24 hours that recent counts.
  const found = await messageStore.varoStats(chat, amplified, clock.now() - day);
  const { amplitude: likes, first, last, posts, recent: today, replies } = found;
  // The store's names are mapped to those of VaroStats, and a null time becomes undefined, the one
  // empty value the sheet checks for.
  return { likes, posts, replies, today, first: first ?? undefined, last: last ?? undefined };
}

export function publicStats({ clock, zidure }: AppState, echo: PublicEcho): VaroStats {
  const times = { first: PublicEcho.createdAt(echo), last: echo.lastPostMs };
  const held = zidure.posts.publicPosts.get(echo.id);
  // Without held posts, the record's own total still gives a number of posts, while likes, replies
  // and today stay at 0 because nothing here can be counted.
  if (!held) return { likes: 0, posts: echo.posts, replies: 0, today: 0, ...times };
  // Removed posts are left out before any counting, so they add neither likes nor replies.
  const posts = held.filter(({ removed }) => !removed);
  // Posts and replies both count towards today. With 5 posts and 2 replies held, of which one each
  // is from the last day, the result is 5, 2 and 2.
  const since = clock.now() - day;
  return {
    likes: posts.reduce((sum, { amp }) => sum + amp, 0),
    posts: posts.filter(({ parent }) => !parent).length,
    replies: posts.filter(({ parent }) => parent).length,
    today: posts.filter(({ created }) => created > since).length,
    ...times,
  };
}

/** How long ago something began. */
export function ageOf(at: number | undefined, now: number): Words {
  if (at === undefined) return "—";
  // Rounding down keeps an age from being told too early: 23 hours give 0 days and fall through to
  // the hours.
  const days = Math.floor((now - at) / day);
  const hours = Math.floor((now - at) / hour);
  // The largest unit that fits wins, so the order of these checks matters. 400 days give 1 year,
  // 364 days give 12 months, and 59 days give 1 month.
  if (days >= 365) return ["{0} y ago", Math.floor(days / 365)];
  if (days >= 30) return ["{0} mo ago", Math.floor(days / 30)];
  if (days >= 1) return ["{0} d ago", days];
  // Less than an hour lands here, and so does a time later than now, whose hours come out
  // negative.
  return hours >= 1 ? ["{0} h ago", hours] : "just now";
}

/** Who waits for a moderator before a post is shown. */
export function reviewLabel(review: string): string {
  if (review === "open") return "Open — every post is live at once";
  // Any setting other than "open" and "all" is told as newcomers waiting.
  return review === "all" ? "Everyone waits" : "Newcomers wait";
}
