import { useCallback, useEffect, useRef, useState } from "react";
import type { PageProps } from "#core/pages.ts";
import type { VoiceRef } from "#records/zidure/public-post.ts";
import { VelmuraAppBar } from "#ui/app-bar.tsx";
import { useApp, useAppState } from "#ui/app-scope.tsx";
import { TextButton } from "#ui/elements/buttons/buttons.tsx";
import { ProgressRing } from "#ui/elements/progress-ring.tsx";
import { verbatim } from "#ui/language/lang.ts";
import { useLang } from "#ui/language/lang-scope.tsx";
import { RowsInSight } from "#ui/lists/rows-in-sight.tsx";
import { tellOutcome } from "#ui/over/notices/snacks.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { PageScaffold } from "#ui/page-scaffold.tsx";
import { VelmuraSwitchTile } from "#ui/settings/switch-tile.tsx";
import { Text } from "#ui/text/text.tsx";
import { useAction } from "#ui/use-action.ts";
import { VoiceAvatar } from "../../avatars/voice-avatar.tsx";
import { V4Segmented } from "../../elements/forms/choosers.tsx";
import { V4Band } from "../../elements/forms/rules.tsx";
import { V4Pull, V4RefreshButton } from "../../elements/pages/refreshing.tsx";
import { V4Empty } from "../../elements/pages/v4-empty.tsx";
import type { FollowList } from "../follow-lists.ts";
import styles from "./following.module.css";
import type { V4FollowsProps } from "./open-follows.ts";

/** Of one tab. A load that fails leaves the list as it was. */
interface Listed {
  /**
   * Missing until an answer has come without an error. One that says the lists are private counts
   * as loaded too.
   */
  readonly list?: FollowList;
  readonly loading: boolean;
  /**
   * Gone as soon as the next load starts, since that builds the state anew without it.
   */
  readonly error?: string | undefined;
}

/** Who follows an @handle, and whom it follows. */
export function V4Follows({ voice, mine, tab: first }: V4FollowsProps & PageProps) {
  const here = usePlace();
  const [tab, setTab] = useState<0 | 1>(first);
  const [tabs, load, forget] = useLists(voice.id);
  const { error, list, loading } = tabs[tab];
  const isPublic = useApp(({ zidure }) => zidure.followLists.followListsPublic);
  const name = `@${voice.handle}`;
  const isLoaded = list !== undefined;
  // A first load that fails leaves these three as they were, so it isn't repeated in a loop. "Try
  // again" repeats it, and so does leaving the tab and coming back. After `forget` the list is
  // missing and `load` is a new function, which starts this again.
  useEffect(() => {
    if (!isLoaded) load(tab);
  }, [isLoaded, load, tab]);
  const setPublic = useAction(async (shown: boolean) => {
    const refusal = await here.app.zidure.followLists.setFollowListsPublic(shown);
    tellOutcome(here, refusal);
    // Who is named depends on this setting, so neither tab may keep what it has. If the change was
    // refused, the lists still hold.
    if (!refusal && !here.gone) forget();
  });

  // Without a second argument, `load` starts at cursor 0, and its answer replaces all pages
  // gathered so far. The counts aren't used here: for the user's own profile, followCounts also
  // stores `followListsPublic`, on which the switch above the list depends.
  const refresh = () => {
    load(tab);
    if (mine) void here.app.zidure.followLists.followCounts(voice.id);
  };
  // The order of the cases matters. People who were already loaded stay in sight when a later load
  // fails, with the error below them, while an empty list gives way to the error. A list with no
  // names but with `others` above 0 isn't empty.
  return (
    <PageScaffold
      appBar={
        <VelmuraAppBar
          title={verbatim(name)}
          actions={<V4RefreshButton busy={loading} onRefresh={refresh} />}
        />
      }
    >
      <V4Pull busy={loading} onRefresh={refresh} />
      <div className={styles.choice}>
        <V4Segmented
          labels={["Followers", "Following"]}
          selected={tab}
          onChange={(index) => setTab(index === 1 ? 1 : 0)}
          testIds={["v4-follows-tab-followers", "v4-follows-tab-following"]}
        />
      </div>
      {mine && isPublic !== undefined && (
        <VelmuraSwitchTile
          title="Show these lists on my profile"
          subtitle="Off: people still see how many, never who. You are then not named in other people's lists either."
          value={isPublic}
          onChanged={setPublic.run}
          testId="v4-follows-public"
        />
      )}
      <V4Band />
      {list?.private ? (
        <V4Empty
          icon="lock"
          title="These lists are private"
          text={["{0} shows how many, not who.", name]}
          testId="v4-follows-private"
        />
      ) : list && (list.voices.length > 0 || list.others > 0) ? (
        <People error={error} list={list} loading={loading} tab={tab} onMore={() => load(tab, list)} />
      ) : error ? (
        <V4Empty
          icon="cloudOff"
          title="Could not load"
          text={error}
          action={{ label: "Try again", run: refresh }}
        />
      ) : list ? (
        <Nobody tab={tab} name={name} />
      ) : (
        <div className={styles.waiting}>
          <ProgressRing size={28} label="Loading…" />
        </div>
      )}
    </PageScaffold>
  );
}

function Nobody({ tab, name }: { tab: 0 | 1; name: string }) {
  return tab === 0 ? (
    <V4Empty icon="people" title="No followers yet" text={["People who follow {0} show here.", name]} />
  ) : (
    <V4Empty
      icon="people"
      title="Not following anyone yet"
      text={["The @handles {0} follows show here.", name]}
    />
  );
}

interface PeopleProps {
  list: FollowList;
  tab: 0 | 1;
  loading: boolean;
  /** Why it couldn't be loaded again, or no more of it. */
  error: string | undefined;
  onMore: () => void;
}

function People({ error, list, tab, loading, onMore }: PeopleProps) {
  const lang = useLang();
  // No `next` means that this was the last page, and "Show more" goes away.
  const { next, others, voices } = list;
  const unnamed = ["+ 1 more, who is not named", "+ {0} more, who are not named"] as const;
  const unlisted = ["+ 1 more @handle, not listed", "+ {0} more @handles, not listed"] as const;
  // The first text is for exactly one, the second takes the number: with 3 others on the
  // followers' tab it reads "+ 3 more, who are not named".
  const [one, many] = tab === 0 ? unnamed : unlisted;
  return (
    <>
      <RowsInSight name={tab === 0 ? "Followers" : "Following"} items={voices} keyOf={({ id }) => id}>
        {(voice, tabIndex) => <Person voice={voice} tabIndex={tabIndex} />}
      </RowsInSight>
      {error && (
        <Text as="p" role="alert" className={styles.others}>
          {error}
        </Text>
      )}
      {next !== undefined && (
        <TextButton label="Show more" onPressed={loading ? undefined : onMore} testId="v4-follows-more" />
      )}
      {others > 0 && (
        <Text verbatim as="p" className={styles.others} data-testid="v4-follows-others">
          {others === 1 ? lang.tx(one) : lang.tx(many, others)}
        </Text>
      )}
    </>
  );
}

function Person({ voice, tabIndex }: { voice: VoiceRef; tabIndex: number }) {
  const here = usePlace();
  const { avatar, handle, id, pav, title } = voice;
  const open = useAction(() => here.app.zidure.ways.openProfile(here, handle, { seed: voice }));
  return (
    <button
      type="button"
      className={styles.person}
      tabIndex={tabIndex}
      data-testid={`v4-follows-${id}`}
      onClick={open.run}
    >
      <VoiceAvatar avatar={avatar} id={id} pav={pav} size={42} />
      <span className={styles.names}>
        <Text verbatim as="strong" maxLines={1} dir="auto">
          {title.trim() || handle}
        </Text>
        <Text verbatim maxLines={1} className={styles.quiet}>
          {`@${handle}`}
        </Text>
      </span>
    </button>
  );
}

/**
 * The place in the pair is the tab's number: 0 for followers, 1 for following.
 */
type Tabs = readonly [Listed, Listed];

const nothing: Tabs = [{ loading: false }, { loading: false }];

/** Each tab has its own state, so that one can be looked at while the other is still on its way. */
function useLists(id: string): [Tabs, (tab: 0 | 1, more?: FollowList) => void, () => void] {
  const { zidure } = useAppState();
  const here = usePlace();
  const [tabs, setTabs] = useState(nothing);
  // A ref and not state, because it has to change at once: two presses before the next render
  // would both still see `loading` as false.
  const busy = useRef([false, false]);
  // What was asked for before the lists were shown or hidden is no longer true.
  const latest = useRef(0);
  const [turn, setTurn] = useState(0);
  const load = useCallback(
    (tab: 0 | 1, more?: FollowList) => {
      if (busy.current[tab]) return;
      busy.current[tab] = true;
      // Works on the newest state and replaces one half of the pair, so answers for both tabs can
      // come in any order without undoing each other.
      const put = (change: (before: Listed) => Listed) =>
        setTabs(([a, b]) => (tab === 0 ? [change(a), b] : [a, change(b)]));
      put(({ list }) => ({ ...(list && { list }), loading: true }));
      // followList gives its failures as `error`, which is why they are looked for in the result.
      void zidure.followLists.followList(id, more?.next ?? 0, tab === 1).then((found) => {
        // `turn` is the one under which this was asked for. After `forget` it is behind, and
        // `busy` must then be left alone too, as it may already belong to a newer request.
        if (turn !== latest.current || here.gone) return;
        busy.current[tab] = false;
        put(({ list }) => {
          if (found.error) return { ...(list && { list }), loading: false, error: found.error };
          // Whoever follows anew meanwhile may come twice.
          const voices = new Map([...(more?.voices ?? []), ...found.voices].map((one) => [one.id, one]));
          // With a and b listed, a page of b and c gives a, b, c: b keeps its place but takes the
          // newer record. `others`, `total` and `next` come from the newest page.
          return { list: { ...found, voices: [...voices.values()] }, loading: false };
        });
      });
    },
    [here, id, turn, zidure],
  );
  const forget = useCallback(() => {
    // Both get the same number, so that the `load` made by the next render counts as current and
    // earlier ones don't.
    setTurn(++latest.current);
    busy.current = [false, false];
    setTabs(nothing);
  }, []);
  return [tabs, load, forget];
}
