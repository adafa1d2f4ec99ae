import { savedName } from "#platform/saved-name.ts";
import { isAudioNote } from "#records/audio-note.ts";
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

/** What a photo or a video may be called in the gallery. */
const galleryTypes = [...typesByExtension, ["webm", "video/webm"], ["mkv", "video/x-matroska"]] as const;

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

/** Photos may reach the gallery unseen, so their sender must not be able to put a program or a hidden file there. */
export function galleryName(wanted: string, message: Named & Pick<Message, "contentType">): string {
  const { contentType, mediaKind } = message;
  const fitting = galleryTypes.filter(([, type]) => type.startsWith(`${mediaKind}/`));
  const name = wanted.replace(/^\./, "_");
  if (fitting.some(([extension]) => extension === extensionOf(name))) return name;
  const [extension] = fitting.find(([, type]) => type === contentType) ?? fitting[0] ?? [];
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
