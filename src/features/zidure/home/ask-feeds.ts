import type { AppState } from "#core/hall.ts";
import type { V4Form } from "#records/zidure/form-limits.ts";
import type { Broadcast } from "../ads/broadcast.ts";
import type { FeedItem } from "./feed-item.ts";
import { mergePublic } from "./feed-rows.ts";

/** After that the user sees what has come so far. */
const longestWait = 10_000;

export interface Found {
  /** Each post once, also when it was reposted. */
  readonly items: readonly FeedItem[];
  /** What somebody pays for to be shown among them. */
  readonly broadcast: Broadcast | undefined;
}

/**
 * Asks all who may have posts of this form: whom the user follows, everybody, open communities, and the user's own. `take` gets what
 * was found, and once more when somebody answers late. Gives whether anybody has answered in time.
 */
export async function askFeeds(
  { clock, zidure }: AppState,
  form: V4Form,
  take: (found: Found) => void,
): Promise<boolean> {
  const { communities, feeds, follows, refreshes } = zidure;
  const { memberships, reading } = communities;
  // Nobody is asked about those whom the user follows when there are none, so that is no answer.
  const followsAny = follows.attuned.size > 0;
  let answers = 0;
  let trending: Awaited<ReturnType<typeof feeds.wavesFeed>> | undefined;
  let open: Awaited<ReturnType<typeof reading.openFeed>> | undefined;
  const sources = Promise.allSettled([
    refreshes.refreshHome().then((refusal) => {
      if (followsAny && refusal === undefined) answers++;
    }),
    feeds.wavesFeed(form).then((page) => {
      trending = page;
      if (page.error === undefined) answers++;
    }),
    reading.openFeed(form).then((page) => {
      open = page;
      if (page.error === undefined) answers++;
    }),
    reading.refreshAll().then((isAnswered) => {
      if (isAnswered) answers++;
    }),
  ]);
  function give(): void {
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
