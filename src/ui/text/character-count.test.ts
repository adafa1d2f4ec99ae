/*
 * Compares the incremental count with a full one through 3000 random edits of one text, then
 * checks what `withRoom` keeps in a full field.
 */
import { expect, test } from "vitest";
import { seededRandom } from "#ui/theme/seeded-random.ts";
import { CharacterCount, withRoom } from "./character-count.ts";

const lengthOf = (text: string) => [...new Intl.Segmenter().segment(text)].length;

test("the count stays right through any changes, also where characters join or part", () => {
  // The fixed seed repeats the same edits in every run, so a failure can be reproduced.
  const random = seededRandom(7);
  const pick = (most: number) => Math.floor(random() * most);
  const pieces = ["a", " ", "\n", "🇩", "🇪", "👩", "\u200d", "🚀", "́", "न", "्", "각", "ᆨ", "\r", "👍🏽"];
  const counter = new CharacterCount();
  let text = "";
  for (let change = 0; change < 3000; change++) {
    // One more than the length, so that the end can be picked too. Positions are UTF-16 units, so
    // an edit may split an emoji.
    const at = pick(text.length + 1);
    const added = Array.from({ length: pick(4) }, () => pieces[pick(pieces.length)]).join("");
    text = text.slice(0, at) + added + text.slice(at + pick(text.length > 60 ? 12 : 3));
    expect([text, counter.of(text)]).toEqual([text, lengthOf(text)]);
  }
});

test.each([
  ["what is typed too much", "abc", "abxc", 3, "abc"],
  ["an emoji that shares its half with the next one", "a👩", "a👨👩", 2, "a👩"],
  ["the end of what is pasted", "ac", "a👩‍🚀👩‍🚀👩‍🚀c", 4, "a👩‍🚀👩‍🚀c"],
])("a full field leaves out %s", (_, old, typed, most, wanted) => {
  expect(withRoom(old, typed, most)).toBe(wanted);
});
