/*
 * Drives the `AccountSignIn` exhibit in a real page: a wrong phrase, then a recovery code, then
 * removal. The steps share one page and build on each other, so their order matters.
 */
import { expect, test } from "vitest";
import { openWindow } from "../../test/window.ts";
import { argon2id } from "../crypto/pin-stretch.ts";
import { recoveryQr } from "../crypto/recovery-qr.ts";

/**
 * The same phrase that the exhibit saves for its account.
 */
const words = `${"abandon ".repeat(11)}about`;

test("an account is opened by its words or its code, and removed when that is confirmed", {
  timeout: 120_000,
}, async () => {
  const { page } = await openWindow("/kit");
  const exhibit = page.getByRole("region", { name: "AccountSignIn" });
  const sheet = page.getByTestId("floating-sheet");
  const signIn = async (way: string) => {
    await exhibit.getByRole("button").click();
    await sheet.getByRole("button", { name: way }).click();
  };
  const enter = async (hint: string, text: string, button: string) => {
    await sheet.getByPlaceholder(hint).fill(text);
    await sheet.getByRole("button", { name: button }).click();
  };

  await signIn("Recovery phrase");
  await enter("word word", "legal winner thank year", "Sign in");
  await page.getByText("That is not the phrase for :ada.").waitFor();
  // The refusal must leave the exhibit's state untouched.
  expect(await exhibit.getByText("signed out").isVisible()).toBe(true);

  const code = await recoveryQr.seal(words, "seven words", { argon2id: async (job) => argon2id(job) });
  await signIn("Recovery code as text");
  await enter("VLMQ1", code, "Continue");
  // Differs from the sealing passphrase in its capital and comma, and must still unlock the code.
  await enter("seven", "Seven, words", "Unlock");
  await exhibit.getByText("signed in").waitFor();

  await signIn("Remove from this computer");
  // Without `exact`, "Remove from this computer" would match as well.
  await page.getByRole("button", { name: "Remove", exact: true }).click();
  await exhibit.getByText("removed").waitFor();
});
