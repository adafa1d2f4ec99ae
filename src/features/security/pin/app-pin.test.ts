/*
 * Checks the rules for a new PIN, the record that is kept in its place, the measured cost of
 * stretching and the countdown. Records are stretched with the real function, and the older one is
 * built with Node's own PBKDF2, so two implementations have to agree. Elsewhere the stretcher is
 * replaced by one that fails when it is called, or by one that merely moves a test clock.
 */
import { pbkdf2Sync } from "node:crypto";
import { expect, test } from "vitest";
import { stretchPin } from "#crypto/identity/pin-stretch.ts";
import type { Jobs } from "#platform/platform.ts";
import { TestClock } from "#test/clock.ts";
import { appPin, PinCost } from "./app-pin.ts";

const jobs: Pick<Jobs, "stretchPin"> = {
  stretchPin: ({ pin, salt, iterations }) => stretchPin(pin, salt, iterations),
};

test("a new PIN has six digits without a pattern that people try first", () => {
  // 789012 climbs by 1 past the 9, and 210987 falls by 1 past the 0, which is a step of 9 modulo
  // 10. 474747 repeats after two digits, 381381 after three, and 102030 is on the list of
  // favourites.
  const easy = ["000000", "123456", "789012", "987654", "210987", "474747", "381381", "102030"];
  // The last one has six digits of another script. `wellFormed` takes 0 to 9 alone; the pad
  // converts other digits before they get here.
  for (const pin of ["12345", "12345x", "٣٥٧٢٨١"]) expect(appPin.validate(pin)).toBe("Use exactly 6 digits.");
  for (const pin of easy) expect(appPin.validate(pin)).toBe("That PIN is too easy to guess. Choose another.");
  for (const pin of ["381382", "123457"]) expect(appPin.validate(pin)).toBeUndefined();
  expect(["4747", "2580", "0987", "2581"].map(appPin.isTrivial)).toEqual([true, true, true, false]);
});

test("only the PIN itself matches its record", async () => {
  const record = await appPin.makeRecord("381382", 1000, jobs);
  // In base64 the 16 bytes of salt take 24 characters and the 32 bytes of hash take 44.
  expect(record).toMatch(/^{"v":1,"kdf":"pbkdf2-sha256","it":1000,"salt":"[^"]{24}","h":"[^"]{44}","d":6}$/);
  expect(await appPin.verify("381382", record, jobs)).toBe(true);
  expect(await appPin.verify("381383", record, jobs)).toBe(false);
  // A fresh salt goes into each record, so the same PIN gives a different text.
  expect(await appPin.makeRecord("381382", 1000, jobs)).not.toBe(record);
});

const salt = Buffer.alloc(16, 7);
/**
 * Has no `d`, which is what makes `digitsOf` answer 4.
 */
const older = {
  v: 1,
  kdf: "pbkdf2-sha256",
  it: 1000,
  salt: salt.toString("base64"),
  h: pbkdf2Sync("3813", salt, 1000, 32, "sha256").toString("base64"),
};

test("a record from the time of 4 digits still counts", async () => {
  const record = JSON.stringify(older);
  expect(appPin.digitsOf(record)).toBe(4);
  expect(await appPin.verify("3813", record, jobs)).toBe(true);
});

test.each([
  ["none", undefined],
  ["a text", "3813"],
  ["a later version", { ...older, v: 2 }],
  ["another way to stretch", { ...older, kdf: "argon2id" }],
  ["no iterations", { ...older, it: 0 }],
  ["a short salt", { ...older, salt: salt.subarray(1).toString("base64") }],
  ["no hash", { ...older, h: 1 }],
  ["six digits", { ...older, d: 6 }],
])("no PIN matches a record with %s, and nobody waits for that", async (_, record) => {
  // Rejects when called, so the test also fails if `verify` starts stretching before it has turned
  // the record down.
  const idle = { stretchPin: () => Promise.reject(new Error("nothing to compare with")) };
  expect(await appPin.verify("3813", record && JSON.stringify(record), idle)).toBe(false);
});

// The result is 2000 divided by the milliseconds, in thousands, kept between 100 and 400. 8 ms
// give 250, 3 ms give 667 and are cut to 400, and 0 ms give infinity, which is cut as well.
test.each([
  [20, 100_000],
  [8, 250_000],
  [3, 400_000],
  [0, 400_000],
])(
  "a computer that takes %i ms for the trial gets %i iterations, and isn't asked again",
  async (ms, iterations) => {
    const clock = new TestClock();
    let trials = 0;
    const stretch: Jobs["stretchPin"] = async (job) => {
      // The first work of a thread takes longer.
      await clock.skip(trials++ === 0 ? 60 : ms);
      return new Uint8Array(job.iterations && 32);
    };
    const cost = new PinCost({ clock, jobs: { stretchPin: stretch } as Jobs });
    expect([await cost.calibrate(), await cost.calibrate(), trials]).toEqual([iterations, iterations, 2]);
  },
);

// Seconds are rounded up, so 59,001 ms already count as 60 s and switch to the form with minutes.
test.each([
  [0, "0 s"],
  [1, "1 s"],
  [59_000, "59 s"],
  [59_001, "1:00"],
  [245_000, "4:05"],
  [3_600_000, "1:00:00"],
  [86_400_000, "24:00:00"],
])("%i ms are told as %s", (ms, text) => {
  expect(appPin.countdown(ms)).toBe(text);
});
