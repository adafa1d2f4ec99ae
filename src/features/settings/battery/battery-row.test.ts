/*
 * Checks in a real page that a missing battery API doesn't lead to endless readings, by comparing
 * the time of the last reading before and after the screen changes.
 */
import { expect, test } from "vitest";
import { atHome, inWindow } from "#test/at-home.ts";
import { goToSettings } from "#test/in-settings.ts";

test("a browser that tells nothing of its battery isn't asked over and over", {
  timeout: 180_000,
}, async () => {
  const { page } = await atHome();
  const askedAt = () => inWindow(page, ({ power }) => power.powerInfoAt);
  // An own property hides the browser's getBattery, and it must be in place before the settings
  // page opens and reads.
  await page.evaluate(() => Object.defineProperty(navigator, "getBattery", { value: undefined }));
  await goToSettings(page, "Experience", "Battery & performance");
  await page.getByRole("button", { name: "Refresh" }).click();
  await page.getByText("Not available on this device").waitFor();
  await page.waitForTimeout(300);
  // Taken after a short wait, so that readings still under way have settled. Equal times at the
  // end mean that the switch caused no further one.
  const last = await askedAt();
  await page.getByRole("switch", { name: "Battery saver" }).click();
  await page.getByRole("switch", { name: "Battery saver", checked: true }).waitFor();
  expect(await askedAt()).toBe(last);
});
