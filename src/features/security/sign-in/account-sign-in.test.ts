/*
 * Walks the exhibit through a wrong phrase, a recovery code, the right PIN, wrong PINs and a
 * removal. The steps share one page and one store, so their order counts: the right PIN goes
 * before the wrong ones, since the lockout they bring would turn it away too.
 */
import { expect, test } from "vitest";
import { argon2id } from "#crypto/identity/pin-stretch.ts";
import { recoveryQr } from "#crypto/identity/recovery-qr.ts";
import { gone, openWindow } from "#test/window.ts";

const words = `${"abandon ".repeat(11)}about`;

test("an account is opened by its words or its code, or removed", {
  timeout: 120_000,
}, async () => {
  const { page } = await openWindow("/kit?only=sign-in/");
  const exhibit = page.getByRole("region", { name: "AccountSignIn" });
  const sheet = page.getByTestId("desktop-sheet");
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
  expect(await exhibit.getByText("signed out").isVisible()).toBe(true);

  // Sealed with "seven words" but opened with "Seven, words": the capital and the comma in the key
  // must not matter.
  const code = await recoveryQr.seal(words, "seven words", { argon2id: async (job) => argon2id(job) });
  await signIn("Recovery code as text");
  await enter("VLMQ1", code, "Continue");
  await enter("seven", "Seven, words", "Unlock");
  await exhibit.getByText("signed in").waitFor();

  // The keys go to whatever has the focus, so this waits until the PIN field has it.
  const enterPin = async (pin: string) => {
    await sheet.getByTestId("pin-field").and(page.locator(":focus")).waitFor();
    await page.keyboard.type(pin);
  };
  await signIn("Velmura PIN");
  await enterPin("314159");
  await gone(sheet);
  await signIn("Velmura PIN");
  for (const answer of ["That is not the PIN for :ada.", "That is not the PIN", "Too many attempts"]) {
    await enterPin("271828");
    await sheet.getByText(answer).waitFor();
  }
  // Only the minutes are matched, since the seconds run on.
  await sheet.getByText("Try again in 29:").waitFor();
  await page.keyboard.press("Escape");

  await signIn("Remove from this computer");
  await exhibit.getByText("removed").waitFor();
});
