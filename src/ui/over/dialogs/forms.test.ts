/*
 * Checks that forms keep what was typed until it is accepted, and that shown text is copied only
 * where that is allowed. The first test takes a name, a form and a recovery code through refusals
 * to acceptance, and reads the results from one status line that grows with each. The second edits
 * and copies a text, then tries the copying keys on one that has to stay where it is.
 */
import { expect, test } from "vitest";
import { holdTimers } from "#test/at-home.ts";
import { openWindow, pressSingly } from "#test/window.ts";
import { snackLasts } from "../notices/snacks.ts";

test("a form stays until it is accepted, whatever goes wrong", { timeout: 90_000 }, async () => {
  const { page } = await openWindow("/kit?only=over/");
  const forms = page.getByRole("region", { name: "Forms", exact: true });
  const sheet = page.getByRole("dialog");
  const open = (name: string) => forms.getByRole("button", { name, exact: true }).click();
  // Waits until the dialog has left the document. `first` keeps the locator from failing if it
  // matches more than one.
  const gone = () => sheet.first().waitFor({ state: "detached" });

  await open("A name");
  const name = sheet.getByRole("textbox");
  // Spaces alone count as nothing, so the prompt refuses them and stays.
  await name.fill("  ");
  await page.keyboard.press("Enter");
  await sheet.getByText("Nothing to save yet.").waitFor();
  await name.fill("Bob");
  await page.keyboard.press("Enter");
  await sheet.getByText("That name is taken.").waitFor();
  await name.fill(" Eve ");
  await page.keyboard.press("Enter");
  await gone();
  // " Eve " was typed, so the spaces around a name are dropped before it is given back.
  expect(await forms.getByRole("status").textContent()).toBe("Eve");

  await holdTimers(page, snackLasts);
  await open("A form");
  await sheet.getByRole("textbox", { name: "Who" }).and(page.locator(":focus")).waitFor();
  for (let count = 1; count <= 2; count++) await pressSingly(page, "Enter");
  // With "Who" empty, `submit` throws. The sheet has to outlive that, because the next step types
  // into the same field.
  await page.getByRole("alert").getByText("Something went wrong. Try again.").waitFor();
  await sheet.getByRole("textbox", { name: "Who" }).fill("Ada");
  // Resizes the window to narrow and back to wide while the form is filled in. "Ada" has to
  // survive it: if the field were emptied, `submit` would throw again and the sheet would stay.
  for (const width of [390, 900]) await page.setViewportSize({ width, height: 640 });
  await sheet.getByRole("button", { name: "Invite" }).click();
  await gone();
  expect(await forms.getByRole("status").textContent()).toBe("Eve, true");

  await page.context().grantPermissions(["clipboard-read", "clipboard-write"]);
  // A clipboard with only a space in it is treated like an empty one.
  await page.evaluate(() => navigator.clipboard.writeText(" "));
  await open("A recovery code");
  await sheet.getByRole("button", { name: "Paste from clipboard" }).click();
  await sheet.getByText("Nothing to paste.").waitFor();
  // Differs from the accepted code below only in the digit of its beginning, and is refused for
  // it.
  await sheet.getByRole("textbox").fill("VLMQ2.AAAA");
  await sheet.getByRole("button", { name: "Continue" }).click();
  await sheet.getByText("That is not a Velmura recovery code.").waitFor();
  // The space and the line break around a pasted code do no harm: the result below is without
  // them.
  await sheet.getByRole("textbox").fill(" VLMQ1.AAAA\n");
  await sheet.getByRole("button", { name: "Continue" }).click();
  await gone();
  expect(await forms.getByRole("status").textContent()).toBe("Eve, true, VLMQ1.AAAA");
});

test("a text can be changed where it is shown, and leaves its place only if it may", {
  timeout: 90_000,
}, async () => {
  const { page } = await openWindow("/kit?only=over/");
  await page.context().grantPermissions(["clipboard-read", "clipboard-write"]);
  const popup = page.getByRole("dialog");
  const press = (name: string) => popup.getByRole("button", { name, exact: true }).click();
  const told = (text: string) => page.getByTestId("notice-panel").getByText(text).waitFor();
  const copied = () => page.evaluate(() => navigator.clipboard.readText());
  // Calls the method of the prototype, and so passes by any `readText` that was set on
  // `navigator.clipboard` itself. What the keys copied is read this way.
  const copiedByKeys = () => page.evaluate(() => Clipboard.prototype.readText.call(navigator.clipboard));

  await page.getByRole("button", { name: "A text", exact: true }).click();
  await holdTimers(page, snackLasts);
  await press("Edit");
  // Saving the empty text fails here. The field has to stay open, since the next step fills it
  // again.
  await popup.getByRole("textbox").fill("");
  await press("Save");
  await told("Something went wrong. Try again.");
  await popup.getByRole("textbox").fill(" as typed ");
  await press("Save");
  await told("Saved");
  await press("Copy");
  await told("Copied");
  // Unlike the name above, this text keeps the spaces around it.
  expect(await copied()).toBe(" as typed ");
  await page.keyboard.press("Escape");
  await popup.first().waitFor({ state: "detached" });

  await page.getByRole("button", { name: "A text that stays here" }).click();
  // `count` doesn't wait, so the popup has to be drawn first, or the check for a missing "Copy"
  // would pass too early.
  await popup.getByRole("button", { name: "Edit" }).waitFor();
  expect(await popup.getByRole("button", { name: "Copy" }).count()).toBe(0);
  await page.keyboard.press("Control+A");
  await page.keyboard.press("Control+C");
  expect(await copiedByKeys()).not.toContain("nobody else");
  // The same again while editing, where the text stands in a field and could also be cut.
  await press("Edit");
  await page.keyboard.press("Control+A");
  await page.keyboard.press("Control+C");
  await page.keyboard.press("Control+X");
  expect(await copiedByKeys()).not.toContain("nobody else");
});
