import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { programFolder } from "#platform/node/threads/thread.ts";
import { accessibilityFaults } from "#test/accessibility.ts";
import { gone, openWindow } from "#test/window.ts";
import { appThemes } from "../theme/palettes.ts";

/** The buttons of the kit whose dialogs are checked too. */
const opened = [
  "Confirm the worst",
  "A form",
  "A recovery code",
  "In a sheet",
  "A text",
  "A menu",
  "Add somebody",
];

test("everyone can use the kit, and read it in every theme", { timeout: 300_000 }, async () => {
  const { page } = await openWindow("/kit");
  await page.emulateMedia({ reducedMotion: "reduce" });
  const devTools = await page.context().newCDPSession(page);
  // Only what is in the window can be checked. At half its size all of it is painted in a fraction of the time.
  const showAll = async () => {
    const height = await page.locator("main").evaluate((main) => main.scrollHeight + 80);
    const whole = { width: 1000, height, deviceScaleFactor: 0.5, mobile: false };
    await devTools.send("Emulation.setDeviceMetricsOverride", whole);
  };
  const picture = async (name: string) => {
    const { data } = await devTools.send("Page.captureScreenshot", { format: "jpeg" });
    await writeFile(join(programFolder, `test-results/kit-${name}.jpg`), data, "base64");
  };
  const choose = (name: string) => page.locator(`header input[value="${name}"]`).dispatchEvent("click");
  const contrast = { runOnly: ["color-contrast"] };
  const modes = ["light", "dark"];
  const [first, ...others] = appThemes;

  // Every exhibit is checked in the first theme.
  await showAll();
  for (const mode of modes) {
    await choose(mode);
    expect.soft(await accessibilityFaults(page, "html", mode === "light" ? {} : contrast), mode).toEqual([]);
    await picture(`${first.name}-${mode}`);
    await page.evaluate(noteColours);
  }

  // A theme changes all texts of the same colours alike, so one of each is enough for the others.
  await page.evaluate(keepColourSamples, opened);
  await devTools.send("Emulation.clearDeviceMetricsOverride");
  await showAll();
  for (const mode of modes) {
    await choose(mode);
    for (const { name } of others) {
      await choose(name);
      expect.soft(await accessibilityFaults(page, "[data-sample]", contrast), `${name}, ${mode}`).toEqual([]);
      await picture(`${name}-${mode}`);
    }
  }

  await devTools.send("Emulation.clearDeviceMetricsOverride");
  const dialog = page.locator("[role=dialog]");
  for (const name of opened) {
    await page.getByRole("button", { name, exact: true }).first().click();
    await dialog.waitFor();
    await picture(name);
    expect.soft(await accessibilityFaults(page, "[role=dialog]"), name).toEqual([]);
    await page.keyboard.press("Escape");
    await gone(dialog);
  }
});

/** Runs in the page. Adds to `data-colours` of each text its colour, and all that is painted behind it. */
function noteColours(): void {
  const visit = (element: HTMLElement, behind: string) => {
    const { backgroundColor, backgroundImage, color, opacity } = getComputedStyle(element);
    const paints = backgroundColor !== "rgba(0, 0, 0, 0)" || backgroundImage !== "none" || opacity !== "1";
    const layers = paints ? `${behind} ${backgroundColor} ${backgroundImage} ${opacity}` : behind;
    const hasWords = [...element.childNodes].some((node) => node instanceof Text && /\w\w/.test(node.data));
    if (hasWords && element.checkVisibility() && !element.closest(":disabled, [aria-disabled=true]"))
      element.dataset.colours = `${element.dataset.colours ?? ""} ${color} on${layers};`;
    for (const child of element.children) if (child instanceof HTMLElement) visit(child, layers);
  };
  visit(document.body, "");
}

/** Runs in the page. Marks the first text of each set of colours. Only exhibits with a mark or one of `buttons` stay. */
function keepColourSamples(buttons: string[]): void {
  const seen = new Set<string | undefined>();
  for (const text of document.querySelectorAll<HTMLElement>("[data-colours]")) {
    text.toggleAttribute("data-sample", !seen.has(text.dataset.colours));
    seen.add(text.dataset.colours);
  }
  for (const exhibit of document.querySelectorAll("main > section")) {
    const opens = [...exhibit.querySelectorAll("button")].some((one) => buttons.includes(one.textContent));
    if (!opens && !exhibit.querySelector("[data-sample]")) exhibit.remove();
  }
}
