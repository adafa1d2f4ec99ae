/*
 * Draws the search tab: a header with the field and the topic filter, a choice of forms, and below
 * them suggestions, people, communities and posts. Typed text goes into the shared search state,
 * which looks for it after a pause; submitted text is first tried as an address and only then
 * searched for. The components read the query and the finds back from that state and keep no copy
 * of them. Posts come ready from the search, while people, communities and suggestions are matched
 * here, on each drawing, against the echoes at hand.
 */
import { useEffect, useRef } from "react";
import type { CommunityInfo } from "#records/zidure/communities/community-info.ts";
import type { V4Form } from "#records/zidure/form-limits.ts";
import type { PublicEcho } from "#records/zidure/public-echo.ts";
import { VoiceRef } from "#records/zidure/public-post.ts";
import { useApp, useAppState } from "#ui/app-scope.tsx";
import { attempt } from "#ui/attempt.ts";
import { IconButton } from "#ui/elements/buttons/icon-button.tsx";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { ProgressRing } from "#ui/elements/progress-ring.tsx";
import { RowsInSight } from "#ui/lists/rows-in-sight.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { PageScaffold } from "#ui/page-scaffold.tsx";
import { VelmuraSearchField } from "#ui/text/search-field.tsx";
import { Text } from "#ui/text/text.tsx";
import { VoiceAvatar } from "../avatars/voice-avatar.tsx";
import { V4CommunityRow } from "../communities/lists/community-rows.tsx";
import { listedCommunities } from "../communities/lists/listed.ts";
import { openCommunitiesList } from "../communities/lists/open-lists.ts";
import { V4FilterCapsule } from "../elements/forms/choosers.tsx";
import { V4FollowPill } from "../elements/forms/follow-buttons.tsx";
import { V4Band } from "../elements/forms/rules.tsx";
import { V4HomeMark } from "../elements/pages/home-mark.tsx";
import { V4Empty } from "../elements/pages/v4-empty.tsx";
import { createdAt, type FeedItem, feedKey, isOfCommunity } from "../feeds/feed-item.ts";
import { FeedPost, tonesOf } from "../feeds/feed-post.tsx";
import { useTabInFront } from "../front/use-tab-in-front.ts";
import { communitiesFor, completionsFor, peopleFor, v4SearchWords } from "./name-match.ts";
import { openDirect, openOrFind } from "./open-direct.ts";
import { openFilter } from "./topic-filter.tsx";
import styles from "./v4-search.module.css";

/**
 * People beyond these aren't drawn. The communities have a button above them that opens the whole
 * list.
 */
const mostPeople = 4;
const mostCommunities = 2;

/**
 * An undefined form stands for no restriction. It is compared with the form of the search as it
 * is, so "All" is the one selected at the start.
 */
const forms: readonly [label: string, form: V4Form | undefined][] = [
  ["All", undefined],
  ["Clips", "clip"],
  ["Chapters", "chapter"],
];

/** The tab in which people and posts are found. */
export function V4Search() {
  const { directory, search } = useAppState().zidure;
  const { active, form, query, searching } = useApp(() => ({
    active: search.active,
    form: search.form,
    query: search.query,
    searching: search.searching,
  }));
  // People are matched against this directory as well as against the service's answer, so it is
  // refreshed when the tab is first drawn. `void` keeps the promise from being returned, since
  // React would take a returned value for the clean-up.
  useEffect(() => void directory.refreshEchoDirectory(), [directory]);
  // The choice of forms goes away while the service is asked, also after a tap on one of them, as
  // that searches again. The results depend on `active` alone and so stay in view meanwhile.
  return (
    <PageScaffold appBar={<SearchHeader />}>
      {active && !searching && (
        <>
          <div className={styles.forms} data-testid="v4-search-forms">
            {forms.map(([label, one]) => (
              <V4FilterCapsule
                key={label}
                label={label}
                selected={one === form}
                testId={`v4-search-form-${one ?? "all"}`}
                onTap={() => void search.setForm(one)}
              />
            ))}
          </div>
          <V4Band />
        </>
      )}
      <div className={styles.results} data-testid="v4-search-results">
        {active && <Results query={query} />}
      </div>
    </PageScaffold>
  );
}

function SearchHeader() {
  const here = usePlace();
  const { search } = useAppState().zidure;
  const field = useRef<HTMLInputElement>(null);
  const isOpened = useTabInFront();
  // Runs whenever the tab comes to the front, not only when it is first drawn, so the user can
  // type at once on coming back.
  useEffect(() => {
    if (isOpened) field.current?.focus();
  }, [isOpened]);
  const { filtered, query } = useApp(({ zidure }) => ({
    filtered: zidure.v4.topicsFiltered,
    query: search.query,
  }));

  // Called by openOrFind when the text turned out to be no address. For words that look like a
  // code this may be up to three seconds after they were submitted. What gets searched for is the
  // query in the field, not `text`, so the two must still agree: if "market trends" has become
  // "market trends today", nothing is done here and the pause after typing sees to the new words.
  async function find(text: string): Promise<void> {
    // The user may have gone on typing.
    if (search.query.trim() !== text) return;
    // Comes after the check, because taking the focus away earlier would interrupt somebody who is
    // still typing.
    field.current?.blur();
    await search.submit();
  }

  return (
    <header className={styles.header} data-testid="v4-search-header">
      <div className={styles.field}>
        <VelmuraSearchField
          ref={field}
          hint="Search anything..."
          value={query}
          onChange={(text) => search.write(text)}
          onSubmit={(typed) => {
            // The patterns for addresses look at the very first character, so " #cup" would pass
            // for words if it weren't trimmed. `find` also compares this text with the trimmed
            // query.
            const text = typed.trim();
            void attempt(here, () => openOrFind(here, text, () => find(text)));
          }}
          testId="v4-search"
        />
      </div>
      <IconButton
        icon="tune"
        size={24}
        label="Filter topics"
        className={filtered ? styles.filtered : ""}
        aria-pressed={filtered}
        data-testid="v4-filter"
        onClick={() => openFilter(here)}
      />
      <V4HomeMark />
    </header>
  );
}

function Results({ query }: { query: string }) {
  const here = usePlace();
  const { directory, profile, search } = useAppState().zidure;
  const cards = useApp(() => search.cards);
  // Ranked anew from the posts held on this device against the query as it stands, so these can
  // change with each key. The cards above stay those of the last answer until the next one comes.
  const ofCommunities = useApp(() => search.communityPosts);
  // The order matters: peopleFor keeps the first echo of each id, so the directory's entry wins
  // over the one in the service's answer.
  const echoes = useApp(() => [...directory.echoDirectory, ...search.echoes]);
  const { error, history, own, waits } = useApp(() => ({
    error: search.error,
    history: search.history,
    own: profile.myVoiceId,
    waits: search.isWaiting,
  }));
  // The history has the latest first, so this is the last search, or "" when there is none.
  const [latest = ""] = history;
  // Nobody needs to be told how to go on with what they have just searched for.
  const isDone = latest.toLowerCase() === v4SearchWords(query).toLowerCase();
  // With "Cafe" as the last search, "cafe" in the field brings no suggestions, while one more
  // letter, "cafes", brings them back.
  const completions = isDone ? [] : completionsFor(query, { echoes, history, own });
  const people = peopleFor(query, echoes, own);
  const communities = communitiesFor(query, listedCommunities(echoes));
  // The match decided which posts of communities are among the 40 that take part. From here on
  // only the time counts, the newest first, whichever side a post is from.
  const posts = [...cards, ...ofCommunities].sort((one, other) => createdAt(other) - createdAt(one));
  // Looked up by the item itself when a row is drawn, so it has to be made from these same
  // objects.
  const tones = tonesOf(posts);

  /** What was searched for before may have been a hashtag. */
  function complete(text: string): void {
    // A text that opened something is only put into the field. Any other is searched for at once,
    // without the pause, keeps the chosen form and moves to the front of the history.
    if (openDirect(here, text)) search.write(text);
    else void search.searchAs(text, search.form);
  }

  // The notices at the end appear only when there are no people, communities or posts; suggestions
  // don't count. Waiting comes before the error and the error before "Nothing found", so nobody is
  // told that there is nothing while an answer is due or after the service couldn't be asked.
  return (
    <>
      {completions.length > 0 && (
        <div data-testid="v4-suggestions">
          {completions.map((text) => (
            <button
              key={text}
              type="button"
              className={styles.completion}
              data-testid={`v4-suggest-${text}`}
              onClick={() => complete(text)}
            >
              <Icon name="search" size={20} />
              <Text verbatim maxLines={1}>
                {text}
              </Text>
              <Icon name="northWest" size={18} />
            </button>
          ))}
          <V4Band />
        </div>
      )}
      {people.length > 0 && <Heading text="People" testId="v4-search-people-head" />}
      {people.slice(0, mostPeople).map((echo) => (
        <Person key={echo.id} echo={echo} />
      ))}
      {communities.length > 0 && <Communities query={query} communities={communities} />}
      {posts.length > 0 && (
        <>
          <Heading text="Posts" testId="v4-search-posts" />
          <V4Band />
        </>
      )}
      <RowsInSight name="Posts" items={posts} keyOf={feedKey}>
        {(item, tabIndex) => (
          <div data-testid={testIdOf(item)}>
            <FeedPost item={item} tone={tones.get(item)} tabIndex={tabIndex} />
            <V4Band />
          </div>
        )}
      </RowsInSight>
      {people.length === 0 &&
        communities.length === 0 &&
        posts.length === 0 &&
        (waits ? (
          <div className={styles.waiting}>
            <ProgressRing size={28} label="Loading…" />
          </div>
        ) : error ? (
          <V4Empty
            icon="wifiOff"
            title="Couldn't search"
            text={error}
            action={{ label: "Retry", run: () => void search.submit() }}
          />
        ) : (
          <V4Empty
            icon="searchOff"
            title="Nothing found"
            text="No @handle, community or post matches those words."
          />
        ))}
    </>
  );
}

function testIdOf(item: FeedItem): string {
  // A post of a community carries the community's id itself, while a card keeps its echo and its
  // post apart. The check tells the type which of the two it is.
  if (isOfCommunity(item)) return `v4-search-post-${item.community}-${item.id}`;
  return `v4-search-card-${item.echo.id}-${item.post.id}`;
}

interface CommunitiesProps {
  query: string;
  communities: readonly CommunityInfo[];
}

/** The first communities that were found, and the way to all of them. */
function Communities({ query, communities }: CommunitiesProps) {
  const here = usePlace();
  // The sentence and what fills its {0} stay apart, and `as const` makes them a pair of fixed
  // length instead of a list of strings.
  const title = [`Communities for "{0}"`, query.trim()] as const;
  return (
    <>
      <button
        type="button"
        className={styles.more}
        data-testid="v4-search-communities-more"
        onClick={() => void openCommunitiesList(here, title, communities)}
      >
        <Text as="strong">Communities</Text>
        <Icon name="chevronRight" />
      </button>
      {communities.slice(0, mostCommunities).map((info) => (
        <V4CommunityRow key={info.id} info={info} />
      ))}
      <V4Band />
    </>
  );
}

function Heading({ text, testId }: { text: string; testId: string }) {
  return (
    <Text as="h2" className={styles.heading} data-testid={testId}>
      {text}
    </Text>
  );
}

/**
 * The follow pill stands beside the button and not in it, since a button may not contain another
 * one. A voice without a title goes by its handle, and line breaks in the blurb become single
 * spaces to fit its one line: "Baker", an empty line and "in town" read "Baker in town".
 */
function Person({ echo }: { echo: PublicEcho }) {
  const here = usePlace();
  const { avatar, blurb, handle, id, pav, title } = echo;
  return (
    <>
      <div className={styles.person} data-testid={`v4-person-row-${id}`}>
        <button
          type="button"
          className={styles.known}
          onClick={() => void here.app.zidure.ways.openProfile(here, handle, { seed: VoiceRef.of(echo) })}
        >
          <VoiceAvatar avatar={avatar} id={id} pav={pav} size={44} />
          <span className={styles.names}>
            <Text verbatim as="strong" maxLines={1}>
              {title || handle}
            </Text>
            <Text verbatim maxLines={1} className={styles.handle}>{`@${handle}`}</Text>
            {blurb && (
              <Text verbatim maxLines={1}>
                {blurb.replace(/\s*\n\s*/g, " ")}
              </Text>
            )}
          </span>
        </button>
        <V4FollowPill echo={echo} testId={(deed) => `v4-search-${deed}-${echo.id}`} />
      </div>
      <V4Band />
    </>
  );
}
