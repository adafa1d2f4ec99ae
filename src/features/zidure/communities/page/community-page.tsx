/*
 * Draws a community as one scrolling page: bar, header, and below them either a notice that the
 * posts are locked or the posts themselves. A single view from `useCommunity` is handed to these
 * parts, so they agree on loading, lock and membership, and its `reload` is what the refresh
 * controls call. The posts sit in a membership record that is changed in place, so the list
 * watches revision numbers to know when to build its rows again. When a link has named a post, its
 * thread is opened once the first load is over.
 */
import { useEffect, useMemo, useRef } from "react";
import type { PageProps } from "#core/pages.ts";
import { revOf } from "#records/zidure/communities/changing-record.ts";
import { CommunityInfo } from "#records/zidure/communities/community-info.ts";
import type { CommunityPost } from "#records/zidure/communities/community-post.ts";
import { Membership } from "#records/zidure/communities/membership.ts";
import { VelmuraAppBar } from "#ui/app-bar.tsx";
import { useApp } from "#ui/app-scope.tsx";
import { attempt } from "#ui/attempt.ts";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { ProgressRing } from "#ui/elements/progress-ring.tsx";
import { RowsInSight } from "#ui/lists/rows-in-sight.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { PageScaffold } from "#ui/page-scaffold.tsx";
import { Text } from "#ui/text/text.tsx";
import { v4MarkTones } from "../../avatars/marks.ts";
import { openV4Composer } from "../../composer/open-composer.ts";
import { V4Band } from "../../elements/forms/rules.tsx";
import { V4PostFab } from "../../elements/forms/v4-buttons.tsx";
import { V4Pull, V4RefreshButton } from "../../elements/pages/refreshing.tsx";
import { V4Empty } from "../../elements/pages/v4-empty.tsx";
import type { KnownCommunity } from "../../front/ways.ts";
import { V4CommunityPost } from "../cards/community-post.tsx";
import { CommunityGone } from "../elements/community-gone.tsx";
import { ShowOlder } from "../elements/show-older.tsx";
import styles from "./community-page.module.css";
import { PageBar } from "./page-bar.tsx";
import { CommunityHeader } from "./page-header.tsx";
import { type CommunityView, useCommunity } from "./use-community.ts";

interface CommunityPageProps extends KnownCommunity {
  community: string;
}

/** A community: read, joined, left and run from here. */
export function CommunityPage({ community, close, ...known }: CommunityPageProps & PageProps) {
  // `known` is what the caller had at hand: the invite, the info and the post of a link are read
  // from it below. `close` is taken out above so that it doesn't travel along.
  const view = useCommunity(community, known);
  const { info, loading, problem, reading } = view;
  const here = usePlace();
  useOpenedPost(view, known.post);
  // Shared by the pull and the button of the plain app bar, so both show the same busy state and
  // start the same reload.
  const refresh = { busy: loading, onRefresh: () => void attempt(here, view.reload) };
  const write = () => openV4Composer(here, { communityId: community, lockCommunity: false });
  // `PageBar` and the header need the info, so until it is here a plain bar stands in. It keeps
  // the refresh button, with which a failed load can be tried again.
  if (!info)
    return (
      <PageScaffold appBar={<VelmuraAppBar actions={<V4RefreshButton {...refresh} />} />}>
        <V4Pull {...refresh} />
        {loading ? (
          <div className={styles.waiting}>
            <ProgressRing size={28} label="Loading…" />
          </div>
        ) : (
          <CommunityGone problem={problem} />
        )}
      </PageScaffold>
    );
  // `PageBar` looks upwards for the `data-scrolls` mark to follow the scrolling, so it has to stay
  // inside that element.
  return (
    <div className={styles.page} data-testid="v4-community-page">
      <main className={styles.scroller} data-scrolls>
        <V4Pull {...refresh} />
        <PageBar info={info} view={view} />
        <CommunityHeader info={info} invite={known.invite ?? ""} found={known.info} view={view} />
        <V4Band />
        {view.locked ? <Locked /> : <Posts view={view} reading={reading} />}
      </main>
      {view.reads && <V4PostFab onTap={() => attempt(here, write)} testId="v4-c-compose" />}
    </div>
  );
}

/** Opens the post to which a link has led, once it is there. */
function useOpenedPost({ info, loading, locked }: CommunityView, post: string | undefined): void {
  const here = usePlace();
  // Kept in a ref, as changing it needn't draw anything. It outlives reloads, so a refresh doesn't
  // open the thread a second time.
  const opened = useRef(false);
  useEffect(() => {
    if (loading || !info || !post || opened.current) return;
    // Set before the lookup begins: the effect can run again while the post is being fetched, and
    // would otherwise open the thread twice. A locked community uses up the one try too, so
    // joining later doesn't make the page jump.
    opened.current = true;
    if (locked) return;
    const { communities, ways } = here.app.zidure;
    void communities.reading.communityPost(info.id, post).then((found) => {
      // The user may have left the page during the lookup, and then no thread may open over
      // wherever they are now. A post that isn't found leaves them on this page.
      if (found && !here.gone) void ways.openCommunityThread(here, info.id, post);
    });
  }, [here, info, loading, locked, post]);
}

function Locked() {
  return (
    <div className={styles.locked} data-testid="v4-c-locked">
      <Icon name="lock" size={72} />
      <Text as="p">Posts are locked. Join this community to view and participate in discussions.</Text>
    </div>
  );
}

/**
 * The spinner and the problem take the place of the list just while there are no rows. Posts
 * already here therefore stay in view during a refresh, or after one that failed.
 */
function Posts({ view, reading }: { view: CommunityView; reading: Membership | undefined }) {
  const here = usePlace();
  const { loading, problem } = view;
  // Joins both revisions into one string, so a step in either changes it: "4 17" becomes "4 18"
  // when a post arrives. The membership itself stays the same object and would not show the
  // change.
  const rev = useApp(() => reading && `${reading.rev} ${revOf(reading.posts)}`);
  const wanted = useApp(({ zidure }) => reading?.posts.filter((post) => zidure.wants(post)) ?? []);
  // biome-ignore lint/correctness/useExhaustiveDependencies: posts are changed in place
  const rows = useMemo(() => (reading ? rowsOf(reading, wanted) : []), [reading, rev, wanted]);
  if (rows.length === 0 && loading)
    return (
      <div className={styles.waiting}>
        <ProgressRing size={28} label="Loading…" />
      </div>
    );
  if (rows.length === 0 && problem)
    return (
      <Text as="p" role="alert" className={styles.problem}>
        {problem}
      </Text>
    );
  // All that is here may be by somebody whom the user has muted or blocked.
  if (!reading || (rows.length === 0 && !here.app.zidure.communities.reading.hasOlder(reading))) {
    // Reached without rows when nothing older is left to load. If there is more, the empty list is
    // drawn after all, so that `ShowOlder` below it can offer the rest.
    return <V4Empty icon="forum" title="Nothing here yet" text={whyEmpty(view)} />;
  }
  return (
    <>
      <RowsInSight name="Posts" items={rows} keyOf={({ post }) => post.id}>
        {({ pinned, post, tone }, tabIndex) => (
          <>
            <V4CommunityPost
              membership={reading}
              showJoin={false}
              onComment={() => void here.app.zidure.ways.openCommunityThread(here, reading.id, post.id)}
              pinned={pinned}
              post={post}
              tabIndex={tabIndex}
              tone={tone}
            />
            <V4Band />
          </>
        )}
      </RowsInSight>
      <ShowOlder membership={reading} />
    </>
  );
}

/**
 * The order of the answers matters: whoever can't read is told no more than that there are no
 * posts, and sealed posts come before the invitation to be the first, which would be untrue with
 * posts there.
 */
function whyEmpty({ info, reading, reads }: CommunityView): string {
  if (!reads) return "No posts yet.";
  // Whoever comes in gets the present key, and none of those before.
  const isSealed = reading?.posts.some(({ epoch, removed }) => !removed && !reading.keys.has(epoch));
  // One post is enough: with a key for epoch 2 alone, a post of epoch 1 that hasn't been removed
  // counts as sealed.
  if (isSealed) return "You can read what is posted from now on.";
  return info && CommunityInfo.isHidden(info)
    ? "Be the first to post. Only members can read it."
    : "Be the first to post. Anyone can read posts here.";
}

interface Row {
  readonly post: CommunityPost;
  readonly pinned: boolean;
  /**
   * Taken by position from the tones of the whole list, hence possibly undefined.
   */
  readonly tone: number | undefined;
}

/**
 * What is pinned, in its order, and then the rest, the newest first. Only the staff sees what doesn't open although its key is here: they
 * can remove it.
 */
function rowsOf(membership: Membership, wanted: readonly CommunityPost[]): Row[] {
  const { info, keys } = membership;
  const isStaff = Membership.isStaff(membership);
  // Comments, which have a parent, and removed posts drop out first. Then a post without readable
  // text goes, unless a staff member holds its key. The filters make a new array, so sorting it
  // leaves the order of `wanted` alone.
  const kept = wanted
    .filter(({ parent, removed }) => !parent && !removed)
    .filter(({ epoch, text }) => text !== undefined || (isStaff && keys.has(epoch)))
    .sort((one, other) => other.created - one.created);
  // Looks the pins up among the kept posts, so a pin whose post is removed, muted or not loaded
  // yet simply yields no row.
  const pinned = info.pins.flatMap((pin) => kept.find(({ id }) => id === pin) ?? []);
  // A set keeps the first place of whatever occurs twice, so a pinned post stays in front and
  // isn't repeated: pins [a] and kept [c, b, a] give [a, c, b].
  const listed = [...new Set([...pinned, ...kept])];
  const tones = v4MarkTones(listed.map(({ id }) => id));
  // The pinned posts fill the first places, so the position alone tells them apart. In the example
  // above, place 0 is pinned and places 1 and 2 are not. This counts on an id standing in
  // `info.pins` once.
  return listed.map((post, at) => ({ post, pinned: at < pinned.length, tone: tones[at] }));
}
