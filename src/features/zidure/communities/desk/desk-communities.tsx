/*
 * Shows the newest posts from all the user's communities as one feed, with ways to load them
 * again. Posts and memberships are read from app state, so what arrives late still appears without
 * another reload. `reload` only asks for news and steers `loading`; it runs each time the tab
 * comes to the front, and from the button and the pull. Without posts, the page either waits or
 * says that there is nothing, depending on `loading` and `isAnswered`.
 */
import { useEffect, useMemo, useState } from "react";
import { Membership } from "#records/zidure/communities/membership.ts";
import { useApp, useAppState } from "#ui/app-scope.tsx";
import { attempt } from "#ui/attempt.ts";
import { RowsInSight } from "#ui/lists/rows-in-sight.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { PageScaffold } from "#ui/page-scaffold.tsx";
import { V4Band } from "../../elements/forms/rules.tsx";
import { V4Pull, V4RefreshButton } from "../../elements/pages/refreshing.tsx";
import { V4Empty } from "../../elements/pages/v4-empty.tsx";
import { Waiting } from "../../elements/pages/waiting.tsx";
import { feedKey } from "../../feeds/feed-item.ts";
import { FeedPost, tonesOf } from "../../feeds/feed-post.tsx";
import { useDesk } from "../../front/desk.ts";
import { DeskHeader } from "../../front/desk-header.tsx";
import { useTabInFront } from "../../front/use-tab-in-front.ts";
import { publicTabs } from "../../front/zidure-front.ts";
import { V4CommunitiesButton } from "../lists/communities-button.tsx";
import styles from "./desk.module.css";

/** How long the button waits for an answer. After that it can be pressed again, and what comes later still counts. */
const longestWait = 10_000;

/** What is new in the user's communities, in a wide window. */
export function V4DeskCommunities() {
  const here = usePlace();
  const { clock, zidure } = useAppState();
  const { memberships, reading } = zidure.communities;
  const { hasPanels } = useDesk();
  // True from the start, so the first drawing shows the waiting state and not "No communities yet"
  // before anything was asked.
  const [loading, setLoading] = useState(true);
  const posts = useApp(() => memberships.newestWith());
  // Looked up below by the post object itself, so the tones must be made from the same list that
  // is drawn.
  const tones = useMemo(() => tonesOf(posts), [posts]);
  // Tells an empty answer from none at all. If ten seconds pass in silence, `loading` ends but
  // this stays false, and the page goes on waiting instead of claiming that nothing was posted.
  const isAnswered = useApp(() => reading.hasFetchedAll);
  const isMember = useApp(() => [...memberships.mine.values()].some(Membership.isActive));

  async function reload(): Promise<void> {
    setLoading(true);
    // A failure is swallowed here so that the next line is always reached; otherwise the button
    // would stay busy for good.
    await clock.within(longestWait, () => reading.refreshAll()).catch(() => false);
    setLoading(false);
  }
  const isOpened = useTabInFront();
  // biome-ignore lint/correctness/useExhaustiveDependencies: each time that the tab is opened
  useEffect(() => {
    // Runs only on the change to being in front, not when the tab is left.
    if (isOpened) void attempt(here, reload);
  }, [isOpened]);

  // Shared by the button and the pull, so both show the same wait.
  const refresh = { busy: loading, onRefresh: () => void reload() };
  const bar = (
    <DeskHeader name="v4-communities" hint="Search communities">
      <V4RefreshButton {...refresh} />
      {!hasPanels && <V4CommunitiesButton />}
    </DeskHeader>
  );
  return (
    <PageScaffold appBar={bar}>
      <V4Pull {...refresh} />
      <V4Band />
      {posts.length > 0 ? (
        <div className={styles.posts} data-testid="v4-communities-feed">
          <RowsInSight name="Communities" items={posts} keyOf={feedKey}>
            {(post, tabIndex) => (
              <>
                <FeedPost item={post} tone={tones.get(post)} showJoin={false} tabIndex={tabIndex} />
                <V4Band />
              </>
            )}
          </RowsInSight>
        </div>
      ) : loading || !isAnswered ? (
        <Waiting busy={loading} />
      ) : (
        <V4Empty
          icon="groups"
          title={isMember ? "Nothing posted yet" : "No communities yet"}
          text={
            isMember
              ? "What is posted in your communities shows here, newest first."
              : "Join a community and what is posted in it shows here, newest first."
          }
          action={{ label: "Find a community", run: () => zidure.front.select(publicTabs.search) }}
          testId="v4-communities-none"
        />
      )}
    </PageScaffold>
  );
}
