/*
 * Checks dialogs as a user meets them, by pointer, keyboard and browser history. The first test
 * leaves the same question in six ways and compares all the answers at the end. The second stacks
 * a question on a sheet and follows the focus in, around and back out.
 */
import { expect, test } from "vitest";
import { gone, openWindow } from "#test/window.ts";

test("only its own button says yes to a question, and whoever asked always gets an answer", {
  timeout: 90_000,
}, async () => {
  const { page } = await openWindow("/kit?only=over/");
  const dialogs = page.getByRole("region", { name: "Dialogs", exact: true });
  const dialog = page.getByRole("dialog");
  // The order matters: the answers are compared in the order in which these run, and only
  // `confirm` may give true.
  const leave = {
    confirm: () => dialog.getByRole("button", { name: "Speak German" }).click(),
    cancel: () => dialog.getByRole("button", { name: "Cancel" }).click(),
    escape: () => page.keyboard.press("Escape"),
    // A point on the barrier, beside the dialog.
    outside: () => page.mouse.click(20, 500),
    back: () => page.goBack(),
    "another account": () => page.evaluate(() => window.velmura?.restart()),
  };
  for (const way of Object.values(leave)) {
    await dialogs.getByRole("button", { name: "Confirm", exact: true }).click();
    await dialog.waitFor();
    // The browser is told of the dialog only once it has left the last one behind.
    await page.waitForFunction(() => history.state?.depth === 1);
    await way();
    await gone(dialog);
  }
  // Six answers for six ways. If one way left the promise open, its answer would be missing from
  // this text.
  expect(await dialogs.getByRole("status").textContent()).toBe("true, false, false, false, false, false");
});

test("the keyboard stays in what lies on top, and comes back to where it was", {
  timeout: 90_000,
}, async () => {
  const { page } = await openWindow("/kit?only=over/");
  // Polled, as the focus moves only after the dialog has been drawn or removed.
  const focused = (text: string) =>
    expect.poll(() => page.evaluate(() => document.activeElement?.textContent)).toBe(text);
  const press = async (...keys: string[]) => {
    for (const key of keys) await page.keyboard.press(key);
  };
  const opened = (count: number) => expect.poll(() => page.getByRole("dialog").count()).toBe(count);

  await page.getByRole("region", { name: "Sheets", exact: true }).getByRole("button").first().focus();
  await press("Enter");
  await opened(1);
  // Only so it is read out by its name.
  await page.getByRole("dialog", { name: "A sheet" }).and(page.locator(":focus")).waitFor();
  // The two Tabs lead to the button "A question", which opens a dialog above the sheet.
  await press("Tab", "Tab", "Enter");
  await opened(2);
  await focused("It is");
  // Goes to the next button of the dialog, not to anything in the sheet below.
  await press("Tab");
  await focused("Cancel");
  // Escape closes only what is on top, and the focus returns to the button that opened it. The
  // same holds for the sheet after it.
  await press("Escape");
  await opened(1);
  await focused("A question");
  await press("Escape");
  await opened(0);
  await focused("A sheet");

  // What can't be undone isn't done by a key that was pressed once too often.
  await page.getByRole("button", { name: "Confirm the worst" }).focus();
  await press("Enter");
  await opened(1);
  // The dangerous action is the last in `actions` and so the first button drawn. For it the dialog
  // focuses the last button instead, so a second Enter would cancel.
  await focused("Cancel");
});
