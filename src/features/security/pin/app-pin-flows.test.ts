/*
 * Takes one identity through its PIN in a single window: the lock is refused without one, then the
 * PIN is chosen, changed with the old PIN and changed with the recovery phrase. The steps build on
 * each other, as the PIN saved in one is what the next has to prove. What the flows return gathers
 * in the exhibit's status and is compared at the end.
 */
import { expect, test } from "vitest";
import { gone, openWindow } from "#test/window.ts";

test("a PIN is chosen twice for the lock, and changed by whoever knows it or the words", {
  timeout: 120_000,
}, async () => {
  const { page } = await openWindow("/kit?only=pin/,lock/");
  const exhibit = page.getByRole("region", { name: "OwnPin" });
  await exhibit.waitFor();
  const words = await page.evaluate(async () => {
    await window.velmura?.app.onboarding.quickStart();
    return window.velmura?.app.onboarding.recoveryPhrase.join(" ") ?? "";
  });
  const answers = exhibit.getByRole("status");
  const sheet = page.getByTestId("desktop-sheet");
  const open = (name: string) => exhibit.getByRole("button", { name }).click();
  const type = async (title: string, pin: string) => {
    await sheet.getByRole("heading", { name: title }).waitFor();
    // Keys go to whatever has the focus, so the title alone isn't enough to start typing.
    await page.getByLabel(title, { exact: true }).and(page.locator(":focus")).waitFor();
    await page.keyboard.type(pin);
  };

  // Without a PIN there is no lock.
  const lock = page.getByRole("switch", { name: "Require unlock" });
  await lock.click();
  await sheet.getByRole("heading", { name: "Choose a Velmura PIN" }).waitFor();
  await page.keyboard.press("Escape");
  await gone(sheet);
  expect(await lock.isChecked()).toBe(false);

  await lock.click();
  await type("Choose a Velmura PIN", "123456");
  await sheet.getByText("That PIN is too easy to guess. Choose another.").waitFor();
  await type("Choose a Velmura PIN", "314159");
  // A mismatch repeats the second question alone. The flow still holds 314159 as the first entry,
  // so typing that once more completes it.
  await type("Enter it again", "271828");
  await sheet.getByText("The two didn’t match. Try again.").waitFor();
  await type("Enter it again", "314159");
  await page.getByText("Saved.").waitFor();
  await page.getByRole("button", { name: "Lock now" }).waitFor();

  await open("Change the PIN");
  await sheet.getByRole("button", { name: "Velmura PIN" }).click();
  // 271828 is refused here because 314159 is still the PIN. Two steps later it becomes the new
  // one.
  await type("Your Velmura PIN", "271828");
  await sheet.getByText("That PIN doesn’t match.").waitFor();
  await type("Your Velmura PIN", "314159");
  await type("Choose a new Velmura PIN", "271828");
  await type("Enter it again", "271828");
  await answers.getByText("true").waitFor();

  // The wrong phrase ends its flow with false, so the button is pressed again before the right one
  // is tried.
  for (const typed of ["legal winner thank year", words]) {
    await open("Change the PIN");
    await sheet.getByRole("button", { name: "Recovery phrase" }).click();
    await sheet.getByPlaceholder("word word word").fill(typed);
    await sheet.getByRole("button", { name: "Confirm" }).click();
    if (typed !== words) await page.getByText("That phrase doesn’t match this identity.").waitFor();
  }
  for (const title of ["Choose a new Velmura PIN", "Enter it again"]) await type(title, "161803");
  // One answer for each press of the button: changed with the PIN, refused for the phrase, changed
  // with the right words. The first choice came from the switch and isn't among them.
  await answers.getByText("true, false, true").waitFor();
  expect(await page.evaluate(() => window.velmura?.app.appLock.verifyAppPin("161803"))).toBe(true);
});
