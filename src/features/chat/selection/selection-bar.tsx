/*
 * Draws the bar for picked rows: a cancel button, the count, and a button for each entry of
 * `pickedActions` that applies to the visit. An entry without an `applies` test is shown. A click
 * runs the action through `attempt`, with the chat's place and the visit.
 */
import { attempt } from "#ui/attempt.ts";
import { IconButton } from "#ui/elements/buttons/icon-button.tsx";
import { Fitted } from "#ui/text/fitted.tsx";
import { Text } from "#ui/text/text.tsx";
import { useChatPlace, useVisit, useVisitState } from "../visit-scope.tsx";
import { pickedActions } from "./picked-actions.ts";
import styles from "./selection-bar.module.css";

/** Stands in the place of the header while rows are picked. */
export function SelectionBar() {
  // An action may clear the picks and still have a sheet to show, as reporting does. This place
  // ends with the visit and not with the bar.
  const here = useChatPlace();
  const visit = useVisitState();
  // This is the subscription that redraws the bar, as `useVisitState` gives none. The filter on
  // `applies` runs again with each redraw.
  const count = useVisit(({ selection }) => selection.picked.size);
  return (
    <header className={styles.bar} data-testid="chat-selection-bar">
      <IconButton
        icon="close"
        size={24}
        label="Cancel"
        data-testid="select-cancel"
        onClick={() => visit.selection.clearPicks()}
      />
      <div className={styles.count} role="status">
        <Fitted from="start">
          <Text data-testid="select-count">{`${count} selected`}</Text>
        </Fitted>
      </div>
      {pickedActions
        .filter(({ applies }) => applies?.(visit) ?? true)
        .map(({ id, icon, label, danger, run }) => (
          <IconButton
            key={id}
            icon={icon}
            label={label}
            size={24}
            className={danger ? styles.danger : styles.action}
            data-testid={`select-${id}`}
            onClick={() => attempt(here, () => run(here, visit))}
          />
        ))}
    </header>
  );
}
