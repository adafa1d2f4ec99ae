/*
 * Checks the pure parts behind the data lists: grouping with its headings, sifting into sections,
 * and the choice of a document glyph. The tests build real items from messages and compare short
 * joined strings, so one expectation covers content, counts and order together.
 */
import { expect, test } from "vitest";
import { type DataItem, fileItemOf } from "#records/cards/data-item.ts";
import { type Message, newMessage, noForward } from "#records/message.ts";
import { Lang } from "#ui/language/lang.ts";
import { groupsOf, periodLabel } from "./grouping.ts";
import { docGlyphFor } from "./item-texts.ts";
import { sift } from "./sections.ts";

/**
 * A date and time without a zone is read as local time, the same zone in which the groups find
 * their edges.
 */
const at = (time: string) => new Date(time).getTime();

/**
 * Gives an array of one item or none, so messages that yield no item vanish when the results are
 * flattened.
 */
function item(id: string, more: Partial<Message> = {}, chat = "c1"): DataItem[] {
  const found = fileItemOf(
    chat,
    newMessage(id, false, "", 0, { mediaKind: "image", mediaPath: id, ...more }),
  );
  return found ? [found] : [];
}

test.each([
  [
    "date",
    "March 13, 2025: 1 | Today: 1 | Yesterday: 1 | March 9, 2025: 1 | March 3, 2025: 1 | March 2, 2025: 1 | March 2, 2024: 1",
  ],
  ["week", "This week: 3 | Last week: 2 | Week of February 24, 2025: 1 | Week of February 26, 2024: 1"],
  ["month", "March 2025: 6 | March 2024: 1"],
  ["year", "2025: 6 | 2024: 1"],
] as const)("groups by %s part at the calendar's own edges", (period, expected) => {
  // Newest first, as the grouping requires. Now is Wednesday, March 12, 2025 at 00:30, so the
  // first time lies in the future and gets its full date. March 9 at 23:59 is a Sunday and still
  // belongs to the week of March 3.
  const times = ["03-13T08:00", "03-12T00:00", "03-11T23:59", "03-09T23:59", "03-03T00:00", "03-02T23:59"];
  const items = [...times.map((time) => `2025-${time}`), "2024-03-02T12:00"].flatMap((time) =>
    item(time, { ts: at(time) }),
  );
  // The group's id is the start of its period, and it gives the same heading as any other time in
  // it.
  const headings = groupsOf(items, period).map(
    ({ entries, groupId }) =>
      `${periodLabel(period, Number(groupId), at("2025-03-12T00:30"), new Lang())}: ${entries.length}`,
  );
  expect(headings.join(" | ")).toBe(expected);
});

/**
 * The tabs name only media, yet the document is expected below, because sifting doesn't look at
 * the tabs.
 */
const picker = { tabs: ["media"], initial: "media", multi: true } as const;

test.each([
  [{}, "sea kept clip pdf"],
  [{ scope: "f:1" }, "filed"],
  [{ query: "the sea" }, "sea"],
  [{ query: "plan" }, "pdf"],
  [{ query: "bea", named: new Set(["c2"]) }, "clip"],
  [{ request: picker }, "sea clip pdf"],
  [{ request: { ...picker, mediaOnly: "image" } }, "sea pdf"],
] as const)("%o lists %s", (sieve, expected) => {
  // "kept" drops out once there is a picker's request, and "filed" appears only under its own
  // scope. The sticker and the deleted message are expected in no case.
  const items = [
    item("sea", { text: "The Sea" }),
    item("kept", { perms: noForward }),
    item("clip", { mediaKind: "video" }, "c2"),
    item("pdf", { mediaKind: "file", mediaName: "Plan.pdf" }),
    item("filed", { refWire: "w1" }, "f:1"),
    item("sticker", { contentType: "image/WebP", mediaName: "Sticker.webp" }),
    item("unsent", { deleted: true }),
  ].flat();
  // The spread comes last, so each case overrides only the defaults that it names. The ids follow
  // the order of the sections in the result, with media before docs.
  const lists = Object.values(sift(items, { query: "", named: new Set(), ...sieve }));
  expect(
    lists
      .flat()
      .map(({ id }) => id)
      .join(" "),
  ).toBe(expected);
});

test.each([
  ["application/octet-stream", "report.final.docx", "description", "DOCX"],
  ["", ".env", "insertDriveFile", ""],
  ["", "archive.tar.gz", "folderZip", "GZ"],
  ["text/csv", "sums.csv", "description", "CSV"],
  ["application/PDF", "scan", "pictureAsPdf", "PDF"],
  ["", "logo.sketch", "insertDriveFile", ""],
])("the glyph of %s %s", (type, name, icon, label) => {
  expect(docGlyphFor(type, name)).toEqual({ icon, label });
});
