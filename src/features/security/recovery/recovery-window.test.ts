/*
 * Drives the real app in a browser page through the ways back into an account: a passkey, a
 * printed code with its key, and pieces held by trusted contacts. Each test starts from its own
 * home, sets up state by calling the app inside the window, and then acts through the visible
 * screens. The tests share no state, but the steps within each depend strictly on the ones before,
 * and waits on visible text stand between them.
 */
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { argon2id } from "#crypto/identity/pin-stretch.ts";
import { recoveryQr } from "#crypto/identity/recovery-qr.ts";
import { atHome, inWindow } from "#test/at-home.ts";
import { goToSettings, settingsRow } from "#test/in-settings.ts";
import { ownerQuestion, proveOwner } from "#test/prove-owner.ts";
import { readQr } from "#test/qr.ts";
import { addAuthenticator } from "#test/servers/credentials.ts";
import { gone, launched } from "#test/window.ts";
import { encodeShare, type RecoveryShare, sharesOf } from "./recovery-share.ts";

/**
 * Types by keyboard rather than filling a field, so the focus has to be right first; keys pressed
 * earlier would go to whatever else holds it.
 */
async function typePin(page: Page, pin: string): Promise<void> {
  await page.getByTestId("pin-field").and(page.locator(":focus")).waitFor();
  await page.keyboard.type(pin);
}

/**
 * Matches the whole name. Without that, Playwright accepts any part in any case, and "Passkey"
 * would also find "Use my passkey".
 */
function button(page: Page, name: string) {
  return page.getByRole("button", { name, exact: true });
}

test("a browser's passkey brings the words back and replaces the PIN, and so does a code's picture with its key", {
  timeout: 180_000,
}, async () => {
  const { page } = await atHome();
  await addAuthenticator(page);
  // Taken before the identity is deleted, because the end of the test needs both to tell that the
  // same account came back.
  const [account, words] = await inWindow(page, async ({ accountPin, onboarding, relayAccountId }) => {
    await accountPin.setVelmuraPin("314159");
    return [relayAccountId, onboarding.recoveryPhrase.join(" ")];
  });
  await goToSettings(page, "Security", "Come back with a passkey");
  await proveOwner(page, "314159");
  const notice = page.getByText("Any device with this passkey can bring you back");
  await notice.waitFor();
  await page.keyboard.press("Escape");
  await settingsRow(page, "Account").click();
  await settingsRow(page, "Recovery code").click();
  await proveOwner(page, "314159");
  await button(page, "Create my recovery code").click();
  // Found by the start of its label, which goes on after these words, so the exact helper would
  // not match it.
  await page.getByRole("button", { name: "Tap to reveal" }).click();
  // Reading all inner texts does not wait for elements, so the words must be on the page first.
  await page.getByTestId("recovery-word-6").waitFor();
  const key = await page.getByTestId("recovery-words").locator("strong").allInnerTexts();
  // It lies over the top of the page.
  await gone(notice);
  const code = await readQr(page, await page.getByTestId("recovery-code").screenshot());
  // Opens the code from the picture and the words on the screen alone, with the key stretching run
  // directly in the test process. This shows that what the user sees is enough.
  expect(await recoveryQr.open(code, key.join(" "), { argon2id: async (job) => argon2id(job) })).toBe(words);
  // The code and its key on one sheet would be the whole account.
  await page.emulateMedia({ media: "print" });
  const printed = page.locator("body");
  expect(await readQr(page, await printed.screenshot())).toBe(code);
  // Compares every printed line, so a single word of the key, or anything else from the window,
  // would fail it.
  expect((await printed.innerText()).split(/\n+/)).toEqual([
    "Velmura",
    "Recovery code",
    `Code ${recoveryQr.fingerprint(code)}`,
    "Your relay: the relay on this computer",
  ]);
  await page.emulateMedia({ media: null });

  // The promise is dropped on purpose inside the window; the next click waits until the start
  // screen offers its button.
  await inWindow(page, ({ accounts }) => void accounts.deleteIdentity());
  await button(page, "I already use Velmura").click();
  await page.getByRole("button", { name: "Restore my account" }).click();
  await button(page, "Passkey").click();
  await page.getByText("12 of 12 words").waitFor();
  await page.getByTestId("restore").click();
  await button(page, "Forgot PIN?").click();
  await page.getByRole("button", { name: "Use my passkey" }).click();
  await page.getByRole("heading", { name: "Choose a new Velmura PIN" }).waitFor();
  await gone(page.getByRole("heading", { name: "Enter your Velmura PIN" }));
  await typePin(page, "271828");
  // Both entries use the same field helper, so waiting for the second heading keeps the repeated
  // digits out of the first step.
  await page.getByRole("heading", { name: "Enter it again" }).waitFor();
  await typePin(page, "271828");
  // Gives false until onboarding is done and the account id afterwards, so one comparison covers
  // both being finished and being the same account.
  await expect
    .poll(() => inWindow(page, (app) => app.onboarding.onboarded && app.relayAccountId))
    .toBe(account);
});

test("a passkey that no passkey manager keeps isn't said to bring the user back elsewhere", {
  timeout: 120_000,
}, async () => {
  const { page } = await atHome();
  await addAuthenticator(page, { isSynced: false });
  await goToSettings(page, "Security", "Come back with a passkey");
  await page.getByText("Passkey recovery is on. It is on this computer only").waitFor();
  // After a reload the page starts from what was stored, so the second wording cannot come from
  // memory left by the setup.
  await page.reload();
  await launched(page);
  await inWindow(page, ({ accountPin }) => accountPin.deferPinSetup());
  await goToSettings(page, "Security");
  await page.getByText("This passkey is on this computer only").waitFor();
});

test("only the finger that was enrolled opens the lock or lets the words out, and its check isn't simply switched off", {
  timeout: 120_000,
}, async () => {
  const { page } = await atHome();
  const finger = await addAuthenticator(page);
  await inWindow(page, async ({ accountPin, appLock, biometrics }) => {
    await accountPin.setVelmuraPin("314159");
    await appLock.setAppLockEnabled(true);
    await biometrics.setOn(true);
  });
  // Joins the enrolled credential's id to the rest of a second enrolment: with "A.k1" stored and
  // "B.k2" made, it checks "A.k2". The id alone must not be enough, so verifying has to give
  // false.
  const isForged = await inWindow(page, async ({ biometrics, program, secureStore }) => {
    const [ownId] = (await secureStore.bioKey.read())?.split(".") ?? [];
    const prompt = { cancelled: new AbortController().signal, show() {}, missed() {} };
    const [, ...otherKey] = (await program.platform.biometrics.enrol(prompt)).split(".");
    return biometrics.verify([ownId, ...otherKey].join("."), "Forged");
  });
  expect(isForged).toBe(false);

  // From here the authenticator refuses the user, and both showing the words and switching the
  // check off must fall back to the owner question.
  await finger.passes(false);
  await goToSettings(page, "Security", "Come back with a passkey");
  await page.getByText("the words stay hidden").waitFor();
  await ownerQuestion(page).waitFor();
  await page.keyboard.press("Escape");
  await gone(ownerQuestion(page));
  await page.getByText("Face ID / fingerprint", { exact: true }).click();
  await ownerQuestion(page).waitFor();

  await page.reload();
  await launched(page);
  await page.getByText("Couldn’t verify. Enter your Velmura PIN instead.").waitFor();
  // The same finger now passes, so the lock opens by it without the PIN being typed.
  await finger.passes(true);
  await button(page, "Face ID / fingerprint").click();
  await page.getByTestId("home-screen").waitFor();
});

test("the piece of an older set doesn't keep the others from giving the words", async () => {
  const { page } = await atHome();
  const words = await inWindow(page, async ({ accounts, onboarding }) => {
    const phrase = onboarding.recoveryPhrase.join(" ");
    void accounts.deleteIdentity();
    return phrase;
  });
  await button(page, "I already use Velmura").click();
  await page.getByRole("button", { name: "Restore my account" }).click();
  await button(page, "Trusted contacts").click();
  // Splitting the same words twice gives two sets with equal fingerprint and threshold but
  // unrelated shares. Piece 1 comes from the first set, pieces 2 and 3 from the second.
  const [outdated] = sharesOf(words, 3, 2);
  const [, ...others] = sharesOf(words, 3, 2);
  // An absent piece would fill in an empty text; the type allows it because the pieces come from
  // array destructuring.
  const add = async (piece: RecoveryShare | undefined) => {
    await page.getByRole("textbox", { name: "Recovery piece" }).fill(piece ? encodeShare(piece) : "");
    await button(page, "Add this piece").click();
  };
  for (const piece of [outdated, others[0]]) {
    await add(piece);
    await page.getByText(`Piece ${piece?.i} of 3`).waitFor();
  }
  // Two pieces reach the threshold of 2, but 1 and 2 are of different sets, so the words they give
  // belong to another fingerprint and are refused.
  await page.getByText("These pieces do not add up to a key.").waitFor();
  // With three pieces the pairs 1 and 2, 1 and 3, then 2 and 3 are tried. The last pair is from
  // one set and gives the words, though the outdated piece is still there.
  await add(others[1]);
  await page.getByText("12 of 12 words").waitFor();
});
