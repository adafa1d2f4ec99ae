import { expect, test } from "vitest";
import { WireSeen } from "./wire-seen.ts";

test("the last 512 envelopes are remembered, by when they were opened first", () => {
  const seen = new WireSeen();
  for (let count = 1; count <= 512; count++) seen.opened(`${count}`);
  seen.opened("1");
  expect(seen.wasOpened("1")).toBe(true);
  seen.opened("513");
  expect(["1", "2", "513"].map((id) => seen.wasOpened(id))).toEqual([false, true, true]);
  expect(seen.length).toBe(512);
});
