/*
 * Checks that relayAtMs cuts fractions of a millisecond, takes a text without a zone as UTC,
 * applies offsets, and gives undefined for unreadable input.
 */
import { expect, test } from "vitest";
import { relayAtMs } from "./relay-time.ts";

test.each([
  [1740823509123.9, 1740823509123],
  ["2025-03-01T10:05:09.123456Z", 1740823509123],
  ["2025-03-01 10:05:09.123", 1740823509123],
  ["2025-03-01T10:05:09+0100", 1740819909000],
  ["2025-03-01T10:05:09-01:30", 1740828909000],
  ["2025-13-01T10:05:09", undefined],
  ["soon", undefined],
  [null, undefined],
])("the relay's time %s is %s", (value, at) => {
  expect(relayAtMs(value)).toBe(at);
});
