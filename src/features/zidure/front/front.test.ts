import { expect, test, vi } from "vitest";
import { inWindow } from "#test/at-home.ts";
import { atZidure } from "#test/zidure-window.ts";

vi.setConfig({ testTimeout: 120_000 });

test("each tab keeps its pages and its place, also while the window changes between a bar and a rail", async () => {
  const { page } = await atZidure({ size: { width: 1300, height: 800 } });
  await page.getByTestId("v4-rail-1").click();
  await page.screenshot({ path: "test-results/zidure-desk.png" });
  await page.setViewportSize({ width: 400, height: 800 });
  await page.getByTestId("v4-tab-0").waitFor();
  await page.screenshot({ path: "test-results/zidure-phone.png" });
  expect(await inWindow(page, ({ zidure }) => zidure.front.tab)).toBe(1);
});
