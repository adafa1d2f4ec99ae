/*
 * Plays a newcomer in a real window against an owner simulated on the same relay. The newcomer
 * restores the account from its words, ends up under the waiting cover, and is approved only after
 * the owner has changed the PIN. The order matters: the PIN changes while the cover is up, and the
 * approval comes while the PIN sheet stands open above it.
 */
import { expect, test } from "vitest";
import { somebody } from "#test/at-home.ts";
import { gone, openWindow } from "#test/window.ts";

test("whoever waits to be let in types the PIN that was changed meanwhile above the cover", {
  timeout: 120_000,
}, async () => {
  const { page, relay } = await openWindow();
  const owner = await somebody(relay);
  await owner.accountPin.setVelmuraPin("314159");
  expect(await owner.devices.setDeviceApproval(true)).toBeUndefined();
  const words = owner.onboarding.recoveryPhrase.join(" ");
  const field = page.getByTestId("pin-field").and(page.locator(":focus"));
  const type = async (pin: string) => {
    await field.waitFor();
    await page.keyboard.type(pin);
  };
  // Not awaited yet, since the PIN has to be typed while the restore is still running.
  const restored = page.evaluate(async (words) => {
    const { onboarding, recovery } = window.velmura?.app ?? {};
    await recovery?.restoreFromPhrase(words);
    onboarding?.completeOnboarding();
    await onboarding?.markTourSeen();
  }, words);
  await type("314159");
  await restored;
  const waiting = page.getByRole("heading", { name: "Waiting for approval" });
  await waiting.waitFor();
  // Its connection has ended as well.
  await expect.poll(() => page.evaluate(() => window.velmura?.app.relayChannel === undefined)).toBe(true);

  await owner.accountPin.setVelmuraPin("271828");
  const check = page.getByRole("button", { name: "Check now" });
  await check.click();
  await field.waitFor();
  // Leaving the sheet must not use up the question: the next check has to ask again.
  await page.getByRole("button", { name: "Cancel" }).click();
  await check.click();
  await field.waitFor();
  await owner.devices.refreshDevices();
  const [request] = owner.devices.deviceRequests;
  expect(await owner.devices.answerDeviceRequest(request?.request ?? "", true)).toBeUndefined();
  await type("271828");
  await gone(waiting);
});
