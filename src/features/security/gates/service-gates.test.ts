/*
 * Checks what a user meets when the relay refuses them: the wording of the full beta, the limit on
 * asking again from a closed region, and the full-window pages in a real browser. The first two
 * need no browser. The last walks one page through the refusals in turn, so each step starts from
 * the account and connection that the step before has left.
 */
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { accessibilityFaults } from "#test/accessibility.ts";
import { atHome, inWindow } from "#test/at-home.ts";
import { seconds } from "#test/clock.ts";
import { phones } from "#test/phone.ts";
import { launched } from "#test/window.ts";
import { messageFor } from "./beta-full-message.ts";

// The grouping comma comes with 1,500 but not yet with 999, and 0 stands for a relay that gave no
// number.
test.each([
  [1500, "All 1,500 beta seats are"],
  [999, "All 999 beta seats are"],
  [0, "All the beta seats are"],
])("a cap of %i reads as a number of seats only when there is one", (cap, start) => {
  expect(messageFor(cap)).toContain(start);
});

test("a newcomer from a closed region is told so after a restart too, and asks at most every ten seconds", async () => {
  const [phone] = await phones(1);
  // Only three refusals are prepared, so any request after them would be let in and show up as a
  // change below.
  phone.relay.test.answer("/api/register", 451, { error: "region_unavailable" }, { times: 3 });
  await phone.app.onboarding.quickStart();
  await phone.restart();
  const { connection, onboarding } = phone.app;
  expect(onboarding.regionUnavailable).toBe(true);

  // Collects the value at each change the app announces. A set with `true` alone shows that the
  // page didn't flicker away during either retry.
  const seen = new Set<boolean>();
  phone.app.listen(() => seen.add(onboarding.regionUnavailable));
  await onboarding.retryRegion();
  await onboarding.retryRegion();
  expect([...seen]).toEqual([true]);

  // Once the ten seconds are over, coming back to the app is enough to ask again, without the
  // button.
  await phone.clock.skip(seconds(10));
  phone.app.lifecycle.onAppResumed();
  await phone.clock.settle();
  expect([onboarding.regionUnavailable, connection.channelJoined]).toEqual([false, true]);
});

/**
 * Escape is pressed before the checks, so they run on a page that has withstood it. `isVisible`
 * answers at once instead of waiting, so a heading that has gone fails the test.
 */
async function covers(page: Page, title: string): Promise<void> {
  const heading = page.getByRole("heading", { name: title });
  await heading.waitFor();
  await page.keyboard.press("Escape");
  expect(await accessibilityFaults(page)).toEqual([]);
  expect(await heading.isVisible()).toBe(true);
}

test("each refusal has its page, which Escape doesn't close, and none traps the user", {
  timeout: 120_000,
}, async () => {
  const { page, relay } = await atHome();
  const joined = () => page.waitForFunction(() => window.velmura?.app.connection.channelJoined);
  const refuseJoin = async (reason: string, more = {}) => {
    // Waits for the running join first. Otherwise that one could use up the refusal meant for the
    // join below.
    await joined();
    relay.test.refuseNextJoin(reason, more);
    await inWindow(page, ({ connection }) => {
      connection.disconnect();
      return connection.connectChannel();
    });
  };
  const signUp = async (refusal: { error: string; cap?: number }) => {
    // The answer has to be in place before `quickStart` asks for it.
    relay.test.answer("/api/register", 403, refusal);
    await launched(page);
    await inWindow(page, ({ onboarding }) => onboarding.quickStart());
  };

  await refuseJoin("region_unavailable");
  await covers(page, "Velmura is not available here");
  await page.getByRole("button", { name: "Try again" }).click();
  await joined();
  await page.getByText("Velmura is not available here").waitFor({ state: "detached" });

  // Starts from a signed-in account, so there is another one to go back to from the sign-up pages.
  await inWindow(page, ({ accounts }) => accounts.addAccountFromSignedIn());
  await signUp({ error: "desktop_signup_closed" });
  await covers(page, "Start on your phone");
  await page.getByRole("button", { name: "Start again" }).click();
  await page.getByRole("button", { name: "Add account" }).click();
  await page.getByTestId("eula-accept").waitFor();

  await signUp({ error: "beta_full", cap: 1500 });
  // The cap of 1500 doesn't appear in the title: this relay counts as a foreign host, which has
  // its own title and message.
  await covers(page, "This relay takes nobody new");
  await page.getByRole("button", { name: "Switch account" }).click();
  await page.getByRole("heading", { name: "Who is this?" }).waitFor();
  // Nobody has the words of the account that wasn't made.
  expect(await page.getByRole("button", { name: /^:/ }).count()).toBe(1);

  await inWindow(page, ({ accounts }) => accounts.switchToAccount(""));
  await launched(page);
  await refuseJoin("upgrade_required");
  await covers(page, "Update required");
  await page.reload();
  await launched(page);
  await refuseJoin("app_expired", { until: "2026-12-01" });
  await covers(page, "This build has expired");
  await inWindow(page, ({ accountPin, program: { platform } }) => {
    accountPin.deferPinSetup();
    // Replaced by a function that does nothing, so the click on "Update now" opens nothing during
    // the test.
    platform.desk.open = async () => {};
  });
  await page.getByRole("button", { name: "Update now" }).click();
  await page.getByText("This build has expired").waitFor({ state: "detached" });
});
