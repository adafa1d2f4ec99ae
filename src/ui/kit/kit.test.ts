import { join } from "node:path";
import checker, { type AxeResults, type RunOptions } from "axe-core";
import { expect, test } from "vitest";
import { openWindow } from "../../../test/window.ts";
import { programFolder } from "../../platform/node/thread.ts";
import { markContrast } from "../colour.ts";
import { appThemes } from "../palettes.ts";

/** The checker as the window has it. */
declare const axe: typeof checker;

test("everyone can use the kit, and read it in every theme", { timeout: 300_000 }, async () => {
  const { page } = await openWindow("/kit");
  await page.emulateMedia({ reducedMotion: "reduce" });
  const height = await page.getByRole("main").evaluate((main) => main.scrollHeight + 80);
  await page.setViewportSize({ width: 1000, height });
  await page.evaluate(checker.source);
  const faults = async (options: RunOptions = {}) =>
    faultsIn(await page.evaluate((given) => axe.run(given), options));

  expect.soft(await faults()).toEqual([]);
  // A click of the mouse would wait until all of the tall window is painted.
  const choose = (name: string) => page.getByRole("radio", { name, exact: true }).dispatchEvent("click");
  const clip = { x: 0, y: 0, width: 1000, height: 1600 };
  for (const mode of ["light", "dark"]) {
    await choose(mode);
    for (const { name } of appThemes) {
      await choose(name);
      expect.soft(await faults({ runOnly: ["color-contrast"] }), `${name}, ${mode}`).toEqual([]);
      await page.screenshot({ path: join(programFolder, `test-results/kit-${name}-${mode}.jpg`), clip });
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
