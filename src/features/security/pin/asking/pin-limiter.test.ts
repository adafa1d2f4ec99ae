/*
 * Checks how long wrong PINs lock the pad, what a changed clock does to that, and how stored state
 * is read back.
 */
import { expect, test } from "vitest";
import { PinLimiter } from "./pin-limiter.ts";

const minute = 60_000;
const day = 1440 * minute;

function clockAt(now: number) {
  // Wall time and running time move separately, so a test can set the clock without any time
  // passing.
  const clock = { wall: now, ran: 0, now: () => clock.wall, steady: () => clock.ran };
  return clock;
}

test("each wrong PIN makes the next one wait longer, up to a day", () => {
  const limiter = new PinLimiter(clockAt(day));
  // Two mistakes are free, the third costs 30 minutes and each further one doubles that. After 960
  // would come 1920, which is cut to the 1440 of a day.
  const waits = Array.from({ length: 11 }, () => {
    limiter.fail();
    return limiter.remainingMs() / minute;
  });
  expect(waits).toEqual([0, 0, 30, 60, 120, 240, 480, 960, 1440, 1440, 1440]);
  limiter.reset();
  expect([limiter.remainingMs(), limiter.failures]).toEqual([0, 0]);
});

test.each([
  ["back an hour", -60, 30],
  ["on a day", 1440, 30],
])("a clock that is set %s changes nothing", (_, minutes, left) => {
  const clock = clockAt(day);
  // Two failures are stored, so the next is the third and locks for 30 minutes.
  const limiter = new PinLimiter(clock, '{"n":2,"until":0,"seen":0}');
  limiter.fail();
  clock.wall += minutes * minute;
  expect(limiter.remainingMs()).toBe(left * minute);
  clock.ran += 20 * minute;
  clock.wall += 20 * minute;
  expect(limiter.remainingMs()).toBe((left - 20) * minute);
});

// 3.7 failures count as 3, and 86,460,000 less the clock's 86,400,000 leaves one minute. Unusable
// values count as zero.
test.each([
  ['{"n":3.7,"until":86460000,"seen":86400000}', 3, 1],
  ['{"n":-5,"until":"later"}', 0, 0],
  ["[3]", 0, 0],
  ["", 0, 0],
])("the stored limiter %s has counted %i", (stored, failures, minutes) => {
  const limiter = new PinLimiter(clockAt(day), stored);
  expect([limiter.failures, limiter.remainingMs() / minute]).toEqual([failures, minutes]);
});
