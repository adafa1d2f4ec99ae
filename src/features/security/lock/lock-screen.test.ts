/*
 * Checks in a real window that the lock covers what was open, and which proofs open it. The first
 * test goes through the PIN, the lockout after wrong PINs and the recovery phrase, in that order,
 * since the phrase has to work while PINs are refused. The second replaces the phrase while the
 * app is locked and opens it with the new words.
 */
import { expect, test } from "vitest";
import { Rotations } from "#relay/accounts/rotations.ts";
import { atHome, inWindow } from "#test/at-home.ts";
import { launched, openWindow } from "#test/window.ts";

test("the lock hides all that there is until the PIN or the words are typed", {
  timeout: 120_000,
}, async () => {
  const { page } = await openWindow();
  const words = await page.evaluate(async () => {
    const { accountPin, appLock, onboarding, pages } = window.velmura?.app ?? {};
    await onboarding?.quickStart();
    await onboarding?.markTourSeen();
    await accountPin?.setVelmuraPin("314159");
    await appLock?.setAppLockEnabled(true);
    // A page whose whole content is its text, so that finding the text means that something behind
    // the lock is still shown.
    pages?.open(({ text }: { text: string }) => text, { text: "a secret" });
    return onboarding?.recoveryPhrase.join(" ") ?? "";
  });
  await page.getByText("a secret").waitFor();
  // Keys go to whatever has the focus, so typing waits until the PIN field has it.
  const field = page.getByTestId("pin-field").and(page.locator(":focus"));
  const type = async (pin: string) => {
    await field.waitFor();
    await page.keyboard.type(pin);
  };
  // The lock screen is itself a main element. A count of one therefore means that no other screen
  // is left beside it.
  const lockedOnly = async () => {
    await page.getByText("Velmura is locked").waitFor();
    await expect.poll(() => page.getByRole("main").count()).toBe(1);
    expect(await page.getByText("a secret").count()).toBe(0);
  };
  const home = page.getByTestId("home-screen");

  await page.evaluate(() => window.velmura?.app.appLock.lockNow());
  await lockedOnly();
  await page.keyboard.press("Escape");
  // As a Hindi keyboard writes it.
  await type("३१४१५९");
  await home.waitFor();

  await page.reload();
  await launched(page);
  await lockedOnly();
  // The first two wrong PINs are only turned down, and the third starts the lockout. The seconds
  // are left out of the expected text because they are running.
  for (const answer of ["That PIN doesn’t match.", "That PIN doesn’t match.", "Try again in 29:"]) {
    await type("271828");
    await page.getByText(answer).waitFor();
  }
  await page.getByRole("button", { name: "Forgot PIN?" }).click();
  const phrase = page.getByRole("textbox", { name: "Recovery phrase" });
  await phrase.fill("legal winner thank year");
  await page.keyboard.press("Enter");
  await page.getByText("That phrase doesn’t match this identity.").waitFor();
  await phrase.fill(words);
  await page.getByRole("button", { name: "Unlock" }).click();
  // The way in was "Forgot PIN?", so the right words lead to choosing a new PIN and not straight
  // home.
  await page.getByRole("heading", { name: "Choose a new Velmura PIN" }).waitFor();
});

test("after a move that completed behind the lock, the new words open it", { timeout: 120_000 }, async () => {
  const { page, relay } = await atHome();
  const words = await inWindow(page, async ({ accountPin, appLock, devices, newWords, secureStore }) => {
    await accountPin.setVelmuraPin("314159");
    await appLock.setAppLockEnabled(true);
    await devices.refreshDevices();
    const words = newWords.newWordsForRotation();
    await newWords.requestRotation(words, "314159");
    // As if the time to stop it were over.
    const record = { ...(await newWords.rotationRecord()), commit_at: "2026-01-01T00:00:00Z" };
    await secureStore.rotationPending.save(JSON.stringify(record));
    appLock.lockNow();
    return words.join(" ");
  });
  // The relay keeps a deadline of its own, apart from the record saved in the app. Both must have
  // passed before the move can be completed.
  relay.store.run("UPDATE pending_rotations SET commit_at = 0");
  // It looks at the clock when it begins, and so completes the move.
  new Rotations(relay);
  await page.getByRole("button", { name: "Use recovery phrase" }).click();
  await page.getByRole("textbox", { name: "Recovery phrase" }).fill(words);
  await page.keyboard.press("Enter");
  await page.getByTestId("home-screen").waitFor();
  // The home screen alone doesn't prove that the new phrase was taken over, so this waits until
  // the app holds those words as its own.
  await page.waitForFunction(
    (words) => window.velmura?.app.onboarding.recoveryPhrase.join(" ") === words,
    words,
  );
});
