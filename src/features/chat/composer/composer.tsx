/*
 * Lays out the writing area of a chat: strips for what is under way or armed, then the field with
 * its buttons, then the row of attachments. The parts share the draft of the current visit and
 * redraw as it changes, so sending, arming a timer or starting a recording needs no callbacks
 * between them. The exception is the click guard that Send sets on the record button. A notebook
 * chat gets neither the timer button nor the attachments.
 */
import { type MouseEvent, type RefObject, useId, useRef } from "react";
import { isFocus, isSaved } from "#records/conversation.ts";
import { GradientIcon } from "#ui/elements/buttons/gradient.tsx";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { useLongPress } from "#ui/gestures/long-press.ts";
import { noRepeatedClick } from "#ui/gestures/no-click-yet.tsx";
import { useLang } from "#ui/language/lang-scope.tsx";
import { TipButton } from "#ui/over/notices/tip-button.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { useWayBack } from "#ui/use-way-back.ts";
import { useVisit, useVisitState } from "../visit-scope.tsx";
import { AttachRow } from "./attach/attach-row.tsx";
import { HandoverStrip } from "./attach/handover-strip.tsx";
import styles from "./composer.module.css";
import { DraftCardStrip, ReplyPreview } from "./drafts/draft-strips.tsx";
import { showScheduleSheet } from "./later/schedule-sheets.tsx";
import { MentionSuggestions } from "./mention-suggestions.tsx";
import { MessageField } from "./message-field.tsx";
import { showEphemeralMenu } from "./timers/ephemeral-menu.tsx";
import { RecordingBar } from "./voice/recording-bar.tsx";

/** Where the next message is written, with all that is armed for it above. */
export function Composer() {
  const { oneShot } = useVisitState().draft;
  // While this is set, the writing row is only hidden by a class and stays mounted under the
  // recording bar, so the field keeps its state.
  const recording = useVisit(({ voice }) => voice.recording);
  // Leaving the chat would drop it, and the text that waits in the field would go without.
  useWayBack(
    useVisit(() => oneShot.isArmed),
    () => oneShot.disarm(),
  );
  // One id for both the list of suggestions and the field that refers to it, unique even if two
  // composers are on the page.
  const suggestionsId = useId();
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: it does nothing, but keeps the browser from doing something
    <div className={styles.composer} onMouseDown={keepCursor}>
      <HandoverStrip />
      <ReplyPreview />
      <DraftCardStrip />
      <MentionSuggestions id={suggestionsId} />
      <div className={styles.frame}>
        <div className={recording ? styles.unseen : undefined}>
          <Writing suggestionsId={suggestionsId} />
        </div>
        {recording && <RecordingBar />}
      </div>
    </div>
  );
}

function Writing({ suggestionsId }: { suggestionsId: string }) {
  const isNotebook = isFocus(useVisitState().conversation.contact);
  // Blank text counts as empty: with three spaces in the field, the record button shows and Send
  // doesn't.
  const empty = useVisit(({ draft }) => draft.isEmpty);
  // Send needs this element, because the record button appears when sending has emptied the field.
  const recordButton = useRef<HTMLButtonElement>(null);
  return (
    <>
      <div className={styles.row}>
        <div className={styles.box}>
          <MessageField suggestionsId={suggestionsId} />
          {!isNotebook && <BurnClock />}
        </div>
        {/* Both stay: when anything leaves the page, Ctrl+Z stops there, and would leave the first letter. */}
        <RecordButton ref={recordButton} hidden={!empty} />
        <SendButton hidden={empty} onSend={() => noRepeatedClick(recordButton.current)} />
      </div>
      {!isNotebook && <AttachRow />}
    </>
  );
}

/** Keeps the cursor in the field, so that a tap that misses a button doesn't put the on-screen keyboard away. */
function keepCursor(press: MouseEvent): void {
  // The field itself is left out, or a press could neither place the cursor nor select text in it.
  if (!(press.target instanceof HTMLTextAreaElement)) press.preventDefault();
}

function BurnClock() {
  const here = usePlace();
  const visit = useVisitState();
  const { msgTtlSec, viewOnce } = useVisit(({ draft }) => draft.oneShot.armed);
  // Either option is enough: with view-once off and 3600 seconds set, the button shows as armed.
  // At 0 seconds there is no timer.
  const armed = viewOnce || msgTtlSec > 0;
  // The icon alone shows the state to the eye, so the description says it to screen readers.
  const lang = useLang();
  return (
    <TipButton
      label="Disappearing & view-once"
      aria-description={armed ? lang.tx("On") : undefined}
      className={styles.clock}
      aria-haspopup="dialog"
      data-testid="composer-burn-clock"
      onClick={() => showEphemeralMenu(here, visit)}
    >
      <GradientIcon name={armed ? "timer" : "timerOutlined"} />
    </TipButton>
  );
}

function SendButton({ hidden, onSend }: { hidden: boolean; onSend: () => void }) {
  const here = usePlace();
  const visit = useVisitState();
  const { contact } = visit.conversation;
  const canWait = !isSaved(contact) && !isFocus(contact);
  // The hook runs on each render, as hooks must. Where a message can't wait, it gets undefined in
  // place of a handler.
  const later = useLongPress(canWait ? () => showScheduleSheet(here, visit) : undefined);
  return (
    <TipButton
      label="Send message"
      className={styles.send}
      hidden={hidden}
      onClick={() => {
        // Comes before the sending, which empties the draft and brings up the record button. The
        // second click of a double click could otherwise start a recording.
        onSend();
        return visit.draft.send();
      }}
      {...later}
    >
      <Icon name="send" size={20} />
    </TipButton>
  );
}

/**
 * Takes a ref from the row so that Send can reach the button, which stays in the page even while
 * it is hidden.
 */
function RecordButton({ hidden, ref }: { hidden: boolean; ref: RefObject<HTMLButtonElement | null> }) {
  const { voice } = useVisitState();
  return (
    <TipButton
      ref={ref}
      label="Record a voice note"
      className={styles.send}
      hidden={hidden}
      onClick={() => voice.startRecording()}
    >
      <Icon name="mic" size={20} />
    </TipButton>
  );
}
