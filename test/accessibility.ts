import checker, { type RunOptions } from "axe-core";
import type { Page } from "playwright-core";
import { markContrast } from "#ui/theme/colour.ts";

/** The checker as the window has it. */
declare const axe: typeof checker;

/**
 * What keeps somebody from using this part of the page, once it has stopped fading and changing its colours. These are only
 * checked for what is in the window.
 */
export async function accessibilityFaults(
  page: Page,
  part = "html",
  options: RunOptions = {},
): Promise<string[]> {
  if (await page.evaluate(() => !("axe" in window))) await page.evaluate(checker.source);
  const faults = await faultsNow(page, part, options);
  // A notice may have begun to fade just then, and is gone or at rest at the second look.
  return faults.length > 0 ? faultsNow(page, part, options) : faults;
}

async function faultsNow(page: Page, part: string, options: RunOptions): Promise<string[]> {
  await settled(page);
  const { violations } = await page.evaluate(([part, options]) => axe.run(part, options), [
    part,
    options,
  ] as const);
  const faults = violations.flatMap(({ id, nodes }) => nodes.map((node) => ({ id, ...node })));
  // Only contrast below `markContrast` counts here. The stricter limit for running text is checked where colours are
  // derived.
  return faults
    .filter(({ any }) => !(any[0]?.data?.contrastRatio >= markContrast))
    .map(({ id, html, failureSummary }) => `${id}: ${html} ${failureSummary}`);
}

/**
 * Until nothing in the page is on its way. What moves for longer, as a bar that fills, can be read meanwhile, and the position
 * of a video that plays never rests.
 */
export async function settled(page: Page): Promise<void> {
  await page.waitForFunction(isSettled);
}

function isSettled(): boolean {
  const longest = 1000;
  return document
    .getAnimations()
    .every(
      ({ effect, playState }) =>
        playState !== "running" ||
        Number(effect?.getComputedTiming().endTime) > longest ||
        (effect as KeyframeEffect).target?.closest("[role=slider]"),
    );
}
