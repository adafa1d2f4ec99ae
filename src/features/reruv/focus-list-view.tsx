/*
 * Lists the notebooks that match a query, under a heading with their total and a button that adds
 * one. The rows come from useNotebooks, and each is drawn with its name, one line of text and its
 * count of entries. A click opens the notebook in the pane of the home screen, and a long press
 * opens its menu. A notebook that was just created is opened in the same way.
 */
import { asLine } from "#features/home/chats/row/row-facts.ts";
import { SectionHeading } from "#features/home/chats/sections.tsx";
import { shownWords } from "#features/safety/texts/shown-words.ts";
import type { Conversation } from "#records/conversation.ts";
import { useApp } from "#ui/app-scope.tsx";
import { attempt } from "#ui/attempt.ts";
import { Avatar } from "#ui/avatars/avatar.tsx";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { useLongPress } from "#ui/gestures/long-press.ts";
import { useLang } from "#ui/language/lang-scope.tsx";
import { RowsInSight } from "#ui/lists/rows-in-sight.tsx";
import { TipButton } from "#ui/over/notices/tip-button.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { IconOrb } from "#ui/settings/icon-orb.tsx";
import { Text } from "#ui/text/text.tsx";
import { EntryCount } from "./entry-count.tsx";
import { showFocusMenu } from "./focus-menu.tsx";
import { NewFocusScreen } from "./new-focus-screen.tsx";
import styles from "./reruv.module.css";
import { type NotebookRow, useNotebooks } from "./use-notebooks.ts";

/** The notebooks, which the chats screen shows in place of the chats. */
export function FocusListView({ query }: { query: string }) {
  // The total tells the two empty states apart: no rows with a total above zero means that the
  // query matches nothing, and a total of zero that there are no notebooks yet. While isSearching
  // holds, neither is shown, since rows may still come.
  const { isSearching, rows, total } = useNotebooks(query);
  return (
    <section data-testid="chats-focus-view">
      <SectionHeading icon="centerFocusStrong" title="Reruv" count={total}>
        <FocusAddButton />
      </SectionHeading>
      {rows.length > 0 && (
        <div className={styles.rows}>
          <RowsInSight name="Reruv" items={rows} keyOf={({ notebook }) => notebook.contact.id}>
            {(row, tabIndex) => <Row {...row} tabIndex={tabIndex} />}
          </RowsInSight>
        </div>
      )}
      {rows.length === 0 && !isSearching && (
        <div className={styles.empty}>
          <IconOrb name="centerFocusStrong" size={64} />
          <Text>{total > 0 ? "No Reruv matches that" : "No Focuses yet — tap + to create one"}</Text>
        </div>
      )}
    </section>
  );
}

function FocusAddButton() {
  const here = usePlace();
  async function add(): Promise<void> {
    // The page answers with the new notebook. Without one, nothing is opened and the pane stays as
    // it was.
    const notebook = await here.app.pages.open<object, Conversation>(NewFocusScreen, {}).answer;
    if (notebook) here.app.home.openPane(notebook);
  }
  return (
    <TipButton
      label="New Reruv"
      className={styles.add}
      data-testid="focus-add"
      onClick={() => attempt(here, add)}
    >
      <Icon name="add" size={20} />
    </TipButton>
  );
}

/**
 * The line shows the entry that was found by the search, if there is one, and is marked with
 * data-hit so that it can be styled apart.
 */
function Row({ notebook, count, hit, tabIndex }: NotebookRow & { tabIndex: number }) {
  const here = usePlace();
  const lang = useLang();
  const { id } = notebook.contact;
  const { name, line, isOpen } = useApp((app) => {
    // The order matters: a hit goes before the last message, and the glimpse serves only when the
    // messages are empty, as at(-1) is undefined then. With none of the three, the row says that
    // there are no messages yet.
    const entry = hit ?? notebook.messages.at(-1) ?? notebook.glimpse;
    return {
      name: app.contacts.contactDisplay(notebook.contact),
      isOpen: app.home.pane?.id === id,
      line: entry ? asLine(shownWords(app, notebook, entry)) : lang.tx("No messages yet"),
    };
  });
  // These props are spread after onClick below, so one of the same name would replace it. Keep
  // that order in mind when either changes.
  const press = useLongPress(() => attempt(here, () => showFocusMenu(here, notebook)));
  return (
    <button
      type="button"
      className={styles.row}
      tabIndex={tabIndex}
      aria-current={isOpen}
      onClick={() => here.app.home.openPane(notebook)}
      {...press}
    >
      <Avatar of={notebook} size={46} />
      <span className={styles.lines}>
        <Text verbatim maxLines={1} className={styles.name}>
          {name}
        </Text>
        <Text verbatim maxLines={1} className={styles.line} data-hit={hit !== undefined}>
          {line}
        </Text>
      </span>
      <EntryCount count={count} testId={`focus-count-${id}`} />
    </button>
  );
}
