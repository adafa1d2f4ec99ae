/*
 * Drives the real page through three stories: an account made with one tap and restored by words
 * and PIN, an account fetched back from the key ring, and the words being revealed and saved.
 * Steps go through visible roles and labels, while `page.evaluate` and `inWindow` reach the app
 * object for state the screen doesn't show. Each step needs the screen that the one before it left
 * behind, so their order can't be changed freely.
 */
import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { bip39Words } from "#crypto/identity/recovery-words.ts";
import { setAsideMark } from "#platform/platform.ts";
import { atHome, inWindow } from "#test/at-home.ts";
import { addAuthenticator } from "#test/servers/credentials.ts";
import { openWindow } from "#test/window.ts";

/**
 * Twelve words with a valid BIP39 checksum, so a refusal can't be put down to spelling or to the
 * checksum.
 */
const unknown = `${"abandon ".repeat(11)}about`;

test("a newcomer has an account with one tap, and comes back to it with the words and the PIN", {
  timeout: 180_000,
}, async () => {
  const { page } = await openWindow();
  const tap = (name: string) => page.getByRole("button", { name, exact: true }).click();
  // Gives undefined as long as the page has no app or the app has no account on the relay.
  const account = () => page.evaluate(() => window.velmura?.app.relayAccountId);

  // It is only there while they are made, so the page itself watches for it from before the tap.
  const progress = page.waitForFunction(() =>
    document.body.textContent.includes("Creating your keys on this computer"),
  );
  await tap("Accept & Continue");
  await progress;
  // A function, since it is waited for twice: after the account is made, and again after it is
  // restored.
  const settled = () => page.waitForFunction(() => window.velmura?.app.onboarding.onboarded);
  await settled();
  const first = await account();
  expect(first).toBeDefined();
  // The PIN is set first, so that coming back has to ask for it. The words are read before
  // `deleteIdentity`, because afterwards they are needed to restore. A refusal comes back as a
  // value and not as an exception, so it has to be thrown here or the test would go on without a
  // PIN.
  const words = await page.evaluate(async () => {
    const app = window.velmura?.app;
    const refusal = await app?.accountPin.setVelmuraPin("314159");
    if (refusal) throw new Error(refusal.text);
    const words = app?.onboarding.recoveryPhrase ?? [];
    await app?.accounts.deleteIdentity();
    return words;
  });

  await tap("I already use Velmura");
  await page.getByRole("button", { name: "Restore my account" }).click();
  const box = (number: number) => page.getByRole("textbox", { name: `Word ${number}`, exact: true });
  // Not by the keys: they paste from the browser's own clipboard, which all tests share.
  const paste = (text: string, into: number) =>
    box(into).evaluate((field, text) => {
      const clipboardData = new DataTransfer();
      clipboardData.setData("text/plain", text);
      // React listens at the root of the page, so the event has to bubble to reach its handlers.
      // Being cancelable, it lets a handler prevent the default.
      field.dispatchEvent(new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true }));
    }, text);

  await paste(unknown, 1);
  await page.keyboard.press("Enter");
  await tap("Check my words");
  await page.getByText("Check your words and try again").waitFor();

  await tap("Clear");
  // The words are random, and not each is among the suggestions for its first letters: "dry" is whole by then.
  const second = words[1] ?? "";
  const isSuggested = bip39Words.suggest(second.slice(0, 3)).includes(second);
  // All of this is typed into box 1: the space after the first word is what should carry the
  // typing on into box 2. The second word is cut to three letters only if a suggestion can
  // complete it.
  await box(1).pressSequentially(`${words[0]} ${isSuggested ? second.slice(0, 3) : second}`);
  if (isSuggested) await page.getByRole("button", { name: second, exact: true }).click();
  // `slice(2, 11)` takes nine words, the third to the eleventh, and numbers them from "3. " to
  // "11. ", as in a copied list. Box 12 stays empty, which gives the 11 of 12 expected below.
  await paste(
    words
      .slice(2, 11)
      .map((word, index) => `${index + 3}. ${word}`)
      .join("\n"),
    3,
  );
  await tap("Restore");
  await page.getByText("That is 11 of 12 words.").waitFor();
  // An incomplete phrase must not have been turned into an identity.
  expect(await page.evaluate(() => window.velmura?.app.identity)).toBeUndefined();

  await box(12).fill(words[11] ?? "");
  await page.keyboard.press("Enter");
  // `keyboard.type` sends its keys to whatever has the focus, so the PIN may only be typed once
  // its field has it.
  await page.getByTestId("pin-field").and(page.locator(":focus")).waitFor();
  await page.keyboard.type("314159");
  await settled();
  // The same id as before the deletion: the words brought the old account back and didn't make
  // another.
  expect(await account()).toBe(first);
  await page.getByRole("heading", { name: "Restore identity" }).waitFor({ state: "detached" });
});

test("on a computer that was set up anew, people read where their account went, and pick it among those in the key ring", {
  timeout: 120_000,
}, async () => {
  const { page, velmura } = await atHome();
  await addAuthenticator(page);
  // The mark has to be there before `deleteIdentity` below, after which the first screen is
  // expected to offer "Bring my account back".
  await writeFile(join(velmura.folder, "support", setAsideMark), "");
  const account = await inWindow(page, async ({ accounts, handles, program, recovery, relayAccountId }) => {
    const kept: string[] = [];
    // `push` gives the new length, 1 for the first text, so this reports success each time.
    const put = async (_: string, text: string) => kept.push(text) > 0;
    // The vault is a plain array in the page. Its `remove` does nothing, so what was put there
    // outlives the deletion of the identity and can be picked later.
    Object.assign(program.platform, { vault: { put, all: async () => kept, remove: async () => {} } });
    // The account is later found in the list by this name.
    await handles.setHandle("Ana");
    const refusal = await recovery.comingBack.setBioRecovery(true);
    if (refusal) throw new Error(refusal);
    await accounts.deleteIdentity();
    return relayAccountId;
  });
  // Without `exact`, a part of the name is enough, so ":Ana" finds a button with a longer label.
  const tap = (name: string) => page.getByRole("button", { name }).click();
  await tap("Bring my account back");
  await tap("Come back on this computer");
  await tap("This is not mine");
  await tap("I already use Velmura");
  await tap("Come back on this computer");
  await tap(":Ana");
  await page.getByRole("heading", { name: "Bring your chats back" }).waitFor();
  expect(await inWindow(page, (app) => app.relayAccountId)).toBe(account);
});

test("the words are shown when nobody is watching, and saved once the user says so", {
  timeout: 120_000,
}, async () => {
  const { page } = await openWindow("/kit?only=words/,eula");
  // `quickStart` is called directly below, so the app has to have finished starting.
  await page.waitForFunction(() => window.velmura?.app.start.bootstrapped);
  const words = await page.evaluate(async () => {
    await window.velmura?.app.onboarding.quickStart();
    return window.velmura?.app.onboarding.recoveryPhrase ?? [];
  });
  const isPending = () => page.evaluate(() => window.velmura?.app.recovery.phraseNeedsSaving);
  expect(await isPending()).toBe(true);

  await page.getByRole("button", { name: "Save them now" }).click();
  const saved = page.getByRole("checkbox", { name: "I’ve saved my recovery phrase safely" });
  const done = page.getByTestId("phrase-done");
  await saved.waitFor();
  // Neither control may be used before the words have been revealed.
  expect([await saved.isDisabled(), await done.isDisabled()]).toEqual([true, true]);
  // Playwright refuses to click when several buttons match, so `last` settles on one.
  await page.getByRole("button", { name: "Tap to reveal" }).last().click();
  // The test ids count from 0, so number 11 is the twelfth word.
  await page
    .getByTestId("recovery-word-11")
    .getByText(words[11] ?? "", { exact: true })
    .waitFor();
  await saved.check();
  await done.click();
  await done.waitFor({ state: "detached" });
  expect(await isPending()).toBe(false);

  // Whoever only reads the terms again makes no other account.
  await page.getByRole("button", { name: "Read the terms again" }).click();
  await page.getByRole("heading", { name: "Before we begin" }).waitFor();
  // `count` doesn't wait, so the heading above must be there first, or 0 would prove nothing.
  expect(await page.getByRole("button", { name: "I already use Velmura" }).count()).toBe(0);
  await page.getByRole("button", { name: "Accept & Continue" }).click();
  await page.getByRole("heading", { name: "Before we begin" }).waitFor({ state: "detached" });
  // A second account would have brought other words.
  expect(await page.evaluate(() => window.velmura?.app.onboarding.recoveryPhrase)).toEqual(words);
});
