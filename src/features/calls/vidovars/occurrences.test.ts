/*
 * Checks the calendar arithmetic of planned calls, the span in which a call can be started, and
 * how a card from another device is read. Times are built and compared in the local time zone, so
 * the tables hold wherever they run; one test sets its own zone because it needs a clock change.
 */
import { expect, test } from "vitest";
import { type CallRepeat, type CallSchedule, scheduleFromWire } from "#records/calls/call-schedule.ts";
import { isOpenAt, occurrence } from "./occurrences.ts";

const day = (month: number, date: number, hour = 10, minute = 0) =>
  new Date(2027, month - 1, date, hour, minute).getTime();

const at = (at: number, repeat: CallRepeat = "none", cancelled = false) => ({ at, repeat, cancelled });

// The weekday rows rest on 1 March 2027 being a Monday. In the last row the search stops at 4000
// steps, and 4000 days after 1 January 1990 is 14 December 2000, so the answer lies before `now`.
test.each<[string, ReturnType<typeof at>, number, number | undefined]>([
  ["a single one runs for three hours", at(day(3, 5)), day(3, 5, 13), day(3, 5)],
  ["and is over after that", at(day(3, 5)), day(3, 5, 13) + 1, undefined],
  ["a daily one still runs at noon", at(day(3, 1), "daily"), day(3, 8, 12), day(3, 8)],
  ["and then comes tomorrow", at(day(3, 1), "daily"), day(3, 8, 13, 30), day(3, 9)],
  ["after Friday comes Monday", at(day(3, 1), "weekdays"), day(3, 5, 14), day(3, 8)],
  ["one that began on a Saturday goes on on Monday", at(day(3, 6), "weekdays"), day(3, 6, 14), day(3, 8)],
  ["and a month later on a workday", at(day(3, 7), "weekdays"), day(4, 3), day(4, 5)],
  ["a weekly one keeps its day", at(day(3, 3), "weekly"), day(12, 25), day(12, 29)],
  ["the 31st is the last of February", at(day(1, 31, 18, 30), "monthly"), day(2, 2), day(2, 28, 18, 30)],
  ["and the 31st again in March", at(day(1, 31, 18, 30), "monthly"), day(3, 2), day(3, 31, 18, 30)],
  ["a cancelled one never comes", at(day(3, 1), "daily", true), day(3, 1), undefined],
  [
    "one of long ago ends in the past",
    at(new Date(1990, 0, 1).getTime(), "daily"),
    day(3, 1),
    new Date(2000, 11, 14).getTime(),
  ],
])("%s", (_, schedule, now, expected) => {
  expect(occurrence(schedule, now)).toBe(expected);
});

test("a night without its hour moves only that night's call", () => {
  const zone = process.env.TZ;
  process.env.TZ = "Europe/Berlin";
  try {
    const schedule = at(new Date(2027, 2, 26, 2, 30).getTime(), "daily");
    const hours = [27, 28, 29, 30].map((date) => {
      const next = new Date(occurrence(schedule, new Date(2027, 2, date, 1).getTime()) ?? 0);
      return [next.getDate(), next.getHours(), next.getMinutes()];
    });
    // In Berlin the clock goes from 2:00 to 3:00 on 28 March 2027, so 2:30 doesn't exist and
    // `Date` gives 3:30. The next nights are back at 2:30 because each is worked out from the
    // first start, not from the night before.
    expect(hours).toEqual([
      [27, 2, 30],
      [28, 3, 30],
      [29, 2, 30],
      [30, 2, 30],
    ]);
  } finally {
    // Assigning undefined to an environment variable would store the text "undefined", so a zone
    // that wasn't set has to be deleted.
    if (zone === undefined) delete process.env.TZ;
    else process.env.TZ = zone;
  }
});

// Both ends are included: two minutes before is -120,000 and three hours after is 10,800,000. One
// millisecond past the end, `occurrence` already finds nothing.
test.each([
  [-120_001, false],
  [-120_000, true],
  [10_800_000, true],
  [10_800_001, false],
])("%i ms after its start a call can be started: %s", (after, expected) => {
  const start = day(3, 5);
  expect(isOpenAt(occurrence(at(start), start + after), start + after)).toBe(expected);
});

const card = { id: "a", n: " Weekly sync ", at: day(3, 5), org: "ana", gid: "g" };

// An expected undefined means the whole card is refused; otherwise odd fields are cut or replaced
// and the rest is kept. 8.64e15 is the last time a `Date` can hold.
test.each<[string, object, Partial<CallSchedule> | undefined]>([
  ["an id that is too long", { id: "x".repeat(65) }, undefined],
  ["no group", { gid: "" }, undefined],
  ["a time in words", { at: "soon" }, undefined],
  ["a time that no date can hold", { at: 1e300 }, undefined],
  ["a time at the end of all dates", { at: 8.64e15 }, undefined],
  ["a long name", { n: "n".repeat(80) }, { name: "n".repeat(60) }],
  [
    "odd fields",
    { rp: "yearly", v: "true", ag: 7, inv: ["a", "", 7, "b"] },
    { name: "Weekly sync", agenda: "", repeat: "none", video: false, invitees: ["a", "b"] },
  ],
  ["invitees that are no list", { inv: "a" }, { invitees: [] }],
])("a card with %s", (_, odd, expected) => {
  const read = scheduleFromWire({ ...card, ...odd }, 0);
  if (expected) expect(read).toMatchObject(expected);
  else expect(read).toBeUndefined();
});
