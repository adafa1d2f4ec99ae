/*
 * Draws a call's card in the chat as one button, from the facts encoded in the message text. The
 * title names the kind of call, the line below its duration or outcome, and a badge what was
 * shared during it. A tap goes to the log, which opens the call's attachments if it has some and
 * otherwise the calls of the chat.
 */
import type { BubbleProps } from "#features/chat/bubble/bubble-props.ts";
import { callCardOf } from "#records/calls/call-card.ts";
import { missed } from "#records/conversation.ts";
import { useAppState } from "#ui/app-scope.tsx";
import { Icon, type IconName } from "#ui/elements/icons/icon.tsx";
import { useLang } from "#ui/language/lang-scope.tsx";
import { Text } from "#ui/text/text.tsx";
import styles from "./call-log-card.module.css";
import { callAttachmentsLabel, durationOrOutcome } from "./call-texts.ts";

/** What a call has left in its chat. It leads to that person's calls in the Calls tab. */
export function CallLogCard({ conversation, message }: BubbleProps) {
  const { calls } = useAppState();
  const lang = useLang();
  const card = callCardOf(message);
  // Text that doesn't decode has no call id to open, so this is plain text and no button.
  if (!card) return <Text className={styles.unreadable}>Call</Text>;

  const { attachments, callId, video } = card;
  // The log's helpers read `connected` and `duration`, while the card has the same facts under
  // other names.
  const call = { ...card, connected: card.answered, duration: card.durationSec };
  const title = lang.tx(video ? "Video call" : "Voice call");
  const outcome = durationOrOutcome(call, lang);
  // It is false without attachments, which drops it from the spoken label and leaves out the
  // badge.
  const attached = attachments > 0 && lang.tx(callAttachmentsLabel(attachments));
  return (
    <button
      type="button"
      className={styles.card}
      aria-label={[title, outcome, attached].filter(Boolean).join(", ")}
      data-testid={`call-card-${callId}`}
      onClick={() => calls.log.openCallCard(conversation, callId, message.filedFromChat)}
    >
      <span className={styles.disc} data-testid="call-card-glyph-disc">
        <Icon name={glyphOf(video, missed(call))} size={22} />
      </span>
      <span className={styles.lines}>
        <Text verbatim maxLines={1} className={styles.title}>
          {title}
        </Text>{" "}
        <Text
          verbatim
          // "Answered on another device" would say the opposite when it is cut.
          maxLines={2}
          className={styles.outcome}
          data-missed={missed(call)}
          data-testid={`call-card-outcome-${callId}`}
        >
          {outcome}
        </Text>
      </span>
      <Icon name="chevronRight" size={20} />{" "}
      {attached && (
        <span className={styles.attachments} data-testid={`call-card-attachments-${callId}`}>
          <Icon name="attachFile" size={14} />
          <Text verbatim>{attached}</Text>
        </span>
      )}
    </button>
  );
}

/**
 * A missed call has its own glyph for each kind, so the outcome shows before the text is read.
 */
function glyphOf(video: boolean, wasMissed: boolean): IconName {
  if (wasMissed) return video ? "missedVideoCall" : "phoneMissed";
  return video ? "videocam" : "call";
}
