/*
 * Answers the questions with the keyboard and with the keys on the page, and reads the replies
 * from the exhibit's status.
 */
import { expect, test } from "vitest";
import { openWindow } from "#test/window.ts";

test("a PIN is asked for, chosen twice, locked after wrong ones and given up", {
  timeout: 120_000,
}, async () => {
  const { page } = await openWindow("/kit?only=pin/");
  const exhibit = page.getByRole("region", { name: "PinQuestions" });
  const answers = exhibit.getByRole("status");
  const ask = (name: string) => exhibit.getByRole("button", { name, exact: true }).click();
  const type = async (text: string) => {
    await page.getByTestId("pin-field").and(page.locator(":focus")).waitFor();
    await page.keyboard.type(text);
  };

  await ask("To restore");
  await page.getByText("3 tries left").waitFor();
  // The x is dropped, which leaves 314. The keys then make 3141, 31410, 3141 again after
  // Backspace, 31415 and 314159.
  await type("31x4");
  for (const key of ["1", "0", "Backspace", "5", "9"]) {
    await page.getByRole("button", { name: key, exact: true }).click();
  }
  await answers.getByText('{"pin":"314159"}').waitFor();

  await ask("A new PIN");
  await type("123456");
  await page.getByText("That PIN is too easy to guess. Choose another.").waitFor();
  await type("314159");
  await page.getByRole("heading", { name: "Enter it again" }).waitFor();
  // Unlike in the sheets of the PIN flows, a mismatch here forgets the first entry too, and the
  // title goes back to the first question.
  await type("271828");
  await page.getByText("The two didn’t match. Choose it again.").waitFor();
  await page.getByRole("heading", { name: "Choose a new Velmura PIN" }).waitFor();
  await page.keyboard.press("Escape");

  await ask("To sign in again");
  await page.getByText("Too many wrong PINs. Try again in 1:").waitFor();
  // A locked pad ignores what is typed, so no second PIN turns up among the answers below.
  await type("314159");
  await page.getByRole("button", { name: "Forgot PIN?" }).click();
  await page.getByRole("button", { name: "Start a 7-day reset" }).click();
  await answers.getByText("forgot").waitFor();
  expect(await answers.textContent()).toBe('{"pin":"314159"}, "forgot"');
});
