import { savedName } from "#platform/saved-name.ts";
import { audioNoteName, isAudioNote } from "#records/media/audio-note.ts";
import type { MediaKind, Message } from "#records/message.ts";

const office = "application/vnd.openxmlformats-officedocument";

const typesByExtension = new Map([
  ["jpg", "image/jpeg"],
  ["jpeg", "image/jpeg"],
  ["png", "image/png"],
  ["gif", "image/gif"],
  ["webp", "image/webp"],
  ["heic", "image/heic"],
  ["bmp", "image/bmp"],
  ["mp4", "video/mp4"],
  ["mov", "video/quicktime"],
  ["m4a", "audio/mp4"],
  ["aac", "audio/aac"],
  ["mp3", "audio/mpeg"],
  ["wav", "audio/wav"],
  ["ogg", "audio/ogg"],
  ["pdf", "application/pdf"],
  ["txt", "text/plain"],
  ["csv", "text/csv"],
  ["zip", "application/zip"],
  ["doc", "application/msword"],
  ["docx", `${office}.wordprocessingml.document`],
  ["xls", "application/vnd.ms-excel"],
  ["xlsx", `${office}.spreadsheetml.sheet`],
  ["ppt", "application/vnd.ms-powerpoint"],
  ["pptx", `${office}.presentationml.presentation`],
]);

/** What a photo or a video may be called outside Velmura. */
const shownTypes = [
  ...typesByExtension,
  ["webm", "video/webm"],
  ["mkv", "video/x-matroska"],
  ["avi", "video/x-msvideo"],
  ["m4v", "video/x-m4v"],
  ["3gp", "video/3gpp"],
] as const;

const typesByKind: Partial<Record<MediaKind, string>> = {
  image: "image/jpeg",
  sticker: "image/jpeg",
  video: "video/mp4",
  voice: "audio/mp4",
};

type Named = Pick<Message, "mediaKind" | "mediaName">;

/** By its name, not by the type that its sender claims. */
export function mediaMimeFor({ mediaKind, mediaName }: Named): string {
  return typesByExtension.get(extensionOf(mediaName)) ?? typesByKind[mediaKind] ?? "application/octet-stream";
}

/** Whether the system shows a file of this name. It would run others, such as ".exe", ".bat" or ".desktop". */
export function isSafeToOpen(name: string): boolean {
  return typesByExtension.has(extensionOf(name)) || isAudioNote("", name);
}

export function isPhotoOrVideo({ mediaKind }: Pick<Message, "mediaKind">): boolean {
  return mediaKind === "image" || mediaKind === "video";
}

/**
 * The name under which it is saved or shared. The user sees only that of a document, so whatever else they save must end
 * like what it is shown as, and not be a program or a hidden file.
 */
export function outsideName(message: Named & Pick<Message, "contentType">, fallback: string): string {
  const { contentType, mediaKind, mediaName = "" } = message;
  const wanted = savedName(mediaName) || savedName(fallback);
  if (mediaKind === "file" && !isAudioNote(contentType, mediaName)) return wanted;
  const name = wanted.replace(/^\./, "_");
  if (mediaKind === "file" || mediaKind === "voice") {
    const known = audioNoteName(name, contentType);
    // The user may have named it "Directions to the venue".
    return known === name ? name : savedName(name + known.slice(known.lastIndexOf(".")));
  }
  const fitting = shownTypes.filter(([, type]) =>
    type.startsWith(mediaKind === "video" ? "video/" : "image/"),
  );
  const [own] = fitting.find(([, type]) => type === contentType) ?? [];
  // A small video of any format travels as "video.mp4", and some players refuse one that isn't what its name says. They take a
  // QuickTime film for an MP4, and browsers share no ".mov".
  if (name === "video.mp4" && own && own !== "mov") return `video.${own}`;
  if (fitting.some(([extension]) => extension === extensionOf(name))) return name;
  const extension = own ?? fitting[0]?.[0];
  return savedName(`${name}.${extension}`);
}

/** "Plan: Q3/Q4" becomes "Plan_ Q3_Q4.txt". */
export function textFileName(wanted: string): string {
  const name = wanted.replace(/[^\w. -]/g, "_");
  return extensionOf(name) === "txt" ? name : `${name}.txt`;
}

/** A long name loses its middle, so that its extension stays in sight. */
export function shortName(name: string, longest: number): string {
  const letters = [...name];
  return letters.length <= longest
    ? name
    : `${letters.slice(0, longest - 21).join("")}…${letters.slice(-20).join("")}`;
}

function extensionOf(name = ""): string {
  const dot = name.lastIndexOf(".");
  return dot < 0 ? "" : name.slice(dot + 1).toLowerCase();
}
