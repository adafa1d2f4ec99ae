/*
 * Checks the bounds of the resend time and the choice of the newest messages.
 */
import { expect, test } from "vitest";
import { copyResend } from "./copy-resend.ts";

test("copies are sent again from a time that can be true, and the newest fifty of them", () => {
  const now = 10_000_000;
  const window = 5_000_000;
  const late = 900_000;
  // A fraction is cut off, so `now + 0.5` counts as `now`.
  const floors = [0, -1, "9", now + late + 1, now + late, now + 0.5, 1].map((value) =>
    copyResend.floorOf(value, now, window),
  );
  expect(floors).toEqual([undefined, undefined, undefined, undefined, now, now - late, now - window]);
  // 7 and 60 share no factor, so this shuffles 0 to 59 without repeats.
  const times = Array.from({ length: 60 }, (_, index) => (index * 7) % 60);
  expect(copyResend.newest(times, (time) => time)).toEqual(Array.from({ length: 50 }, (_, at) => at + 10));
});
