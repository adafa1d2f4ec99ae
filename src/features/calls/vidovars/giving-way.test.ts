/*
 * Checks that a weekly call counts as later than calls held once, so it stays when the total
 * passes the limit.
 */
import { expect, test } from "vitest";
import type { CallSchedule } from "#records/calls/call-schedule.ts";
import { givingWay } from "./giving-way.ts";

test("a call of every week stays while there are some that were held long ago, though it was planned before them", () => {
  const call = (at: number, repeat: CallSchedule["repeat"] = "none"): CallSchedule => ({
    id: `${at}`,
    name: "Board",
    agenda: "",
    at,
    repeat,
    video: false,
    cancelled: false,
    writtenAt: at,
    org: "ana",
    gid: "board",
    isGroup: true,
    invitees: Array.from({ length: 64 }, () => "ana"),
  });
  // Each call counts 300 + 5 + 64 * 64 = 4401, so with the weekly one 1001 calls make 4,405,401,
  // above the 4,000,000 kept.
  const held = Array.from({ length: 1000 }, (_, one) => call(one + 1));
  const gone = givingWay([call(0, "weekly"), ...held], () => false);
  expect(gone.slice(0, 2).map(({ id }) => id)).toEqual(["1", "2"]);
});
