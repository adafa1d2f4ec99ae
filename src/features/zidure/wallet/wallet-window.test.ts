/*
 * Takes a window with only the wallet kit through the screen's states: closed, open without in-app
 * payment, a refused code, an accepted one, and loose coins with a paid community. The steps build
 * on each other: the relay opens the wallet halfway, and the last part changes the state under a
 * screen that is already shown.
 */
import { expect, test } from "vitest";
import { inWindow } from "#test/at-home.ts";
import { openWindow } from "#test/window.ts";
import { openWallet, topUpCode } from "#test/zidure/velm.ts";

test("a wallet says that nothing can be bought here, and takes codes", { timeout: 90_000 }, async () => {
  const { page, relay } = await openWindow("/kit?only=zidure/wallet");
  // The order matters: settings are loaded once the app has started, and the quick start waits
  // until the stored data is ready.
  await page.waitForFunction(() => window.velmura?.app.start.bootstrapped);
  await inWindow(page, ({ start }) => start.loadSettings());
  await page.waitForFunction(() => window.velmura?.app.storeBoot.dataReady);
  await inWindow(page, ({ onboarding }) => onboarding.quickStart());
  const open = () => page.getByRole("button", { name: "The wallet" }).click();
  const said = (text: string) => page.getByText(text).waitFor();
  await open();
  await said("The Velm wallet is not open yet. It opens with paid communities.");
  await page.getByRole("button", { name: "Back", exact: true }).click();

  // This is the test's helper, which opens the wallet at the relay; `open` below shows the screen.
  await openWallet(relay);
  await open();
  await page.getByRole("button", { name: "250 Velm · ₹250" }).click();
  await said("In-app payment is not available on this device");
  const code = page.getByTestId("v4-topup-code");
  await code.fill("velm1.wrong");
  await page.getByRole("button", { name: "Add", exact: true }).click();
  await said("That code is not valid.");
  // A refused code stays in the field, so that it can be corrected.
  expect(await code.inputValue()).toBe("velm1.wrong");
  await code.fill(await topUpCode(relay, 12_345));
  await code.press("Enter");
  await said("Added to your wallet");
  await page.getByTestId("v4-balance").filter({ hasText: "12345" }).waitFor();
  // Polled, because the field is emptied by a render of its own time, not by the key press.
  await expect.poll(() => code.inputValue()).toBe("");

  // Joining must be paid and the role below conductor, or the earnings section wouldn't appear.
  const info = { id: "c", handle: "sea", title: "Sea", join: "paid", prices: { month: 20 } };
  const merge = ({ zidure }: Parameters<Parameters<typeof inWindow>[1]>[0], document: object) =>
    zidure.v4.merge(document as Record<string, unknown>);
  // Merged straight into the stored state while the screen is open. The coins are worth 5 + 2 + 1,
  // the 8 expected next, which shows without the wallet being opened again.
  await inWindow(page, merge, {
    loose: [5, 2, 1].map((d) => ({ d, m: `coin ${d}`, s: "" })),
    communities: [{ id: "c", role: "conductor", state: "active", info, keys: {} }],
  });
  await page.getByTestId("v4-loose").getByText("8").waitFor();
  await said("Your communities' earnings");
});
