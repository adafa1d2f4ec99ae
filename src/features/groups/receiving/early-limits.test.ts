/*
 * Runs `givingWay` on made-up arrivals, one rule in each row, and compares the ids that it picks.
 */
import { expect, test } from "vitest";
import type { EarlyArrival } from "#records/early-arrival.ts";
import { givingWay, keptFor } from "./early-limits.ts";

const now = 2 * keptFor;

function kept(id: string, count: number, more: Partial<EarlyArrival> = {}): EarlyArrival[] {
  // Ids count from 0, so "b0" is the first of `b`. As `more` is spread last, it can also replace
  // the group.
  return Array.from({ length: count }, (_, place) => ({
    id: `${id}${place}`,
    lacks: "chain",
    group: id,
    sender: "",
    tag: "",
    relayAt: undefined,
    keptAt: now,
    size: 100,
    ...more,
  }));
}

// The edges are exact: 500 arrivals aged just `keptFor` all stay, while one more arrival or one
// millisecond more pushes something out. The heavy row holds 17,009,900 in size, and 15,009,900
// once two have gone.
test.for([
  ["nothing while there is room", [kept("a", 500, { keptAt: now - keptFor })], []],
  ["what is older than a week", [kept("a", 1, { keptAt: now - keptFor - 1 }), kept("b", 1)], ["a0"]],
  ["one of an unknown group first, however new", [kept("a", 500), kept("unknown", 1)], ["unknown0"]],
  ["the oldest of the group that has the most", [kept("a", 1), kept("b", 500)], ["b0"]],
  ["heavy ones, not many light ones", [kept("a", 99), kept("b", 17, { size: 1_000_000 })], ["b0", "b1"]],
  [
    "those of the sender who has the most",
    [kept("a", 1, { sender: "ann" }), kept("b", 500, { group: "a", sender: "eve" })],
    ["b0"],
  ],
] as const)("what gives way is %s", ([, arrivals, expected]) => {
  const going = givingWay(arrivals.flat(), ({ group }) => group !== "unknown", now);
  expect(going.map(({ id }) => id)).toEqual(expected);
});
