/*
 * Pins down what the word helpers return for typed fragments, and which whole phrases pass the
 * checksum and spelling checks.
 */
import { expect, test } from "vitest";
import { bip39Words, isValidMnemonic } from "./recovery-words.ts";

test("words are completed while they are typed", () => {
  expect(bip39Words.suggest("a")).toEqual([]);
  // The input is trimmed and lowercased to "ab" first, and six is the most that is ever suggested.
  expect(bip39Words.suggest(" AB")).toEqual(["abandon", "ability", "able", "about", "above", "absent"]);
  // A lone match equal to the input leaves nothing to complete.
  expect(bip39Words.suggest("zoo")).toEqual([]);
  expect(bip39Words.suggest("zo")).toEqual(["zone", "zoo"]);
  expect([" Abandon ", "", "abandonx"].map(bip39Words.isWord)).toEqual([true, true, false]);
});

test.each([
  [true, " legal winner thank year wave sausage worth useful legal winner thank yellow "],
  [false, "legal winner thank year wave sausage worth useful legal winner thank year"],
  [false, "legal  winner thank year wave sausage worth useful legal winner thank yellow"],
  [false, "legal\u00a0winner thank year wave sausage worth useful legal winner thank yellow"],
  [false, "legal winner"],
])("recovery words are %s: %s", (valid, words) => {
  expect(isValidMnemonic(words)).toBe(valid);
});
