/*
 * Drives the whole app in a browser window to check the legal pages: the two documents reached
 * from the sign-in dialog, the list of licences, and the reminder of the rules. Each test opens a
 * window of its own.
 */
import { expect, test, vi } from "vitest";
import { atHome, inWindow } from "#test/at-home.ts";
import { goToSettings } from "#test/in-settings.ts";
import { openWindow } from "#test/window.ts";

vi.setConfig({ testTimeout: 120_000 });

test("a newcomer reads what they accept, and one document that can't be read leaves the other", async () => {
  const { page } = await openWindow();
  // Only the first request is aborted, so the same document can be read when its tab is opened
  // again below.
  await page.route("**/privacy-*.js", (route) => route.abort(), { times: 1 });
  await page.getByRole("button", { name: "I already use Velmura" }).click();
  await page.getByRole("dialog").getByRole("button", { name: "Privacy Policy" }).click();
  await page.getByText("This build could not read its own copy of the policy.", { exact: true }).waitFor();
  for (const name of ["Terms of Use", "Privacy Policy"]) {
    // The dialog has buttons of the same names. Only the tabs carry `aria-pressed`, and the tab to
    // click is the one not yet pressed.
    await page.getByRole("button", { name, pressed: false }).and(page.locator("[aria-pressed]")).click();
    await page.getByRole("heading", { name }).waitFor();
  }
  // The legal page closes, and the dialog it was opened from must still be there.
  await page.keyboard.press("Escape");
  await page.getByRole("dialog").getByText("Restore my account").waitFor();
});

test("the licences are those of the page, the host, the fonts and the emoji, and of no tool", async () => {
  const { page } = await atHome();
  await goToSettings(page, "About Velmura", "Open-source licenses");
  await page.getByText("Inter", { exact: true }).click();
  await page.getByText("SIL OPEN FONT LICENSE").waitFor();
  const names = await page.locator("summary > :first-child").allTextContents();
  // The pattern also looks for two tools, so a list that held either would be longer than this one
  // and fail.
  expect(names.filter((name) => /^(react|ws)$|emoji|vitest|typescript/i.test(name))).toEqual([
    "emojibase-data",
    "Noto Color Emoji",
    "react",
    "ws",
  ]);
});

test("the reminder of the rules leads to the terms, and is gone afterwards", async () => {
  const { page } = await atHome();
  await inWindow(page, (app) => {
    app.onboarding.rulesNoticeAt = 1;
    app.changed();
  });
  await page.getByRole("button", { name: "Read the Terms" }).click();
  await page.getByRole("heading", { name: "Terms of Use" }).waitFor();
  await page.getByTestId("rules-notice-card").waitFor({ state: "detached" });
});
