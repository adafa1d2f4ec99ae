/*
 * Drives the app in a browser page and checks when it asks who is sitting there, and which proof
 * it then takes. The tests set up state directly through inWindow, act through the settings like a
 * user, and answer with a virtual authenticator, the PIN or the words. Several steps reload the
 * page, to show that a rule rests on stored state and not on what the window remembers.
 */
import { expect, test } from "vitest";
import { atHome, friendOf, inWindow } from "#test/at-home.ts";
import { goToSettings, settingsRow } from "#test/in-settings.ts";
import { ownerQuestion, proveOwner, typeOwnPin } from "#test/prove-owner.ts";
import { addAuthenticator } from "#test/servers/credentials.ts";
import { gone, launched } from "#test/window.ts";

const pin = "314159";
/**
 * In milliseconds, so three minutes for each of the long tests that take it.
 */
const timeout = 180_000;

test("whoever sits at an open window gets neither the words nor what stands for them", {
  timeout,
}, async () => {
  const home = await atHome();
  const { page } = home;
  await addAuthenticator(page);
  await Promise.all(["Bea", "Max", "Ina"].map((name) => friendOf(home, name)));
  // The PIN has to be set first: with no finger, no PIN and no app lock, confirmOwner lets
  // everybody through and no question would appear. The words are taken out here because the last
  // step types them.
  const words = await inWindow(
    page,
    async ({ accountPin, onboarding }, pin) => {
      await accountPin.setVelmuraPin(pin);
      return onboarding.recoveryPhrase.join(" ");
    },
    pin,
  );

  // Being refused means here that the question came up and that leaving it with Escape gives
  // nothing. What must not have happened is checked after each use.
  const isRefused = async () => {
    await ownerQuestion(page).waitFor();
    await page.keyboard.press("Escape");
    await gone(ownerQuestion(page));
  };
  await goToSettings(page, "Account");
  for (const title of ["Recovery phrase", "Recovery code", "Lost-device code"]) {
    await settingsRow(page, title).click();
    await isRefused();
    // Still on the same page, so no secret was opened behind the question.
    await page.getByRole("heading", { name: "Account", exact: true }).waitFor();
  }
  await page.keyboard.press("Escape");
  await settingsRow(page, "Security").click();
  for (const title of ["Come back on this computer with Face ID", "Come back with a passkey"]) {
    await settingsRow(page, title).click();
    await isRefused();
  }
  await settingsRow(page, "Trusted contacts").click();
  for (const name of ["Bea", "Max", "Ina"]) await page.getByRole("checkbox", { name }).click();
  await page.getByRole("button", { name: "Hand out the pieces" }).click();
  await isRefused();
  // Asking isn't enough: neither the passkey may have been switched on nor a piece handed out by
  // the attempts above.
  expect(
    await inWindow(page, ({ recovery: { passkey, pieces } }) => [
      passkey.passkeyRecovery,
      pieces.shareHolders.length,
    ]),
  ).toEqual([false, 0]);

  // As after a move to new words, whose card has buttons of its own.
  await inWindow(page, ({ secureStore }) => secureStore.rotationNews.save("{}"));
  // The news was written straight to storage, so the app has to start again to show its card.
  await page.reload();
  await launched(page);
  await goToSettings(page);
  // A double click must not leave a second question behind: isRefused presses Escape once and then
  // expects none.
  await page.getByRole("button", { name: "Lost-device code" }).dblclick();
  await isRefused();

  // Wherever somebody guesses, it counts.
  await settingsRow(page, "Account").click();
  await settingsRow(page, "Move to new recovery words").click();
  await page.getByTestId("rotate-continue").click();
  // The first wrong PIN, typed in the move and not in the owner question. Two more follow there
  // after a reload, and the third in all is the one that is told "Too many attempts."
  await typeOwnPin(page, "271828");
  await page.getByText("That is not your Velmura PIN.").waitFor();
  await page.reload();
  await launched(page);
  await goToSettings(page, "Account", "Recovery phrase");
  await ownerQuestion(page).getByRole("button", { name: "Velmura PIN" }).click();
  for (const answer of ["That PIN doesn’t match.", "Too many attempts."]) {
    await typeOwnPin(page, "271828");
    await page.getByText(answer).waitFor();
  }
  await page.reload();
  await launched(page);
  await goToSettings(page, "Account", "Recovery phrase");
  await ownerQuestion(page).getByRole("button", { name: "Velmura PIN" }).click();
  // Appears before anything is typed, so the wait outlives the reload.
  await page.getByText("Too many attempts. Try again in").waitFor();
  await page.keyboard.press("Escape");

  // Locked PIN entry doesn't shut out the owner, since the words remain a way to prove it.
  await settingsRow(page, "Recovery phrase").click();
  await ownerQuestion(page).getByRole("button", { name: "Recovery phrase" }).click();
  await page.getByPlaceholder("word word word").fill(words);
  await page.getByRole("button", { name: "Confirm", exact: true }).click();
  await page.getByTestId("phrase-reveal").waitFor();
});

test("where a finger is on, nobody else chooses the first PIN, and where there is one, nobody else replaces it", {
  timeout,
}, async () => {
  const { page } = await atHome();
  const finger = await addAuthenticator(page);
  // Has to happen while the authenticator still passes; only then is it told to fail, so that
  // somebody else seems to sit here.
  await inWindow(page, ({ biometrics }) => biometrics.setOn(true));
  await finger.passes(false);
  const isRefused = async () => {
    await ownerQuestion(page).waitFor();
    await page.keyboard.press("Escape");
    await gone(ownerQuestion(page));
  };
  // There is no PIN yet, but biometrics are on, so confirmOwner doesn't wave anybody through. The
  // finger fails and the question follows.
  await goToSettings(page, "Account", "Velmura PIN");
  await isRefused();
  await page.keyboard.press("Escape");
  await settingsRow(page, "Security").click();
  await settingsRow(page, "Require unlock").click();
  await isRefused();

  await page.reload();
  await launched(page);
  // Types the same PIN under both headings. Waiting for each heading keeps the digits of the
  // second round from landing in the first.
  const choose = async () => {
    for (const title of ["Choose your Velmura PIN", "Enter it again"]) {
      await page.getByRole("heading", { name: title }).waitFor();
      await page.keyboard.type(pin);
    }
  };
  await choose();
  // The owner is asked for only once both entries agree, and a refusal must leave no PIN behind.
  await isRefused();
  await page.getByRole("button", { name: "Not now" }).waitFor();
  expect(await inWindow(page, ({ appLock }) => appLock.hasAppPin)).toBe(false);
  await finger.passes(true);
  await choose();
  await page.getByText("Saved.").waitFor();

  // As after a change on another device. It may be to keep out whoever has this finger, so that opens the lock, and replaces no PIN.
  await finger.passes(false);
  // Drops what this device checks the PIN against and asks the relay anew, then locks the app, so
  // that the lock screen comes up in that state.
  await inWindow(page, async ({ accountPin, appLock }) => {
    await accountPin.keepVerifier(undefined);
    await accountPin.refreshAccountControl("resume");
    await appLock.setAppLockEnabled(true);
    await appLock.lockNow();
  });
  await page.getByText("Enter your Velmura PIN instead.").waitFor();
  await finger.passes(true);
  await page.getByRole("button", { name: "Forgot PIN?" }).click();
  await page.getByRole("button", { name: "Forgot PIN? Choose a new one here" }).click();
  await choose();
  // The finger would pass by now, yet the question comes: mayUseFinger gives false while the PIN
  // is refused here. The second round gets through with the account's PIN.
  await isRefused();
  await choose();
  await proveOwner(page, pin);
  await page.getByText("Saved.").waitFor();
});

test("a finger is asked for only where it was switched on, and where it can't answer, the PIN is", {
  timeout,
}, async () => {
  const { page } = await atHome();
  const finger = await addAuthenticator(page);
  await inWindow(
    page,
    async ({ accountPin, devices }, pin) => {
      // Sets a PIN but leaves biometrics off, although an authenticator is there. The move must
      // therefore open without asking for a finger.
      await accountPin.setVelmuraPin(pin);
      await devices.refreshDevices();
    },
    pin,
  );
  const explanation = page.getByText("It finishes in 7 days");
  const back = async () => {
    await page.keyboard.press("Escape");
    await gone(explanation);
  };
  const move = settingsRow(page, "Move to new recovery words");

  await goToSettings(page, "Account", "Move to new recovery words");
  await explanation.waitFor();
  await page.getByTestId("rotate-continue").click();
  await typeOwnPin(page, pin);
  await page.getByTestId("phrase-reveal").waitFor();
  // Leaves before the new words are confirmed, so the move can be opened again below.
  await page.keyboard.press("Escape");
  await gone(page.getByTestId("phrase-reveal"));

  await inWindow(page, ({ biometrics }) => biometrics.setOn(true));
  // Biometrics are on and the finger passes, so the explanation comes without the sheet.
  await move.click();
  await explanation.waitFor();
  await back();
  await finger.passes(false);
  await move.click();
  // The refusal is told first, and the sheet with the other ways follows it.
  await page.getByText("did not confirm it is you.").waitFor();
  await ownerQuestion(page).waitFor();
  // One picture in a wide window and one as narrow as a phone, both with the question open.
  for (const width of [1280, 390]) {
    await page.setViewportSize({ width, height: 800 });
    await page.screenshot({ path: `test-results/confirm-owner-${width}.png` });
  }
  await page.keyboard.press("Escape");
  await gone(ownerQuestion(page));
  // Leaving the question must not open the move behind it.
  expect(await explanation.isVisible()).toBe(false);

  const byPin = async () => {
    await settingsRow(page, "Recovery phrase").click();
    await proveOwner(page, pin);
    await page.getByTestId("phrase-reveal").waitFor();
    await page.keyboard.press("Escape");
    await gone(page.getByTestId("phrase-reveal"));
  };
  // Biometrics stay switched on, but nothing can answer for them now. The PIN has to work all the
  // same.
  await finger.unplug();
  await byPin();
  // As in another browser, which has a finger of its own.
  await addAuthenticator(page);
  // The new authenticator has no key from the earlier one, so its check can't succeed and the PIN
  // decides again.
  await byPin();
});

test("pieces that nobody has are no way back for an account whose words were never saved", async () => {
  const { page } = await atHome();
  await inWindow(page, async ({ recovery, secureStore }) => {
    // Three pieces are noted, but held is false for each, so no friend could give one back.
    const holder = { held: false, at: 0 };
    await secureStore.shareHolders.save([1, 2, 3].map((i) => ({ ...holder, i, acc: `friend ${i}` })));
    // The holders were saved past the pieces object, which has to read them again before the
    // settings count on them.
    await recovery.pieces.load();
  });
  await goToSettings(page, "Account", "Delete my identity on this device");
  // The warning must still come, since noted pieces that nobody holds can't replace unsaved words.
  await page.getByRole("dialog").getByText("its 12 words were never saved").waitFor();
});
