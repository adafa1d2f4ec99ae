import { VelmuraAppBar } from "#ui/app-bar.tsx";
import { useApp, useAppData, useAppState } from "#ui/app-scope.tsx";
import { Avatar, MyAvatar } from "#ui/avatars/avatar.tsx";
import { IconButton } from "#ui/elements/buttons/icon-button.tsx";
import { useLang } from "#ui/language/lang-scope.tsx";
import { RowsInSight } from "#ui/lists/rows-in-sight.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { PageScaffold } from "#ui/page-scaffold.tsx";
import { IconOrb } from "#ui/settings/icon-orb.tsx";
import { Text } from "#ui/text/text.tsx";
import { useAction } from "#ui/use-action.ts";
import { openStoryHistory } from "../history/open-history.ts";
import { longAge } from "../story-texts.ts";
import { openStoryViewer } from "../viewer/open-viewer.ts";
import { AuthorRing } from "./author-ring.tsx";
import styles from "./status-list.module.css";

/** Everybody who has posted a Vazad in the last day, with the user's own on top. */
export function StatusListScreen() {
  const here = usePlace();
  const showHistory = useAction(() => openStoryHistory(here));
  const { mine, recent, viewed } = useAppData(({ flashes: { list } }) => {
    const { unviewed: recent, viewed } = list.authorsByNews;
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
        <div className={styles.empty}>
          <IconOrb name="bolt" size={64} />
          <Text as="p">No :Handle has posted a Vazad in the last 24 hours.</Text>
        </div>
      ) : (
        <div className={styles.list} data-testid="status-list">
          <Section label="MY STATUS" authors={mine} />
          <Section label="RECENT UPDATES" authors={recent} />
          <Section label="VIEWED UPDATES" authors={viewed} />
        </div>
      )}
    </PageScaffold>
  );
}

function Section({ authors, label }: { authors: readonly string[]; label: string }) {
  if (authors.length === 0) return null;
  return (
    <section>
      <Text as="h2">{label}</Text>
      <RowsInSight name={label} items={authors} keyOf={(author) => author}>
        {(author, tabIndex) => <AuthorRow author={author} tabIndex={tabIndex} />}
      </RowsInSight>
    </section>
  );
}

/** The user's own for an empty author. */
function AuthorRow({ author, tabIndex }: { author: string; tabIndex: number }) {
  const here = usePlace();
  const lang = useLang();
  const { clock } = useAppState();
  const { count, isNew, name, newest } = useApp(({ flashes: { list } }) => {
    const items = list.storiesOf(author);
    return {
      count: items.length,
      newest: Math.max(0, ...items.map(({ ts }) => ts)),
      name: list.nameFor(author),
      isNew: author !== "" && list.hasUnviewedFrom(author),
    };
  });
  const age = useApp(() => lang.say(longAge(newest, clock.now())));
  const open = useAction(() => openStoryViewer(here, author));
  const showHistory = useAction(() => openStoryHistory(here));
  return (
    <div className={styles.line}>
      <button
        type="button"
        className={styles.row}
        tabIndex={tabIndex}
        data-testid="status-row"
        onClick={open.run}
      >
        <AuthorRing isNew={isNew}>
          {author === "" ? <MyAvatar size={48} /> : <Avatar of={author} size={48} />}
        </AuthorRing>
        <span className={styles.texts}>
          <Text as="strong" verbatim={author !== ""} maxLines={1}>
            {author === "" ? "My Flashes" : name}
          </Text>
          <Text verbatim className={styles.note}>
            {`${age} · ${lang.plural(count, "1 update", `${count} updates`)}`}
          </Text>
        </span>
      </button>
      {author === "" && (
        <IconButton
          icon="visibility"
          size={24}
          label="My Flashbacks"
          tabIndex={tabIndex}
          onClick={showHistory.run}
        />
      )}
    </div>
  );
}
