/*
 * Checks the arithmetic of the stage without a page: how tiles fill a box, and whom the view pins
 * as shares and members change.
 */
import { expect, test } from "vitest";
import { fitCallTiles } from "./fit-call-tiles.ts";
import { enterFullStage, reconciled, type StageView, togglePin, wholeStage } from "./stage-view.ts";

// For two tiles in 360 × 500, one column gives min(360, (500 - 10) / 2) = 245 and two give (360 -
// 10) / 2 = 175. That is below 92% of 245, so one column wins.
test.each([
  [[0, 400, 400], { columns: 1, side: 0 }],
  [[1, 400, 600], { columns: 1, side: 400 }],
  [[4, 400, 400], { columns: 2, side: 195 }],
  [[2, 360, 500], { columns: 1, side: 245 }],
  [[3, 1000, 700, 240], { columns: 3, side: 240 }],
] as const)("%j tiles fit their box", ([count, width, height, most], fitted) => {
  expect(fitCallTiles(count, width, height, most)).toEqual(fitted);
});

test("a shared screen is pinned until its end, but never in the place of whom the user has chosen", () => {
  const members = ["ada", "bea", "cem"];
  const see = (view: StageView, sharers: string[], left = members) => reconciled(view, left, sharers);
  const first = see(wholeStage, ["ada"]);
  expect(first).toMatchObject({ pinned: "ada", autoPinned: true });
  // The same object is needed, not an equal one, since the screen sets its state whenever they
  // differ.
  expect(see(first, ["ada"])).toBe(first);
  const second = see(first, ["ada", "bea"]);
  expect(second.pinned).toBe("bea");
  expect(see(enterFullStage(second, "bea"), ["ada"])).toMatchObject({ pinned: undefined, fullStage: false });

  const chosen = togglePin(second, "cem");
  const third = see(chosen, ["ada"]);
  expect(see(third, ["ada", "bea"]).pinned).toBe("cem");
  // Even a pin that the user chose ends when that member leaves.
  expect(see(third, ["ada"], ["ada", "bea"]).pinned).toBeUndefined();
  expect(togglePin(third, "cem").pinned).toBeUndefined();
});
