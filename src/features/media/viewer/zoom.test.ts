/*
 * Checks zooming and the limits of dragging against exact numbers.
 */
import { expect, test } from "vitest";
import { clampGalleryMatrix, wholeView, zoomAround } from "./zoom.ts";

test("zooming keeps the point under the finger, and stays within its limits", () => {
  const point = { x: 100, y: 200 };
  const tapped = zoomAround(wholeView, 2.5, point);
  expect(tapped).toEqual({ scale: 2.5, x: -150, y: -300 });
  // 2.5 × 100 is cut to 6, so x becomes 100 − 250 × 6 / 2.5 = −500.
  expect(zoomAround(tapped, 100, point)).toEqual({ scale: 6, x: -500, y: -1000 });
  expect(zoomAround(tapped, 0, point)).toEqual(wholeView);
});

test.each([
  ["whole, it stays", wholeView, undefined],
  ["past the left edge", { scale: 2.5, x: 50, y: 0 }, { scale: 2.5, x: -0, y: -600 }],
  ["past the right edge", { scale: 2.5, x: -900, y: -600 }, { scale: 2.5, x: -600, y: -600 }],
  ["higher than the window, past its own top", { scale: 5, x: 0, y: 0 }, { scale: 5, x: -0, y: -1500 }],
])("a wide picture in a tall window can't be dragged out of sight: %s", (_, zoom, clamped) => {
  // Fitted, the picture is 400 × 200 with its top at 300. At 2.5 it is 500 high, less than 800, so
  // y centres it: 400 − 2.5 × 400 = −600.
  expect(clampGalleryMatrix(zoom, { width: 400, height: 800 }, { width: 1000, height: 500 })).toEqual(
    clamped,
  );
});
