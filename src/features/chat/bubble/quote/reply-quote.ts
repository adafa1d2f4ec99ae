import { storyIdOf } from "#features/flashes/story-item.ts";
import { kindOf, previewIsLabel, quoteOf } from "#features/messaging/kinds/message-kinds.ts";
import type { Conversation } from "#records/conversation.ts";
import type { Picture } from "#records/media/picture.ts";
import type { MediaKind, Message } from "#records/message.ts";
import { isProfilePhotoWire, profilePhotoText } from "#records/profile-photo-wire.ts";

/** What a reply carries of the message that it answers. */
export function replyQuoteSnippet(message: Message): string {
  return isProfilePhotoWire(message.id) ? message.text : quoteOf(message);
}

/**
 * Whether it is our own word, such as "Photo", which each reader sees in their language. Whoever asks knows that the answered
 * message says the same as the quote.
 */
export function quoteIsLabel(
  quote: string | undefined,
  target: string | undefined,
  answered?: Message,
): boolean {
  if (isProfilePhotoWire(target)) return quote === profilePhotoText;
  return answered !== undefined && previewIsLabel(answered);
}

interface QuoteIndex {
  /** The state of the loaded messages when the index was built, to tell when it is stale. */
  stamp: readonly unknown[];
  messages: Map<string, Message>;
}

/** Cached, since every visible quote looks its message up on every change. */
const quoteIndexes = new WeakMap<Conversation, QuoteIndex>();

/** Among the loaded ones, by its id or its wire id. */
function quotedMessageFor(conversation: Conversation, key: string): Message | undefined {
  const { messages: loaded, rev } = conversation;
  const stamp = [rev, loaded.length, loaded[0], loaded.at(-1)];
  const known = quoteIndexes.get(conversation);
  if (known?.stamp.every((part, at) => part === stamp[at])) return known.messages.get(key);
  const messages = new Map<string, Message>();
  for (const message of loaded) messages.set(message.id, message).set(message.wireId ?? message.id, message);
  quoteIndexes.set(conversation, { stamp, messages });
  return messages.get(key);
}

export function quotedMessage(conversation: Conversation, of: Message | string): Message | undefined {
  return typeof of === "string" ? quotedMessageFor(conversation, of) : of;
}

/** A picture, or what a sign stands for. */
export type QuoteThumb = Picture | "avatar" | "flash" | Extract<MediaKind, "image" | "video" | "sticker">;

/** What is shown beside a quote. It follows the answered message, where the quote's text stays as it was. */
export function replyQuoteThumb(conversation: Conversation, of: Message | string): QuoteThumb | undefined {
  const target = typeof of === "string" ? of : of.id;
  if (isProfilePhotoWire(target)) return "avatar";
  if (storyIdOf(target) !== undefined) return "flash";
  const message = quotedMessage(conversation, of);
  if (!message || message.deleted || message.viewOnce) return undefined;
  return kindOf(message).thumb(message);
}
