/*
 * Checks which pairs of fields secondsOf accepts, among them the one-hour limit and 60 typed as
 * seconds.
 */
import { expect, test } from "vitest";
import { secondsOf } from "./reveal-time.ts";

test.each([
  ["", "", undefined],
  ["0", "0", undefined],
  ["0", "60", undefined],
  ["60", "1", undefined],
  ["60", "", 3600],
  ["", "059", 59],
])("'%s' minutes and '%s' seconds are %s", (minutes, seconds, total) => {
  expect(secondsOf({ minutes, seconds })).toBe(total);
});
