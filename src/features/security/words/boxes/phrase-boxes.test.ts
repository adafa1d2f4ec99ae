/*
 * Checks how a text is spread over the boxes, and what is said of boxes that don't make a phrase.
 */
import { expect, test } from "vitest";
import { emptyBoxes, problemOf, spreadWords } from "./phrase-boxes.ts";

const words = "abandon ability able about above absent absorb abstract absurd abuse access accident".split(
  " ",
);

// Boxes count from 0: three words put in at 6 fill 6 to 8, and 9 comes next. Of thirteen words the
// last is dropped.
test.each([
  ["a numbered list", `${words.map((word, i) => `${i + 1}. ${word}`).join("\n")}\n13. acid`, 0, words, 12],
  ["the second half", words.slice(6).join(", "), 6, [...emptyBoxes.slice(6), ...words.slice(6)], 12],
  ["three words", " ABANDON ability\table ", 6, emptyBoxes.toSpliced(6, 3, ...words.slice(0, 3)), 9],
  ["no words", " 1. 2. ", 3, emptyBoxes, 3],
])("%s goes into the boxes from where it was put", (_, text, start, boxes, next) => {
  expect(spreadWords(emptyBoxes, text, start)).toEqual({ boxes, next });
});

test.each([
  [words.map((word) => ` ${word.toUpperCase()}`), undefined],
  [words.with(3, " "), "That is 11 of 12 words."],
  [words.with(3, "abuot"), "Word 4 is not a recovery word."],
  [words.with(3, "abuot").with(11, "acident"), "Words 4, 12 are not recovery words."],
])("%j tells what is wrong with it", (boxes, problem) => {
  // Compares just the start of the message that the row gives. Without one, slice keeps it whole,
  // so an unexpected problem still fails.
  expect(problemOf(boxes)?.slice(0, problem?.length)).toBe(problem);
});
