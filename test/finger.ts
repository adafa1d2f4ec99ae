/*
 * Strokes go to the page as raw touch events over the DevTools protocol, through one session that
 * the returned function keeps from stroke to stroke.
 */
import type { Page } from "playwright-core";

/** Draws a finger along these points. */
export async function fingerOn(page: Page) {
  const tools = await page.context().newCDPSession(page);
  return async (...points: [x: number, y: number][]) => {
    for (const [index, [x, y]] of points.entries())
      await tools.send("Input.dispatchTouchEvent", {
        type: index === 0 ? "touchStart" : "touchMove",
        touchPoints: [{ x, y }],
      });
    // No finger is left on the screen, so the list of points is empty.
    await tools.send("Input.dispatchTouchEvent", { type: "touchEnd", touchPoints: [] });
  };
}
