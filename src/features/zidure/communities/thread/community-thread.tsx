/*
 * Shows one post of a community on top of its direct replies, and refreshes that thread through
 * reading.refreshThread. What is drawn comes from the shared membership record, while the answer
 * of the refresh only decides between waiting, an empty thread and a community that can't be
 * shown. The record's posts take two paths: the root is looked up among all of them, the replies
 * only among those that zidure.wants lets through. rowsOf joins both into the rows of the list.
 */
import { useMemo, useState } from "react";
import type { PageProps } from "#core/pages.ts";
import { revOf } from "#records/zidure/communities/changing-record.ts";
import { CommunityInfo } from "#records/zidure/communities/community-info.ts";
import type { CommunityPost } from "#records/zidure/communities/community-post.ts";
import { useApp, useAppState } from "#ui/app-scope.tsx";
import { attempt } from "#ui/attempt.ts";
import { BackButton } from "#ui/elements/buttons/back-button.tsx";
import { RowsInSight } from "#ui/lists/rows-in-sight.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { MenuButton } from "#ui/over/popups/menu-button.tsx";
import { PageScaffold } from "#ui/page-scaffold.tsx";
import { Text } from "#ui/text/text.tsx";
import { v4MarkTones } from "../../avatars/marks.ts";
import { openV4Composer } from "../../composer/open-composer.ts";
import { V4Band } from "../../elements/forms/rules.tsx";
import { V4ReplyFab } from "../../elements/forms/v4-buttons.tsx";
import { V4HomeMark } from "../../elements/pages/home-mark.tsx";
import { useFresh } from "../../elements/pages/use-fresh.ts";
import { V4Empty } from "../../elements/pages/v4-empty.tsx";
import { Waiting } from "../../elements/pages/waiting.tsx";
import { V4CommunityPost } from "../cards/community-post.tsx";
import { v4CommunityPostAct, v4CommunityPostItems } from "../cards/post-menu.ts";
import { CommunityGone } from "../elements/community-gone.tsx";
import styles from "./thread.module.css";

/**
 * post is an id and may be that of a reply, which then stands at the top of its own thread.
 */
interface CommunityThreadProps {
  community: string;
  post: string;
}

/** A post of a community with its direct replies. Those to a reply are in the thread of that reply. */
export function CommunityThread({ community, post, close }: CommunityThreadProps & PageProps) {
  const app = useAppState();
  const here = usePlace();
  const { reading } = app.zidure.communities;
  const { membership, posts, rev } = useApp(({ zidure }) => {
    const membership = zidure.communities.memberships.readingOf(community);
    const posts = membership?.posts;
    // posts can be the same array after one of its entries has changed. rev lets the memo of the
    // rows notice that.
    return { membership, posts, rev: revOf(posts ?? []) };
  });
  // Decides on the reply button alone. Whoever doesn't read as a member can still see the thread.
  const reads = useApp(({ zidure }) => zidure.communities.memberships.readsAsMember(community));
  // Nothing until the refresh has ended, which the page shows as busy. After that, problem tells
  // whether it failed.
  const answer = useFresh(() => reading.refreshThread(community, post));

  const isRoot = ({ id }: CommunityPost) => id === post;
  // While somebody reads it, it doesn't vanish with a refresh.
  const [opened] = useState(() => posts?.find(isRoot));
  // The present record wins over the one kept from the first render, so changes to the post still
  // show. If the post wasn't held at first render, there is nothing to fall back on, and root
  // stays empty until the post arrives.
  const root = posts?.find(isRoot) ?? opened;
  // Only the replies are taken from this list. The root is looked up in posts instead, so blocking
  // its author removes their replies but not the post being read.
  const wanted = useApp(({ zidure }) => posts?.filter((one) => zidure.wants(one)) ?? []);
  // biome-ignore lint/correctness/useExhaustiveDependencies: posts are changed in place
  const rows = useMemo(() => rowsOf(wanted, root), [root, rev, wanted]);

  const bar = (
    <div className={styles.bar}>
      <BackButton data-testid="v4-thread-back" onClick={() => close()} />
      <Text verbatim as="h1" maxLines={1} className={styles.title}>
        {membership ? CommunityInfo.display(membership.info) : ""}
      </Text>
      {membership && root && (
        <MenuButton
          icon="moreHoriz"
          size={24}
          entries={() => v4CommunityPostItems(app, membership, root)}
          onChosen={async (chosen) => {
            // Closes the thread only when the chosen action says so by its result; after the
            // others the page stays.
            if (await v4CommunityPostAct(here, membership, root, chosen)) close();
          }}
          testId="v4-thread-more"
        />
      )}
      <V4HomeMark testId="v4-thread-home" />
    </div>
  );
  // The answer goes to the post the page was opened for, not to one of the replies below it.
  const reply = () => openV4Composer(here, { communityId: community, parent: post });
  // Fewer than two rows means that no reply is there to show. "No comments yet" then needs a
  // refresh that succeeded, because after a failure nobody knows whether there are replies;
  // Waiting stands there instead, no longer busy. Without a membership, CommunityGone also waits
  // for the answer, or it would flash up during each first load.
  return (
    <div className={styles.whole}>
      <PageScaffold appBar={bar}>
        <div className={styles.page} data-testid="v4-thread-page">
          {membership && (
            <RowsInSight name="Replies" items={rows} keyOf={({ post }) => post.id}>
              {({ post: shown, tone }, tabIndex) => (
                <>
                  <V4CommunityPost
                    membership={membership}
                    post={shown}
                    showJoin={false}
                    tone={tone}
                    tabIndex={tabIndex}
                  />
                  <V4Band />
                </>
              )}
            </RowsInSight>
          )}
          {membership
            ? rows.length < 2 &&
              (!answer || answer.problem ? (
                <Waiting busy={!answer} />
              ) : (
                <V4Empty icon="chatBubbleOutline" title="No comments yet" text="Start the conversation." />
              ))
            : answer && <CommunityGone problem={answer.problem} />}
        </div>
      </PageScaffold>
      {reads && root && <V4ReplyFab onTap={() => attempt(here, reply)} testId="v4-thread-reply" />}
    </div>
  );
}

/**
 * One line of the list: a post with the tone worked out for its place among its neighbours.
 */
interface Row {
  readonly post: CommunityPost;
  readonly tone: number | undefined;
}

/** The post, and what answers it, the oldest first. No two neighbours have the same colours. */
function rowsOf(posts: readonly CommunityPost[], root: CommunityPost | undefined): Row[] {
  // Without the root there are no rows, even if replies to it are held.
  if (!root) return [];
  // The filter copies, so sorting in place doesn't reorder the shared posts. With root "p1",
  // replies made at 30 and 10 and an answer to one of those, the rows are "p1", 10, 30.
  const replies = posts.filter(({ parent, removed }) => parent === root.id && !removed);
  replies.sort((one, other) => one.created - other.created);
  // The root is put first without a look at removed or at its date, so it keeps its place whatever
  // happens to it.
  const rows = [root, ...replies];
  // Worked out after sorting and with the root included, since tones depend on who stands next to
  // whom. Both arrays share their index.
  const tones = v4MarkTones(rows.map(({ id }) => id));
  return rows.map((post, at) => ({ post, tone: tones[at] }));
}
