/*
 * Checks how a stored row becomes a Flash, what a reply quotes from it, and how ages and past
 * times are worded. The tables feed their cases to the exported functions directly, so the private
 * readers of names and reactions are reached only through the row. The time that counts as now is
 * passed in, so no result depends on when the tests run.
 */
import { expect, test } from "vitest";
import { type StoryItem, storyFromRow, storySnip } from "./story-item.ts";
import { longAge, postedWhen, shortAge } from "./story-texts.ts";

const row = { id: "1", author: "", mine: 1, kind: "text", body: null, ts: 1, expires: 2, viewed: 0 };
const media = { blob_id: null, blob_key: null, content_type: null };

// Empty parts between commas are dropped. One reaction that is no text discards the whole map, so
// Bob's emoji goes along with Ann's 1.
test.each([
  ["", [], null, []],
  ["Ann,,Bob,", ["Ann", "Bob"], '{"__proto__":"👍","Bob":"🔥"}', ["__proto__", "Bob"]],
  [null, [], "[1]", []],
  [null, [], '{"Ann":1,"Bob":"🔥"}', []],
  [null, [], "{", []],
])(
  "the names %j and the reactions behind them are read from their row",
  (names, list, reactions, reacted) => {
    const item = storyFromRow({ ...row, ...media, viewers: names, repliers: names, reactions });
    expect([item.viewers, item.repliers, [...item.reactions.keys()]]).toEqual([list, list, reacted]);
  },
);

// The emoji takes two UTF-16 units, so 59 letters and the emoji make 61. The cut at 60 would leave
// half of it, which is removed too.
test.each([
  ["text", "a".repeat(60), "a".repeat(60)],
  ["text", "a".repeat(61), `${"a".repeat(60)}…`],
  ["text", `${"a".repeat(59)}👍`, `${"a".repeat(59)}…`],
  ["text", undefined, "Vazad"],
  ["image", undefined, "image Vazad"],
])("a reply to a Vazad of kind %s with the words %s quotes %s", (kind, body, quote) => {
  expect(storySnip({ kind, body } as StoryItem)).toBe(quote);
});

const minute = 60_000;
const hour = 3_600_000;

test.each([
  [-minute, "Just now", "Just now"],
  [minute - 1, "Just now", "Just now"],
  [59 * minute, ["{0}m ago", 59], ["{0} min ago", 59]],
  [23 * hour, ["{0}h ago", 23], ["{0} h ago", 23]],
  [24 * hour, ["{0}h ago", 24], "Yesterday"],
])("a Vazad of %i ms is called so old", (age, short, long) => {
  expect([shortAge(0, age), longAge(0, age)]).toEqual([short, long]);
});

test("a past Vazad tells its day, also on the day after the clocks have changed", () => {
  // Months count from 0, so 9 is October. Where the clocks go back on the 25th, 00:10 that day
  // lies 33 h 50 min before this and must still be yesterday.
  const now = new Date(2026, 9, 26, 9).getTime();
  const at = (...time: [number, number, number, number, number]) =>
    postedWhen(new Date(...time).getTime(), now);
  expect(at(2026, 9, 26, 9, 5)).toEqual(["{0}", "09:05"]);
  expect(at(2026, 9, 25, 0, 10)).toEqual(["Yesterday {0}", "00:10"]);
  expect(at(2026, 1, 3, 7, 0)).toEqual(["{0}", "3/2/2026 07:00"]);
});
