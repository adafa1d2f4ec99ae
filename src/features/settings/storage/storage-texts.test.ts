/*
 * Pins the sizes around the changes of unit, and the two limits for advice to compact, with values
 * that lie right on a limit or one byte past it.
 */
import { expect, test } from "vitest";
import { isWorthCompacting, sizeText } from "./storage-texts.ts";

test.each([
  [999, "999 B"],
  [1000, "1 KB"],
  [999_999, "1000 KB"],
  [1_000_000, "1.0 MB"],
  [1_500_000_000, "1.50 GB"],
])("%i bytes read %s", (bytes, text) => {
  expect(sizeText(bytes)).toBe(text);
});

test.each([
  [2_000_000, 4_000_000, false],
  [2_000_001, 10_000_000, true],
  [2_000_001, 10_000_005, false],
])("%i free bytes of %i are worth compacting: %s", (freelist, db, worth) => {
  expect(isWorthCompacting({ freelist, db })).toBe(worth);
});
