/*
 * Drives a real browser window through a failed and a successful change of language, then checks
 * that the choice outlives a page load and a stop of the program. The first `publish` sends other
 * bytes than it lists, and the second repairs that, so the same click first fails and then works.
 */
import { expect, test } from "vitest";
import { holdTimers } from "#test/at-home.ts";
import { languagePack, serveLanguages } from "#test/languages.ts";
import { openWindow } from "#test/window.ts";
import { snackLasts } from "../over/notices/snacks.ts";

test("a window speaks the chosen language at once, and from then on", { timeout: 90_000 }, async () => {
  const { publish, build } = await serveLanguages();
  const texts = { Language: "Sprache", "Velmura isn't running": "Velmura läuft nicht", German: "Deutsche" };
  const pack = languagePack("de", texts);
  // The list describes the whole pack, but the one that is sent has its last byte set to 0.
  publish("de", pack, pack.with(-1, 0));
  const { velmura, page } = await openWindow("/kit?only=language/", build);
  const picker = page.getByRole("region", { name: "LanguagePickers" });
  const german = picker.getByTestId("language-de");
  await german.waitFor();
  await holdTimers(page, snackLasts);
  await german.click();
  await page.getByRole("alert").getByText("German does not match its published checksum").waitFor();
  await picker.getByRole("heading", { name: "Language", exact: true }).waitFor();

  publish("de", pack);
  await german.click();
  await picker.getByRole("heading", { name: "Sprache", exact: true }).waitFor();
  // The line is looked up in parts: "German" has a translation in this pack, "On this device" has
  // none and stays English.
  await german.getByText("Deutsche · On this device").waitFor();

  await picker.getByRole("searchbox").fill("x");
  await picker.getByText("No language matches “x”.").waitFor();
  // German doesn't match "x" either, but the row of the current language is kept through any
  // search.
  expect(await german.getAttribute("aria-current")).toBe("true");

  await page.goto(new URL(velmura.address).origin);
  await page.locator("html[lang=de]").waitFor();
  // The heading has to appear in German while the program is down, so the page must already have
  // its words.
  await velmura.signal("SIGTERM");
  await page.getByRole("heading", { name: "Velmura läuft nicht" }).waitFor();
  await velmura.startHost();
  await page.getByRole("heading", { name: "Velmura läuft nicht" }).waitFor({ state: "detached" });
  await page.locator("html[lang=de]").waitFor();
});
