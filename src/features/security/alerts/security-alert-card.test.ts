/*
 * Tests the alert card in a real window, at sizes from a phone's down to a heavily zoomed one.
 * Most alerts are put in directly through `securityAlerts.raise`, with made-up ids, while the
 * first test lets a second simulated device cause them through the relay. What is clicked on the
 * card is then checked on the page, in the app's state or on the other device.
 */
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { accessibilityFaults } from "#test/accessibility.ts";
import { atHome, inWindow, somebody } from "#test/at-home.ts";
import { goToSettings } from "#test/in-settings.ts";
import { gone } from "#test/window.ts";

/**
 * Waits until the field of the sheet with exactly this title has the focus. The sheets follow one
 * another and their fields share a test id, so without this the digits could land in the sheet
 * before.
 */
async function typePin(page: Page, title: string, pin: string): Promise<void> {
  const field = page.getByRole("dialog", { name: title, exact: true }).getByTestId("pin-field");
  await field.and(page.locator(":focus")).waitFor();
  await page.keyboard.type(pin);
}

test('a device that asks to join is approved from the card, and erases itself after "Not me"', {
  timeout: 120_000,
}, async () => {
  const { page, relay } = await atHome({ width: 360, height: 740 });
  const words = await inWindow(page, async (app) => {
    // Changes to the account start only once the device's own record and a first notice are there.
    await app.until(() => app.devices.deviceRecordKnown && app.accountPin.accountNotices.length > 0);
    await app.accountPin.setVelmuraPin("314159");
    await app.devices.setDeviceApproval(true);
    return app.onboarding.recoveryPhrase.join(" ");
  });
  const other = await somebody(relay, async ({ accountPin, onboarding, recovery }) => {
    // The second device has no window, so its PIN question is answered by this function.
    accountPin.pinAsker = async () => ({ pin: "314159" });
    await recovery.restoreFromPhrase(words);
    onboarding.completeOnboarding();
  });

  const card = page.getByTestId("security-alert");
  // Looks inside the dialog, since the card below has buttons of its own, one of them also called
  // "Approve".
  const answer = (name: string) => page.getByRole("dialog").getByRole("button", { name }).click();
  await card.getByText("A new device asks to join your account").waitFor();
  expect(await accessibilityFaults(page, "[data-testid=security-alert]")).toEqual([]);
  await card.getByRole("button", { name: "Approve" }).click();
  await answer("Approve");
  await page.getByText(/ joined your account\.$/).waitFor();

  // Lets the newcomer hear of its approval at once. The card then offers "Not me" for the device
  // that has joined.
  await other.devices.checkApprovalNow();
  await card.getByRole("button", { name: "Not me" }).click();
  await answer("Block it");
  await typePin(page, "Your Velmura PIN", "314159");
  // The old PIN again, which must be refused. The sheet keeps its title and stays open, so the
  // next call types into the same one.
  await typePin(page, "Choose a new Velmura PIN", "314159");
  await page.getByText("Choose a PIN different from the old one.").waitFor();
  await typePin(page, "Choose a new Velmura PIN", "271830");
  await typePin(page, "Enter it again", "271830");
  await page.getByText(/is blocked and erases itself when it next hears/).waitFor();
  await gone(card);
  // The other device erases itself only when it hears of the block, which can take longer than the
  // one second that `poll` waits by default.
  await expect.poll(() => other.program.lostRun.lostPhase, { timeout: 30_000 }).toBe("erased");

  await goToSettings(page, "Account", "Linked devices");
  await page.getByText("This device", { exact: true }).waitFor();
  await page.getByText(/^A device was blocked from your account · /).waitFor();
});

test("a double click puts one notice aside, and not the next one with it", async () => {
  const { page } = await atHome({ width: 390, height: 800 });
  // The cards are alike, so that the button of the second one comes where that of the first one was.
  await inWindow(page, ({ securityAlerts }) =>
    securityAlerts.raise([2000, 1000].map((id) => ({ id, kind: "pin_wrong", at: 1, detail: {} }))),
  );
  // Each press is held for 100 ms, which leaves time for the next card to be drawn under the
  // pointer before the second click.
  await page
    .getByTestId("security-alert")
    .getByRole("button", { name: "It was me" })
    .dblclick({ delay: 100 });
  // A second notice that was wrongly put aside would need a moment to go, so a check made at once
  // could pass too early.
  await page.waitForTimeout(500);
  // `raise` takes the oldest first and turns the batch round: [2000, 1000] is shown as 1000, then
  // 2000. The first click settles 1000, so 2000 has to be left.
  expect(await inWindow(page, ({ securityAlerts }) => securityAlerts.securityAlert?.id)).toBe(2000);
});

test("a device that is signed out is asked for the PIN, and not about alerts that it couldn't answer", async () => {
  const { page } = await atHome({ width: 390, height: 800 });
  const setSignedOut = (isSignedOut: boolean) =>
    inWindow(
      page,
      (app, signInNeeded) => {
        // Sets the state directly instead of having the relay end the session. `changed` is needed
        // for the card to be drawn again.
        Object.assign(app.connection, { signInNeeded });
        app.changed();
      },
      isSignedOut,
    );
  await inWindow(page, ({ securityAlerts }) =>
    securityAlerts.raise([{ id: 2000, kind: "device_added", at: 1, detail: { device_id: "other" } }]),
  );
  const card = page.getByTestId("security-alert");
  await card.getByText("A device was added to your account").waitFor();
  await setSignedOut(true);
  await card.getByRole("button", { name: "Enter PIN" }).waitFor();
  // "Enter PIN" alone: the buttons of the waiting notice must not be offered.
  expect(await card.getByRole("button").count()).toBe(1);
  await setSignedOut(false);
  // The notice stayed in the queue all the while and comes back by itself.
  await card.getByText("A device was added to your account").waitFor();
});

test("a long alert can be answered in a window that is zoomed in fourfold", async () => {
  // A window of 1280 by 720, zoomed in fourfold, has 1280 / 4 = 320 by 720 / 4 = 180 left.
  const { page } = await atHome({ width: 320, height: 180 });
  await inWindow(page, ({ securityAlerts }) =>
    securityAlerts.raise([{ id: 2000, kind: "pin_wrong", at: 1, detail: {} }]),
  );
  // Playwright clicks only what it can scroll into view and what nothing else covers, so the click
  // itself proves that the button can be reached.
  await page.getByTestId("security-alert").getByRole("button", { name: "It was me" }).click();
  await gone(page.getByTestId("security-alert"));
});

test("whoever cancels a reset that somebody else has begun is led to new words, and only once to a page with some", async () => {
  const { page } = await atHome({ width: 390, height: 800 });
  await inWindow(page, async ({ accountPin, securityAlerts }) => {
    await accountPin.setVelmuraPin("314159");
    // The batch is turned round, so the reset, 2001, is on the card first and the wrong PIN waits
    // behind it.
    await securityAlerts.raise([
      { id: 2000, kind: "pin_wrong", at: 1, detail: {} },
      { id: 2001, kind: "pin_reset_started", at: 2, detail: {} },
    ]);
  });
  await page.getByTestId("security-alert").getByRole("button", { name: "Cancel the reset" }).click();
  const question = page.getByRole("dialog", { name: "Somebody has your 12 words" });
  await question.getByRole("button", { name: "Choose new words" }).click();
  await page.getByTestId("rotate-continue").waitFor();
  await page.getByTestId("security-alert").getByRole("button", { name: "Choose new words" }).click();
  // Gives a second page time to open. It would bring another `rotate-continue` and make the count
  // 2.
  await page.waitForTimeout(1000);
  expect(await page.getByTestId("rotate-continue").count()).toBe(1);
});
