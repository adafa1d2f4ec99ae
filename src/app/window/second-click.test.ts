import { expect, test } from "vitest";
import { atHome, inWindow } from "#test/at-home.ts";
import { goToSettings, settingsRow } from "#test/in-settings.ts";

test("the second half of a double click, and a key that is held down, hit nothing that has just come", {
  timeout: 120_000,
}, async () => {
  const { page } = await atHome({ width: 900, height: 700 });
  await goToSettings(page);
  const depth = () => inWindow(page, ({ pages }) => pages.depth);
  const root = await depth();

  // Late enough that the next page is there, and early enough for the browser to count two.
  await settingsRow(page, "Privacy").dblclick({ delay: 150 });
  await page.getByRole("heading", { name: "Privacy" }).waitFor();
  expect(await depth()).toBe(root + 1);
  await page.getByRole("button", { name: "Back" }).last().dblclick({ delay: 150 });
  await expect.poll(depth).toBe(root - 1);

  await goToSettings(page);
  await settingsRow(page, "Privacy").focus();
  for (let count = 0; count < 8; count++) await page.keyboard.down("Enter");
  await page.keyboard.up("Enter");
  await page.getByRole("heading", { name: "Privacy" }).waitFor();
  expect(await depth()).toBe(root + 1);
});
