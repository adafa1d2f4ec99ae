/*
 * Wraps a chat row so that it can be picked. The checkbox and a long press on it both go to the
 * visit's `Selection`, whose change notice makes the row read its state again. While anything is
 * picked, the content of each pickable row is inert.
 */
import type { ReactNode } from "react";
import { type DisplayRow, rowKey } from "#records/media/media-album.ts";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { useLongPress } from "#ui/gestures/long-press.ts";
import { useLang } from "#ui/language/lang-scope.tsx";
import { useVisit, useVisitState } from "../visit-scope.tsx";
import styles from "./selectable.module.css";

interface SelectableProps {
  row: DisplayRow;
  children: ReactNode;
}

/** A row that can be picked, unless it is a notice of the application. */
export function Selectable(props: SelectableProps) {
  return props.row.message.system ? props.children : <PickableRow {...props} />;
}

/** The checkbox is always there, though invisible, so that assistive technology finds it. Keys pick the row itself. */
function PickableRow({ row, children }: SelectableProps) {
  const { id } = row.message;
  const { selection } = useVisitState();
  // `selecting` turns true for unpicked rows too as soon as one row is picked. Those rows then
  // show the empty circle and take no input in their bubble.
  const { picked, selecting } = useVisit(() => ({
    picked: selection.picked.has(rowKey(row)),
    selecting: selection.selecting,
  }));
  // Turns the pick round, so a change of the checkbox and a long press can each pick a row or
  // unpick it.
  const toggle = () => selection.toggleRow(row);
  return (
    <div
      className={styles.row}
      data-selecting={selecting}
      data-picked={picked}
      data-testid={`select-row-${id}`}
    >
      <input
        type="checkbox"
        checked={picked}
        aria-label={useLang().tx("Select message")}
        tabIndex={-1}
        onChange={toggle}
        {...useLongPress(toggle)}
      />
      <span
        className={styles.slot}
        data-testid={selecting ? `${picked ? "picked" : "unpicked"}-${id}` : undefined}
      >
        <Icon name={picked ? "checkCircle" : "radioButtonUnchecked"} size={21} />
      </span>
      <div className={styles.bubble} inert={selecting}>
        {children}
      </div>
    </div>
  );
}
