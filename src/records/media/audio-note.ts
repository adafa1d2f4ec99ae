import type { Message } from "../message.ts";

const audioTypes = new Map([
  ["ogg", "audio/ogg"],
  ["opus", "audio/ogg"],
  ["oga", "audio/ogg"],
  ["m4a", "audio/mp4"],
  ["aac", "audio/aac"],
  ["mp3", "audio/mpeg"],
  ["wav", "audio/wav"],
  ["amr", "audio/amr"],
  ["awb", "audio/amr-wb"],
  ["caf", "audio/x-caf"],
  ["weba", "audio/webm"],
  ["flac", "audio/flac"],
]);

const noteNames = new Map([
  ["audio/ogg", "voice.ogg"],
  ["audio/mpeg", "voice.mp3"],
  ["audio/wav", "voice.wav"],
  ["audio/x-wav", "voice.wav"],
  ["audio/aac", "voice.aac"],
  ["audio/amr", "voice.amr"],
  ["audio/flac", "voice.flac"],
  ["audio/webm", "voice.weba"],
]);

/** `head` is the beginning of the file, which tells a film in an Ogg container from a sound. */
export function isAudioNote(contentType = "", name = "", head?: Uint8Array): boolean {
  const type = contentType.toLowerCase();
  const looksSo = type.startsWith("audio/") || type === "application/ogg" || typeOfName(name) !== undefined;
  return looksSo && !type.startsWith("video/") && !(head && isOggVideo(head));
}

/** A file that is listened to like a voice note. */
export function isAudioNoteMessage({ mediaKind, contentType, mediaName }: Message): boolean {
  return mediaKind === "file" && isAudioNote(contentType, mediaName);
}

export function audioContentType(name = "", contentType = ""): string {
  const type = contentType.toLowerCase();
  return type.startsWith("audio/") ? type : (typeOfName(name) ?? "audio/mp4");
}

/** A name by whose extension a player knows the format. */
export function audioNoteName(name = "", contentType = ""): string {
  return typeOfName(name) ? name : (noteNames.get(audioContentType(name, contentType)) ?? "voice.m4a");
}

function typeOfName(name: string): string | undefined {
  const dot = name.lastIndexOf(".");
  return dot < 0 ? undefined : audioTypes.get(name.slice(dot + 1).toLowerCase());
}

/** The first packet lies behind the page's header and its table of segments. */
function isOggVideo(head: Uint8Array): boolean {
  const text = (from: number, length: number) => String.fromCharCode(...head.subarray(from, from + length));
  return head.length >= 36 && text(0, 4) === "OggS" && text(27 + (head[26] ?? 0), 7) === "\x80theora";
}
