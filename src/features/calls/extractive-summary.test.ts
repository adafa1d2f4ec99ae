/*
 * Checks `keyLines` on both of its paths: a longer talk, from which the weightiest clauses are
 * picked, and short texts, which show how sentences are joined and cut.
 */
import { expect, test } from "vitest";
import { keyLines } from "./extractive-summary.ts";

const count = (words: number, from = 1) =>
  Array.from({ length: words }, (_, index) => `w${from + index}`).join(" ");

test("of a long talk, what it was about is left, in its order", () => {
  // "boat" and "paint" are each said three times. The line about Ágnes weighs (1 + 1 + 3) / √3,
  // about 2.9, and so beats the football question with 5 / √5, about 2.2.
  const talk = `Hello, how are you all doing today?
The boat needs new paint before summer. Did anybody see the football match yesterday?
New paint for the boat costs forty euros. I would say that is what it is.
Ágnes pays for the paint. We could get there by now, then.
So the boat is ready before summer.`;
  expect(keyLines(talk)).toEqual([
    "The boat needs new paint before summer.",
    "New paint for the boat costs forty euros.",
    "Ágnes pays for the paint.",
    "So the boat is ready before summer.",
  ]);
});

// A breath cuts only from the eighth word on, and 22 words cut without one. Of 30 words, 8 are
// left as their own line; of 25, the last 3 are too few and go back to the line before. The
// fillers make five clauses, one more than is kept unweighed, and none has a word that counts.
test.each([
  ["nothing", " \r\n ", []],
  [
    "scraps, which join what was said before",
    "Yes.\rOh well! We sail on Sunday at noon.",
    ["Yes. Oh well!", "We sail on Sunday at noon."],
  ],
  ["a long sentence with a breath in it", `${count(10)}, ${count(20, 11)}`, [`${count(10)},`, count(20, 11)]],
  [
    "one with a breath that comes too soon",
    `${count(6)} and ${count(2, 7)} but ${count(15, 9)}`,
    [`${count(6)} and ${count(2, 7)} but`, count(15, 9)],
  ],
  ["one without", count(30), [count(22), count(8, 23)]],
  ["one that is hardly too long", count(25), [count(25)]],
  ["fillers only", "And so it is. ".repeat(5), []],
])("a short text keeps all its lines: %s", (_, text, lines) => {
  expect(keyLines(text)).toEqual(lines);
});
