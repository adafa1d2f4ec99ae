import { isAudioNoteMessage } from "#records/media/audio-note.ts";
import type { MediaKind, Message } from "#records/message.ts";
import { callLog, callSchedule, contact, expression, location, pay, poll } from "./cards.ts";
import type { MessageKind } from "./kind.ts";
import { file, image, sticker, video, voice } from "./media.ts";
import { text } from "./text.ts";

/** In the order in which a body is tried: one with a card and a text is the card. */
export const messageKinds: Readonly<Record<MediaKind, MessageKind>> = {
  location,
  contact,
  callSchedule,
  expression,
  pay,
  poll,
  file,
  voice,
  video,
  sticker,
  image,
  callLog,
  none: text,
};

export function kindOf({ mediaKind }: Pick<Message, "mediaKind">): MessageKind {
  return messageKinds[mediaKind];
}

/** Whether its text is its author's words: a plain text, or a caption. */
export function isWritten(message: Pick<Message, "mediaKind">): boolean {
  return kindOf(message).text === "written";
}

/** One line for the list of chats and for pins. It gives away nothing of what may be seen only once. */
export function preview(message: Message): string {
  if (message.deleted) return "This message was deleted";
  return message.viewOnce ? "View once" : kindOf(message).preview(message);
}

/** More characters than the two lines of a quote can hold in any window. */
const longestQuote = 1000;

/** What a reply carries of it. All of a long text would leave no room for the answer. */
export function quoteOf(message: Message): string {
  if (message.deleted) return "message";
  return cutQuote(message.viewOnce ? "View once message" : kindOf(message).quote(message));
}

/** Cuts a quote to its longest length. Whoever writes a reply may quote more. */
export function cutQuote(text: string): string {
  return text.slice(0, longestQuote).replace(/[\ud800-\udbff]$/, "");
}

/** True when the preview is the application's word, which is translated, and not the author's. */
export function previewIsLabel(message: Message): boolean {
  if (message.deleted || message.viewOnce || message.system || !isWritten(message)) return true;
  if (message.mediaKind === "none" || message.text.trim() !== "") return false;
  // A file is called what its sender has called it.
  return message.mediaKind !== "file" || !message.mediaName || isAudioNoteMessage(message);
}
