import { createRequire } from "node:module";
import { join } from "node:path";
import type { default as Axe, AxeResults, RunOptions } from "axe-core";
import { expect, test } from "vitest";
import { openWindow } from "../../../test/window.ts";
import { programFolder } from "../../platform/node/thread.ts";
import { markContrast } from "../colour.ts";
import { appThemes } from "../palettes.ts";

declare const axe: typeof Axe;
const axePath = createRequire(import.meta.url).resolve("axe-core/axe.min.js");

test("everyone can use the kit, and read it in every theme", { timeout: 300_000 }, async () => {
  const { page } = await openWindow("/kit");
  await page.emulateMedia({ reducedMotion: "reduce" });
  const height = await page.getByRole("main").evaluate((main) => main.scrollHeight + 80);
  await page.setViewportSize({ width: 1000, height });
  await page.addScriptTag({ path: axePath });
  const faults = async (options: RunOptions = {}) =>
    faultsIn(await page.evaluate((given) => axe.run(given), options));

  expect.soft(await faults()).toEqual([]);
  for (const { name } of appThemes) {
    for (const mode of ["light", "dark"]) {
      await page.getByRole("radio", { name, exact: true }).check();
      await page.getByRole("radio", { name: mode, exact: true }).check();
      await page.screenshot({ path: join(programFolder, `test-results/kit-${name}-${mode}.jpg`) });
      expect.soft(await faults({ runOnly: ["color-contrast"] }), `${name}, ${mode}`).toEqual([]);
    }
  }

  await page.setViewportSize({ width: 900, height: 640 });
  for (const name of ["Confirm the worst", "A form", "A recovery code", "A text", "A menu"]) {
    await page.getByRole("button", { name, exact: true }).first().click();
    await page.getByRole("dialog").waitFor();
    await page.screenshot({ path: join(programFolder, `test-results/kit-${name}.jpg`) });
    expect.soft(await faults(), name).toEqual([]);
    await page.keyboard.press("Escape");
    await page.getByRole("dialog").waitFor({ state: "detached" });
  }
});

/** Running text is held to more where its colours are made; here is what no mark may fall below. */
function faultsIn({ violations }: AxeResults): string[] {
  const faults = violations.flatMap(({ id, nodes }) => nodes.map((node) => ({ id, ...node })));
  return faults
    .filter(({ any }) => !(any[0]?.data?.contrastRatio >= markContrast))
    .map(({ id, html, failureSummary }) => `${id}: ${html} ${failureSummary}`);
}
