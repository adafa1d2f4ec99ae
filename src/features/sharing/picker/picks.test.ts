/*
 * Checks toggled on one-letter chat ids, including the order in which picks are kept.
 */
import { expect, test } from "vitest";
import { toggled } from "./picks.ts";

test.each([
  ["", "abc", undefined, "abc", false],
  ["b", "ab", undefined, "ba", false],
  ["abc", "ab", undefined, "c", false],
  ["", "abc", 2, "ab", true],
  ["xy", "a", 2, "xy", true],
  ["ab", "a", 2, "b", false],
  ["b", "ab", 2, "ba", false],
])(
  "with '%s' picked, toggling '%s' under a limit of %s leaves '%s'",
  (before, some, most, after, atLimit) => {
    // Starts with atLimit true, so the rows that expect false prove that each change resets it.
    const picks = toggled({ ids: new Set(before), atLimit: true }, [...some], most);
    expect([[...picks.ids].join(""), picks.atLimit]).toEqual([after, atLimit]);
  },
);
