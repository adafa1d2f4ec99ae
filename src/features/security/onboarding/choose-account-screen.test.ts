/*
 * Drives the screen that asks who is there in a real window, for people who share a computer or
 * have logged out. Buttons and fields are used as a person would, while the app's own methods are
 * called inside the page to set up accounts and read state. Between them the tests cover coming
 * back with words or a PIN, removing an account, a full disk, and accounts that were begun or
 * linked but not yet opened with a PIN.
 */
import { expect, test } from "vitest";
import { parseLinkQr } from "#features/devices/link/link-request.ts";
import { atHome, inWindow, somebody } from "#test/at-home.ts";
import { gone, openWindow } from "#test/window.ts";

test("whoever has logged out comes back with a proof, or takes the account off this computer", {
  timeout: 120_000,
}, async () => {
  const { page } = await openWindow();
  const logOut = () => page.evaluate(() => window.velmura?.app.accounts.logOut());
  const openSlot = () => page.evaluate(() => window.velmura?.app.slot);
  // Finds the account by the colon before its handle. This works while a single account is listed,
  // since a click on a locator that matches several fails.
  const way = async (name: string) => {
    await page.getByRole("heading", { name: "Who is this?" }).waitFor();
    await page.getByRole("button", { name: /^:/ }).click();
    await page.getByRole("button", { name }).click();
  };
  // The words are read before logging out, because they are needed afterwards as the proof.
  const words = await page.evaluate(async () => {
    const { onboarding } = window.velmura?.app ?? {};
    await onboarding?.quickStart();
    await onboarding?.markPhraseConfirmed();
    return onboarding?.recoveryPhrase.join(" ") ?? "";
  });
  expect(await logOut()).toBeUndefined();

  await way("Recovery phrase");
  await page.getByPlaceholder("word word").fill(words);
  await page.getByRole("button", { name: "Sign in", exact: true }).click();
  await expect.poll(openSlot, { timeout: 20_000 }).toBe("");
  await page.waitForFunction(() => window.velmura?.app.onboarding.onboarded);

  await logOut();
  await way("Remove from this computer");
  // Names match in part unless exact is set, and "Remove" is also in "Remove from this computer".
  await page.getByRole("button", { name: "Remove", exact: true }).click();
  // Nobody is left, so a new account can begin in a place of its own.
  await expect.poll(openSlot, { timeout: 20_000 }).toMatch(/^a\w{6}$/);
  expect(await page.evaluate(() => window.velmura?.accountSlots.entries)).toEqual([]);
});

test("whoever is signed out gets in while the disk is full: nobody else could make room", {
  timeout: 120_000,
}, async () => {
  const { page, velmura } = await openWindow();
  await inWindow(page, async ({ accounts, appLock, messageStore, onboarding }) => {
    await onboarding.quickStart();
    await appLock.setAppPin("314159");
    // Comes before the disk is filled, since afterwards there would be no room left to keep.
    await messageStore.keepRoom();
    await accounts.logOut();
  });
  velmura.disk.fill();
  await page.getByRole("button", { name: /^:/ }).click();
  await page.getByRole("button", { name: "Velmura PIN" }).click();
  // The keyboard types into whatever has the focus, so digits that came too early would miss the
  // field.
  await page.getByTestId("pin-field").and(page.locator(":focus")).waitFor();
  await page.keyboard.type("314159");
  await page.waitForFunction(() => window.velmura?.app.onboarding.onboarded);
});

test("two who share a computer type their PINs once, and neither removes the other's account for their own", {
  timeout: 180_000,
}, async () => {
  const { page } = await atHome({ width: 400, height: 800 });
  const button = (name: string) => page.getByRole("button", { name, exact: true });
  // Looks inside the open dialog and matches part of the name, while button above wants the whole
  // name anywhere on the page.
  const way = (name: string) => page.getByRole("dialog").getByRole("button", { name }).first();
  const home = page.getByTestId("home-screen");
  const type = async (pin: string) => {
    await page.getByTestId("pin-field").and(page.locator(":focus")).waitFor();
    await page.keyboard.type(pin);
  };
  // The PIN is handed over as an argument, because the function runs in the page and can't see the
  // test's variables. Gives the handle as its button shows it, and the words for a later sign-in.
  const withPin = (pin: string) =>
    inWindow(
      page,
      async ({ accountPin, handles, onboarding }, pin) => {
        accountPin.deferPinSetup();
        await onboarding.quickStart();
        await onboarding.markTourSeen();
        await accountPin.setVelmuraPin(pin);
        return { name: `:${handles.myHandle}`, words: onboarding.recoveryPhrase.join(" ") };
      },
      pin,
    );
  const ada = await withPin("314159");
  // From then on her account is locked at each start, since the next one may be somebody else's.
  await button("Account and settings").click();
  await page.getByRole("menuitem", { name: "Add account" }).click();
  await page.getByText("“Require unlock” is turned on for :").waitFor();
  await button("Add account").click();
  // Whoever has begun this was called away, and somebody else comes first.
  await page.getByText("Accounts are here already").waitFor();
  await button("Sign in to mine").click();
  await button(ada.name).waitFor();
  await button("Add account").click();
  await page.getByRole("heading", { name: "Before we begin" }).waitFor();
  const bea = await withPin("271828");
  const askWho = async () => {
    // "Somebody else?" is reached from the lock, so the open account is locked first.
    await inWindow(page, ({ appLock }) => appLock.lockNow());
    await button("Somebody else?").click();
    await page.getByRole("heading", { name: "Who is this?" }).waitFor();
  };

  await askWho();
  await button(ada.name).click();
  await way("Velmura PIN").click();
  await page.getByText("Velmura is locked").waitFor();
  // One PIN is enough: after choosing her account and typing it once, she is at home.
  await type("314159");
  await home.waitFor();

  await askWho();
  // Tries to remove the second account with the first one's PIN. 314159 is not the PIN of an
  // account that was set up with 271828, so the app says so, and leaving the field leads to a
  // second question. It stops there, so that the caller can answer it either way.
  const remove = async () => {
    await button(bea.name).click();
    await way("Remove from this computer").click();
    const question = page.getByRole("dialog", { name: `Remove ${bea.name} from this computer?` });
    await question.getByText("nothing will bring it back").waitFor();
    await question.getByRole("button", { name: "Remove" }).click();
    await type("314159");
    await page.getByText(`That is not the PIN for ${bea.name}.`).waitFor();
    await page.keyboard.press("Escape");
    await page.getByRole("dialog", { name: `Remove ${bea.name} all the same?` }).waitFor();
  };
  await remove();
  await button("Cancel").click();
  await gone(page.getByRole("dialog"));
  // Runs again from the start, which also shows that Cancel has left the account in the list.
  await remove();
  await button("Remove for good").click();
  await gone(button(bea.name));

  // The first account has outlasted the removal of the other and still opens with its own words.
  await button(ada.name).click();
  await way("Recovery phrase").click();
  await page.getByPlaceholder("word word").fill(ada.words);
  await button("Sign in").click();
  await home.waitFor();
});

test("nobody chooses a PIN for an account that somebody else has begun, and who began it gets back in", {
  timeout: 120_000,
}, async () => {
  const { page } = await openWindow();
  const button = (name: string) => page.getByRole("button", { name, exact: true });
  // No PIN is set here, so the account is left at the question for one.
  const handle = await inWindow(page, async ({ handles, onboarding }) => {
    await onboarding.quickStart();
    await onboarding.markTourSeen();
    return `:${handles.myHandle}`;
  });
  const asked = page.getByRole("heading", { name: "Choose your Velmura PIN" });
  await asked.waitFor();
  await page.getByRole("heading", { name: handle }).waitFor();
  // Going away and picking the same handle has to lead back to that question, with the account
  // still there.
  await button("Somebody else?").click();
  await button(handle).click();
  await asked.waitFor();
});

test("somebody else's turn on a computer that was just linked leaves its account open to the PIN, and to nobody without it", {
  timeout: 120_000,
}, async () => {
  const { page, relay } = await openWindow();
  const holder = await somebody(relay);
  // The account has a PIN before the device is linked, so the new device asks to enter it and not
  // to choose one.
  expect(await holder.accountPin.setVelmuraPin("314159")).toBeUndefined();
  const code = parseLinkQr(await inWindow(page, ({ linking }) => linking.newDevice.beginDeviceLink()));
  if (!code) throw new Error("no code of a device");
  const consent = { wordsMayGo: false, forMove: false };
  // The holder answers the code first, and the new device polls afterwards to fetch what was left
  // for it.
  expect(await holder.linking.holder.provisionScannedDevice(code, consent)).toBeUndefined();
  await inWindow(page, async ({ linking, onboarding }) => {
    await linking.newDevice.pollDeviceLink();
    await onboarding.markTourSeen();
  });
  const asked = page.getByRole("heading", { name: "Enter your Velmura PIN" });
  await asked.waitFor();
  const pick = async () => {
    await page.getByRole("button", { name: "Somebody else?" }).click();
    await page.getByRole("button", { name: /^:/ }).click();
    await page.getByRole("button", { name: "Velmura PIN" }).click();
    await asked.waitFor();
  };
  const type = async (pin: string) => {
    await page.getByTestId("pin-field").and(page.locator(":focus")).waitFor();
    await page.keyboard.type(pin);
  };
  await pick();
  // Forgetting the PIN is no way round it: a new one can be typed twice, but then the 12 words are
  // asked for. Escape leaves the account unopened.
  await page.getByRole("button", { name: "Forgot PIN?" }).click();
  await type("161803");
  await page.getByRole("heading", { name: "Enter it again" }).waitFor();
  await type("161803");
  await page.getByText("Type your 12 words").waitFor();
  await page.keyboard.press("Escape");
  await page.getByRole("heading", { name: "Choose your Velmura PIN" }).waitFor();
  // A count doesn't wait, so the heading above must have appeared first. Otherwise 0 could just
  // mean that the page wasn't drawn yet.
  expect(await page.getByRole("button", { name: "Not now" }).count()).toBe(0);

  await pick();
  // The PIN from the holder still counts, since 161803 was never confirmed with the words.
  await type("314159");
  await page.getByText("Saved.").waitFor();
  await inWindow(page, (app) => app.until(() => app.connection.channelJoined));
});
