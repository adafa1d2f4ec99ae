/*
 * Checks the time labels at the edges where their wording changes, against a fixed noon instead of
 * the real clock. The tables pair a local time with the label expected for it. The last test
 * counts days across two clock changes, in a zone that it sets itself and puts back afterwards.
 */
import { expect, test } from "vitest";
import { Lang } from "./lang.ts";
import {
  bubbleTime,
  calendarDays,
  formatLastSeen,
  formatTime,
  longDay,
  plainWhen,
  webWhen,
  whenSentence,
} from "./time-labels.ts";

const lang = new Lang();
/**
 * Text without an offset is read as local time, so the expected labels don't depend on the zone
 * that the tests run in.
 */
const at = (text: string) => new Date(text).getTime();
/** A Friday. */
const now = at("2026-01-09T12:00");

test.each([
  ["2026-01-09T00:05", "12:05 AM"],
  ["2026-01-09T12:00", "12:00 PM"],
  ["2026-01-09T13:07", "1:07 PM"],
  ["2026-01-08T23:59", "Yesterday"],
  ["2026-01-08T00:00", "Yesterday"],
  ["2026-01-07T23:59", "Wed"],
  ["2026-01-03T00:00", "Sat"],
  ["2026-01-02T23:59", "2/1"],
  ["2025-12-31T10:00", "31/12"],
  ["2026-01-10T00:01", "Sat"],
])("a message of %s is marked %j", (time, label) => {
  expect(formatTime(at(time), now, lang)).toBe(label);
});

test.each([
  ["2026-03-03T09:00", "3 March"],
  ["2025-12-31T23:59", "31 December 2025"],
])("the day of %s is %j", (time, label) => {
  expect(longDay(at(time), now, lang)).toBe(label);
});

test.each([
  ["2026-01-09T00:00", "Today:12:00 AM"],
  ["2026-01-08T18:12", "08/01:6:12 PM"],
  ["2025-01-09T09:07", "09/01:9:07 AM"],
])("the bubble of a message of %s says %j", (time, label) => {
  expect(bubbleTime(at(time), now, lang)).toBe(label);
});

// 12:03 lies after `now` and is cut back to noon. Exactly 12 hours and exactly 24 hours ago
// already take the next wording.
test.each([
  ["2026-01-09T12:03", "last seen 12:00 PM"],
  ["2026-01-09T00:01", "last seen 12:01 AM"],
  ["2026-01-09T00:00", "last seen 12 hours ago"],
  ["2026-01-08T12:01", "last seen 23 hours ago"],
  ["2026-01-08T12:00", "last seen 8 Jan, 12:00 PM"],
  ["2025-02-02T09:30", "last seen 2 Feb 2025, 9:30 AM"],
])("somebody who was here at %s was %j", (time, label) => {
  expect(formatLastSeen(at(time), now, lang)).toBe(label);
});

test("sentences name a moment in full", () => {
  const time = at("2026-03-05T09:07");
  expect([plainWhen(time), whenSentence(time), whenSentence(undefined)]).toEqual([
    "5/3/2026 09:07",
    "at 09:07 on 5/3/2026",
    "later",
  ]);
  expect([webWhen(time, lang), webWhen(undefined, lang)]).toEqual(["5 Mar, 09:07", "—"]);
});

test("a day is a day when the clocks are changed", () => {
  const zone = process.env.TZ;
  process.env.TZ = "Europe/Berlin";
  try {
    // These two are 23 hours apart, as the clocks go forward in between; the October pair is 48
    // hours and 40 minutes apart. Either way one midnight has passed.
    expect(calendarDays(at("2026-03-28T23:30"), at("2026-03-29T23:30"))).toBe(1);
    expect(calendarDays(at("2026-10-24T00:10"), at("2026-10-25T23:50"))).toBe(1);
  } finally {
    // Assigning undefined to an environment variable would store the text "undefined" as the zone.
    if (zone === undefined) delete process.env.TZ;
    else process.env.TZ = zone;
  }
});
