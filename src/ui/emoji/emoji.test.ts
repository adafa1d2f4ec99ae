/*
 * Checks the search, the skins and the lengths against the real list of emoji, so a change to that
 * list can fail here too.
 */
import { expect, test } from "vitest";
import { emojiGroups, emojiOf, findEmoji, nameOfEmoji, withTone } from "./emoji.ts";

const all = emojiGroups.flatMap((group) => emojiOf[group]);
const first = (words: string) => findEmoji(words)[0]?.text;

test("finds emoji by the words that people use for them", () => {
  expect(first("thumbs up")).toBe("👍");
  expect(first("  HEART red ")).toBe("❤️");
  // A whole word goes before the beginning of one, so "lol" doesn't lead to the lollipop until
  // more of it is typed.
  expect(first("lol")).toBe("😄");
  expect(first("lolli")).toBe("🍭");
  // An emoji has no letters or digits to search by, so it is found by comparing the texts
  // themselves.
  expect(first("👍")).toBe("👍");
  expect(first("thumbs-up")).toBe("👍");
  expect(first("flag: netherlands")).toBe("🇳🇱");
  expect(first("one o'clock")).toBe("🕐");
  expect(findEmoji("   ")).toEqual([]);
  expect(findEmoji("xyzzy")).toEqual([]);
});

test("gives each person of an emoji the chosen skin", () => {
  const toned = (name: string, tone: number) => withTone(findEmoji(name)[0] as never, tone);
  expect(toned("thumbs up", 3)).toBe("👍🏽");
  expect(toned("people holding hands", 5)).toBe("🧑🏿‍🤝‍🧑🏿");
  // The tone takes the place of the variation selector behind the detective.
  expect(toned("woman detective", 1)).toBe("🕵🏻‍♀️");
  expect(toned("red heart", 3)).toBe("❤️");
  expect(nameOfEmoji("👍🏽")).toBe("thumbs up");
});

test("every emoji can be a reaction in a group, with any skin", () => {
  const shown = all.flatMap((emoji) => [0, 1, 5].map((tone) => withTone(emoji, tone)));
  const single = new Intl.Segmenter();
  expect(shown.filter((text) => text.length > 16 || [...single.segment(text)].length !== 1)).toEqual([]);
});
