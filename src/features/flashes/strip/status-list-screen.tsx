/*
 * Shows a page of authors in up to three sections: the user, those with something unseen, and
 * those seen in full. The screen takes only account ids from the list of Flashes, and each line
 * then looks up its own count, name, ring and newest time by that id. An empty id stands for the
 * user all the way down. Tapping a line opens the viewer for its author, and the history opens
 * from the app bar or from the user's own line.
 */
import { VelmuraAppBar } from "#ui/app-bar.tsx";
import { useApp, useAppData, useAppState } from "#ui/app-scope.tsx";
import { Avatar, MyAvatar } from "#ui/avatars/avatar.tsx";
import { IconButton } from "#ui/elements/buttons/icon-button.tsx";
import { verbatim } from "#ui/language/lang.ts";
import { useLang } from "#ui/language/lang-scope.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { PageScaffold } from "#ui/page-scaffold.tsx";
import { useAction } from "#ui/use-action.ts";
import { openStoryHistory } from "../history/open-history.ts";
import { NothingPosted } from "../nothing-posted.tsx";
import { longAge } from "../story-texts.ts";
import { openStoryViewer } from "../viewer/open-viewer.ts";
import { AuthorLine, AuthorList, AuthorSection } from "./author-list.tsx";
import { AuthorRing } from "./author-ring.tsx";

/** Everybody who has posted a Vazad in the last day, with the user's own on top. */
export function StatusListScreen() {
  const here = usePlace();
  const showHistory = useAction(() => openStoryHistory(here));
  const { mine, recent, viewed } = useAppData(({ flashes: { list } }) => {
    const { unviewed: recent, viewed } = list.authorsByNews;
    // One empty id when the user has something live, otherwise no entry at all, and then the
    // section draws nothing, not even its heading.
    return { mine: list.myStories.length > 0 ? [""] : [], recent, viewed };
  });
  const bar = (
    <VelmuraAppBar
      title="Flashes"
      actions={
        <IconButton icon="autoAwesomeMotion" size={24} label="My Flashbacks" onClick={showHistory.run} />
      }
    />
  );
  const isEmpty = recent.length + viewed.length === 0;
  return (
    <PageScaffold appBar={bar}>
      {isEmpty ? (
        <NothingPosted icon="bolt" text="No :Handle has posted a Vazad in the last 24 hours." />
      ) : (
        <AuthorList testId="status-list">
          <Section label="MY STATUS" authors={mine} />
          <Section label="RECENT UPDATES" authors={recent} />
          <Section label="VIEWED UPDATES" authors={viewed} />
        </AuthorList>
      )}
    </PageScaffold>
  );
}

/**
 * An id can be its own key, because both groups come out of sets and so hold nobody twice. Defined
 * out here, it stays the same function through all renders.
 */
const keyOf = (author: string) => author;

/**
 * Hands on the tabIndex that the list of rows gives for each author, so that every button in a
 * line follows it.
 */
function Section({ authors, label }: { authors: readonly string[]; label: string }) {
  return (
    <AuthorSection label={label} authors={authors} keyOf={keyOf}>
      {(author, tabIndex) => <Line author={author} tabIndex={tabIndex} />}
    </AuthorSection>
  );
}

/** The user's own for an empty author. */
function Line({ author, tabIndex }: { author: string; tabIndex: number }) {
  const here = usePlace();
  const lang = useLang();
  const { connection } = useAppState();
  // The newest is found by time, as the list keeps its own order. The 0 in the maximum covers an
  // author whose last Flash has just ended, where an empty maximum would be minus infinity. The
  // user's own are stored as not viewed, so without the check for an empty author their ring would
  // show as unseen.
  const { count, isNew, name, newest } = useApp(({ flashes: { list } }) => {
    const items = list.storiesOf(author);
    return {
      count: items.length,
      newest: Math.max(0, ...items.map(({ ts }) => ts)),
      name: list.nameFor(author),
      isNew: author !== "" && list.hasUnviewedFrom(author),
    };
  });
  // Turned into a text here because it is joined with the count into one note, such as "3 h ago ·
  // 2 updates".
  const age = useApp(() => lang.say(longAge(newest, connection.sharedNow)));
  const open = useAction(() => openStoryViewer(here, author));
  const showHistory = useAction(() => openStoryHistory(here));
  const isMine = author === "";
  return (
    <AuthorLine
      ring={
        <AuthorRing isNew={isNew}>
          {isMine ? <MyAvatar size={48} /> : <Avatar of={author} size={48} />}
        </AuthorRing>
      }
      name={isMine ? "My Flashes" : verbatim(name)}
      note={verbatim(`${age} · ${lang.plural(count, "1 update", `${count} updates`)}`)}
      onTap={open.run}
      tabIndex={tabIndex}
      testId="status-row"
      trailing={
        isMine && (
          <IconButton
            icon="visibility"
            size={24}
            label="My Flashbacks"
            tabIndex={tabIndex}
            onClick={showHistory.run}
          />
        )
      }
    />
  );
}
