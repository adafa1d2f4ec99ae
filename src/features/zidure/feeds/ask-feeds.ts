import type { AppState } from "#core/hall.ts";
import type { V4Form } from "#records/zidure/form-limits.ts";
import type { WaveCard } from "#records/zidure/public-post.ts";
import type { Broadcast } from "../ads/broadcast.ts";
import type { Zidure } from "../zidure.ts";
import { type FeedItem, feedKey } from "./feed-item.ts";
import { mergePublic } from "./feed-rows.ts";
import type { WavePage } from "./feeds.ts";

/** How long the feeds are awaited. After that the user sees what has come so far. */
const longestWait = 10_000;
/** With fewer that the user hasn't seen, more is asked for. */
const fewest = 10;
const mostPages = 10;

export interface Found {
  /** Each post once, also when it was reposted. */
  readonly items: readonly FeedItem[];
  /** What somebody pays for to be shown among them. */
  readonly broadcast: Broadcast | undefined;
}

/** What everybody is shown, and what open communities have, as it was last answered. */
export interface LastPages {
  trending?: WavePage;
  open?: Awaited<ReturnType<Zidure["communities"]["reading"]["openFeed"]>>;
}

/**
 * Asks all who may have posts of this form: whom the user follows, everybody, open communities, and the user's own. `take` gets what
 * was found, and once more when somebody answers late. Whoever doesn't answer still has what they had the `last` time. Gives whether
 * anybody has answered in time.
 */
export async function askFeeds(
  { clock, zidure }: AppState,
  form: V4Form,
  last: LastPages,
  take: (found: Found) => void,
): Promise<boolean> {
  const { communities, feeds, follows, refreshes } = zidure;
  const { memberships, reading } = communities;
  // Nobody is asked about those whom the user follows when there are none, so that is no answer.
  const followsAny = follows.attuned.size > 0;
  let answers = 0;
  const sources = Promise.allSettled([
    refreshes.refreshHome().then((refusal) => {
      if (followsAny && refusal === undefined) answers++;
    }),
    unseenOf(zidure, form, (page) => {
      if (page.error !== undefined) return;
      last.trending = page;
      answers++;
    }),
    reading.openFeed(form).then((page) => {
      if (page.error !== undefined) return;
      last.open = page;
      answers++;
    }),
    reading.refreshAll().then((isAnswered) => {
      if (isAnswered) answers++;
    }),
  ]);
  function give(): void {
    const { open, trending } = last;
    const followed = feeds.homeFeed().filter(({ echo }) => echo.kind === "voice");
    const inCommunities = memberships.newestWith(open?.items.map(({ post }) => post));
    // Whom the user doesn't want to read mustn't take the place of a post that they have reposted.
    const lists = [followed, trending?.cards ?? [], inCommunities].map((list: readonly FeedItem[]) =>
      list.filter((item) => zidure.wants(item)),
    );
    take({ items: mergePublic(...lists), broadcast: trending?.broadcast });
  }
  await clock.within(longestWait, () => sources).catch(() => undefined);
  const inTime = answers;
  if (inTime > 0) give();
  void sources.then(() => {
    if (answers > inTime) give();
  });
  return inTime > 0;
}

/** What everybody is shown, as far down as there is something that the user hasn't seen. `take` gets all so far with each page. */
async function unseenOf(zidure: Zidure, form: V4Form, take: (page: WavePage) => void): Promise<void> {
  const { feeds, v4 } = zidure;
  const isNew = (card: WaveCard) => !v4.isSeen(card.echo.id, card.post.id) && zidure.wants(card);
  const first = await feeds.wavesFeed(form);
  take(first);
  const cards = new Map(first.cards.map((card) => [feedKey(card), card]));
  let { next } = first;
  for (let page = 1; next && page < mostPages && [...cards.values()].filter(isNew).length < fewest; page++) {
    const more = await feeds.wavesFeed(form, next);
    const before = cards.size;
    for (const card of more.cards) if (!cards.has(feedKey(card))) cards.set(feedKey(card), card);
    next = cards.size > before ? more.next : undefined;
    if (cards.size > before) take({ ...first, cards: [...cards.values()] });
  }
}
