import type { Conversation } from "#records/conversation.ts";
import type { Message } from "#records/message.ts";
import { useApp } from "#ui/app-scope.tsx";
import { InitialsAvatar } from "#ui/avatars/initials-avatar.tsx";
import { BytesPicture } from "#ui/elements/bytes-picture.tsx";
import { GradientIcon } from "#ui/elements/gradient.tsx";
import { Icon } from "#ui/elements/icon.tsx";
import { type QuoteThumb, replyQuoteThumb } from "./reply-quote.ts";
import styles from "./reply-quote-thumb.module.css";

interface ReplyQuoteThumbProps {
  conversation: Conversation;
  /** What is answered: a message, or what a reply calls it. */
  quoted: Message | string;
  size?: number;
  testId?: string;
}

const signs = { image: "image", video: "videocam", sticker: "autoAwesome" } as const;

/** The small picture beside a quote; nothing where there is none. */
export function ReplyQuoteThumb({ conversation, quoted, size = 36, testId }: ReplyQuoteThumbProps) {
  const thumb = useApp(() => replyQuoteThumb(conversation, quoted));
  if (!thumb) return null;
  return (
    <span className={styles.thumb} style={{ width: size, height: size }} data-testid={testId}>
      <Face thumb={thumb} size={size} />
    </span>
  );
}

function Face({ thumb, size }: { thumb: QuoteThumb; size: number }) {
  const glyph = size * 0.55;
  if (thumb === "avatar")
    return (
      <span className={styles.thumb} data-testid="quote-thumb-avatar">
        <InitialsAvatar size={size} />
      </span>
    );
  if (thumb === "flashEnded")
    return (
      <span className={styles.box} data-testid="quote-thumb-flash-ended">
        <GradientIcon name="bolt" size={glyph} />
      </span>
    );
  return (
    <span className={styles.box}>
      {typeof thumb === "string" ? (
        <Icon name={signs[thumb]} size={glyph} />
      ) : (
        <BytesPicture bytes={thumb} testId="quote-thumb-link" />
      )}
    </span>
  );
}
