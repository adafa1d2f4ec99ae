/*
 * Leaves and deletes accounts in a browser, against a test relay. The tests follow the questions a
 * user has to answer on the way, and check what remains afterwards: the way back after signing
 * out, the warning about the wallet, the words on the device while the relay hasn't agreed, and
 * backups left in the cloud. `answer` and `typePin` act as the user does, while `inWindow`
 * prepares or reads the state of the app directly. Cancelling a question leaves the account in
 * place, so one test can go through several of them in turn.
 */
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import type { AppState } from "#app/app-state.ts";
import { atHome, friendOf, inWindow } from "#test/at-home.ts";
import { goToSettings, settingsRow } from "#test/in-settings.ts";
import { Wire } from "#test/wire.ts";
import { openWallet, topUpCode } from "#test/zidure/velm.ts";

const timeout = 180_000;

/**
 * Finds the dialog by a part of its question, so the click can't land in a different one. If the
 * expected question doesn't come, the click waits and the test fails there.
 */
const answer = (page: Page, question: string, name: string) =>
  page.getByRole("dialog").filter({ hasText: question }).getByRole("button", { name, exact: true }).click();

async function typePin(page: Page, pin: string): Promise<void> {
  // Waits for the focus and not just for the field, because the keyboard types into whatever has
  // the focus.
  await page.getByTestId("pin-field").and(page.locator(":focus")).waitFor();
  await page.keyboard.type(pin);
}

test("nobody signs out without a way back, and whoever has one finds their own account again", {
  timeout,
}, async () => {
  const home = await atHome();
  const { page } = home;
  const friend = await friendOf(home, "Beatrix");
  // Ocean and waves mark this first account. The second one gets rose and grid below, so the end
  // of the test can tell whose look came back. The handle is returned with its colon, as the
  // button for signing in again shows it.
  const handle = await inWindow(page, async ({ appearance, handles }) => {
    await appearance.setTheme("ocean");
    await appearance.setChatSkin({ ...appearance.chatSkin, wallpaper: "waves" });
    return `:${handles.myHandle}`;
  });
  await page.getByRole("button", { name: "Account and settings" }).first().click();
  await page.getByTestId("header-menu-add").click();
  // Adding another account also means leaving this one, so it asks for the words first, just as
  // logging out does.
  await answer(page, "Save your 12 words first", "Cancel");

  await goToSettings(page, "Account", "Log out");
  await answer(page, "Save your 12 words first", "Save them now");
  // Looking at the page of the words isn't enough.
  await page.getByTestId("phrase-reveal").waitFor();
  // Leaving without the tick confirms nothing, so logging out has to ask the same question again.
  await page.keyboard.press("Escape");
  await settingsRow(page, "Log out").click();
  await answer(page, "Save your 12 words first", "Save them now");
  await page.getByTestId("phrase-reveal").click();
  await page.getByText("Your relay: the relay on this computer").waitFor();
  await page.getByRole("checkbox").check();
  await page.getByTestId("phrase-done").click();
  // The words are confirmed now, so the question is no longer about saving them but about what is
  // needed to come back. It is cancelled, since the PIN and a planned text are still to be added.
  await answer(page, "You will need your 12 words or", "Cancel");

  const planText = ({ clock, conversations, scheduled }: AppState, chat: string) => {
    const conversation = conversations.byId(chat);
    // One hour ahead, so the text is still waiting when the account is signed out.
    return conversation && scheduled.scheduleSend(conversation, "See you", clock.now() + 3_600_000);
  };
  await inWindow(page, ({ accountPin }) => accountPin.setVelmuraPin("314159"));
  await inWindow(page, planText, friend.chatId);
  await settingsRow(page, "Log out").click();
  await answer(page, "1 text for later waits until you are back", "Go on");
  // With a PIN set, it is named as a way back beside the words and the recovery code.
  await answer(page, "your Velmura PIN, your 12 words or your recovery code", "Log out");
  await page.getByRole("button", { name: /Add account/ }).click();
  await page.getByTestId("eula-accept").waitFor();
  // Makes the second account without its screens. Its phrase is marked as confirmed so that
  // logging out isn't held up by the question about the words.
  await inWindow(page, async ({ accountPin, appearance, onboarding }) => {
    accountPin.deferPinSetup();
    await onboarding.quickStart();
    await onboarding.markTourSeen();
    await onboarding.markPhraseConfirmed();
    await appearance.setTheme("rose");
    await appearance.setChatSkin({ ...appearance.chatSkin, wallpaper: "grid" });
  });
  await goToSettings(page, "Account", "Log out");
  // The second account is still open here, and nothing of the first one's friend may be on its
  // page.
  expect(await page.content()).not.toContain("Beatrix");
  await answer(page, "Log out?", "Log out");

  await page.getByRole("button", { name: handle }).click();
  await page.getByRole("dialog").getByRole("button", { name: "Velmura PIN" }).click();
  await typePin(page, "314159");
  // The chat of the first account has to be there again after the PIN alone, without its words
  // being typed.
  await page.getByTestId(`chat-${friend.chatId}`).waitFor();
  const look = await inWindow(page, ({ appearance }) => [
    appearance.appTheme.id,
    appearance.chatSkin.wallpaper,
  ]);
  expect(look).toEqual(["ocean", "waves"]);
});

test("whoever erases their account reads what becomes of their Velm", { timeout }, async () => {
  const { page, relay } = await atHome({ width: 390, height: 844 });
  await openWallet(relay);
  const redeem = ({ zidure }: AppState, code: string) => zidure.wallet.redeemTopup(code);
  // Undefined means that the code was redeemed, so the wallet holds the 250 that both warnings
  // must name.
  expect(await inWindow(page, redeem, await topUpCode(relay, 250))).toBeUndefined();
  await goToSettings(page, "Account", "Delete my identity on this device");
  await answer(page, "don’t bring back the 250 Velm in your wallet", "Cancel");
  await settingsRow(page, "Delete my account everywhere").click();
  // Agreeing to the first question deletes nothing yet: the wallet brings a second one, which is
  // cancelled.
  await answer(page, "Your account leaves the relay", "Delete everywhere");
  await answer(page, "The 250 Velm in your wallet would be lost", "Cancel");
});

test("deleting everywhere changes nothing until the relay has taken the right PIN", { timeout }, async () => {
  const { page, relay } = await atHome();
  // Stands between the app and the relay, so the connection can be cut and mended while the relay
  // itself runs on.
  const wire = new Wire(relay.url);
  const words = await inWindow(
    page,
    async ({ accountPin, connection, onboarding }, url) => {
      // The PIN is set over the direct connection, before the app is pointed at the wire.
      await accountPin.setVelmuraPin("314159");
      await connection.setRelayUrl(url);
      return onboarding.recoveryPhrase.join(" ");
    },
    await wire.url(),
  );
  await goToSettings(page, "Account", "Delete my account everywhere");
  await answer(page, "Your account leaves the relay", "Delete everywhere");
  await answer(page, "Last check", "Delete everywhere");
  const sheet = page.getByRole("dialog", { name: "Your Velmura PIN" });
  // The connection still works here, so this refusal is about the PIN itself. The next attempt has
  // the right PIN but no connection. The sheet stays open through both.
  await typePin(page, "271828");
  await sheet.getByText("not right").waitFor();
  wire.refuse();
  await typePin(page, "314159");
  await sheet.getByText("The relay could not be reached. Nothing was changed").waitFor();
  // The words must still be stored after the failed attempt: erasing them before the relay has
  // agreed would leave an account that its owner couldn't get back into.
  expect(await inWindow(page, ({ secureStore }) => secureStore.mnemonic.read())).toBe(words);

  wire.mend();
  await typePin(page, "314159");
  await page.getByText("is gone from Velmura, and erased from this device.").waitFor();
  await page.getByRole("heading", { name: "Before we begin" }).waitFor();
  // The old words are tried once more. A string is the reason for a failure, where undefined would
  // be success, and the app must not count as onboarded afterwards.
  const restored = await inWindow(
    page,
    async (app, words) => [await app.recovery.restoreFromPhrase(words), app.onboarding.onboarded],
    words,
  );
  expect(restored).toEqual([expect.any(String), false]);
});

test("whoever closes the window while their backups are still in the cloud is asked about them the next time", {
  timeout,
}, async () => {
  const { page, relay } = await atHome();
  // Makes the wiping of the backups fail, so that they are still there when the account is gone.
  relay.test.answer("/cloud/eu/v1/wipe", 503);
  // Nobody answers the question about the backups before the window is closed.
  await inWindow(
    page,
    ({ accounts }) => void accounts.deleteAccountEverywhere({ waitForCloud: () => new Promise(() => {}) }),
  );
  // The deletion isn't awaited above, because its `waitForCloud` never settles. The stored mark
  // tells instead that the account is deleted. Reloading before it is written would leave nothing
  // to ask about.
  const isDeleted = () => inWindow(page, ({ secureStore }) => secureStore.deletedEverywhere.read());
  await expect.poll(isDeleted).toBe(true);
  // Stands for closing the window and opening it again: the pending question is lost, and what was
  // stored has to bring it back.
  await page.reload();
  await page.getByText("Your backups are still there").waitFor({ timeout: 60_000 });
  await page.screenshot({ path: "test-results/left-in-cloud.png" });
  await page.getByRole("button", { name: "Leave them there" }).click();
  await page.getByRole("heading", { name: "Before we begin" }).waitFor();
});

test("deleting here ends at the terms, and says that all is erased", { timeout }, async () => {
  const { page } = await atHome();
  // Deletes on this device only. With no Velm in the wallet, a single question comes before the
  // erasing.
  await goToSettings(page, "Account", "Delete my identity on this device");
  await answer(page, "This wipes your identity", "Delete from this device");
  await page.getByText("and all its data were erased from this device.").waitFor();
  await page.getByRole("heading", { name: "Before we begin" }).waitFor();
});
