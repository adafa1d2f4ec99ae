/*
 * Checks that a day the new month lacks becomes its last, in common and leap years.
 */
import { expect, test } from "vitest";
import { optionsFor, withPart } from "./picked-day.ts";

// In the first row today lies before the first year on offer, and its own year is offered instead.
test.each([
  [2025, 28, [2025]],
  [2026, 28, [2026]],
  [2028, 29, [2026, 2027, 2028]],
])("in %i the 31st of March becomes the %ith of February", (year, last, years) => {
  const today = { year, month: 3, day: 31 };
  const picked = withPart(today, "month", 2);
  const options = optionsFor(picked, today);
  expect([picked.day, options.day.length, options.year]).toEqual([last, last, years]);
});
