/*
 * Draws one waiting request as a row that opens its preview on a tap, with Accept and Reject in
 * the same card. Those two answers and the block all go through the one answer function from
 * useAnswer, whose busy value names the answer under way. While busy is set, neither a tap on the
 * row nor a hold does anything.
 */
import { useApp } from "#ui/app-scope.tsx";
import { VelmuraRowAction } from "#ui/elements/buttons/buttons.tsx";
import { useLongPress } from "#ui/gestures/long-press.ts";
import { useLang } from "#ui/language/lang-scope.tsx";
import { formatTime } from "#ui/language/time-labels.ts";
import type { Place } from "#ui/over/place.ts";
import { Text } from "#ui/text/text.tsx";
import { AskerAvatar, AskerName, askerLine } from "./asker.tsx";
import { openEchoRequestPreview } from "./open-preview.ts";
import styles from "./requests.module.css";
import { useAnswer } from "./use-answer.ts";
import type { VoiceRequest } from "./voice-request.ts";

/** Shows who asks to talk. Holding the card blocks them. */
export function RequestCard({ here, request }: { here: Place; request: VoiceRequest }) {
  const lang = useLang();
  const { answer, busy } = useAnswer(here, request);
  // No handler is passed while an answer runs, so that holding the card can't start a block on top
  // of it. The row's onClick has to test busy by itself, since aria-disabled doesn't keep a button
  // from being clicked.
  const press = useLongPress(busy ? undefined : () => void answer("block"));
  const time = useApp(({ clock }) => formatTime(request.at, clock.now(), lang));
  const line = askerLine(request);
  // A note of nothing but spaces becomes "", and then its line is left out instead of being drawn
  // empty.
  const note = request.note.trim();
  // A block has no button of its own here, so Reject shows as busy for it too.
  return (
    <div className={styles.card} data-testid={`request-${request.id}`}>
      <button
        type="button"
        className={styles.row}
        aria-disabled={busy !== undefined}
        data-testid={`request-row-${request.id}`}
        onClick={() => busy || void openEchoRequestPreview(here, request)}
        {...press}
      >
        <AskerAvatar request={request} size={44} />
        <span className={styles.texts}>
          <span className={styles.first}>
            <span className={styles.name} data-testid="request-name">
              <AskerName request={request} size={15} />
            </span>
            <Text verbatim maxLines={1} className={styles.time} data-testid="request-time">
              {time}
            </Text>
          </span>
          {line && (
            <Text verbatim maxLines={1} className={styles.handle} data-testid="request-handle">
              {line}
            </Text>
          )}
          {note && (
            <Text verbatim maxLines={2} className={styles.note} dir="auto" data-testid="request-note">
              {note}
            </Text>
          )}
        </span>
      </button>
      <div className={styles.answers}>
        <VelmuraRowAction
          label="Accept"
          onTap={() => void answer("accept")}
          busy={busy === "accept"}
          testId="request-accept"
        />
        <VelmuraRowAction
          label="Reject"
          kind="danger"
          onTap={() => void answer("reject")}
          busy={busy === "reject" || busy === "block"}
          testId="request-reject"
        />
      </div>
    </div>
  );
}
