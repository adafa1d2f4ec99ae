/*
 * Shows what will go with the next message besides its text: the message it answers, and the card
 * of its link. Both strips read the draft of the current visit and hold no state of their own.
 * Their close buttons change the draft and then give the cursor back to the field.
 */
import { useEffect } from "react";
import { coveredText } from "#features/safety/texts/shown-words.ts";
import type { Message } from "#records/message.ts";
import { useApp } from "#ui/app-scope.tsx";
import { IconButton } from "#ui/elements/buttons/icon-button.tsx";
import { tr } from "#ui/language/tr.ts";
import { Text } from "#ui/text/text.tsx";
import { quoteIsLabel } from "../../bubble/quote/reply-quote.ts";
import { ReplyQuoteThumb } from "../../bubble/quote/reply-quote-thumb.tsx";
import { LinkCard } from "../../link-card.tsx";
import { useVisit, useVisitState } from "../../visit-scope.tsx";
import styles from "./draft-strips.module.css";

/** What the next message answers. */
export function ReplyPreview() {
  // The rest is a component of its own, so that its hooks run only while there is a message to
  // answer.
  const { replyTo } = useVisit(({ draft }) => draft.oneShot.armed);
  return replyTo && <Answered message={replyTo} />;
}

function Answered({ message }: { message: Message }) {
  const { conversation, draft } = useVisitState();
  const { isCovered, snippet } = useApp(({ safety }) => ({
    isCovered: safety.texts.shouldBlurAbusive(conversation.contact.accountId, message),
    snippet: draft.oneShot.reply?.reply,
  }));
  // An armed message can be without words to quote, as when it was taken back. This check has to
  // follow the hooks, which must run in the same order on every render.
  if (snippet === undefined) return null;
  function cancel(): void {
    draft.oneShot.arm({ replyTo: undefined });
    draft.focus();
  }
  return (
    <div className={styles.reply}>
      <span className={styles.bar} />
      <span className={styles.texts}>
        <Text className={styles.title}>{tr("replying")}</Text>
        <Text
          verbatim={!isCovered && !quoteIsLabel(snippet, message.id, message)}
          maxLines={1}
          dir="auto"
          className={styles.snippet}
          data-testid="reply-preview-snippet"
        >
          {isCovered ? coveredText : snippet}
        </Text>
      </span>
      <ReplyQuoteThumb conversation={conversation} quoted={message} size={38} testId="reply-preview-thumb" />
      <IconButton icon="close" label="Cancel reply" onClick={cancel} />
    </div>
  );
}

/** The card that will go with the text. */
export function DraftCardStrip() {
  const { draft } = useVisitState();
  // The draft's card is replaced and never changed in place, so a finished preview comes as a new
  // object: first { url }, then { url, preview }.
  const card = useVisit(() => draft.card.shown);
  // For a text that was typed in an earlier visit.
  useEffect(() => draft.card.watch(), [draft]);
  if (!card) return null;
  function dismiss(): void {
    draft.card.dismiss();
    draft.focus();
  }
  return (
    <div className={styles.card}>
      <LinkCard compact url={card.url} preview={card.preview} onClose={dismiss} testId="draft-card" />
    </div>
  );
}
