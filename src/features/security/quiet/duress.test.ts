/*
 * Checks the helpers of `duress` without an app around them: the check value against one built
 * with Node's own crypto, the text of a pattern, and the lengths an answer may have.
 */
import { createHmac, hkdfSync } from "node:crypto";
import { expect, test } from "vitest";
import { duress } from "./duress.ts";

test("a secret is known by its check value, which says nothing without the salt", () => {
  const salt = "0f".repeat(16);
  const key = hkdfSync("sha256", "blue door", Buffer.from(salt, "hex"), "velmura.duress.v1", 32);
  const expected = createHmac("sha256", Buffer.from(key)).update("velmura.duress.v1").digest("hex");
  expect(duress.check(salt, "blue door")).toBe(expected);
  expect(duress.check("f0".repeat(16), "blue door")).not.toBe(expected);
});

test("taps are checked as a text that other versions write alike", () => {
  const steps = [
    { surface: "home0", column: 3, row: 6, taps: 3 },
    { surface: "push", column: 0, row: 1, taps: 1 },
  ];
  expect(duress.patternSecret(steps)).toBe("seq:home0/3,6*3|push/0,1*1");
});

test("an answer has at least four letters", () => {
  // Trimmed, the first has three letters and is refused. 4 and 128 are the ends of the range, and
  // 129 is one too many.
  const answers = ["  abc ", "abcd", "a".repeat(128), "a".repeat(129)];
  expect(answers.map(duress.plausible)).toEqual([false, true, true, false]);
});
