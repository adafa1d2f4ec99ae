import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import checker, { type AxeResults, type RunOptions } from "axe-core";
import { expect, test } from "vitest";
import { programFolder } from "#platform/node/thread.ts";
import { openWindow } from "#test/window.ts";
import { markContrast } from "../theme/colour.ts";
import { appThemes } from "../theme/palettes.ts";

/** The checker as the window has it. */
declare const axe: typeof checker;

test("everyone can use the kit, and read it in every theme", { timeout: 300_000 }, async () => {
  const { page } = await openWindow("/kit");
  await page.emulateMedia({ reducedMotion: "reduce" });
  const height = await page.getByRole("main").evaluate((main) => main.scrollHeight + 80);
  // Only what is in the window can be checked. At half its size all of it is painted in a fraction of the time.
  const whole = { width: 1000, height, deviceScaleFactor: 0.5, mobile: false };
  const devTools = await page.context().newCDPSession(page);
  await devTools.send("Emulation.setDeviceMetricsOverride", whole);
  await page.evaluate(checker.source);
  const faults = async (part: string, options: RunOptions = {}) =>
    faultsIn(await page.evaluate(([part, options]) => axe.run(part, options), [part, options] as const));
  const picture = async (name: string) => {
    const { data } = await devTools.send("Page.captureScreenshot", { format: "jpeg" });
    await writeFile(join(programFolder, `test-results/kit-${name}.jpg`), data, "base64");
  };

  expect.soft(await faults("html")).toEqual([]);
  const choose = (name: string) => page.getByRole("radio", { name, exact: true }).dispatchEvent("click");
  for (const mode of ["light", "dark"]) {
    await choose(mode);
    for (const { name } of appThemes) {
      await choose(name);
      expect.soft(await faults("html", { runOnly: ["color-contrast"] }), `${name}, ${mode}`).toEqual([]);
      await picture(`${name}-${mode}`);
    }
  }

  await devTools.send("Emulation.clearDeviceMetricsOverride");
  const opened = [
    ...["Confirm the worst", "A form", "A recovery code", "In a sheet", "A text", "A menu"],
    "Add somebody",
  ];
  for (const name of opened) {
    await page.getByRole("button", { name, exact: true }).first().click();
    await page.getByRole("dialog").waitFor();
    await picture(name);
    expect.soft(await faults("[role=dialog]"), name).toEqual([]);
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
