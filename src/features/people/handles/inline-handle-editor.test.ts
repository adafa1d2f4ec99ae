/*
 * Takes the second of the kit's editors, the one that starts with "ann", through a text that is
 * too long, a refusal, Escape and an accepted change, by keyboard after the first click.
 */
import { expect, test } from "vitest";
import { openWindow } from "#test/window.ts";

test("a :Handle is changed where it stands, and stays as it was until it is accepted", {
  timeout: 90_000,
}, async () => {
  const { page } = await openWindow("/kit?only=handles/");
  const editors = page.getByRole("region", { name: "HandleEditors" });
  const field = editors.getByTestId("handle-field");
  await editors.getByTestId("handle-edit").last().click();
  await field.and(page.locator(":focus")).waitFor();
  // Typing goes on behind "ann", so 18 of these characters fit before the field's limit of 21.
  await page.keyboard.type("abell_the_second_of_all");
  expect(await field.inputValue()).toBe("annabell_the_second_o");

  await field.fill("an");
  await page.keyboard.press("Enter");
  await editors.getByText("A :Handle has at least 3 characters.").waitFor();
  await page.keyboard.press("Escape");
  expect(await editors.getByTestId("handle-name").last().textContent()).toBe(":ann");

  // Escape gave the focus back to the pencil, so Enter opens the field again.
  await page.keyboard.press("Enter");
  expect(await field.inputValue()).toBe("ann");
  await page.keyboard.type("a");
  await page.keyboard.press("Enter");
  await field.waitFor({ state: "detached" });
  expect(await editors.getByTestId("handle-name").last().textContent()).toBe(":anna");
});
