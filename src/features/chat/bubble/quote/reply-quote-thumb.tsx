/*
 * Draws the small picture of a quote, from the answered message or from the id a reply gives for
 * it. One selector reads the kind of picture, whose avatar it would be and the message whose file
 * is here. The kind then leads to an avatar, a story's picture or a face, and the face shows
 * bytes, a sealed picture or a plain sign.
 */
import type { ReactNode } from "react";
import { storyIdOf } from "#features/flashes/story-item.ts";
import { StoryQuoteThumb } from "#features/flashes/viewer/story-quote-thumb.tsx";
import { SealedImage } from "#features/media/pictures/sealed-image.tsx";
import { SafetyVeil, useVeil } from "#features/safety/safety-veil.tsx";
import type { Conversation } from "#records/conversation.ts";
import type { Message } from "#records/message.ts";
import { profilePhotoOwner } from "#records/profile-photo-wire.ts";
import { useApp } from "#ui/app-scope.tsx";
import { Avatar } from "#ui/avatars/avatar.tsx";
import { BytesPicture } from "#ui/elements/bytes-picture.tsx";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { type QuoteThumb, quotedMessage, replyQuoteThumb } from "./reply-quote.ts";
import styles from "./reply-quote-thumb.module.css";

interface ReplyQuoteThumbProps {
  conversation: Conversation;
  /** What is answered: a message, or what a reply calls it. */
  quoted: Message | string;
  /** The user wrote the reply. */
  mine?: boolean;
  /**
   * Width and height in pixels; the sign inside scales with it.
   */
  size?: number;
  testId?: string;
}

const signs = { image: "image", video: "videocam", sticker: "autoAwesome" } as const;

/** The small picture beside a quote; nothing where there is none. */
export function ReplyQuoteThumb({
  conversation,
  quoted,
  mine = true,
  size = 36,
  testId,
}: ReplyQuoteThumbProps) {
  // An owner named by the id comes first. Failing that, the user's own reply points to the
  // contact, and the contact's reply to `relayAccountId`. `local` stays undefined while the
  // message isn't in the chat or its file isn't here.
  const { local, owner, thumb } = useApp(({ media, relayAccountId }) => {
    const message = quotedMessage(conversation, quoted);
    return {
      // A reply that doesn't say whose photo it means is about the other one's.
      owner:
        profilePhotoOwner(typeof quoted === "string" ? quoted : quoted.id) ??
        (mine ? conversation.contact.accountId : relayAccountId),
      thumb: replyQuoteThumb(conversation, quoted),
      local: message && media.files.isLocal(message) ? message : undefined,
    };
  });
  // Has to come after `useApp`, since hooks must run in the same order at each render.
  if (!thumb) return null;
  return (
    <span className={styles.thumb} style={{ width: size, height: size }} data-testid={testId}>
      {thumb === "avatar" ? (
        <span className={styles.thumb} data-testid="quote-thumb-avatar">
          <Avatar of={owner} size={size} />
        </span>
      ) : thumb === "flash" ? (
        <StoryQuoteThumb id={storyIdOf(typeof quoted === "string" ? quoted : quoted.id) ?? ""} size={size} />
      ) : (
        <Face thumb={thumb} local={local} size={size} peer={conversation.contact.accountId} />
      )}
    </span>
  );
}

/** `local` is the answered message, when its file is on this device. */
function Face({
  thumb,
  local,
  peer,
  size,
}: {
  /**
   * Avatars and flashes are drawn by the caller. Once bytes are ruled out too, what is left is a
   * key of `signs`.
   */
  thumb: Exclude<QuoteThumb, "avatar" | "flash">;
  local: Message | undefined;
  peer: string | undefined;
  size: number;
}) {
  // At the usual size of 36 this makes a sign of 19.8.
  const glyph = size * 0.55;
  // A link's picture comes as bytes, and the other kinds are strings, so the type alone tells them
  // apart.
  if (typeof thumb !== "string")
    return (
      <span className={styles.box}>
        <BytesPicture bytes={thumb} testId="quote-thumb-link" />
      </span>
    );
  // Without a local file there is only the sign, and nothing to veil. A local image that fails to
  // draw gets the broken sign, while a video or a sticker falls back to its own.
  return (
    <span className={styles.box}>
      {local ? (
        <Veiled message={local} peer={peer}>
          <SealedImage
            message={local}
            fit={thumb === "sticker" ? "contain" : "cover"}
            decodeWidth={120}
            fallback={<Icon name={thumb === "image" ? "brokenImage" : signs[thumb]} size={glyph} />}
            testId={`quote-thumb-${thumb}`}
          />
        </Veiled>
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

/** A quote hides what its original hides. */
function Veiled({
  message,
  peer,
  children,
}: {
  message: Message;
  peer: string | undefined;
  children: ReactNode;
}) {
  // The hook needs a message, and `Face` may have none. As a component of its own, this is mounted
  // only where there is one, which keeps the order of hooks intact.
  return (
    <SafetyVeil {...useVeil(message, peer)} bare>
      {children}
    </SafetyVeil>
  );
}
