/*
 * Draws the small square beside a quoted message. One read of the application state gives two
 * things: the thumb that replyQuoteThumb picks, and the answered message itself if its file is on
 * this device. Face then chooses by the thumb: initials for an avatar, the bytes of a picture, or,
 * for media, the sealed image of a local file and an icon where there is none.
 */
import { SealedImage } from "#features/media/pictures/sealed-image.tsx";
import type { Conversation } from "#records/conversation.ts";
import type { Message } from "#records/message.ts";
import { useApp } from "#ui/app-scope.tsx";
import { InitialsAvatar } from "#ui/avatars/initials-avatar.tsx";
import { BytesPicture } from "#ui/elements/bytes-picture.tsx";
import { GradientIcon } from "#ui/elements/gradient.tsx";
import { Icon } from "#ui/elements/icon.tsx";
import { type QuoteThumb, quotedMessage, replyQuoteThumb } from "./reply-quote.ts";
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
  // The message is looked up among the loaded ones only, so for an id that isn't loaded `local`
  // stays undefined.
  const { local, thumb } = useApp(({ media }) => {
    const message = quotedMessage(conversation, quoted);
    return {
      thumb: replyQuoteThumb(conversation, quoted),
      local: message && media.files.isLocal(message) ? message : undefined,
    };
  });
  // Past the avatar and flash ids, replyQuoteThumb gives nothing for a deleted or view-once
  // message, so it stops here even if its file is local.
  if (!thumb) return null;
  return (
    <span className={styles.thumb} style={{ width: size, height: size }} data-testid={testId}>
      <Face thumb={thumb} local={local} size={size} />
    </span>
  );
}

/** `local` is the answered message, when its file is on this device. */
function Face({ thumb, local, size }: { thumb: QuoteThumb; local: Message | undefined; size: number }) {
  // Icons grow with the square: the default 36 gives 19.8.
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
  // The signs are strings, so anything else is a Picture that carries its own bytes and needs no
  // local file.
  if (typeof thumb !== "string")
    return (
      <span className={styles.box}>
        <BytesPicture bytes={thumb} testId="quote-thumb-link" />
      </span>
    );
  return (
    <span className={styles.box}>
      {local ? (
        <SealedImage
          message={local}
          fit={thumb === "sticker" ? "contain" : "cover"}
          decodeWidth={120}
          fallback={<Icon name={thumb === "image" ? "brokenImage" : signs[thumb]} size={glyph} />}
          testId={`quote-thumb-${thumb}`}
        />
      ) : (
        <Icon name={signs[thumb]} size={glyph} />
      )}
      {thumb === "video" && (
        <span className={styles.play}>
          <Icon name="playArrow" size={glyph} />
        </span>
      )}
    </span>
  );
}
