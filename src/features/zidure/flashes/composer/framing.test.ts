/*
 * Checks the arithmetic of pinches and drags by exact numbers, with a different frame width for
 * the drag.
 */
import { expect, test } from "vitest";
import { framedBy, isFramed, unframed } from "./framing.ts";

const still = { factor: 1, around: { x: 0, y: 0 }, by: { x: 0, y: 0 } };

test("a pinch keeps what lies under the fingers, and a drag goes as far as the finger, in any window", () => {
  const zoomed = framedBy(unframed, { ...still, factor: 2, around: { x: 50, y: -100 } }, 200);
  // For x, 50 / 200 + (0 - 0.25) * 2 gives -0.25, so the point a quarter right of the middle stays
  // put.
  expect(zoomed).toEqual({ zoom: 2, x: -0.25, y: 0.5 });
  expect(framedBy(zoomed, { ...still, by: { x: 100, y: 0 } }, 400)).toEqual({ zoom: 2, x: 0, y: 0.5 });
  expect(framedBy(zoomed, { ...still, factor: 100 }, 200).zoom).toBe(5);
  expect(framedBy(unframed, { ...still, factor: 0.01 }, 200)).toEqual({ zoom: 0.5, x: 0, y: 0 });
  expect([isFramed(unframed), isFramed(zoomed)]).toEqual([false, true]);
});
