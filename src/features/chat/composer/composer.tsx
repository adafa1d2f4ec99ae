import type { MouseEvent } from "react";
import { useId } from "react";
import { isFocus, isSaved } from "#records/conversation.ts";
import { GradientIcon } from "#ui/elements/gradient.tsx";
import { Icon } from "#ui/elements/icon.tsx";
import { useLongPress } from "#ui/gestures/long-press.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { TipButton } from "#ui/over/tip-button.tsx";
import { useVisit, useVisitState } from "../visit-scope.tsx";
import styles from "./composer.module.css";
import { DraftCardStrip, ReplyPreview } from "./draft-strips.tsx";
import { showEphemeralMenu } from "./ephemeral-menu.tsx";
import { MentionSuggestions } from "./mention-suggestions.tsx";
import { MessageField } from "./message-field.tsx";
import { showScheduleSheet } from "./schedule-sheets.tsx";

/** Where the next message is written, with all that is armed for it above. */
export function Composer() {
  const { contact } = useVisitState().conversation;
  const suggestionsId = useId();
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: it does nothing, but keeps the browser from doing something
    <div className={styles.composer} onMouseDown={keepCursor}>
      <ReplyPreview />
      <DraftCardStrip />
      <MentionSuggestions id={suggestionsId} />
      <div className={styles.row}>
        <div className={styles.box}>
          <MessageField suggestionsId={suggestionsId} />
          {!isFocus(contact) && <BurnClock />}
        </div>
        <SendButton />
      </div>
    </div>
  );
}

/** A click beside the field doesn't take the focus away from it. */
function keepCursor(press: MouseEvent): void {
  if (!(press.target instanceof HTMLTextAreaElement)) press.preventDefault();
}

function BurnClock() {
  const here = usePlace();
  const visit = useVisitState();
  const { msgTtlSec, viewOnce } = useVisit(({ draft }) => draft.oneShot.armed);
  const armed = viewOnce || msgTtlSec > 0;
  return (
    <TipButton
      label="Disappearing & view-once"
      className={styles.clock}
      aria-haspopup="dialog"
      data-armed={armed}
      data-testid="composer-burn-clock"
      onClick={() => showEphemeralMenu(here, visit)}
    >
      <GradientIcon name={armed ? "timer" : "timerOutlined"} />
    </TipButton>
  );
}

function SendButton() {
  const here = usePlace();
  const visit = useVisitState();
  const { contact } = visit.conversation;
  const empty = useVisit(({ draft }) => draft.isEmpty);
  const canWait = !empty && !isSaved(contact) && !isFocus(contact);
  const later = useLongPress(canWait ? () => showScheduleSheet(here, visit) : undefined);
  return (
    <TipButton
      label="Send message"
      className={styles.send}
      disabled={empty}
      onClick={() => visit.draft.send()}
      {...later}
    >
      <Icon name="send" size={20} />
    </TipButton>
  );
}
