import { Family } from "#core/family.ts";
import type { CommunityPost } from "#records/zidure/communities/community-post.ts";
import type { WaveCard } from "#records/zidure/public-post.ts";
import { isBlocked } from "../home/feed-rows.ts";
import { type Shelves, shelvesOf } from "./shelves.ts";

/** After that the shelves show what there is so far. */
const longestWait = 10_000;
const nothing: Shelves = { watch: [], read: [] };

/** The long posts of those whom the user follows, and of everybody, as a wide window shows them. */
export class ChapterShelves extends Family {
  shelves = nothing;
  loading = false;
  /** The last time nobody answered, and there is nothing to show. */
  failed = false;
  #isAsked = false;

  override storeClosed(): void {
    this.shelves = nothing;
    this.failed = false;
    this.#isAsked = false;
  }

  /** For the first look at them. */
  begin(): void {
    if (!this.#isAsked) void this.reload();
  }

  async reload(): Promise<void> {
    if (this.loading) return;
    const { clock, storeBoot, zidure } = this.app;
    const { communities, feeds, follows, inbox, refreshes, v4 } = zidure;
    const { memberships, reading } = communities;
    this.#isAsked = true;
    this.loading = true;
    this.failed = false;
    this.app.changed();
    let answered = false;
    let found: readonly WaveCard[] = [];
    let open: readonly CommunityPost[] = [];
    // Nobody is asked about those whom the user follows when there are none, so that is no answer.
    const followsAny = follows.attuned.size > 0;
    const sources = [
      refreshes.refreshHome().then((refusal) => {
        if (followsAny && refusal === undefined) answered = true;
      }),
      feeds.wavesFeed("chapter").then(({ cards, error }) => {
        found = cards;
        if (error === undefined) answered = true;
      }),
      reading.openFeed("chapter").then(({ error, items }) => {
        open = items.map(({ post }) => post);
        if (error === undefined) answered = true;
      }),
      reading.refreshAll().then((anyAnswered) => {
        if (anyAnswered) answered = true;
      }),
    ];
    await clock.within(longestWait, () => Promise.allSettled(sources)).catch(() => undefined);
    this.loading = false;
    if (!storeBoot.isOpen) return;
    const { read, watch } = this.shelves;
    // When nobody answered, what is there stays.
    if (answered || read.length + watch.length === 0) {
      const followed = feeds.homeFeed().filter(({ echo }) => echo.kind === "voice");
      const wanted = [...followed, ...found].filter((card) => !isBlocked(card, inbox.blockedEchoKeys));
      this.shelves = shelvesOf(wanted, v4, memberships.newestWith(open));
    }
    this.failed = !answered && this.shelves.read.length + this.shelves.watch.length === 0;
    this.app.changed();
  }
}
