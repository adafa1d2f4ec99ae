import type { Message } from "./message.ts";

const audioName = /\.(?:opus|ogg|oga|m4a|aac|mp3|wav|amr|awb|caf|weba|flac)$/i;

/** A file that is listened to like a voice note. */
export function isAudioNoteMessage({ mediaKind, contentType = "", mediaName = "" }: Message): boolean {
  const type = contentType.toLowerCase();
  if (mediaKind !== "file" || type.startsWith("video/")) return false;
  return type.startsWith("audio/") || type === "application/ogg" || audioName.test(mediaName);
}
