/*
 * Uses the About page in a browser as a user would. The first test unlocks the testing tools with
 * taps on the version and then tries the relay's address on the account page. The second accepts
 * the terms again and replays the tour, and compares the account ID before and after.
 */
import { expect, test } from "vitest";
import { atHome, inWindow } from "#test/at-home.ts";
import { goToSettings, settingsRow } from "#test/in-settings.ts";

test("seven quick taps bring the testing tools, and with them the relay's address", {
  timeout: 180_000,
}, async () => {
  const { page } = await atHome();
  await goToSettings(page, "About Velmura");
  const version = page.getByRole("button", { name: /^Velmura \d/ });
  // All in one go, so that a busy machine makes no pause between them.
  const tap = (times: number) =>
    version.evaluate((row: HTMLElement, times) => {
      for (let n = 0; n < times; n++) row.click();
    }, times);
  // Six taps, a pause above the 2000 ms that the version row allows, and six more. The second run
  // begins at 1 again and ends at 6, so twelve taps in all still unlock nothing.
  await tap(6);
  await page.waitForTimeout(2100);
  await tap(6);
  expect(await inWindow(page, ({ settings }) => settings.testingTools)).toBe(false);
  // The count may still stand at 6 or may have run out by now. Seven taps reach the goal in both
  // cases.
  await tap(7);
  await settingsRow(page, "Testing tools").waitFor();

  await page.keyboard.press("Escape");
  await settingsRow(page, "Account").click();
  const testRelay = () => page.getByRole("button", { name: "Test", exact: true }).click();
  await testRelay();
  await page.getByText("Relay server reachable").waitFor();
  await page.getByRole("button", { name: "Edit the relay URL" }).click();
  await page.getByRole("textbox", { name: "Relay URL" }).fill(" http://127.0.0.1:1 ");
  await page.keyboard.press("Enter");
  await page.getByText("http://127.0.0.1:1", { exact: true }).waitFor();
  // Port 1 of this computer is expected to have no listener, so the same button has to report a
  // failure that names the new address.
  await testRelay();
  await page.getByText("Couldn’t reach the relay server at http://127.0.0.1:1").waitFor();
});

test("reading the terms again makes no new account, and the tour comes above the settings", {
  timeout: 180_000,
}, async () => {
  const { page } = await atHome();
  const account = await inWindow(page, (app) => app.relayAccountId);
  await goToSettings(page, "About Velmura", "Terms & EULA");
  await page.getByTestId("eula-accept").click();
  await settingsRow(page, "Replay welcome tour").click();
  await page.getByRole("heading", { name: "You are in" }).click();
  expect(await inWindow(page, (app) => app.relayAccountId)).toBe(account);
});
