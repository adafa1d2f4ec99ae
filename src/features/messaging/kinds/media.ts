/*
 * Describes the five kinds of message that carry a file, each built on the shared `media` object
 * and a reader from `mediaReading`. For pictures, videos and files the text is a caption, which
 * takes the place of the kind's name in previews and quotes. For voice notes and stickers it is a
 * label, so their lines are fixed. Deleted and view-once messages are dealt with in
 * `message-kinds.ts`, before these functions are asked.
 */
import { isAudioNoteMessage } from "#records/media/audio-note.ts";
import { isAlbumItem, type Message } from "#records/message.ts";
import { withoutBidi } from "#records/without-bidi.ts";
import type { MessageKind } from "./kind.ts";
import { mediaBody, mediaReading } from "./media-body.ts";

/** What the kinds with a file have in common. */
const media = {
  write: mediaBody,
  copy: "file",
  provable: true,
} satisfies Partial<MessageKind>;

export const image: MessageKind = {
  ...media,
  read: mediaReading("image", (message, lang) => lang.tx(isGif(message) ? "GIF" : "Photo")),
  text: "written",
  // A caption wins over the count of an album, and the count over "GIF". Four pictures without a
  // caption give "📷 4 photos"; with the caption " hi " an item gives "📷 hi".
  preview: (message) => {
    if (isAlbumItem(message) && !message.text.trim()) return `📷 ${message.albumN} photos`;
    return isGif(message) ? `🎞 ${message.text.trim() || "GIF"}` : `📷 ${message.text.trim() || "Photo"}`;
  },
  quote: (message) => captionOf(message) ?? (isGif(message) ? "GIF" : "Photo"),
  thumb: () => "image",
  transcript: ({ mediaName }) => (mediaName ? `[photo · ${withoutBidi(mediaName)}]` : "[photo]"),
  reportedAs: "photo",
};

export const video: MessageKind = {
  ...media,
  read: mediaReading("video", (_, lang) => lang.tx("Video")),
  text: "written",
  preview: (message) =>
    `🎥 ${message.text.trim() || (isAlbumItem(message) ? `${message.albumN} videos` : "Video")}`,
  quote: (message) => captionOf(message) ?? "Video",
  thumb: () => "video",
  transcript: () => "[video]",
  reportedAs: "video",
};

export const file: MessageKind = {
  ...media,
  read: mediaReading("file", ({ mediaName }, lang) => withoutBidi(mediaName) ?? lang.tx("File")),
  text: "written",
  preview: ({ mediaName = "File", text }) => `📎 ${text.trim() || withoutBidi(mediaName)}`,
  // An audio note can arrive as a file, and is then quoted as a voice message. Without a name, the
  // outer `trim` leaves just "Document".
  quote: (message) =>
    captionOf(message) ??
    (isAudioNoteMessage(message)
      ? "Voice message"
      : `Document ${withoutBidi(message.mediaName)?.trim() ?? ""}`.trim()),
  thumb: () => undefined,
  transcript: ({ mediaName = "attachment" }) => `[file · ${withoutBidi(mediaName)}]`,
  reportedAs: "file",
};

export const voice: MessageKind = {
  ...media,
  read: mediaReading("voice", (_, lang) => lang.tx("Voice message")),
  text: "label",
  preview: () => "🎤 Voice note",
  quote: () => "Voice message",
  thumb: () => undefined,
  transcript: () => "[voice note]",
  reportedAs: "voice",
};

export const sticker: MessageKind = {
  ...media,
  read: mediaReading("sticker", (_, lang) => lang.tx("Sticker")),
  text: "label",
  preview: () => "✨ Sticker",
  quote: () => "Sticker",
  thumb: () => "sticker",
  transcript: () => "[sticker]",
  reportedAs: "other",
};

function isGif({ contentType }: Message): boolean {
  return contentType === "image/gif";
}

/**
 * A blank caption gives undefined and not "", because the callers fall back with `??`. Any other
 * is returned untrimmed.
 */
function captionOf({ text }: Message): string | undefined {
  return text.trim() ? text : undefined;
}
