/*
 * Takes a linked device without the words through a browser: it is refused what needs them, is led
 * to type them before the device that has them is removed, and keeps them afterwards. `linkTo`
 * prepares this with a holder, driven straight from the test, whose account the page joins over
 * the same relay. Both use one PIN, which the holder sets, the page confirms, and the test types
 * at the end.
 */
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { parseLinkQr } from "#features/devices/link/link-request.ts";
import { inWindow, somebody } from "#test/at-home.ts";
import { goToSettings, settingsRow } from "#test/in-settings.ts";
import type { TestRelay } from "#test/relay-switches.ts";
import { launched, openWindow } from "#test/window.ts";

const pin = "314159";

/** Makes the window a device of a new account that has its words elsewhere, and gives them. */
async function linkTo(page: Page, relay: TestRelay): Promise<string> {
  const holder = await somebody(relay);
  // Set before the linking, because the page confirms this same PIN below.
  expect(await holder.accountPin.setVelmuraPin(pin)).toBeUndefined();
  const code = await inWindow(page, ({ linking, onboarding }) => {
    onboarding.acceptEula();
    return linking.newDevice.beginDeviceLink();
  });
  const request = parseLinkQr(code);
  if (!request) throw new Error("that is no code of a device");
  // `wordsMayGo: false` makes the case under test: the page gets into the account, but not its
  // words.
  expect(await holder.linking.holder.provisionScannedDevice(request, { wordsMayGo: false })).toBeUndefined();
  await inWindow(
    page,
    async ({ accountPin, devices, linking, onboarding }, pin) => {
      // The holder has answered already, so a single poll is enough here.
      await linking.newDevice.pollDeviceLink();
      await onboarding.markTourSeen();
      await accountPin.confirmVelmuraPin(pin);
      await devices.refreshDevices();
    },
    pin,
  );
  await launched(page);
  return holder.onboarding.recoveryPhrase.join(" ");
}

test("whoever would remove the only device with the words is led to type them first, and then has them", {
  timeout: 180_000,
}, async () => {
  const { page, relay } = await openWindow();
  const words = await linkTo(page, relay);
  // Each call ends at a width of 390, so the steps after the first picture run in the narrow
  // window.
  const picture = async (name: string) => {
    for (const width of [1280, 390]) {
      await page.setViewportSize({ width, height: 800 });
      await page.screenshot({ path: `test-results/type-words-${name}-${width}.png` });
    }
  };

  await goToSettings(page, "Account", "Recovery phrase");
  await page.getByRole("button", { name: "Type them here" }).waitFor();
  await picture("refusal");
  await page.getByRole("button", { name: "Cancel" }).click();
  await settingsRow(page, "Linked devices").click();
  await page.getByRole("button", { name: "Device menu" }).click();
  await page.getByText("Remove this device").click();
  await page.getByText("No other device that you use keeps your 12 words").waitFor();
  await picture("revoke");
  await page.getByRole("button", { name: "Type them here" }).click();
  const first = page.getByRole("textbox", { name: "Word 1", exact: true });
  // Eleven times "abandon" and once "about" make a well-formed phrase of twelve words. It is
  // refused because it belongs to another account, not for its spelling. The whole phrase goes
  // into the first field at once, as the right one does below.
  await first.fill(`${"abandon ".repeat(11)}about`);
  await page.getByTestId("restore").click();
  await page.getByRole("alert").getByText("These are not the 12 words of this account").waitFor();
  await picture("wrong");
  await first.fill(words);
  await page.getByTestId("restore").click();
  await page.getByText("Your 12 words are right.").waitFor();
  await page.getByTestId("pin-field").and(page.locator(":focus")).waitFor();
  await picture("pin");
  await page.keyboard.type(pin);
  // The question about revoking comes back by itself after the PIN. The note about the missing
  // words must be gone from it, since this device has them now.
  await page.getByText("Revoke this device?").waitFor();
  await picture("again");
  expect(await page.getByText("No other device that you use").isVisible()).toBe(false);
  await page.getByRole("button", { name: "Revoke", exact: true }).click();
  // Read after the revoking: the words must outlast the device they came from.
  expect(await inWindow(page, ({ onboarding }) => onboarding.recoveryPhrase.join(" "))).toBe(words);
});
