/*
 * Draws the page of a public voice: a bar, an optional search field, the head, the follow and
 * message controls, and a tabbed list of posts. useVoice supplies the record, the cards and the
 * loading state, and its load and more functions serve the refresh controls, Retry and Show more.
 * Until the record arrives, the head is drawn from the seed and the parts that need the record
 * stay out. The tab and the search text are local state which filters cards already loaded, so
 * changing them asks for nothing new.
 */
import { useState } from "react";
import type { PageProps } from "#core/pages.ts";
import type { WaveCard } from "#records/zidure/public-post.ts";
import { useApp } from "#ui/app-scope.tsx";
import { TextButton } from "#ui/elements/buttons/buttons.tsx";
import { ProgressRing } from "#ui/elements/progress-ring.tsx";
import { PageScaffold } from "#ui/page-scaffold.tsx";
import { VelmuraSearchField } from "#ui/text/search-field.tsx";
import { Text } from "#ui/text/text.tsx";
import { VoiceAvatar } from "../../avatars/voice-avatar.tsx";
import { V4Tabs } from "../../elements/forms/choosers.tsx";
import { V4FollowPill } from "../../elements/forms/follow-buttons.tsx";
import { V4Band } from "../../elements/forms/rules.tsx";
import { V4Capsule } from "../../elements/forms/v4-buttons.tsx";
import { V4Pull, V4RefreshButton } from "../../elements/pages/refreshing.tsx";
import { V4Empty } from "../../elements/pages/v4-empty.tsx";
import type { KnownVoice } from "../../front/ways.ts";
import { EchoMarkdown } from "../../text/echo-markdown.tsx";
import { V4FollowCounts } from "../following/follow-counts.tsx";
import { VerifiedBadge } from "../verified/verified-badge.tsx";
import styles from "./profile.module.css";
import { ProfileRows, postTabs, publicRow, tabOf } from "./profile-rows.tsx";
import { useVoice } from "./use-voice.ts";
import { BlockedLine, MessageButton } from "./visitor-buttons.tsx";
import { VisitorMenu } from "./visitor-menu.tsx";

/**
 * Besides the handle, a caller may pass on what it already knows of the voice: the seed fills the
 * head early, and met goes to the message button.
 */
interface V4VisitorProfileProps extends KnownVoice {
  handle: string;
}

/** Somebody else's @handle, with what they have posted in public. */
export function V4VisitorProfile({ handle, close, ...known }: V4VisitorProfileProps & PageProps) {
  // The whole of known also goes to useVoice below, so the hook and the head start from the same
  // seed.
  const { met, seed } = known;
  const { load, loaded, more } = useVoice(handle, known);
  const [tab, setTab] = useState(0);
  // Undefined means the search field is closed, while an empty string means it is open with
  // nothing typed. The search button switches between the two, so closing the field also drops the
  // words and brings the full tab back.
  const [query, setQuery] = useState<string>();
  // Here next tells whether older posts can be asked for: while it is set, the Show more button
  // stays at the foot of the page. An error can stand beside cards that loaded earlier, which is
  // why the full-page failure is drawn only when there are no cards.
  const { cards, error, loading, next, voice } = loaded;
  // The loaded record wins over the seed as soon as it is there. Both may be absent on a first
  // visit, so later reads use optional chaining.
  const shown = voice ?? seed;
  // The handle that was asked for is the last resort, which gives the page a name even before
  // anything is known. It also stands in for a title that is blank after trimming.
  const name = voice?.handle ?? seed?.handle ?? handle;
  const verified = useApp(({ zidure }) => zidure.access.verified.of(shown?.id));
  // The user's own @handle is shown here while it is on its way to new words, and they can only look at it.
  const isOwn = useApp(({ zidure }) => voice !== undefined && zidure.profile.isOwnVoice(voice));
  // Trimmed and lowercased once here; holdsWords lowercases the post's side to match.
  const words = (query ?? "").trim().toLowerCase();
  // The tab and the words must both fit. With no words typed, holdsWords accepts each card,
  // because a string includes the empty string, so just the tab decides.
  const rows = cards.filter((card) => tabOf(card) === tab && holdsWords(card, words)).map(publicRow);

  // The menu needs the full record, so it is left out while only the seed is known; the other
  // buttons work without it.
  const bar = (
    <div className={styles.bar}>
      <V4Capsule icon="arrowBack" tip="Back" testId="v4-visitor-back" onTap={() => close()} />
      <span className={styles.gap} />
      <V4RefreshButton busy={loading} onRefresh={load} />
      <V4Capsule
        icon={query === undefined ? "search" : "close"}
        tip="Search this profile"
        testId="v4-visitor-search"
        onTap={() => setQuery(query === undefined ? "" : undefined)}
      />
      {voice && <VisitorMenu voice={voice} />}
    </div>
  );
  // The list area takes the first case that fits: a ring while nothing has loaded, the error with
  // Retry, the rows, "No match" for a search, then "Nothing here yet". That last one waits until
  // next is undefined: a tab may be empty among the loaded cards while older posts could still
  // fill it, and then Show more stands alone.
  return (
    <PageScaffold appBar={bar}>
      <V4Pull busy={loading} onRefresh={load} />
      <div className={styles.page} data-testid="v4-visitor">
        {query !== undefined && (
          <div className={styles.search}>
            <VelmuraSearchField
              hint={["Search @{0}'s posts", name]}
              value={query}
              onChange={setQuery}
              autofocus
              testId="v4-visitor-search-field"
            />
          </div>
        )}
        <header className={styles.head}>
          <VoiceAvatar pav={shown?.pav} id={shown?.id} avatar={shown?.avatar} size={72} />
          <span className={styles.names}>
            <span className={styles.named}>
              <Text verbatim as="h1" maxLines={1} dir="auto" data-testid="v4-visitor-name">
                {shown?.title.trim() || name}
              </Text>
              {verified && <VerifiedBadge kind={verified} size={18} tappable />}
            </span>
            <Text verbatim maxLines={1} className={styles.handle} data-testid="v4-visitor-handle">
              {`@${name}`}
            </Text>
          </span>
        </header>
        {voice && (
          <div className={styles.about}>
            {voice.blurb && <EchoMarkdown text={voice.blurb} size={15.5} />}
            <V4FollowCounts voice={voice} />
            {!isOwn && <BlockedLine voice={voice} />}
            {!isOwn && (
              <div className={styles.buttons}>
                <MessageButton voice={voice} met={met} />
                <span className={styles.button}>
                  <V4FollowPill echo={voice} testId={(deed) => `v4-visitor-${deed}`} />
                </span>
              </div>
            )}
          </div>
        )}
        <V4Tabs labels={postTabs} selected={tab} onSelect={setTab} testId="v4-visitor-tab" />
        <V4Band />
        {cards.length === 0 && loading ? (
          <div className={styles.waiting}>
            <ProgressRing size={28} label="Loading…" />
          </div>
        ) : cards.length === 0 && error ? (
          <V4Empty
            icon="wifiOff"
            title="Couldn't load this profile"
            text={error}
            action={{ label: "Retry", run: load }}
          />
        ) : rows.length > 0 ? (
          <ProfileRows rows={rows} />
        ) : words ? (
          <V4Empty icon="searchOff" title="No match" text="Nothing in this profile matches." />
        ) : (
          next === undefined && (
            <V4Empty icon="editNote" title="Nothing here yet" text="Public posts show here." />
          )
        )}
        {next !== undefined && (
          <div className={styles.older}>
            {error && (
              <Text as="p" role="alert">
                {error}
              </Text>
            )}
            <TextButton label="Show more" busy={loading} onPressed={more} testId="v4-visitor-older" />
          </div>
        )}
      </div>
    </PageScaffold>
  );
}

/**
 * Looks for the typed words as one unbroken piece in the title and body joined by a space, so
 * "high tide" finds "High tide at six" but "tide high" does not. A post without a title is
 * searched by its body.
 */
function holdsWords({ post: { body, title = "" } }: WaveCard, words: string): boolean {
  return `${title} ${body}`.toLowerCase().includes(words);
}
