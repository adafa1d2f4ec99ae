/*
 * Shows the reminder that is due, with one button to open it and one to close it. Both hand the
 * shown reminder back to the shared notices, and the panel goes once nothing is due there.
 */
import { useApp, useAppState } from "#ui/app-scope.tsx";
import { IconButton } from "#ui/elements/buttons/icon-button.tsx";
import { noClickYet } from "#ui/gestures/no-click-yet.tsx";
import { verbatim } from "#ui/language/lang.ts";
import { NoticePanel } from "#ui/over/notices/snack-place.tsx";
import { Text } from "#ui/text/text.tsx";
import { useAction } from "#ui/use-action.ts";
import styles from "./due-notice.module.css";

/** Reminds of what is due where the system may not. The pages make room for it, since it may stay for long. */
export function DueNotice() {
  const { notices } = useAppState();
  const due = useApp(({ notices }) => notices.due);
  // Bound, since a method passed on as a plain function loses its this.
  const open = useAction(notices.openDue.bind(notices));
  const close = useAction(notices.closeDue.bind(notices));
  // The status element stays when it is empty: screen readers announce reliably only what changes
  // inside one that is already there.
  return (
    <div role="status">
      {due && (
        <div ref={noClickYet} className={styles.notice} data-testid="due-notice">
          <NoticePanel kind="info" message={verbatim(`${due.title}: ${due.body}`)}>
            <button type="button" onClick={() => open.run(due)}>
              <Text>Open</Text>
            </button>
            <IconButton icon="close" label="Close" onClick={() => close.run(due)} />
          </NoticePanel>
        </div>
      )}
    </div>
  );
}
