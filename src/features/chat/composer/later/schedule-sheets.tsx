/*
 * Shows the two sheets for texts that are sent later: one asks for a delay, the other lists what
 * is waiting in a chat. The first only answers with a number of seconds, and sendLater does the
 * rest with the visit's draft. The second reads its entries from the app's scheduled sends, and
 * each row cancels its own entry or, if that is held, sends it.
 */
import type { PageProps } from "#core/pages.ts";
import { undoLasts } from "#features/messaging/messages/messages.ts";
import type { ScheduledSend } from "#features/messaging/sending/scheduled.ts";
import { useApp, useAppState } from "#ui/app-scope.tsx";
import { attempt } from "#ui/attempt.ts";
import { GradientIcon, GradientText } from "#ui/elements/buttons/gradient.tsx";
import { IconButton } from "#ui/elements/buttons/icon-button.tsx";
import { VelmuraCapsule } from "#ui/elements/choosers/capsule.tsx";
import { useLang } from "#ui/language/lang-scope.tsx";
import { formatTime } from "#ui/language/time-labels.ts";
import { showVelmuraSnack } from "#ui/over/notices/snacks.ts";
import type { Place } from "#ui/over/place.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { showVelmuraModal } from "#ui/over/sheets/sheets.tsx";
import { Text } from "#ui/text/text.tsx";
import { useAction } from "#ui/use-action.ts";
import type { Visit } from "../../visit.ts";
import styles from "./schedule-sheets.module.css";
import { beginningOf, sendLater } from "./send-later.ts";

/**
 * The label and the delay in seconds, counted from the choice: 8 hours are 8 × 3600 = 28,800.
 * "Tomorrow, this time" is a fixed 24 hours.
 */
const delays = [
  ["In 30 min", 1800],
  ["In 1 hour", 3600],
  ["In 8 hours", 28_800],
  ["Tomorrow, this time", 86_400],
] as const;

/** Asks when the text in the field is to go. */
export async function showScheduleSheet(here: Place, visit: Visit): Promise<void> {
  // Read once, before the sheet opens, so the sheet shows what held for the draft at that moment.
  const warning = visit.draft.oneShot.notApplied;
  // The sheet is passed as a function, which leaves it to sendLater whether and when the user is
  // asked.
  await attempt(here, () => sendLater(here, visit, () => showVelmuraModal(here, ScheduleSheet, { warning })));
}

function ScheduleSheet({ warning, close }: { warning: string | undefined } & PageProps<number>) {
  const { word } = useAppState().program.platform.device;
  // A tap schedules nothing by itself. It closes the sheet with the seconds of that delay, such as
  // 1800 for "In 30 min", and they become the result of the modal.
  return (
    <div className={styles.sheet}>
      <GradientText as="h2">Send later</GradientText>
      <Text as="p" className={styles.note}>
        {`Sends from THIS ${word} when the app is next running at or after the time. Until then it waits on this ${word}, never on the relay. More than a day late, it waits until you send it yourself.`}
      </Text>
      {warning && (
        <Text as="p" role="alert" className={styles.note}>
          {warning}
        </Text>
      )}
      <div className={styles.delays}>
        {delays.map(([label, seconds]) => (
          <VelmuraCapsule key={label} label={label} onTap={() => close(seconds)} />
        ))}
      </div>
    </div>
  );
}

/** What waits to be sent in a chat, where it can still be taken back. */
export function showScheduledList(here: Place, chatId: string): Promise<void> {
  return showVelmuraModal(here, ScheduledList, { chatId });
}

function ScheduledList({ chatId }: { chatId: string }) {
  // Read inside the sheet and not passed in with the chat's id, so that the list can follow while
  // it is open, down to the line for an empty one.
  const entries = useApp(({ scheduled }) => scheduled.scheduledFor(chatId));
  return (
    <div className={styles.sheet}>
      <GradientText as="h2">Scheduled</GradientText>
      {entries.length === 0 && (
        <Text as="p" className={styles.nothing}>
          Nothing pending for this chat.
        </Text>
      )}
      {entries.map((entry) => (
        <ScheduledRow key={entry.id} entry={entry} />
      ))}
    </div>
  );
}

function ScheduledRow({ entry }: { entry: ScheduledSend }) {
  const { at, held, id, text } = entry;
  const here = usePlace();
  const { clock, scheduled } = useAppState();
  const lang = useLang();
  const cancel = useAction(async () => {
    await scheduled.cancelScheduled(id);
    // The row may be gone when the user taps Undo, so the action holds the whole entry and not
    // just its id, which would no longer lead to the text and the time.
    const action = { label: "Undo", run: () => scheduled.undoCancel(entry) };
    showVelmuraSnack(here, "Cancelled", { action, duration: undoLasts });
  });
  const send = useAction(async () => {
    // A refusal comes back as the words to show, not as an exception. Without one nothing is said.
    const refusal = await scheduled.sendHeld(entry);
    if (refusal) showVelmuraSnack(here, refusal, { kind: "error" });
  });
  // The send button is there only for a held entry, since the others go by themselves when their
  // time comes. Cancelling is possible for both.
  return (
    <div className={styles.row}>
      <GradientIcon name="schedule" size={22} />
      <span className={styles.texts}>
        <Text verbatim maxLines={1} className={styles.text}>
          {beginningOf(text)}
        </Text>
        <Text verbatim className={styles.time}>
          {formatTime(at, clock.now(), lang)}
        </Text>
      </span>
      {held && <IconButton icon="send" size={18} label="Send" onClick={send.run} />}
      <IconButton icon="close" size={18} label="Cancel" onClick={cancel.run} />
    </div>
  );
}
