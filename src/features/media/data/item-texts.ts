/*
 * Turns messages into the short texts and glyphs that stand for them in lists: subtitle, size,
 * date, spoken name and document icon. The spoken name ends with the subtitle, and the subtitle
 * includes the size, so a change to either shows up in both. These are plain functions, and those
 * that need the clock or the contacts get the app state as an argument.
 */
import type { AppState } from "#core/hall.ts";
import type { Message } from "#records/message.ts";
import { shownName } from "#records/shown-name.ts";
import { withoutBidi } from "#records/without-bidi.ts";
import type { IconName } from "#ui/elements/icons/icon.tsx";
import type { Lang } from "#ui/language/lang.ts";
import { formatTime, plainClock } from "#ui/language/time-labels.ts";
import type { DataPick } from "./data-index.ts";

/** "Mara · 9:41 AM · 2.3 MB" */
export function subtitleOf({ clock, contacts }: AppState, { convo, message }: DataPick, lang: Lang): string {
  const parts = [
    shownName(contacts.plainName(convo.contact)),
    formatTime(message.ts, clock.now(), lang),
    sizeOf(message),
  ];
  // An unknown size is an empty string and drops out here, together with its separator.
  return parts.filter(Boolean).join(" · ");
}

/** A megabyte is a million bytes here. */
export function sizeOf({ mediaSize: size }: Pick<Message, "mediaSize">): string {
  if (size === undefined) return "";
  // 2,300,000 bytes give "2.3 MB" and 1,500 give "2 KB".
  return size >= 1e6 ? `${(size / 1e6).toFixed(1)} MB` : `${Math.round(size / 1000)} KB`;
}

/** "04/03/2025 18:05" */
export function dateAndTime(time: number): string {
  const date = new Date(time);
  // Day before month, and getMonth counts from 0, so March needs the 1 added.
  const day = [date.getDate(), date.getMonth() + 1].map((part) => `${part}`.padStart(2, "0")).join("/");
  return `${day}/${date.getFullYear()} ${plainClock(time)}`;
}

/** For a button that shows no words. */
export function spokenName(app: AppState, found: DataPick, lang: Lang): string {
  const { linkPreview, mediaName, text } = found.message;
  // The chain uses `||` because an empty name or title must fall through to the next choice.
  const name = withoutBidi(mediaName) || linkPreview?.title || text.slice(0, 80) || lang.tx("Shared item");
  return `${name}, ${subtitleOf(app, found, lang)}`;
}

/** The first row that matches the type or the extension holds. */
const glyphs: readonly [icon: IconName, type: RegExp, extensions?: string][] = [
  ["pictureAsPdf", /^application\/pdf$/, "pdf"],
  ["description", /wordprocessingml|^application\/msword$|^text\//, "doc docx odt rtf txt md pages"],
  ["tableChart", /spreadsheetml|^application\/vnd\.ms-excel$/, "xls xlsx csv tsv ods numbers"],
  ["slideshow", /presentationml|^application\/vnd\.ms-powerpoint$/, "ppt pptx odp key"],
  ["folderZip", /zip|compressed|x-tar/, "zip rar 7z tar gz tgz bz2 xz"],
  ["audiotrack", /^audio\//, "mp3 m4a wav aac ogg oga flac opus"],
  ["image", /^image\//],
  ["movie", /^video\//],
];

export function docGlyphFor(contentType = "", name = ""): { icon: IconName; label: string } {
  // A dot at the very start marks a hidden file and no extension, so ".env" has none, while
  // "archive.tar.gz" gives "gz".
  const dot = name.lastIndexOf(".");
  const extension = dot > 0 ? name.slice(dot + 1).toLowerCase() : "";
  // Row order decides between matches: "text/csv" meets the `text/` pattern before the table row
  // is tried. With no match the default icon stands.
  const [icon = "insertDriveFile"] =
    glyphs.find(
      ([, type, extensions]) =>
        type.test(contentType.toLowerCase()) || extensions?.split(" ").includes(extension),
    ) ?? [];
  // A PDF known only by its type, such as one named "scan", still gets its label.
  if (icon === "pictureAsPdf") return { icon, label: "PDF" };
  // Longer extensions get no label: "docx" gives "DOCX", but "sketch" gives an empty string.
  return { icon, label: extension.length <= 4 ? extension.toUpperCase() : "" };
}
