/*
 * Tries the abuse guard on sample texts and checks its lists against `normalise`.
 */
import { expect, test } from "vitest";
import { AbuseGuard, normalise } from "./abuse-guard.ts";
import { abuseLists } from "./abuse-lists.ts";

// Three equal letters or more shrink to one, but two stay, so "baastard" passes. The last text has
// 4006 characters, over the limit of 4000.
test.each([
  ["b4st4rd", true],
  ["You W0RTHLESS thing", true],
  ["bastaaaard", true],
  ["baastard", false],
  ["b a s t a r d", false],
  ["w a s t e  o f  s p a c e", true],
  ["I'll kill you", true],
  ["just kys.", true],
  ["the skys", false],
  ["Upskill yourself, and go diet", false],
  ["तू कमीना है।", true],
  ["ಸತ್ತು ಹೋಗು", true],
  [`moron ${"x ".repeat(2000)}`, false],
])("%j is flagged: %s", (text, flagged) => expect(new AbuseGuard().flags(text)).toBe(flagged));

// An empty entry equals its normalised form, so it is checked separately; in `h` it would match
// every text.
test("no entry of the lists is written so that it could never match", () => {
  expect(
    Object.values(abuseLists).flatMap((list) => list.filter((entry) => !entry || normalise(entry) !== entry)),
  ).toEqual([]);
});
