/*
 * Checks the crop arithmetic without a browser: a case centres its picture in the banner frame,
 * applies its pinch steps in order and compares the rounded rectangle, in the picture's own
 * pixels.
 */
import { expect, test } from "vitest";
import { centred, pinched, rectOf } from "./crop-geometry.ts";

const zero = { x: 0, y: 0 };
/**
 * The frame is 10:3. A picture of 1000 × 1000 covers it at scale 0.368, so 110.4 / 0.368 = 300 of
 * its rows show, from (1000 − 300) / 2 = 350.
 */
const banner = { width: 368, height: 110.4 };

test.each([
  ["a banner is kept whole", [3000, 900], [], [0, 0, 3000, 900]],
  ["a square is cut in its middle", [1000, 1000], [], [0, 350, 1000, 300]],
  ["dragging uncovers nothing", [1000, 1000], [{ by: { x: 500, y: -5000 } }], [0, 700, 1000, 300]],
  ["zooming out stops where it just covers", [1000, 1000], [{ factor: 0.1 }], [0, 350, 1000, 300]],
  ["zooming in stops at eight times", [3200, 960], [{ factor: 100 }], [1400, 420, 400, 120]],
  [
    "the point under the pointer stays there",
    [3000, 900],
    [{ factor: 2, around: { x: 92, y: -55.2 } }],
    [1125, 0, 1500, 450],
  ],
])("%s", (_, [width = 0, height = 0], steps, expected) => {
  let placement = centred({ width, height }, banner);
  for (const step of steps) placement = pinched(placement, { factor: 1, around: zero, by: zero, ...step });
  expect(Object.values(rectOf(placement)).map(Math.round)).toEqual(expected);
});
