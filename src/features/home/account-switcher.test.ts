/*
 * Goes through the account menu in a real page: signs in a first account, adds a second, and
 * returns to the first with its recovery phrase. The slot of the running app tells which account
 * is open, and each step waits for it, as a switch takes time.
 */
import { expect, test } from "vitest";
import { openWindow } from "#test/window.ts";

test("the menu leads to a new account, and back to the first one with a proof", {
  timeout: 120_000,
}, async () => {
  const { page } = await openWindow("/kit?only=header-avatar");
  const menu = page.getByRole("region", { name: "AccountMenu" }).getByTestId("header-menu");
  // Asks again until the slot fits, for up to twenty seconds.
  const expectSlot = (slot: RegExp) =>
    expect.poll(() => page.evaluate(() => window.velmura?.app.slot), { timeout: 20_000 }).toMatch(slot);
  await menu.waitFor();
  // The handle and the words have to be taken now, while the first account is signed in: the
  // handle finds it in the menu later, and the words are the proof for it.
  const { handle, words } = await page.evaluate(async () => {
    await window.velmura?.app.onboarding.quickStart();
    await window.velmura?.app.onboarding.markPhraseConfirmed();
    const { handles, onboarding } = window.velmura?.app ?? {};
    return { handle: handles?.myHandle, words: onboarding?.recoveryPhrase.join(" ") ?? "" };
  });

  await menu.click();
  await page.getByTestId("header-menu-add").click();
  const question = page.getByRole("dialog");
  await question.getByText(`:${handle} is signed out first.`).waitFor();
  await question.getByRole("button", { name: "Add account" }).click();
  await expectSlot(/^a\w{6}$/);

  // The kit shows the application that it began with.
  await page.reload();
  await menu.click();
  await page.getByRole("menuitemradio", { name: `:${handle}` }).click();
  const sheet = page.getByTestId("desktop-sheet");
  await sheet.getByRole("button", { name: "Recovery phrase" }).click();
  await sheet.getByPlaceholder("word word").fill(words);
  await sheet.getByRole("button", { name: "Sign in", exact: true }).click();
  await expectSlot(/^$/);
});
