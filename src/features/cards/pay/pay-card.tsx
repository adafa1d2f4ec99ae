/*
 * Draws a payment request inside a chat bubble. What it offers depends on the request's state and
 * on who looks: a paid one shows only that, the asker sees that it is waiting, and the payer gets
 * the buttons. Paying opens a sheet, while marking as paid goes through Payments, which rewrites
 * the message text that this card reads.
 */
import type { BubbleProps } from "#features/chat/bubble/bubble-props.ts";
import { useChatPlace } from "#features/chat/visit-scope.tsx";
import { decodePayRequest } from "#records/cards/pay-request.ts";
import { isFocus } from "#records/conversation.ts";
import { isFromOthers } from "#records/message.ts";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { Text } from "#ui/text/text.tsx";
import card from "../card.module.css";
import { CardButton } from "../card-button.tsx";
import { copyUpiId } from "./copy-upi-id.ts";
import styles from "./pay-card.module.css";

export function PayBody({ conversation, message }: BubbleProps) {
  const here = useChatPlace();
  // Decoded from the text at each render, since the paid state is kept in there: once markPaid has
  // changed the text, the buttons give way to "Paid".
  const request = decodePayRequest(message.text);
  const { amount, note, paid } = request;
  const isOwn = !isFromOthers(message);
  // The sheet is loaded on the first tap. It gets the message and not the decoded request, because
  // it must notice when the message goes away.
  const pay = async () =>
    (await import("./upi-pay-sheet.tsx")).showUpiPaySheet(here, { conversation, message });
  return (
    <div className={card.card}>
      <div className={card.head}>
        <Icon name="currencyRupee" size={22} />
        <Text className={styles.title}>Payment request</Text>
      </div>
      <Text verbatim className={styles.amount}>{`₹${amount}`}</Text>
      {note && (
        <Text verbatim maxLines={2} dir="auto" className={styles.note}>
          {note}
        </Text>
      )}
      {paid ? (
        <span className={styles.paid}>
          <Icon name="checkCircle" size={18} />
          <Text>Paid</Text>
        </span>
      ) : isOwn ? (
        <Text className={styles.waiting}>Requested — waiting</Text>
      ) : (
        <div className={styles.buttons}>
          <CardButton label="Pay" icon="currencyRupee" kind="primary" onTap={pay} />
          <CardButton label="Copy UPI ID" icon="contentCopy" onTap={() => copyUpiId(here, request)} />
          {!isFocus(conversation.contact) && (
            <CardButton
              label="Mark as paid"
              onTap={() => here.app.cards.payments.markPaid(conversation, message)}
            />
          )}
        </div>
      )}
    </div>
  );
}
