/*
 * Checks how taps grow into steps, first with the two pure functions and then on a whole phone
 * with a clock that the test moves. The phone test goes through states in which the same three
 * taps must not switch, and ends with one switch in and one out.
 */
import { expect, test } from "vitest";
import { phones } from "#test/phone.ts";
import { type DuressStep, duress } from "./duress.ts";
import { recorded, watched } from "./tap-pattern.ts";

const spot = (row: number) => ({ surface: "home0", column: 0, row });

/** "0*2 1*1" is two taps in row 0 and one in row 1. */
const short = (steps: readonly DuressStep[]) => steps.map(({ row, taps }) => `${row}*${taps}`).join(" ");

// The gap belongs to the last tap alone; those before come 100 ms apart. Both limits are
// inclusive: 2500 still repeats and 6000 still continues, one more doesn't.
test.for<[string, rows: number[], lastGap: number, string]>([
  ["quick repeats are one step", [0, 0, 0], 2500, "0*3"],
  ["a slow repeat is a step of its own", [0, 0, 0], 2501, "0*2 0*1"],
  ["a pause begins anew", [0, 1, 1], 6001, "1*1"],
  ["a shorter one doesn't", [0, 1, 2], 6000, "0*1 1*1 2*1"],
  ["a seventh step drops the oldest", [0, 1, 2, 3, 4, 5, 6], 100, "1*1 2*1 3*1 4*1 5*1 6*1"],
])("watching: %s", ([, rows, lastGap, expected]) => {
  let steps: readonly DuressStep[] = [];
  for (const [at, row] of rows.entries())
    steps = watched(steps, spot(row), at < rows.length - 1 ? 100 : lastGap);
  expect(short(steps)).toBe(expected);
});

test("recording ignores a seventh spot, and goes on counting on the sixth", () => {
  // Row 6 finds six steps and is dropped, so the last step is still row 5 and the second 5 makes
  // it 5*2.
  const steps = [0, 1, 2, 3, 4, 5, 6, 5].map(spot).reduce<readonly DuressStep[]>(recorded, []);
  expect(short(steps)).toBe("0*1 1*1 2*1 3*1 4*1 5*2");
});

test("a pattern switches only once it is saved, on its own screen, and never while one is recorded", async () => {
  const [phone] = await phones(1, { registered: true });
  async function switches(): Promise<boolean> {
    const { app } = phone;
    // Longer than the pause of 6000, so taps of an earlier call can't complete this pattern.
    await phone.clock.skip(7000);
    // Without waiting in between, as a quick hand taps.
    await Promise.all([1, 2, 3].map(() => app.quiet.duressTouch(0, 4)));
    return phone.app !== app;
  }
  // Both belong to the app before the first switch. After it, phone.app is another one and has to
  // be read anew.
  const { home, quiet } = phone.app;
  expect(await switches()).toBe(false);
  await quiet.setDuressSecret(duress.patternSecret([{ ...spot(4), taps: 3 }]));
  home.show(1);
  expect(await switches()).toBe(false);
  home.show(0);
  quiet.duressStartRecording();
  expect(await switches()).toBe(false);
  quiet.duressStopRecording();
  expect(await switches()).toBe(true);

  // What is saved in there is not kept, and the pattern that led in leads out.
  expect(await phone.app.quiet.setDuressSecret("another secret")).toBeUndefined();
  expect(await switches()).toBe(true);
  expect([phone.app.quiet.decoyActive, await phone.app.quiet.isSecret("another secret")]).toEqual([
    false,
    false,
  ]);
});
