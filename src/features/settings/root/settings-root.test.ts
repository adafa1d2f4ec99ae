/*
 * Drives the settings in browser windows through Playwright and checks the outcome both on screen
 * and in the app's own state. The first test walks by keyboard from the unsaved-words dot to the
 * words, restores the account with them in a second window, then sets a PIN and locks the app. The
 * second changes the profile and waits until a friend's app knows of it. Steps within a test build
 * on each other, so their order matters.
 */
import type { Locator, Page } from "playwright-core";
import { expect, test } from "vitest";
import { atHome, friendOf, inWindow } from "#test/at-home.ts";
import { goToSettings, settingsRow } from "#test/in-settings.ts";
import { openWindowAt } from "#test/window.ts";

/**
 * Three minutes in milliseconds for a whole test; the polls for the friend's news set their own 30
 * seconds.
 */
const timeout = 180_000;

/** Moves the cursor on until it is there, and presses the key. */
async function byKeys(page: Page, target: Locator, { move = "Tab", press = "Enter" } = {}): Promise<void> {
  await target.waitFor();
  // The focus is compared inside the page, where the document lives, and before a key is pressed,
  // so a target that already has the cursor needs no move.
  for (let step = 0; !(await target.evaluate((one) => one === document.activeElement)); step++) {
    // Steps 0 to 40 allow 41 moves. Without this end, an unreachable target would keep the loop
    // going until the test's timeout, with no word of which one it was.
    if (step > 40) throw new Error(`the keys don't reach ${target}`);
    await page.keyboard.press(move);
  }
  await page.keyboard.press(press);
}

test("keys alone lead from the dot to words that restore the account, and to a lock that hides every page", {
  timeout,
}, async () => {
  const { page, relay } = await atHome({ width: 390, height: 760 });
  // One locator matches the menu dot, the row dots and the phrase card, so a single count of 0
  // later proves that they have all gone.
  const dots = page.getByTestId(/^(header-menu-dot|panel-row-dot|phrase-card)$/);
  await page.getByTestId("header-menu-dot").waitFor();
  await byKeys(page, page.getByTestId("header-menu"));
  await page.getByTestId("header-menu-settings-dot").waitFor();
  // Within the open menu the cursor moves by arrow, not by Tab.
  await byKeys(page, page.getByTestId("header-menu-settings"), { move: "ArrowDown" });
  // A screen reader says where one is.
  await page.getByRole("main", { name: "Settings" }).and(page.locator(":focus")).waitFor();
  await byKeys(page, settingsRow(page, "Account"));
  await byKeys(page, settingsRow(page, "Recovery phrase"));
  await byKeys(page, page.getByTestId("phrase-reveal"));
  // It reads out what has the cursor.
  await page.getByTestId("recovery-words").and(page.locator(":focus")).waitFor();
  const shown = page.getByRole("main").getByRole("listitem");
  await expect.poll(() => shown.count()).toBe(12);
  // Drops everything but lower-case letters, such as a number or a line break, so "3\nriver"
  // becomes "river". The words are then joined by single spaces into one phrase.
  const words = (await shown.allInnerTexts()).map((text) => text.replace(/[^a-z]/g, "")).join(" ");
  // Space ticks a checkbox, while Enter would not.
  await byKeys(page, page.getByRole("checkbox"), { press: "Space" });
  await byKeys(page, page.getByTestId("phrase-done"));
  await expect.poll(() => dots.count()).toBe(0);

  const second = await openWindowAt(relay);
  // The words are passed in as an argument, and the callback's own parameter of that name hides
  // the outer one.
  await inWindow(second.page, ({ recovery }, words) => recovery.restoreFromPhrase(words), words);
  const account = await inWindow(page, (app) => app.relayAccountId);
  // Equal ids show that the phrase brought back the same account and did not just make a new one.
  expect(await inWindow(second.page, (app) => app.relayAccountId)).toBe(account);

  await settingsRow(page, "Recovery phrase").waitFor();
  await page.keyboard.press("Escape");
  await byKeys(page, settingsRow(page, "Security"));
  await byKeys(page, settingsRow(page, "Require unlock"));
  // The PIN is asked for twice, in two dialogs. Typing goes to whatever has the focus, so each
  // field must have it before the digits are sent.
  for (const name of ["Choose a Velmura PIN", "Enter it again"]) {
    await page.getByRole("dialog", { name }).getByTestId("pin-field").and(page.locator(":focus")).waitFor();
    await page.keyboard.type("314159");
  }
  await byKeys(page, settingsRow(page, "Lock now"));
  await page.getByText("Velmura is locked").waitFor();
  // The account id is among the forbidden texts. Since textContent also includes text that styles
  // hide, the pages must be out of the document and not merely covered.
  const secrets = new RegExp(`Settings|Security|Require unlock|Veze|${account}`);
  await expect.poll(() => page.locator("body").textContent()).not.toMatch(secrets);
});

test("a new :Handle and Veze reach a friend, and a cleared Veze is one tap away", { timeout }, async () => {
  const home = await atHome();
  const { page } = home;
  const { app, chat } = await friendOf(home);
  const user = chat.contact.accountId ?? "";
  // Reads the handle and the Veze as the friend's app knows them, so the polls below wait for the
  // change to travel.
  const known = () => [app.handles.peerHandles.get(user), app.handles.statusOf(user)];
  await inWindow(page, ({ accounts }) => accounts.rememberAccount());
  await goToSettings(page);
  await page.getByTestId("handle-edit").click();
  await page.getByTestId("handle-field").fill("Marigold");
  await page.keyboard.press("Enter");
  await page.getByTestId("veze-edit").click();
  await page.getByRole("textbox", { name: "Veze" }).fill("Free to talk");
  // No Veze has been saved yet, so there is nothing to clear and no button for it.
  expect(await page.getByRole("button", { name: "Clear" }).count()).toBe(0);
  await page.getByRole("button", { name: "Save", exact: true }).click();
  await expect.poll(known, { timeout: 30_000 }).toEqual(["Marigold", "Free to talk"]);

  await page.getByTestId("veze-edit").click();
  await page.getByRole("button", { name: "Clear" }).click();
  // The first Clear only asks; this one, in the dialog, confirms.
  await page.getByRole("dialog", { name: "Clear your Veze?" }).getByRole("button", { name: "Clear" }).click();
  await expect.poll(known, { timeout: 30_000 }).toEqual(["Marigold", undefined]);
  await page.getByTestId("veze-edit").click();
  // It is offered as an earlier one, and no second time as a suggestion.
  await page.getByRole("dialog").getByRole("button", { name: "Free to talk" }).click();
  await expect.poll(() => page.getByRole("textbox", { name: "Veze" }).inputValue()).toBe("Free to talk");

  // The account button is looked for after the settings pages have closed, to see the new handle
  // in its menu.
  await inWindow(page, ({ pages }) => pages.closeAll());
  await page.getByRole("button", { name: "Account and settings" }).first().click();
  await page.getByRole("menuitemradio", { name: ":Marigold" }).waitFor();
});
