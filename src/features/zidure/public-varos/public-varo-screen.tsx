/*
 * Shows one followed echo: its title and actions on top, its threads in the middle, and at the
 * foot either the field for a new post or a line that says why there is none. The screen holds the
 * sort order and whether the last load failed, and hands both down to the list. Posts don't pass
 * through it: a refresh loads them into the shared posts state, from which the list reads them by
 * id. Opening an echo marks it as seen and as the one in view, and leaving takes the latter back.
 */
import { useEffect, useMemo, useState } from "react";
import type { PageProps } from "#core/pages.ts";
import { PublicEcho } from "#records/zidure/public-echo.ts";
import { VelmuraAppBar } from "#ui/app-bar.tsx";
import { useApp, useAppState } from "#ui/app-scope.tsx";
import { BrandProgressBar } from "#ui/brand/brand-progress-bar.tsx";
import { IconButton } from "#ui/elements/buttons/icon-button.tsx";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { RowsInSight } from "#ui/lists/rows-in-sight.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { PageScaffold } from "#ui/page-scaffold.tsx";
import { IconOrb } from "#ui/settings/icon-orb.tsx";
import { Text } from "#ui/text/text.tsx";
import { useAction } from "#ui/use-action.ts";
import { EchoAvatar } from "../avatars/echo-avatar.tsx";
import { useRefresh, V4Pull } from "../elements/pages/refreshing.tsx";
import { useEchoInFront } from "../front/use-echo-in-front.ts";
import varo from "../private-varos/private-varos.module.css";
import { PostBar } from "./post-bar.tsx";
import styles from "./public-varos.module.css";
import { topPostsOf } from "./top-posts.ts";
import { VaroMenu } from "./varo-menu.tsx";
import { VaroPost } from "./varo-post.tsx";

/** What the user follows in public: its threads, a field for whoever may post there, and what its moderators do. */
export function PublicVaroScreen({ id, close }: { id: string } & PageProps) {
  const { zidure } = useAppState();
  const here = usePlace();
  const { posts } = zidure;
  // Undefined once the echo is no longer among those followed, which may happen while the screen
  // is open. The screen then falls back to a short message.
  const echo = useApp(({ zidure }) => zidure.follows.attuned.get(id));
  const isFollowed = echo !== undefined;
  const [newestFirst, setNewestFirst] = useState(false);
  const [failed, setFailed] = useState(false);
  // loadPublicPosts resolves to undefined when it went well and to something else when it didn't.
  // A later load that succeeds therefore clears the failure.
  const refresh = useAction(async () => setFailed((await posts.loadPublicPosts(id)) !== undefined));
  const refreshAll = useRefresh({ busy: refresh.busy, onRefresh: refresh.run });
  // biome-ignore lint/correctness/useExhaustiveDependencies: once for each echo that is opened
  useEffect(() => {
    // The effect hangs on isFollowed and not on the echo itself, so a changed record, such as a
    // new title, doesn't load everything again.
    if (!isFollowed) return;
    posts.viewingEcho = id;
    // Marked twice: now for the posts that are already here, and after the load for those that it
    // brought. The second is skipped if the user has left by then, as they didn't see them.
    posts.markPublicSeen(id);
    void refresh.run().then(() => here.gone || posts.markPublicSeen(id));
    return () => {
      // Another echo may have put its own id here in the meantime, and clearing without this check
      // would wipe it.
      if (posts.viewingEcho === id) posts.viewingEcho = undefined;
    };
  }, [id, isFollowed, posts]);
  useEchoInFront(id);

  // This return has to stay below the hooks, since React needs them to run in the same order on
  // every render.
  if (!echo)
    return (
      <PageScaffold appBar={<VelmuraAppBar />}>
        <Text as="p" className={varo.gone}>
          This is no longer on this device.
        </Text>
      </PageScaffold>
    );
  const title = (
    <button
      type="button"
      className={`${varo.title} ${styles.about}`}
      data-testid="varo-about"
      onClick={() => void zidure.ways.showEcho(here, { echo: id })}
    >
      <EchoAvatar echo={echo} size={34} />
      <span className={varo.names}>
        <span className={styles.name}>
          <Text verbatim maxLines={1} className={varo.handle}>
            {PublicEcho.display(echo)}
          </Text>
          <Icon name="public" size={14} />
        </span>
        <Text verbatim maxLines={1} className={varo.name}>
          {echo.title}
        </Text>
      </span>
    </button>
  );
  // The icon and label tell the order that is in force, and a tap switches to the other one.
  const actions = (
    <>
      <IconButton
        icon={newestFirst ? "schedule" : "trendingUp"}
        size={24}
        label={
          newestFirst ? "Sorted by newest — tap for most liked" : "Sorted by most liked — tap for newest"
        }
        data-testid="varo-sort"
        onClick={() => setNewestFirst(!newestFirst)}
      />
      <VaroMenu echo={echo} onRefresh={refreshAll} onUnfollowed={() => close()} />
    </>
  );
  return (
    <PageScaffold
      appBar={<VelmuraAppBar tall title={title} actions={actions} />}
      bottomBar={<Foot echo={echo} />}
    >
      <div className={styles.loading}>{refresh.busy && <BrandProgressBar height={2} label="Loading…" />}</div>
      <V4Pull busy={refresh.busy} onRefresh={refresh.run} />
      <Threads echo={echo} newestFirst={newestFirst} failed={failed} />
    </PageScaffold>
  );
}

interface ThreadsProps {
  echo: PublicEcho;
  newestFirst: boolean;
  /** They couldn't be fetched. */
  failed: boolean;
}

function Threads({ echo, newestFirst, failed }: ThreadsProps) {
  const { connection } = useAppState();
  // Taken out of the echo so that the memo below depends on the number. A new echo object with the
  // same half-life then doesn't sort the threads again.
  const { halfLifeDays, id } = echo;
  // Posts by blocked authors go before the threads are built, so they aren't counted as replies
  // either, and what hangs below them no longer counts towards the thread.
  const posts = useApp(({ zidure }) =>
    zidure.posts.of(id).filter((post) => !zidure.inbox.blocksAuthor(post)),
  );
  const moderates = useApp(({ zidure }) => zidure.activity.isModOf(echo));
  // A like moves nothing from under the finger: they are put in order when the posts are fetched.
  const tops = useMemo(
    () => topPostsOf({ halfLifeDays }, posts, { newestFirst, now: connection.toldByRelay }),
    [connection, halfLifeDays, newestFirst, posts],
  );
  // Also reached when there are posts but none heads a thread, for instance when all of them are
  // by blocked authors. A failed load is told only here: threads that are already present stay on
  // screen without a word about it.
  if (tops.length === 0)
    return (
      <div className={varo.empty}>
        <IconOrb name="public" size={56} />
        {echo.blurb ? (
          <Text verbatim as="p">
            {echo.blurb}
          </Text>
        ) : (
          <Text as="p">Quiet so far.</Text>
        )}
        <Text as="p" className={varo.hint}>
          {failed ? "Could not load — pull to retry." : "The first post will appear here."}
        </Text>
      </div>
    );
  return (
    <div className={varo.posts}>
      <RowsInSight name="Posts" items={tops} keyOf={({ post }) => post.id}>
        {(top) => <VaroPost echo={echo} top={top} moderates={moderates} />}
      </RowsInSight>
    </div>
  );
}

function Foot({ echo }: { echo: PublicEcho }) {
  const isMine = useApp(({ zidure }) => zidure.profile.isMyVoice(echo));
  // Comes before the question of who may post, so a closed echo is read-only for its owner as
  // well.
  if (echo.closed)
    return (
      <Text as="p" className={varo.closed} data-testid="varo-closed">
        This is closed — read-only now.
      </Text>
    );
  // An echo of the kind "voice" takes new posts from its owner alone. For any other kind, whoever
  // sees it gets the field.
  if (echo.kind === "voice" && !isMine)
    return (
      <Text as="p" className={varo.closed} slots={[PublicEcho.display(echo)]} data-testid="voice-only-line">
        {"Only {0} posts here. Open a post to reply."}
      </Text>
    );
  return <PostBar echo={echo} isMine={isMine} />;
}
