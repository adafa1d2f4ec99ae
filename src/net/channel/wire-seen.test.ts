/*
 * Checks that WireSeen drops the id that was added first once 5001 have come, and that opening "1"
 * again doesn't make it newer.
 */
import { expect, test } from "vitest";
import { WireSeen } from "./wire-seen.ts";

test("the last 5000 envelopes are remembered, by when they were opened first", () => {
  const seen = new WireSeen();
  for (let count = 1; count <= 5000; count++) seen.opened(`${count}`);
  seen.opened("1");
  expect(seen.wasOpened("1")).toBe(true);
  seen.opened("5001");
  expect(["1", "2", "5001"].map((id) => seen.wasOpened(id))).toEqual([false, true, true]);
  expect(seen.length).toBe(5000);
});
