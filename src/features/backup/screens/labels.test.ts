/*
 * Checks the wording of backup times and sizes against tables of input and expected label, with
 * the clock standing still at noon.
 */
import { expect, test } from "vitest";
import { Lang } from "#ui/language/lang.ts";
import { backupWhen, bytesLabel } from "./labels.ts";

/**
 * A date with a time but no offset is read as local time, which is also how `getDate` in the
 * labels reads it.
 */
const at = (text: string) => new Date(text).getTime();
const now = at("2026-03-29T12:00");
const here = { clock: { now: () => now }, program: { lang: new Lang() } };

test.each([
  [undefined, "never"],
  [now - 30_000, "just now"],
  [now - 59.9 * 60_000, "59 min ago"],
  [now + 60_000, "today 12:01"],
  [at("2026-03-29T00:00"), "today 00:00"],
  [at("2026-03-28T23:59"), "yesterday 23:59"],
  // On the day on which many clocks change, midnight is 23 hours away.
  [at("2026-03-30T00:05"), "tomorrow 00:05"],
  [at("2026-03-31T02:00"), "31 Mar 02:00"],
])("a backup of %s is told as %s", (time, label) => {
  expect(backupWhen(time, here)).toBe(label);
});

// 5.25 is exact in binary, and `toFixed` rounds such a tie up, hence 5.3.
test.each([
  [0, ""],
  [131_072, "128 KB"],
  [5.25 * 2 ** 20, "5.3 MB"],
  [1.5 * 2 ** 30, "1.50 GB"],
])("%i bytes are %j", (bytes, label) => {
  expect(bytesLabel(bytes)).toBe(label);
});
