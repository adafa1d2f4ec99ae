/*
 * Checks in a real window that clicks on buttons leave the cursor in the field where the user
 * writes. Both tests open the same page, with dialogs and a search field. The first goes through
 * clicks, Tab, a label and the wheel in one sequence, where each step needs the cursor and the
 * text that the last one left. The second has a dialog open while nobody asks for it.
 */
import { expect, test } from "vitest";
import { gone, openWindow } from "#test/window.ts";

test("a click leaves the cursor in its field, marks nothing in what it opens, and Tab goes on from there", {
  timeout: 90_000,
}, async () => {
  const { page } = await openWindow("/kit?only=over/dialogs/dialogs,search-field");
  const { keyboard } = page;
  const focused = page.locator(":focus");
  const field = page.getByRole("searchbox");
  const dialog = page.getByRole("dialog");
  const confirm = page.getByRole("button", { name: "Confirm", exact: true });
  await field.click();
  await keyboard.type("two");

  await confirm.click();
  await dialog.getByRole("button", { name: "Speak German" }).and(focused).waitFor();
  // The dialog has moved the cursor to a button, but after a click with the mouse it must not be
  // marked as if the keyboard had led there.
  expect(await dialog.locator(":focus-visible").count()).toBe(0);
  await keyboard.press("Escape");
  await gone(dialog);
  // Goes on from the clicked "Confirm" to the button behind it, although the cursor itself is in
  // the field.
  await keyboard.press("Tab");
  await page.getByRole("button", { name: "Confirm the worst" }).and(focused).waitFor();

  await field.click();
  // Clicks the text of a label, for which the browser would by itself move the cursor to the box.
  await page.getByText("dark", { exact: true }).click();
  expect(await page.getByRole("radio", { name: "dark" }).isChecked()).toBe(true);
  await confirm.click();
  await dialog.getByRole("button", { name: "Cancel" }).click();
  await gone(dialog);
  // Typed without another click on the field, so "two words" comes about only if the cursor has
  // returned there.
  await keyboard.type(" words");
  expect(await field.inputValue()).toBe("two words");
  // The wheel is pressed to scroll, which the browser does only where nobody prevents it.
  const isLeftToBrowser = page.evaluate(
    () =>
      new Promise((tell) => window.addEventListener("mousedown", (press) => tell(!press.defaultPrevented))),
  );
  await confirm.click({ button: "middle" });
  expect(await isLeftToBrowser).toBe(true);
  // After the wheel the cursor comes back a frame later, so this waits for it before typing.
  await field.and(focused).waitFor();
  await keyboard.type("!");
  // Whoever has written since goes on from the field.
  await keyboard.press("Tab");
  await page.getByTestId("search-clear").and(focused).waitFor();
});

test("a question that comes unasked isn't answered by whoever begins to write", {
  timeout: 90_000,
}, async () => {
  const { page } = await openWindow("/kit?only=over/dialogs/dialogs,search-field");
  const dialog = page.getByRole("dialog");
  await page.getByRole("searchbox").click();
  // A script clicks after 1.6 seconds, so that the dialog opens without any press of the user just
  // before it.
  await page
    .getByRole("button", { name: "Confirm", exact: true })
    .evaluate((button: HTMLElement) => void setTimeout(() => button.click(), 1600));
  await dialog.waitFor();
  // The space in it would press a button that has the cursor, and so answer the question.
  await page.keyboard.type("I am");
  await page.keyboard.press("Escape");
  await gone(dialog);
  expect(await page.getByRole("status").allTextContents()).not.toContain("true");
});
