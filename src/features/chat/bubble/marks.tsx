/*
 * Builds the lines above a message's content: forwarded, sender, source, quote and view once. The
 * quote needs the most care, because its words came with the reply: they are compared with the
 * message it names before that message has a say in how they are shown. `Sender` and `FiledFrom`
 * both end in `Name`, which puts an avatar before a label.
 */
import { cutQuote } from "#features/messaging/kinds/message-kinds.ts";
import { coveredText } from "#features/safety/texts/shown-words.ts";
import { isFocus } from "#records/conversation.ts";
import { useApp } from "#ui/app-scope.tsx";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { tr } from "#ui/language/tr.ts";
import { Text } from "#ui/text/text.tsx";
import type { BubbleProps } from "./bubble-props.ts";
import { HandleAvatar } from "./handle-avatar.tsx";
import styles from "./marks.module.css";
import { quotedMessage, quoteIsLabel, replyQuoteSnippet } from "./quote/reply-quote.ts";
import { ReplyQuoteThumb } from "./quote/reply-quote-thumb.tsx";

/**
 * From 5 hops on, the wording and the icon change. 1 to 4 hops say "Forwarded", and 0 shows
 * nothing.
 */
const manyHops = 5;

/** What stands above the content of a message: where it comes from, and what it answers. */
export function Marks({ message, conversation, onJumpTo }: BubbleProps) {
  const { deleted, filedFromLabel, forwardHops, mine, replyToWire, senderId, viewOnce } = message;
  // Cut before anything else, so that the comparison, the safety check and the display all use the
  // same text. An empty quote stays an empty string and still gets its button; only undefined
  // leaves it out.
  const replyToText = message.replyToText && cutQuote(message.replyToText);
  const { isCovered, isLabel } = useApp(({ safety }) => {
    const answered = replyToWire === undefined ? undefined : quotedMessage(conversation, replyToWire);
    // What a quote says is its sender's word, and may name a message that says something else.
    const isTrue = answered && replyQuoteSnippet(answered) === replyToText;
    // If the quote says "at five" and the message it names says "at six", this is undefined, and
    // both checks below must judge the quote without that message.
    const known = isTrue ? answered : undefined;
    return {
      isCovered: safety.texts.shouldBlurQuote(conversation.contact.accountId, replyToText ?? "", known),
      isLabel: quoteIsLabel(replyToText, replyToWire, known),
    };
  });
  const sender = conversation.group && !mine && senderId !== undefined && <Sender account={senderId} />;
  // In a group, a deleted message still tells who sent it. Elsewhere `sender` is false, which
  // React draws as nothing.
  if (deleted) return sender;
  return (
    <>
      {forwardHops > 0 && (
        <span className={styles.forwarded}>
          <Icon name={forwardHops >= manyHops ? "fastForward" : "forward"} size={13} />
          <Text>{forwardHops >= manyHops ? "Forwarded many times" : "Forwarded"}</Text>
        </span>
      )}
      {sender}
      {isFocus(conversation.contact) && filedFromLabel !== undefined && (
        <FiledFrom label={filedFromLabel} account={message.filedFromAccount} />
      )}
      {replyToText !== undefined && (
        <button type="button" className={styles.quote} onClick={() => onJumpTo(replyToWire)}>
          {replyToWire !== undefined && (
            <ReplyQuoteThumb
              conversation={conversation}
              quoted={replyToWire}
              mine={mine}
              testId="reply-quote-thumb"
            />
          )}
          <Text verbatim={!isCovered && !isLabel} maxLines={2} dir="auto">
            {isCovered ? coveredText : replyToText}
          </Text>
        </button>
      )}
      {viewOnce && mine && (
        <span className={styles.once}>
          <Icon name="localFireDepartment" size={13} />
          <Text>{tr("view_once")}</Text>
        </span>
      )}
    </>
  );
}

function Sender({ account }: { account: string }) {
  return <Name account={account} label={useApp(({ contacts }) => contacts.groupSenderLabel(account))} />;
}

function FiledFrom({ account, label }: NameProps) {
  const own = useApp(({ relayAccountId }) => relayAccountId);
  // Both conditions are needed: someone else may be labelled "You", but then an account comes with
  // it. For the user, the own account supplies the avatar, and the label isn't verbatim.
  const isUser = account === undefined && label === "You";
  return <Name account={isUser ? own : account} label={label} isUser={isUser} />;
}

interface NameProps {
  account: string | undefined;
  label: string;
  isUser?: boolean;
}

function Name({ account, label, isUser = false }: NameProps) {
  return (
    <span className={styles.name}>
      <HandleAvatar account={account} label={label} size={16} />
      <Text verbatim={!isUser} maxLines={1}>
        {label}
      </Text>
    </span>
  );
}
