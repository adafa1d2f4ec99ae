/*
 * Checks the pause for each name against a clock set by hand, and the limit on remembered names.
 */
import { expect, test } from "vitest";
import { OncePer } from "./once-per.ts";

test("asking during a pause doesn't prolong it, nor does a clock that is set back", () => {
  let now = 0;
  const once = new OncePer({ now: () => now }, 10);
  const takeAt = (time: number) => {
    now = time;
    return once.take("ann");
  };
  // At 19 only 9 have passed since 10; at -500 the difference is negative, which ends the pause.
  expect([0, 9, 10, 19, -500, -499].map(takeAt)).toEqual([true, false, true, false, true, false]);
});

test("each name has its own pause, and invented names don't pile up", () => {
  const once = new OncePer({ now: () => 0 }, 10, 2);
  // With room for two, c pushes out a, whose refused second try didn't renew its place.
  expect(["a", "b", "a", "c", "b", "a"].map((name) => once.take(name))).toEqual([
    true,
    true,
    false,
    true,
    false,
    true,
  ]);
});
