/*
 * Checks how counts are shortened on both sides of each change of unit or digits.
 */
import { expect, test } from "vitest";
import { compactCount } from "./compact-count.ts";

test("large counts keep their size", () => {
  const counts = [999, 1000, 1060, 9999, 10_000, 999_999, 1_000_000, 2_460_000];
  expect(counts.map(compactCount)).toEqual(["999", "1K", "1.1K", "10K", "10K", "1000K", "1M", "2.5M"]);
});
