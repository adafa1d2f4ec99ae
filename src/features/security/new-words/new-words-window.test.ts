/*
 * Drives the move to new recovery words through the real screens, with whole windows against one
 * relay. The first test asks for a move in one window and stops it from a second window of the
 * same account, then checks that the old words are still in place. The second has a device
 * complete a move and go away, so that the page must get the new keys by typing the new words and
 * the PIN. Setup mostly goes straight to the app through inWindow or somebody, and the steps under
 * test go through the page.
 */
import { expect, test } from "vitest";
import { Rotations } from "#relay/accounts/rotations.ts";
import { atHome, inWindow, somebody } from "#test/at-home.ts";
import { goToSettings } from "#test/in-settings.ts";
import { typeOwnPin } from "#test/prove-owner.ts";
import { gone, openWindowAt } from "#test/window.ts";

const pin = "314159";

test("one window asks for new words, and another one stops the move with the PIN", {
  timeout: 300_000,
}, async () => {
  const { page, relay } = await atHome();
  const old = await inWindow(page, ({ onboarding }) => onboarding.recoveryPhrase);
  const { page: other } = await openWindowAt(relay);
  // The second window restores the same phrase, so it is another device of the account and not a
  // second view of the first. That makes the move somebody else's there, and gives it the alert
  // with "Not me".
  await inWindow(
    other,
    async ({ accountPin, onboarding, recovery }, phrase) => {
      accountPin.deferPinSetup();
      await recovery.restoreFromPhrase(phrase);
      onboarding.completeOnboarding();
      await onboarding.markTourSeen();
    },
    old.join(" "),
  );
  await inWindow(
    page,
    async (app, pin) => {
      await app.accountPin.setVelmuraPin(pin);
      await app.devices.refreshDevices();
    },
    pin,
  );

  // It is about the other window.
  await page.getByTestId("security-alert").getByRole("button", { name: "It was me" }).click();
  await goToSettings(page, "Account", "Move to new recovery words");
  // The account is only moments old, less than the three days that rotationLaneHere asks for, so
  // the move gets the slow lane.
  await page.getByText("It finishes in 7 days").waitFor();
  const unbacked = page.getByText("your old backups open on this computer alone");
  for (const width of [400, 1200]) {
    await page.setViewportSize({ width, height: 800 });
    await page.screenshot({ path: `test-results/new-words-unbacked-${width}.png` });
  }
  await unbacked.waitFor();
  // The warning about old backups must go as soon as there is a place for them.
  await page.getByRole("button", { name: "Add a place" }).click();
  await page.getByTestId("add-cloud").click();
  await page.getByTestId("place-add").click();
  await gone(unbacked);
  await page.getByTestId("rotate-continue").click();
  await typeOwnPin(page, pin);
  await page.getByTestId("phrase-reveal").click();
  // The test ids count from 0, so 11 is the last of the 12 words. It is waited for since
  // allTextContents takes what is there at that moment and doesn't wait.
  await page.getByTestId("recovery-word-11").locator("strong").waitFor();
  const words = await page.getByTestId("recovery-words").locator("strong").allTextContents();
  await page.getByTestId("rotate-written").click();
  const send = page.getByTestId("rotate-send");
  // Only the first field gets a wrong word. The others get the right one in capitals and with
  // spaces around it, and stay like that until the request is sent, so the check has to overlook
  // both. The label tells which word is wanted: "Word 7" gives 7, and so words[6].
  for (const [index, typed] of ["wrong", "", ""].entries()) {
    const field = page.getByTestId(`rotate-word-${index}`);
    const place = Number((await field.getAttribute("aria-label"))?.replace("Word ", ""));
    await field.fill(typed || ` ${words[place - 1]?.toUpperCase()} `);
  }
  // Two right words of three are not enough.
  expect(await send.isDisabled()).toBe(true);
  const first = page.getByTestId("rotate-word-0");
  const place = Number((await first.getAttribute("aria-label"))?.replace("Word ", ""));
  await first.fill(words[place - 1] ?? "");
  // Enter has to lead on to the next field, and the label must stay readable above a filled one.
  await first.press("Enter");
  await page.getByTestId("rotate-word-1").and(page.locator(":focus")).waitFor();
  expect(await page.getByText(`Word ${place}`, { exact: true }).isVisible()).toBe(true);
  await page.screenshot({ path: "test-results/new-words-check.png" });
  await send.click();
  await page.getByText(/^Your account moves to the new words in 7 days/).waitFor();
  await page.getByRole("button", { name: "Back", exact: true }).click();
  // Some moments of the 7 days have passed by now, so the card counts whole hours down from there.
  await page.getByText(/^Done in 6 days 23 h/).waitFor();
  await page.screenshot({ path: "test-results/new-words-card.png" });

  const alert = other.getByTestId("security-alert");
  // The wrong PIN comes first and must leave the move stoppable. Escape closes its dialog, so that
  // the second round can begin at "Not me" again; the right PIN leaves the loop before the wait
  // for an error.
  for (const digits of ["271828", pin]) {
    await alert.getByRole("button", { name: "Not me" }).click();
    await other.getByRole("dialog").getByRole("button", { name: "Stop it" }).click();
    await typeOwnPin(other, digits);
    if (digits === pin) break;
    await other.getByText(/PIN is not right/).waitFor();
    await other.screenshot({ path: "test-results/new-words-veto.png" });
    await other.keyboard.press("Escape");
  }
  await other.getByText("The move is stopped. Your 12 words stay as they are.").waitFor();
  await gone(other.getByText("A device asked to move your account to new recovery words"));

  // Asks the relay now instead of waiting for the next refresh. The record here then has no
  // pending move to match, which is what sets the text about the stop.
  await inWindow(page, ({ newWords }) => newWords.refreshRotation());
  await page.getByText("The move to new recovery words stopped").waitFor();
  await page.getByRole("button", { name: "OK", exact: true }).first().click();
  expect(await inWindow(page, ({ onboarding }) => onboarding.recoveryPhrase)).toEqual(old);
});

test("a window that was left behind takes the new keys with the new words and the PIN", {
  timeout: 240_000,
}, async () => {
  const { page, relay } = await atHome({ width: 390, height: 800 });
  const old = await inWindow(
    page,
    async ({ accountPin, onboarding }, pin) => {
      await accountPin.setVelmuraPin(pin);
      return onboarding.recoveryPhrase.join(" ");
    },
    pin,
  );
  // This device plays the one that moves the account. It answers the question for the PIN by
  // itself, as it has no screen.
  const lost = await somebody(relay, async ({ accountPin, devices, onboarding, recovery }) => {
    accountPin.pinAsker = async () => ({ pin });
    await recovery.restoreFromPhrase(old);
    onboarding.completeOnboarding();
    await devices.refreshDevices();
  });
  const words = lost.newWords.newWordsForRotation().join(" ");
  expect(await lost.newWords.requestRotation(words.split(" "), pin)).toBeUndefined();
  // It leaves before the move is complete, so it isn't there to hand the new keys to the page.
  lost.connection.disconnect();
  relay.store.run("UPDATE pending_rotations SET commit_at = 0");
  // It looks at the clock when it begins, and so completes the move.
  new Rotations(relay);
  await page.waitForFunction(() => window.velmura?.app.newWords.keysOutdated);

  // As if it had happened long ago.
  await inWindow(page, ({ secureStore }) => secureStore.rotationNews.save('{"outdatedSince":1}'));
  // The line above changes only what is stored. The reload makes load() read it, and a wait that
  // began at 1 is far beyond the ten minutes after which isLeftBehind holds.
  await page.reload();
  const alert = page.getByTestId("security-alert");
  for (const size of [1280, 390]) {
    await page.setViewportSize({ width: size, height: 800 });
    // Either alert may come first, and first() keeps the wait valid when both are there.
    await alert
      .getByText("This device was left behind")
      .or(alert.getByRole("button", { name: "It was me" }))
      .first()
      .waitFor();
    // The alert that was just answered may still be there for a moment, and gone when it is clicked.
    const answer = alert.getByRole("button", { name: "It was me" });
    while (await answer.isVisible()) await answer.click({ timeout: 1_000 }).catch(() => undefined);
    await alert.getByText("This device was left behind").waitFor();
    await page.screenshot({ path: `test-results/left-behind-${size}.png` });
  }
  await alert.getByRole("button", { name: "Enter the new words" }).click();
  const field = page.getByRole("dialog").getByRole("textbox");
  // The old words are well formed but not those the account has moved to, so they must be refused
  // without ending the wait for the right ones.
  await field.fill(old);
  await page.screenshot({ path: "test-results/left-behind-words.png" });
  await page.getByRole("button", { name: "Take the new keys" }).click();
  await page.getByText(/^Those are not the words/).waitFor();
  await alert.getByRole("button", { name: "Enter the new words" }).click();
  // The locator is looked up anew on each use, so it finds the field of the reopened dialog.
  await field.fill(words);
  await page.getByRole("button", { name: "Take the new keys" }).click();
  await page.getByText("Enter your Velmura PIN", { exact: true }).waitFor();
  // The PIN is typed on the keyboard and goes wherever the focus is, so the field must have it
  // first.
  await page.getByTestId("pin-field").and(page.locator(":focus")).waitFor();
  await page.screenshot({ path: "test-results/left-behind-pin.png" });
  await page.keyboard.type(pin);
  await page.waitForFunction(() => window.velmura?.app.connection.channelJoined);
  await gone(alert.getByText("This device was left behind"));
  // The page now holds the words that the other device made, though that device never sent it
  // anything after the move.
  expect(await inWindow(page, ({ onboarding }) => onboarding.recoveryPhrase.join(" "))).toBe(words);
  await goToSettings(page);
  await page.getByText("Your account now opens with your new 12 words").waitFor();
  await page.screenshot({ path: "test-results/left-behind-done.png" });
});
