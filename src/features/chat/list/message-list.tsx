import {
  type ClipboardEvent,
  type DragEvent,
  type HTMLAttributes,
  type KeyboardEvent,
  memo,
  useEffect,
  useLayoutEffect,
  useMemo,
  useReducer,
} from "react";
import { type DisplayRow, messagesOf, rowKey } from "#records/media/media-album.ts";
import { useApp } from "#ui/app-scope.tsx";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { useLang } from "#ui/language/lang-scope.tsx";
import { RowScope, useHeldRow } from "#ui/lists/held-row.tsx";
import { keepsTabs, useCursor } from "#ui/lists/use-cursor.tsx";
import { TipButton } from "#ui/over/notices/tip-button.tsx";
import { Text } from "#ui/text/text.tsx";
import { showActions } from "../bubble/actions/menu/action-sheet.tsx";
import { useChatPlace, useVisit, useVisitState } from "../visit-scope.tsx";
import { AnimatedIn } from "./animated-in.tsx";
import { Entrances } from "./entrances.ts";
import styles from "./message-list.module.css";
import { MessageRow } from "./message-row.tsx";
import { rowName } from "./row-name.ts";
import { Scroller } from "./scroller.tsx";
import { TypingBubble } from "./typing-bubble.tsx";

/** The messages, the newest at the bottom, and what floats above them once the user has scrolled away. */
export const MessageList = memo(function MessageList() {
  return (
    <div className={styles.area}>
      <Rows />
      <DateChip />
      <JumpButton />
    </div>
  );
});

function Rows() {
  const { clock, conversation, list, selection } = useVisitState();
  const { typing } = useApp(() => ({ rev: conversation.rev, typing: conversation.typing }));
  const [, redraw] = useReducer((count: number) => count + 1, 0);
  const scroller = useMemo(() => new Scroller(redraw, (position) => list.onScroll(position)), [list]);
  const entrances = useMemo(() => new Entrances(clock), [clock]);
  const [held, hold] = useHeldRow();
  const drawing = scroller.plan(list.rows);
  const { rows, keys, from, to, below, lowest } = drawing;
  // After a search, Tab leads to what was found.
  const hit = useVisit(({ hits }) => hits.currentId);
  const isHit = (row: DisplayRow) => messagesOf(row).some(({ id }) => id === hit);
  const found = hit === undefined ? -1 : rows.slice(from, to).findIndex(isHit);
  const near = { from, to, entry: found < 0 ? lowest : from + found };
  const { stop, listProps, itemProps } = useCursor(scroller.rows, { items: rows, keyOf: rowKey, near });

  useLayoutEffect(() => {
    entrances.drew(keys.slice(from, to));
    scroller.drew(drawing);
  });
  useLayoutEffect(() => selection.keepAmong(rows), [selection, rows]);
  useEffect(() => {
    list.view = scroller;
    return scroller.watch();
  }, [list, scroller]);

  /** Leads to a row that the keys have chosen. One that is far away is drawn only on the way there, and takes the cursor then. */
  async function reveal(index: number): Promise<void> {
    const row = rows[index];
    if (!row) return;
    // Older pages may come in on the way.
    const item = () => {
      const place = list.rows.findIndex((one) => rowKey(one) === keys[index]) + 1;
      return scroller.rows.current?.querySelector(`:scope > [data-away=false][aria-posinset="${place}"]`);
    };
    const drawn = item();
    const before = document.activeElement;
    if (drawn && row !== rows.at(-1)) return drawn.scrollIntoView({ block: "nearest" });
    const arrived = await scroller.reveal(row);
    if (arrived && [before, scroller.box.current].includes(document.activeElement))
      item()?.querySelector("article")?.focus({ preventScroll: true });
  }

  return (
    <div
      ref={scroller.box}
      className={styles.box}
      // The list has the cursor while the row that had it is out of sight.
      tabIndex={-1}
      data-testid="message-list"
      onScroll={scroller.scrolled}
      {...asText}
      {...listProps({ ArrowDown: 1, ArrowUp: -1 }, reveal)}
    >
      <div ref={scroller.content} className={styles.content}>
        <ul
          ref={scroller.rows}
          className={styles.rows}
          style={{ marginBottom: below }}
          aria-label={useLang().tx("Conversation")}
        >
          {scroller.placesOf(drawing, held).map((index) => {
            const row = rows[index] as DisplayRow;
            const key = rowKey(row);
            return (
              <li key={key} data-away={index < from || index >= to} {...itemProps(index)}>
                <Item row={row} tabIndex={index === stop ? 0 : -1}>
                  <AnimatedIn still={!entrances.enters(key)}>
                    <RowScope row={key} hold={hold}>
                      <MessageRow row={row} />
                    </RowScope>
                  </AnimatedIn>
                </Item>
              </li>
            );
          })}
        </ul>
        <div ref={scroller.foot} className={styles.foot}>
          {typing && (
            <AnimatedIn>
              <TypingBubble />
            </AnimatedIn>
          )}
        </div>
      </div>
    </div>
  );
}

/**
 * What is marked leaves as a mere text. The browser would add the bubbles, and with them whole messages: what they are called by ear,
 * also of those that may not be copied.
 */
const asText = {
  onCopy(copy: ClipboardEvent) {
    const marked = String(document.getSelection());
    // What was copied before stays, as elsewhere.
    if (marked === "") return;
    copy.clipboardData.setData("text/plain", marked);
    copy.preventDefault();
  },
  onDragStart: ({ dataTransfer }: DragEvent) => dataTransfer.clearData("text/html"),
};

interface ItemProps extends HTMLAttributes<HTMLElement> {
  row: DisplayRow;
}

/** A message by keys and by ear: Enter opens its menu, Space picks it, and Tab leads to what is in it. */
function Item({ row, ...rest }: ItemProps) {
  const { conversation, draft, selection } = useVisitState();
  const here = useChatPlace();
  const { message } = row;
  const name = useApp((app) => rowName(app, conversation, row));
  const picked = useVisit(() => selection.picked.has(rowKey(row)));
  const lang = useLang();

  function press(event: KeyboardEvent): void {
    if (
      event.target !== event.currentTarget ||
      message.system ||
      (event.key !== "Enter" && event.key !== " ")
    )
      return;
    event.preventDefault();
    if (event.repeat) return;
    if (event.key === " " || selection.selecting) selection.toggleRow(row);
    else showActions(here, { conversation, message, onReply: (answered) => draft.armReply(answered) });
  }

  return (
    <article
      ref={keepsTabs}
      className={styles.item}
      aria-label={picked ? `${lang.tx("Selected")}, ${name}` : name}
      onKeyDown={press}
      {...rest}
    />
  );
}

function DateChip() {
  const date = useVisit(({ list }) => list.floatingDate);
  if (date === undefined) return null;
  return (
    <Text className={styles.date} data-testid="floating-date">
      {date}
    </Text>
  );
}

function JumpButton() {
  const { list } = useVisitState();
  if (!useVisit(() => list.showJump)) return null;
  return (
    <TipButton
      className={styles.jump}
      label="Scroll to bottom"
      data-testid="jump-to-bottom"
      // Otherwise the click would unmark the text that is marked in the chat.
      onMouseDown={(event) => event.preventDefault()}
      onClick={() => list.scrollToBottom()}
    >
      <Icon name="arrowDownward" size={20} />
    </TipButton>
  );
}
