import { type KeyboardEvent, memo, useEffect, useLayoutEffect, useMemo, useReducer } from "react";
import { rowKey } from "#records/media/media-album.ts";
import { useApp } from "#ui/app-scope.tsx";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { useLang } from "#ui/language/lang-scope.tsx";
import { RowScope, useHeldRow } from "#ui/lists/held-row.tsx";
import { TipButton } from "#ui/over/notices/tip-button.tsx";
import { Text } from "#ui/text/text.tsx";
import { useVisit, useVisitState } from "../visit-scope.tsx";
import { AnimatedIn } from "./animated-in.tsx";
import { Entrances } from "./entrances.ts";
import styles from "./message-list.module.css";
import { MessageRow } from "./message-row.tsx";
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
  const { rows, keys, from, to, below } = drawing;
  const heldAt = held === undefined ? -1 : keys.lastIndexOf(held);
  const heldAbove = heldAt < from ? rows[heldAt] : undefined;
  const heldBelow = heldAt >= to ? rows[heldAt] : undefined;
  const drawnRows = [heldAbove ?? [], rows.slice(from, to), heldBelow ?? []].flat();

  useLayoutEffect(() => {
    entrances.drew(keys.slice(from, to));
    scroller.drew(drawing);
  });
  useLayoutEffect(() => selection.keepAmong(rows), [selection, rows]);
  useEffect(() => {
    list.view = scroller;
    return scroller.watch();
  }, [list, scroller]);

  /** The browser's own End key stops short when rows on the way turn out taller than estimated. */
  function leadToEnd(event: KeyboardEvent): void {
    if (event.key !== "End" || event.shiftKey) return;
    event.preventDefault();
    list.scrollToBottom();
  }

  return (
    <section
      ref={scroller.box}
      className={styles.box}
      aria-label={useLang().tx("Conversation")}
      // biome-ignore lint/a11y/noNoninteractiveTabindex: it is scrolled with the keyboard too
      tabIndex={0}
      data-testid="message-list"
      onScroll={scroller.scrolled}
      onKeyDown={leadToEnd}
    >
      <div ref={scroller.content} className={styles.content}>
        <div ref={scroller.rows} style={{ marginBottom: below }}>
          {drawnRows.map((row) => {
            const key = rowKey(row);
            return (
              <AnimatedIn
                key={key}
                still={!entrances.enters(key)}
                hidden={row === heldAbove || row === heldBelow}
              >
                <RowScope row={key} hold={hold}>
                  <MessageRow row={row} />
                </RowScope>
              </AnimatedIn>
            );
          })}
        </div>
        <div ref={scroller.foot} className={styles.foot}>
          {typing && (
            <AnimatedIn>
              <TypingBubble />
            </AnimatedIn>
          )}
        </div>
      </div>
    </section>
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
      // The cursor stays in its field.
      onMouseDown={(event) => event.preventDefault()}
      onClick={() => list.scrollToBottom()}
    >
      <Icon name="arrowDownward" size={20} />
    </TipButton>
  );
}
