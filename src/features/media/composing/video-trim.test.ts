/*
 * Tests the smallest gap as plain arithmetic, then the mounted bar with keys and mouse.
 */
import { expect, test } from "vitest";
import { openWindow } from "#test/window.ts";
import { minGap } from "./video-trim.ts";

test("the handles keep a second apart, within what the bar can show", () => {
  // For 20 ms, 1000 / 20 = 50 is capped at 0.5; for 200 s, 0.005 is raised to 0.02.
  expect([10_000, 20, 200_000, 0].map(minGap)).toEqual([0.1, 0.5, 0.02, 0.05]);
});

test("a handle follows pointer and keys, but never passes the other one or an end", {
  timeout: 120_000,
}, async () => {
  const { page } = await openWindow("/kit?only=video-trim-bar");
  const range = () => page.getByTestId("trim-range").textContent();
  const start = page.getByRole("slider", { name: "Start" });
  const end = page.getByRole("slider", { name: "End" });
  await expect
    .poll(() => page.getByTestId("video-trim-bar").locator("img").count(), { timeout: 60_000 })
    .toBe(10);

  // The end already stands at 1 and stays there; one step back gives 0.98 × 4000 = 3920.
  await end.press("ArrowRight");
  await end.press("ArrowLeft");
  expect(await range()).toBe("0 – 3920 ms, showing 3920");
  await start.hover();
  await page.mouse.down();
  // Far beyond the bar, so the start stops a second before the end: 0.98 − 0.25 = 0.73, or 2920
  // ms.
  await page.mouse.move(1200, 10, { steps: 3 });
  await page.mouse.up();
  await expect.poll(range).toBe("2920 – 3920 ms, showing 2920");
});
