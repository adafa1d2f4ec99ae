/*
 * Checks what a file is taken for, what it is called outside and whether it may be opened, by its
 * name, kind and claimed type. The functions are pure, so the tests share no state and may run in
 * any order.
 */
import { expect, test } from "vitest";
import type { MediaKind } from "#records/message.ts";
import { isSafeToOpen, mediaMimeFor, outsideName, textFileName } from "./outside-names.ts";

// "x.constructor" would find something in a plain object used as a table, but not in a Map.
// "note." has an empty extension, so its kind decides.
test.each<[string | undefined, MediaKind, string]>([
  ["Report.PDF", "file", "application/pdf"],
  ["pdf", "file", "application/octet-stream"],
  ["page.html", "file", "application/octet-stream"],
  ["x.constructor", "file", "application/octet-stream"],
  ["note.", "voice", "audio/mp4"],
  [undefined, "sticker", "image/jpeg"],
])("the type of %s, a %s, goes by its extension and else by its kind", (mediaName, mediaKind, type) => {
  expect(mediaMimeFor({ mediaName, mediaKind })).toBe(type);
});

test("nothing that could run is taken for a document", () => {
  // "a.opus" passes by `isAudioNote` alone. "a.pdf\n" fails because its extension is "pdf" with a
  // line break.
  const names = [
    "a.PDF",
    "a.opus",
    "a.exe",
    "a.pdf.bat",
    "a.desktop",
    "a.svg",
    "a.docm",
    "a.exe.",
    "a.pdf\n",
    "pdf",
    "",
  ];
  expect(names.filter(isSafeToOpen)).toEqual(["a.PDF", "a.opus"]);
});

// "page.svg" claims a type that isn't among the shown ones, so it gets the first that fits an
// image: ".jpg".
test.each<[string, MediaKind, string | undefined, string]>([
  ["Sea.PNG", "image", "image/jpeg", "Sea.PNG"],
  ["run.desktop", "image", "image/png", "run.desktop.png"],
  ["page.svg", "image", "image/svg+xml", "page.svg.jpg"],
  [".directory", "image", undefined, "_directory.jpg"],
  ["film.exe", "video", "text/html", "film.exe.mp4"],
  ["run.exe", "sticker", "image/webp", "run.exe.webp"],
  ["Song.mp3", "file", "audio/mpeg", "Song.mp3"],
  ["Directions to the venue", "voice", "audio/ogg", "Directions to the venue.ogg"],
  ["film.webm", "video", undefined, "film.webm"],
  ["film.AVI", "video", "video/x-msvideo", "film.AVI"],
  ["video.mp4", "video", "video/x-matroska", "video.mkv"],
  ["video.mp4", "video", "video/mp4", "video.mp4"],
  ["video.mp4", "video", "video/quicktime", "video.mp4"],
])("%s leaves as nothing but what it is shown as", (mediaName, mediaKind, contentType, saved) => {
  expect(outsideName({ mediaName, mediaKind, contentType }, "")).toBe(saved);
});

test("an exported text has a plain name that ends in .txt, once", () => {
  expect(["Plan: Q3/Q4", "Velmura links.TXT"].map(textFileName)).toEqual([
    "Plan_ Q3_Q4.txt",
    "Velmura links.TXT",
  ]);
});
