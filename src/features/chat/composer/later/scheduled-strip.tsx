/*
 * Renders a button that says how many texts wait in the open chat and opens their list when
 * clicked. Both numbers come from a single read of the scheduled entries, and without entries
 * nothing is rendered.
 */
import { useApp } from "#ui/app-scope.tsx";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { Text } from "#ui/text/text.tsx";
import { useVisitState } from "../../visit-scope.tsx";
import { showScheduledList } from "./schedule-sheets.tsx";
import styles from "./scheduled-strip.module.css";

/** Counts what waits to be sent in this chat, and leads to it. */
export function ScheduledStrip() {
  const here = usePlace();
  const { id } = useVisitState().conversation.contact;
  const entries = useApp(({ scheduled }) => scheduled.scheduledFor(id));
  // Held entries take precedence over the total: with three entries, one of them held, the button
  // says 1 and not 3.
  const held = entries.filter((entry) => entry.held);
  if (entries.length === 0) return null;
  return (
    <button type="button" className={styles.strip} onClick={() => showScheduledList(here, id)}>
      <Icon name="schedule" size={15} />
      {held.length > 0 ? (
        <Text slots={[held.length]}>{"{0} not sent in time · tap to manage"}</Text>
      ) : (
        <Text slots={[entries.length]}>{"{0} scheduled — sends while the app is open · tap to manage"}</Text>
      )}
    </button>
  );
}
