/*
 * Checks that fractions of a second are dropped, as 75,999 ms gives 1:15, and that neither time
 * falls below zero.
 */
import { expect, test } from "vitest";
import { recordingTime } from "./recording-time.ts";

test.each([
  [75_999, undefined, "1:15"],
  [5_500, 60_000, "0:05 · 0:55 left"],
  [75_000, 60_000, "1:15 · 0:00 left"],
  [-3_000, 60_000, "0:00 · 1:00 left"],
])("a recording of %i ms, of %s at most, says %s", (elapsed, longest, text) => {
  expect(recordingTime(elapsed, longest)).toBe(text);
});
