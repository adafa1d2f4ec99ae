/*
 * Checks that changes heard in different orders leave the same value, and how the times behind
 * this are found. `madeAt` dates what came from elsewhere and `nextAfter` what is made here;
 * `noteChange` then compares with the time in its map and the value that the caller passes.
 */
import { expect, test } from "vitest";
import { type Change, madeAt, nextAfter, noteChange } from "./last-change.ts";

const now = 1_800_000_000_000;
const minute = 60_000;

test.each<[string, Change[], Change["value"]]>([
  [
    "the last one",
    [
      { at: 1, value: "b" },
      { at: 2, value: "a" },
    ],
    "a",
  ],
  [
    "of two at once, the larger",
    [
      { at: 1, value: "a" },
      { at: 1, value: "b" },
    ],
    "b",
  ],
  [
    "what was taken back, when that was last",
    [
      { at: 1, value: "👍" },
      { at: 2, value: "" },
    ],
    "",
  ],
  [
    "one that comes twice",
    [
      { at: 1, value: "a" },
      { at: 1, value: "a" },
    ],
    "a",
  ],
  [
    "the last of three",
    [
      { at: 3, value: 1 },
      { at: 1, value: 3 },
      { at: 2, value: 2 },
    ],
    1,
  ],
])("in whichever order they come, what holds is %s", (_, changes, expected) => {
  for (const all of [changes, changes.toReversed()]) {
    const times = new Map<string, number>();
    // The first change is taken without a look at this, because the map has no time for "text"
    // yet.
    let held: Change["value"] = typeof expected === "number" ? 0 : "as it was written";
    // The map keeps only times, so the value has to be carried along for the next tie: after "b"
    // at 1, "a" at 1 is refused.
    for (const change of all) if (noteChange(times, "text", change, held)) held = change.value;
    expect(held).toBe(expected);
  }
});

// The leeway includes its limit: exactly one minute ahead of the relay still counts, one
// millisecond more doesn't.
test.each<[string, claimed: number | undefined, relayAt: number | undefined, expected: number]>([
  ["when it says", now - 1000 * minute, now, now - 1000 * minute],
  ["when it says, from a clock that is a minute ahead", now + minute, now, now + minute],
  ["when the relay took it, if it says a later time", now + minute + 1, now, now],
  ["when the relay took it, if it says none", undefined, now - 5, now - 5],
  ["now, if the relay doesn't say either", undefined, undefined, now],
  ["a day from now at the latest, whatever the relay says", undefined, now * 2, now + 1440 * minute],
])("a change counts from %s", (_, claimed, relayAt, expected) => {
  expect(madeAt(claimed, relayAt, now).at).toBe(expected);
});

test("of two that earlier versions made in one moment, the one that comes later stays", () => {
  const times = new Map([["reaction", now]]);
  // By value alone "" would lose to the emoji at the same time; it holds because a missing claim
  // sets `isGuessed`.
  expect(noteChange(times, "reaction", { ...madeAt(undefined, now, now), value: "" }, "👍")).toBe(true);
});

test("a change that is made here comes after the one that it replaces, also when that is from the future", () => {
  expect([undefined, now - 1, now, now + 5].map((last) => nextAfter(last, now))).toEqual([
    now,
    now,
    now + 1,
    now + 6,
  ]);
});
