import { expect, test } from "vitest";
import { days } from "#test/clock.ts";
import { leaseEnd } from "./lease.ts";

test.each([
  ["no other account", 0, 14, 14, 0],
  ["others on another day each week", 20, 14, 35, 0],
  ["others that were there before this one", -5, 14, 14, 0],
  ["others each day, for months", 200, 14, 90, 0],
  ["a lease of a year", 200, 365, 365, 0],
  ["a clock that is a year ahead", 20, 14, 400, 365],
])("with %s, the lease ends when it should", (_, lastIn, leaseDays, end, lead) => {
  const seen = days(1000);
  const others = { at: lastIn === 0 ? 0 : seen + days(lastIn), lead: days(lead) };
  expect((leaseEnd({ leaseDays, seen }, others) - seen) / days(1)).toBe(end);
});
