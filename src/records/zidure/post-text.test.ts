/*
 * Covers how names and hashtags are found, typed and linked in a post, then how its length is
 * limited and counted.
 */
import { expect, test } from "vitest";
import { EchoFormLimits, fitsIn } from "./form-limits.ts";
import { EchoText } from "./post-text.ts";

test.each([
  ["@abc @ab @ABC_1 @::def", ["abc", "abc_1", "def"]],
  ["x@abc 1@abc .@abc :@abc @@abc @abc@def", []],
  [`@abc. @${"x".repeat(25)}`, ["abc"]],
  ["`@one` @two ```\n@three``` @four [@five](@six) https://x.y/@seven @eight", ["two", "four", "eight"]],
  ["[@one] (@two) `@three\n` ```@four", ["one", "two", "three", "four"]],
])("%j names %j", (text, handles) => expect(EchoText.mentionsOf(text)).toEqual(handles));

// The second "#one" takes none of the five places, and "#six" comes too late.
test.each([
  ["#Tag ~tag #a ##tag #tag#x &#123 #Über_2", ["tag", "über_2"]],
  ["#one #two #one #three #four #five #six", ["one", "two", "three", "four", "five"]],
])("%j has the hashtags %j", (text, tags) => expect(EchoText.tagsOf(text)).toEqual(tags));

test.each([
  [" ##Music ", "music"],
  ["~Δέλτα", "δέλτα"],
  ["cafe\u0301", "caf\u00e9"],
  ["#a", undefined],
  ["two words", undefined],
])("%j is searched for as %j", (typed, tag) => expect(EchoText.normTag(typed)).toBe(tag));

test("a shown post links its hashtags and mentions, and leaves the rest as it is", () => {
  expect(EchoText.linkify("Hi @Ana see ~Nüws `#x` @::bob")).toBe(
    "Hi [@Ana](velmura-voice:ana) see [#Nüws](velmura-freq:n%C3%BCws) `#x` [@bob](velmura-voice:bob)",
  );
});

test("no text takes more than its length to read", () => {
  // Each of these took the square of its length with one pattern for all.
  for (const opening of ["[", "[](", "`", "``` ", "[x](`", "http://"]) {
    const text = opening.repeat(400_000 / opening.length);
    expect(EchoText.mentionsOf(`${text}\n@ana`)).toEqual(["ana"]);
  }
}, 10_000);

test("forms have their limits, unless the service sets sound ones", () => {
  const limits = (table: unknown, form: string) => Object.values(EchoFormLimits.of(table, form));
  expect(limits(undefined, "chapter")).toEqual([20_000, 600, 60]);
  // 1200 is above the 900 allowed for voice and 0 is below 1, so both fall back to 120 and 60.
  expect(limits({ clip: { chars: 1000, voice_s: 1200, video_s: 0 } }, "clip")).toEqual([1000, 120, 60]);
  expect(limits({ clip: [] }, "constructor")).toEqual([500, 120, 60]);
  expect(fitsIn("👨‍👩‍👧".repeat(5), 5)).toBe(true);
  expect(fitsIn("👨‍👩‍👧".repeat(6), 5)).toBe(false);
  // These 101 units exceed 5 * 10, so the text is refused uncounted, though it shows one
  // character.
  expect(fitsIn(`a${"\u0301".repeat(100)}`, 5)).toBe(false);
});

test("the longest text is counted before anybody has to wait for the relay, and no character twice", () => {
  // Ten units for each character make 200,000, just within the quick refusal, so all of it is
  // segmented.
  const longest = `a${"\u0301".repeat(9)}`.repeat(20_000);
  const began = performance.now();
  expect(fitsIn(longest, 20_000)).toBe(true);
  expect(performance.now() - began).toBeLessThan(5000);
  for (const character of ["👨‍👩‍👧", "👍🏽", "🇩🇪", "e\u0301", "한", "\r\n"])
    for (const before of ["", "a", "ab", "abc"]) {
      // The prefix shifts where pieces are cut: after "a", the cut at 1000 falls between "\r" and
      // "\n".
      const text = before + character.repeat(3000);
      const length = before.length + 3000;
      expect([length - 1, length].map((most) => fitsIn(text, most))).toEqual([false, true]);
    }
});
