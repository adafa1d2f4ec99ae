/*
 * Pins down the limits of a note at their edges, and how its field cuts text that is too long.
 */
import { expect, test } from "vitest";
import { withRoom } from "#ui/text/character-count.ts";
import { cleanNote, noteField, noteRoom } from "./note-rules.ts";

/**
 * One character to a reader but 25 bytes in UTF-8: four faces of 4 and three joiners of 3. So 64
 * of them fill the 1600 bytes exactly, and the 65th leaves -25, though only 65 of 280 characters
 * are used.
 */
const family = "👨‍👩‍👧‍👦";

test.each([
  ["a".repeat(280), 0],
  ["a".repeat(281), -1],
  ["한".repeat(280), 0],
  [family.repeat(64), 0],
  [family.repeat(65), -25],
  ["🇩🇪".repeat(200), 0],
  ["🇩🇪".repeat(201), -8],
  [`${"\n".repeat(100)}${"a".repeat(180)}`, 0],
])("a note holds so many characters, and so many bytes: %#", (note, room) => {
  expect(noteRoom(note)).toBe(room);
});

test("what can't be seen goes from a note, and a full one only gets shorter", () => {
  expect(cleanNote("\u0001 one\r\ntwo\rthree\t\u007f\u0085! \n\n")).toBe("one\ntwo\nthree\u0085!");
  const { lengthOf, maxLength } = noteField;
  // An old text above the limit raises it to its own length, so 400 letters may shrink to 399
  // without being cut to 280.
  const limit = (old: string, typed: string) =>
    withRoom(old, typed, Math.max(maxLength, lengthOf(old)), lengthOf);
  const full = "a".repeat(280);
  expect(limit("", `${full}b`)).toBe(full);
  expect(limit("", "👍🏽".repeat(201))).toBe("👍🏽".repeat(200));
  expect(limit("ab", `a${full}b`)).toBe(`${"a".repeat(279)}b`);
  expect(limit(full, `${full}b`)).toBe(full);
  // Spaces at the end cost nothing, as the length is taken from the cleaned note.
  expect(limit(full, `${full}  `)).toBe(`${full}  `);
  expect(limit("a".repeat(400), "a".repeat(399))).toHaveLength(399);
});
