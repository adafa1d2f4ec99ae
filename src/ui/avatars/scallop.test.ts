/*
 * Checks the outline that scallopPath gives by parsing it back into points and measuring their
 * distance from the centre.
 */
import { expect, test } from "vitest";
import { scallopPath } from "./scallop.ts";

test.each([
  // Its widest point lies on the right edge; between two waves it draws in.
  { width: 256, height: 256, centre: [128, 128], radius: 128 },
  { width: 100, height: 60, centre: [50, 30], radius: 30 },
])("the scallop of $width × $height", ({ width, height, centre, radius }) => {
  // Slicing drops the leading M and the closing Z, so that each part is one "x y" pair.
  const points = scallopPath(width, height)
    .slice(1, -1)
    .split("L")
    .map((point) => point.split(" ").map(Number) as [number, number]);
  const [x = 0, y = 0] = centre;
  const reach = points.map((point) => Math.hypot(point[0] - x, point[1] - y));
  expect(points[0]).toEqual([x + radius, y]);
  expect(Math.max(...reach)).toBeCloseTo(radius);
  // The waves swing between 0.972 + 0.028 = 1 and 0.972 - 0.028 = 0.944 of the radius.
  expect(Math.min(...reach) / radius).toBeCloseTo(0.944);
});
