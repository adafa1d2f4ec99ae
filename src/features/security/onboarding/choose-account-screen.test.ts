import { expect, test } from "vitest";
import { openWindow } from "#test/window.ts";

test("whoever has logged out comes back with a proof, or takes the account off this computer", {
  timeout: 120_000,
}, async () => {
  const { page } = await openWindow();
  const logOut = () => page.evaluate(() => window.velmura?.app.accounts.logOut());
  const openSlot = () => page.evaluate(() => window.velmura?.app.slot);
  const way = async (name: string) => {
    await page.getByRole("heading", { name: "Who is this?" }).waitFor();
    await page.getByRole("button", { name: /^:/ }).click();
    await page.getByRole("button", { name }).click();
  };
  const words = await page.evaluate(async () => {
    await window.velmura?.app.onboarding.quickStart();
    return window.velmura?.app.onboarding.recoveryPhrase.join(" ") ?? "";
  });
  expect(await logOut()).toBeUndefined();

  await way("Recovery phrase");
  await page.getByPlaceholder("word word").fill(words);
  await page.getByRole("button", { name: "Sign in", exact: true }).click();
  await expect.poll(openSlot, { timeout: 20_000 }).toBe("");
  await page.waitForFunction(() => window.velmura?.app.onboarding.onboarded);

  await logOut();
  await way("Remove from this computer");
  await page.getByRole("button", { name: "Remove", exact: true }).click();
  // Nobody is left, so a new account can begin in a place of its own.
  await expect.poll(openSlot, { timeout: 20_000 }).toMatch(/^a\w{6}$/);
  expect(await page.evaluate(() => window.velmura?.accountSlots.entries)).toEqual([]);
});
