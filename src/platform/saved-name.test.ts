/*
 * Checks, on pairs of input and exact result, how a foreign name is cut down to a harmless one and
 * where a number is put into it.
 */
import { expect, test } from "vitest";
import { numberedName, savedName } from "./saved-name.ts";

// An emoji takes four UTF-8 bytes, so 59 of them and ".pdf" fill the 240 bytes exactly.
test.each([
  ["Bericht März.pdf", "Bericht März.pdf"],
  ["../../.ssh/key", "key"],
  ["..\\..\\start.bat", "start.bat"],
  ["a/..", ""],
  ["a/", ""],
  [".env", ".env"],
  ["photo\u202Egpj.exe", "photo_gpj.exe"],
  ["a\0b\n.txt:stream", "a_b_.txt_stream"],
  ["run.exe. .", "run.exe"],
  ["a.pdf\u2028.exe", "a.pdf_.exe"],
  ["com¹.txt", "_com¹.txt"],
  ["NUL.txt", "_NUL.txt"],
  [`${"😀".repeat(5000)}.pdf`, `${"😀".repeat(59)}.pdf`],
  // Cutting it short must not leave an extension that it didn't have.
  [`${"a".repeat(236)}.exe${"x".repeat(30)}`, `${"a".repeat(236)}_exe`],
])("a saved name stays in its folder and shows what it is: %#", (wanted, saved) => {
  expect(savedName(wanted)).toBe(saved);
});

test("a number goes before the extension, which a leading dot doesn't begin", () => {
  // The dot of ".env" is at index 0, so the whole name counts as base.
  expect(["a.tar.gz", ".env", "notes"].map((name) => numberedName(name, 2))).toEqual([
    "a.tar (2).gz",
    ".env (2)",
    "notes (2)",
  ]);
});
