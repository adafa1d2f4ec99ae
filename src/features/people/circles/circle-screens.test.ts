/*
 * Walks through the life of a circle in a real page: it is made from a chat's menu, gets a second
 * member, filters the chat list and is deleted. The steps build on each other, so their order
 * matters. At the end an export of the contacts is imported again, which shows that both friends
 * outlived the circle.
 */
import { expect, test } from "vitest";
import { accessibilityFaults } from "#test/accessibility.ts";
import { atHome, friendOf } from "#test/at-home.ts";
import { goToSettings, settingsRow } from "#test/in-settings.ts";
import { gone } from "#test/window.ts";

test("a circle is made from a chat, filled, filtered by and deleted, and the chats stay", {
  timeout: 120_000,
}, async () => {
  const home = await atHome({ width: 360, height: 740 });
  const { page } = home;
  const bea = await friendOf(home, "Bea");
  const cy = await friendOf(home, "Cy");
  // Rows carry their subtitle in their accessible name, so those are matched by a pattern on the
  // beginning instead of the full label.
  const press = (name: string | RegExp) => page.getByRole("button", { name, exact: true }).click();

  await page.getByTestId(`chat-${bea.chatId}`).click({ button: "right" });
  await press("Add to circle");
  await press(/^New circle/);
  const field = page.getByRole("textbox", { name: "Circle name" });
  await field.pressSequentially("Friends and more");
  // The field stops at 10 characters: "Friends" is 7, the space is the 8th, and "an" fills it up.
  await expect.poll(() => field.inputValue()).toBe("Friends an");
  await field.fill("Friends");
  await field.press("Enter");
  await page.getByText(":Bea is in Friends").waitFor();

  await press("View");
  await page.getByTestId("view-circles").click();
  // Only Bea is in Friends so far, so Cy's chat has to leave the filtered list.
  await gone(page.getByTestId(`chat-${cy.chatId}`));
  await press("Manage circles");
  await page.getByRole("button", { name: /^Friends :Bea/ }).click();
  await press(/^Add or remove :Handles/);
  await page.getByRole("checkbox", { name: ":Cy" }).check();
  await page.getByText("2 selected").waitFor();
  expect(await accessibilityFaults(page)).toEqual([]);
  await press("Save");

  // Either order of the two names is accepted, as the order of members follows the chats and not
  // their names.
  await page.getByRole("button", { name: /^Friends :(Bea, :Cy|Cy, :Bea)/ }).click();
  await press(/^Delete circle/);
  await page.getByText("The circle goes. The 2 :Handles in it stay").waitFor();
  await press("Delete");
  await page.getByText("No circles yet.").waitFor();
  await press("Back");
  await page.getByTestId("chats-filter-reset").click();
  await page.getByTestId(`chat-${cy.chatId}`).waitFor();

  await goToSettings(page, "Back-Up & Storage");
  // Waiting starts together with the click, so a download that begins at once is not missed.
  const [saved] = await Promise.all([
    page.waitForEvent("download"),
    settingsRow(page, "Export contacts").click(),
  ]);
  const [chooser] = await Promise.all([
    page.waitForEvent("filechooser"),
    settingsRow(page, "Import contacts").click(),
  ]);
  const buffer = Buffer.concat(await (await saved.createReadStream()).toArray());
  await chooser.setFiles({ name: saved.suggestedFilename(), mimeType: "application/json", buffer });
  // Bea and Cy are the two contacts in the file, and both are still here.
  await page.getByText("Nothing new to add — 2 already here or not usable.").waitFor();
});
