/*
 * Checks the arithmetic of the capture rules with tables of plain numbers, without a camera.
 */
import { expect, test } from "vitest";
import type { CameraFacts } from "#platform/platform.ts";
import {
  coverCrop,
  flipTargetIndex,
  nextZoomStep,
  sizeCapDuration,
  videoBitrate,
  zoomLabel,
  zoomSteps,
} from "./capture-policy.ts";

// In the last row the steps are 1 and 2. As 0.97 is within 0.05 of 1, that step counts as reached
// and 2 is next.
test.each([
  [1, 1.9, 1, "1x"],
  [0.3, 10, 2, "0.5x"],
  [0.6, 2, 2, "0.6x"],
  [0.8, 4, 0.97, "2x"],
])("a lens from %d to %d goes from %d to %s", (min, max, zoom, next) => {
  expect(zoomLabel(nextZoomStep(zoomSteps({ min, max }), zoom))).toBe(next);
});

test.each([
  ["back front back", 2, 1],
  ["back back", 0, 1],
  ["external back", 0, 1],
  ["front external", 1, 0],
  ["back", 0, 0],
])("of the cameras %s, number %d switches to %d", (directions, from, to) => {
  const cameras = directions.split(" ").map((direction) => ({ id: "", direction }) as CameraFacts);
  expect(flipTargetIndex(cameras, from)).toBe(to);
});

// An hour would leave about 100,000 bit/s, so the rate is raised to 4,000,000 and the size allows
// just 91.9 seconds.
test.each([
  [3600, 49_934_464, 4_000_000, 91_933],
  [60, 49_934_464, 5_992_136, 62_008],
  [0, 1e9, 16_000_000, 471_230],
])("%d s within %d bytes are recorded at %d bit/s for %d ms", (seconds, bytes, rate, ms) => {
  expect([videoBitrate(seconds, bytes), sizeCapDuration(bytes, rate)]).toEqual([rate, ms]);
});

// In the fourth row the two aspects differ by less than 0.005, which isn't worth a crop.
test.each([
  [3000, 4000, 400, 800, [500, 0, 2000, 4000]],
  [1280, 720, 400, 800, [460, 0, 360, 720]],
  [640, 480, 1600, 800, [0, 80, 640, 320]],
  [3000, 4000, 300, 400.5, undefined],
  [0, 10, 400, 800, undefined],
])("a photo of %d × %d keeps nothing that a view of %d × %d hid", (width, height, wide, high, part) => {
  const crop = coverCrop({ width, height }, { width: wide, height: high });
  expect(crop && Object.values(crop)).toEqual(part);
});
