import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { programFolder } from "#platform/node/thread.ts";
import { accessibilityFaults } from "#test/accessibility.ts";
import { openWindow } from "#test/window.ts";
import { appThemes } from "../theme/palettes.ts";

test("everyone can use the kit, and read it in every theme", { timeout: 300_000 }, async () => {
  const { page } = await openWindow("/kit");
  await page.emulateMedia({ reducedMotion: "reduce" });
  const height = await page.getByRole("main").evaluate((main) => main.scrollHeight + 80);
  // Only what is in the window can be checked. At half its size all of it is painted in a fraction of the time.
  const whole = { width: 1000, height, deviceScaleFactor: 0.5, mobile: false };
  const devTools = await page.context().newCDPSession(page);
  await devTools.send("Emulation.setDeviceMetricsOverride", whole);
  const picture = async (name: string) => {
    const { data } = await devTools.send("Page.captureScreenshot", { format: "jpeg" });
    await writeFile(join(programFolder, `test-results/kit-${name}.jpg`), data, "base64");
  };

  expect.soft(await accessibilityFaults(page, "html")).toEqual([]);
  const choose = (name: string) => page.getByRole("radio", { name, exact: true }).dispatchEvent("click");
  for (const mode of ["light", "dark"]) {
    await choose(mode);
    for (const { name } of appThemes) {
      await choose(name);
      expect
        .soft(await accessibilityFaults(page, "html", { runOnly: ["color-contrast"] }), `${name}, ${mode}`)
        .toEqual([]);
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
    expect.soft(await accessibilityFaults(page, "[role=dialog]"), name).toEqual([]);
    await page.keyboard.press("Escape");
    await page.getByRole("dialog").waitFor({ state: "detached" });
  }
});
