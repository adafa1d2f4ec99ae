/*
 * Drives the restore page in a browser window as a user would. One long test brings the same
 * twelve words in by picture, wrapped text, clipboard and pieces, then tries to restore an account
 * that the relay doesn't know. The steps share one page and build on each other, so the boxes are
 * emptied in between, and the last part needs the words that the pieces have filled in.
 */
import type { Locator } from "playwright-core";
import encodeQR from "qr";
import { expect, test } from "vitest";
import { argon2id } from "#crypto/identity/pin-stretch.ts";
import { recoveryQr } from "#crypto/identity/recovery-qr.ts";
import { gone, openWindow } from "#test/window.ts";
import { encodeShare, sharesOf } from "../recovery/recovery-share.ts";

/**
 * Eleven times “abandon” and then “about” is a well-known BIP39 test phrase. Its checksum has to
 * be right, or the restore at the end would stop at an invalid phrase and not get to the question
 * about the relay.
 */
const words = `${"abandon ".repeat(11)}about`;
const key = "one two three four five six seven";

/** Drops a picture of a code that says this. */
async function drop(target: Locator, text: string): Promise<void> {
  // Arguments of `evaluate` have to be serializable, so the picture crosses into the page as
  // base64 and is turned back into bytes there.
  const picture = Buffer.from(encodeQR(text, "gif", { scale: 6 })).toString("base64");
  await target.evaluate((element, picture) => {
    const dataTransfer = new DataTransfer();
    const bytes = Uint8Array.from(atob(picture), (char) => char.charCodeAt(0));
    dataTransfer.items.add(new File([bytes], "code.gif", { type: "image/gif" }));
    element.dispatchEvent(new DragEvent("drop", { dataTransfer, bubbles: true, cancelable: true }));
  }, picture);
  // The next one opens only after it, or would be taken for it.
  await gone(target);
}

test("an account comes back from dropped pictures of its printed code or its pieces, or from the code as a mail has wrapped it, unless it is at another relay", {
  timeout: 180_000,
}, async () => {
  const { page, relay } = await openWindow();
  const scanner = page.getByTestId("scanner");
  const firstWord = page.getByRole("textbox").first();
  await page.getByRole("button", { name: "I already use Velmura" }).click();
  await page.getByText("Restore my account").click();

  await page.getByRole("button", { name: "Scan" }).click();
  await scanner.locator("video").waitFor();
  // A click finds out whether the camera's picture covers it.
  await scanner.getByRole("heading", { name: "Scan their code" }).click();
  // The code is sealed in the test's own process, with a job runner that calls `argon2id`
  // directly.
  const code = await recoveryQr.seal(words, key, { argon2id: async (job) => argon2id(job) });
  await drop(scanner, code);
  await page.getByPlaceholder("seven words").fill(key);
  await page.getByRole("button", { name: "Unlock" }).click();
  await page.getByText("12 of 12 words").waitFor();
  expect(await firstWord.inputValue()).toBe("abandon");

  // Without this, the “12 of 12 words” of the step before would satisfy the wait below at once.
  await page.getByRole("button", { name: "Clear" }).click();
  await page.getByRole("button", { name: "Code as text" }).click();
  // Puts a line break after each full 76 characters: a code of 200 would become lines of 76, 76
  // and 48.
  await page.getByTestId("recovery-code-text").fill(code.replace(/.{76}/g, "$&\n"));
  await page.getByRole("button", { name: "Continue" }).click();
  await page.getByPlaceholder("seven words").fill(key);
  await page.getByRole("button", { name: "Unlock" }).click();
  await page.getByText("12 of 12 words").waitFor();

  // Many paste it where the words go.
  await page.context().grantPermissions(["clipboard-read", "clipboard-write"]);
  await page.evaluate((code) => navigator.clipboard.writeText(code), code);
  // The page handles these two apart: the button reads the clipboard, while the event brings its
  // own data and has to be caught before the box takes it.
  for (const paste of [
    () => page.getByRole("button", { name: "Paste", exact: true }).click(),
    () =>
      firstWord.evaluate((field, code) => {
        const clipboardData = new DataTransfer();
        clipboardData.setData("text/plain", code);
        field.dispatchEvent(new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true }));
      }, code),
  ]) {
    await page.getByRole("button", { name: "Clear" }).click();
    await paste();
    await page.getByPlaceholder("seven words").fill(key);
    await page.getByRole("button", { name: "Unlock" }).click();
    await page.getByText("12 of 12 words").waitFor();
    expect(await firstWord.inputValue()).toBe("abandon");
  }

  await page.getByRole("button", { name: "Clear" }).click();
  await page.getByRole("button", { name: "Trusted contacts" }).click();
  // Three pieces, of which two are enough, so the third is left out.
  const [first, second] = sharesOf(words, 3, 2).map(encodeShare);
  await page.getByRole("button", { name: "Scan a piece" }).click();
  await drop(scanner, first ?? "");
  await page.getByText("Piece 1 of 3").waitFor();
  await page.getByRole("button", { name: "Scan a piece" }).click();
  await drop(scanner, second ?? "");
  await page.getByText("12 of 12 words").waitFor();

  // Their account may be at another relay.
  await page.getByTestId("restore").click();
  // The phrase is valid, but no account was made for it at this relay, so the question comes up
  // and names the relay that was asked.
  await page.getByRole("dialog").getByText(relay.url).waitFor();
  // Declining makes `bringBack` return its text about another relay, which the page shows as an
  // alert.
  await page.getByRole("button", { name: "Check my words" }).click();
  expect(await page.getByRole("alert").textContent()).toContain("another relay");

  // The boxes are filled, so leaving asks first, and staying must keep the words.
  await page.keyboard.press("Escape");
  await page.getByRole("button", { name: "Keep editing" }).click();
  await page.getByText("12 of 12 words").waitFor();
});
