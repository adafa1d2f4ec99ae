import { type ReactNode, useCallback, useLayoutEffect, useMemo, useState } from "react";
import { revOf } from "#records/zidure/communities/changing-record.ts";
import { Membership } from "#records/zidure/communities/membership.ts";
import type { PublicEcho } from "#records/zidure/public-echo.ts";
import type { WaveCard } from "#records/zidure/public-post.ts";
import { useApp, useAppState } from "#ui/app-scope.tsx";
import { ScallopFrame } from "#ui/avatars/scallop.tsx";
import { VelmuraButton } from "#ui/elements/buttons/buttons.tsx";
import { IconButton } from "#ui/elements/buttons/icon-button.tsx";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { PageScaffold } from "#ui/page-scaffold.tsx";
import { VelmuraSearchField } from "#ui/text/search-field.tsx";
import { Text } from "#ui/text/text.tsx";
import { useAction } from "#ui/use-action.ts";
import { VoiceAvatar } from "../../avatars/voice-avatar.tsx";
import { showCreateCommunity } from "../../communities/founding/show-create-community.ts";
import { V4Tabs } from "../../elements/forms/choosers.tsx";
import { V4Band } from "../../elements/forms/rules.tsx";
import { V4HomeMark } from "../../elements/pages/home-mark.tsx";
import { V4Pull, V4RefreshButton } from "../../elements/pages/refreshing.tsx";
import { V4Empty } from "../../elements/pages/v4-empty.tsx";
import { Waiting } from "../../elements/pages/waiting.tsx";
import { openV4Focus } from "../../saved/open-focus.ts";
import { isMoving } from "../../service/refusal-texts.ts";
import { EchoMarkdown } from "../../text/echo-markdown.tsx";
import { V4FollowCounts } from "../following/follow-counts.tsx";
import { showCreateHandle } from "../handle/show-create-handle.ts";
import { holds } from "./holds.ts";
import styles from "./profile.module.css";
import { communityRow, type ProfileRow, ProfileRows, postTabs, publicRow, tabOf } from "./profile-rows.tsx";
import { shareEchoProfile } from "./share-profile.ts";

interface V4ProfileProps {
  /** What leads on from here, such as the menu. */
  leading?: ReactNode;
  /** What stands on the user's picture. */
  onFace?: ReactNode;
}

/** The user's own @handle, and what they have posted in public and in their communities. */
export function V4Profile({ leading, onFace }: V4ProfileProps) {
  const here = usePlace();
  // Nothing reads `shown`. It joins fields of the voice into one string, so that the selected
  // value differs when one of them changes, even where the voice is still the same object.
  const { voice } = useApp(({ zidure }) => {
    const voice = zidure.profile.myVoice;
    return { voice, shown: voice && [voice.title, voice.blurb, voice.posts, voice.avatar, voice.pav].join() };
  });
  const moving = useApp(({ zidure }) => zidure.profile.voiceMove !== undefined);
  const [tab, setTab] = useState(0);
  // Undefined means that the search field is closed, and an empty string that it is open with
  // nothing typed. The search button switches between the two, so closing the field also drops the
  // words. Both show all rows of the tab, since an empty query is found in every text.
  const [query, setQuery] = useState<string>();
  const { cards, isAnswered, load, loading } = useOwnCards(voice);
  const rows = useRows(cards, tab, query ?? "");
  const focus = useAction(() => openV4Focus(here));
  const found = useAction(() => showCreateCommunity(here));
  const share = useAction((voice: PublicEcho) => shareEchoProfile(here, voice));
  // The answer only sets which kind of profile is noted, "public" or "private". The new voice
  // isn't taken from here; it reaches the page through the app state read above.
  const create = useAction(async () => {
    const has = await showCreateHandle(here);
    here.app.zidure.v4.setProfile(has ? "public" : "private");
  });

  const bar = (
    <div className={styles.bar}>
      {leading}
      <span className={styles.gap} />
      <V4RefreshButton busy={loading} onRefresh={load} />
      <IconButton
        icon={query === undefined ? "search" : "searchOff"}
        size={24}
        label="Search your profile"
        data-testid="v4-profile-search"
        onClick={() => setQuery(query === undefined ? "" : undefined)}
      />
      <IconButton
        icon="centerFocusStrong"
        size={24}
        label="Reruv"
        data-testid="v4-profile-focus"
        onClick={focus.run}
      />
      <IconButton
        icon="groupAdd"
        size={24}
        label="Start a community"
        data-testid="v4-profile-new-community"
        onClick={found.run}
      />
      {voice && (
        <IconButton
          icon="share"
          size={24}
          label="Share profile"
          data-testid="v4-profile-share"
          onClick={() => share.run(voice)}
        />
      )}
      <V4HomeMark testId="v4-profile-to-chats" />
    </div>
  );
  // The list below the tabs is chosen in a fixed order. Rows that are already known show at once,
  // even before both sources have answered; with no rows, the page waits until they have, and only
  // then says that there is nothing. The hint about reposts needs the third tab, index 2, and a
  // missing voice.
  return (
    <PageScaffold appBar={bar}>
      <V4Pull busy={loading} onRefresh={load} />
      <div className={styles.page} data-testid="v4-profile">
        {query !== undefined && (
          <div className={styles.search}>
            <VelmuraSearchField
              hint="Search your posts"
              value={query}
              onChange={setQuery}
              autofocus
              testId="v4-profile-search-field"
            />
          </div>
        )}
        <header className={styles.head}>
          <span className={styles.face}>
            {voice ? (
              <VoiceAvatar pav={voice.pav} id={voice.id} avatar={voice.avatar} size={72} />
            ) : (
              <ScallopFrame size={72}>
                <span className={styles.private}>
                  <Icon name="visibilityOff" size={34} />
                </span>
              </ScallopFrame>
            )}
            {voice && onFace}
          </span>
          <span className={styles.names}>
            {voice ? (
              <Text
                verbatim
                as="h1"
                maxLines={1}
                dir="auto"
                className={styles.name}
                data-testid="v4-profile-name"
              >
                {voice.title}
              </Text>
            ) : (
              <Text as="h1" maxLines={1} className={styles.name} data-testid="v4-profile-name">
                Private profile
              </Text>
            )}
            {voice && (
              <Text verbatim maxLines={1} className={styles.handle} data-testid="v4-profile-handle">
                {`@${voice.handle}`}
              </Text>
            )}
            {voice?.posts === 0 && isAnswered && cards.length === 0 && (
              <Text className={styles.hidden}>Hidden until your first post</Text>
            )}
          </span>
        </header>
        <div className={styles.about}>
          {voice?.blurb && <EchoMarkdown text={voice.blurb} size={15} />}
          {voice ? (
            <V4FollowCounts voice={voice} mine />
          ) : moving ? (
            <Text as="p">{isMoving}</Text>
          ) : (
            <VelmuraButton
              label="Create an @handle"
              icon="alternateEmail"
              busy={create.busy}
              onPressed={create.run}
            />
          )}
        </div>
        <V4Band />
        <V4Tabs labels={postTabs} selected={tab} onSelect={setTab} testId="v4-profile-tab" />
        <V4Band />
        {rows.length > 0 ? (
          <ProfileRows rows={rows} />
        ) : !isAnswered ? (
          <Waiting busy={loading} />
        ) : (
          <Nothing searched={Boolean(query?.trim())} noReposts={!voice && tab === 2} />
        )}
      </div>
    </PageScaffold>
  );
}

/**
 * Says why a tab is empty. The search is asked about first, because with words typed the tab may
 * well have posts that just don't match. A query of spaces alone doesn't count as a search, as the
 * caller trims it.
 */
function Nothing({ noReposts, searched }: { noReposts: boolean; searched: boolean }) {
  if (searched)
    return (
      <V4Empty
        icon="searchOff"
        title="Nothing found"
        text="None of your posts here holds those words."
        testId="v4-profile-search-none"
      />
    );
  if (noReposts)
    return <V4Empty icon="campaign" title="No reposts" text="Make an @handle to repost in Public." />;
  return <V4Empty icon="editNote" title="Nothing yet" text="What you post shows here." />;
}

/** What the user has posted as their @handle, also just now. Beside it, `useRows` shows what they have posted in their communities. */
function useOwnCards(voice: PublicEcho | undefined) {
  const app = useAppState();
  const id = voice?.id;
  // This counts loads under way, as they can overlap. If the user refreshes during the first load
  // it goes 1, 2, 1, 0, and the page stays busy until the last one ends; a plain flag would be
  // cleared by the first to finish.
  const [loading, setLoading] = useState(0);
  const load = useCallback(() => {
    const { communities, posts } = app.zidure;
    setLoading((now) => now + 1);
    // Without an id the first entry is just undefined, which `Promise.all` takes as done, so that
    // only the communities are refreshed.
    const loaded = Promise.all([id && posts.loadPublicPosts(id), communities.reading.refreshAll()]);
    // `finally` lowers the count after a failure too, and passes the failure on to `aside`.
    // Without it, one failed load would leave the page busy for good.
    app.aside(
      "profile_read_fail",
      loaded.finally(() => setLoading((now) => now - 1)),
    );
  }, [app, id]);
  // As a layout effect this sets the count before the browser paints, so the first picture already
  // shows the page as loading. `load` must return nothing, since React would take a returned
  // function as the effect's cleanup.
  useLayoutEffect(load, [load]);
  const isAnswered = useApp(
    ({ zidure: { communities, posts } }) =>
      (id === undefined || posts.fetchedAt(id) > 0) && communities.reading.hasFetchedAll,
  );
  const posts = useApp(({ zidure }) => zidure.posts.of(id ?? ""));
  // This keeps posts that answer nothing and whose `pn` is the voice's conductor, which leaves out
  // what others wrote there. Replies are left out because `useRows` takes them from `ownReplies`.
  // Without a voice there are no cards at all.
  const cards = useMemo(
    () =>
      posts.flatMap((post) =>
        voice && post.parent === undefined && post.pn === voice.conductor ? { echo: voice, post } : [],
      ),
    [posts, voice],
  );
  return { cards, isAnswered, load, loading: loading > 0 };
}

/** What stands under a tab and has these words: public posts, and the user's own in their communities. */
function useRows(cards: readonly WaveCard[], tab: number, query: string): readonly ProfileRow[] {
  const app = useAppState();
  // Posts change in place when they are removed, so `version` tells of that, and of each refresh of a community.
  const { version, replies } = useApp(({ zidure }) => ({
    version: [...zidure.communities.memberships.mine.values()].reduce(
      (sum, membership) => sum + membership.rev + revOf(membership.posts),
      cards.filter(({ post }) => post.removed).length,
    ),
    replies: zidure.activity.ownReplies,
  }));
  // biome-ignore lint/correctness/useExhaustiveDependencies: see above
  return useMemo(() => {
    const { communities } = app.zidure;
    // Replies come from the user's activity, as the cards hold none. For the other tabs `tabOf`
    // sorts the cards, and those it puts under no tab drop out.
    const inPublic = tab === 1 ? replies : cards.filter((card) => tabOf(card) === tab);
    // The words may lie in different texts: "sea ana" finds a post with the body "The sea" by the
    // handle "ana".
    const shown = inPublic.filter(({ echo, post }) =>
      holds(query, [post.title, post.body, echo.handle, echo.title]),
    );
    // Community posts stand under the first two tabs only. At tab 0 the comparison keeps posts
    // without a parent, at tab 1 those with one, and at tab 2 none. The community's title and
    // handle are searched too, so its name finds all the user's posts of that tab in it.
    const sealed = [...communities.memberships.mine.values()].filter(Membership.isActive).flatMap((one) =>
      one.posts
        .filter((post) => tab < 2 && (post.parent !== undefined) === (tab === 1))
        .filter((post) => !post.removed && communities.marks.isMine(one.id, post.pn))
        .filter(({ text, title }) => holds(query, [title, text, one.info.title, one.info.handle]))
        .map((post) => communityRow(one, post)),
    );
    // Newest first across both sources. The spread makes a new array, so sorting it in place
    // leaves the others alone; at equal times public posts stay ahead.
    return [...shown.map(publicRow), ...sealed].sort((one, other) => other.at - one.at);
  }, [app, cards, query, replies, tab, version]);
}
