/*
 * Checks when a plan is due and how a stored one is read, by passing fixed times and texts to the
 * functions, with no clock or app.
 */
import { expect, test } from "vitest";
import { nextRun, previousSlot, readPlan, usualPlan, writePlan } from "./backup-plan.ts";

const weekly = { ...usualPlan, freq: "weekly" } as const;
const at = (text: string) => new Date(text).getTime();
/** The first is a Sunday. */
const slot = at("2026-02-01T02:00");
const nextSlot = at("2026-02-08T02:00");

// The columns after the name are now, the last run and the expected time. 9e6 is two and a half
// hours: that late after a missed slot, the run is due at once and not a week later.
test.each([
  ["never ran", slot + 5, undefined, slot + 5],
  ["the slot has just come", slot, slot - 1000, slot],
  ["slept past it", nextSlot + 9e6, slot + 1, nextSlot + 9e6],
  ["ran since", slot + 9e6, slot + 1, nextSlot],
])("a plan whose run %s is due when it should be", (_, now, last, next) => {
  expect(nextRun(weekly, now, last)).toBe(next);
  expect(nextRun(usualPlan, now, last)).toBeUndefined();
});

test("a slot keeps its hour when the clocks change", () => {
  // Wherever this runs, a whole year has the changes of its zone in it.
  for (let now = at("2026-01-07T12:00"); now < at("2027-01-07"); now += 7 * 24 * 3_600_000) {
    const found = [previousSlot({ ...weekly, hour: 4 }, now), nextRun({ ...weekly, hour: 4 }, now, now)];
    const days = found.map((time = 0) => [new Date(time).getDay(), new Date(time).getHours()]);
    expect(days).toEqual([
      [0, 4],
      [0, 4],
    ]);
  }
});

test("what can't be read of a stored plan has its usual value, and the rest counts", () => {
  const plan = { ...weekly, hour: 23, minute: 5, weekday: 1, keep: 5, wifiOnly: true, media: false };
  expect(readPlan(writePlan(plan))).toEqual(plan);
  // 24, 5.5, 0 and 6 are each out of range or no integer. "true" is no boolean, so `wifiOnly`
  // stays false, and only `false` itself would turn media off.
  expect(readPlan('{"freq":"daily","h":24,"m":5.5,"wd":0,"keep":6,"wifi":"true","media":0}')).toEqual(weekly);
  for (const text of [undefined, "", "[]", "{", '{"freq":"monthly"}'])
    expect(readPlan(text)).toEqual(usualPlan);
});
