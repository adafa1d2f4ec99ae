/*
 * Walks through the life of a notebook in a running window: filing a received message, refusing a
 * taken name, searching, pinning, exporting and deleting. The steps build on each other, so the
 * filed message and the search text of early steps are still needed at the end.
 */
import { expect, test } from "vitest";
import { accessibilityFaults } from "#test/accessibility.ts";
import { inChat, inWindow } from "#test/at-home.ts";
import { UserHome } from "#test/user-home.ts";
import { gone } from "#test/window.ts";

test("a message is filed into a new notebook, which is searched, exported and deleted", {
  timeout: 180_000,
}, async () => {
  const { friend, page, velmura } = await inChat({ width: 1280, height: 800 });
  const press = (name: string) => page.getByRole("button", { name, exact: true }).click();
  friend.say("Bring the tent");
  const message = page.getByTestId("message-list").getByText("Bring the tent").first();
  await message.click({ button: "right" });
  await press("Reruv");
  await page.getByText("No Focuses yet — create one below.").waitFor();
  await press("Create new Reruv");
  await page.getByRole("textbox", { name: "New Reruv" }).fill("Trip");
  await page.keyboard.press("Enter");
  await page.getByText("Added to Reruv").waitFor();
  await message.click({ button: "right" });
  await press("Delete for me");
  // The warning is there because the message has just been filed. Cancelling keeps the source,
  // without which the entry would go too.
  await page.getByText("What you filed from this in a Reruv is removed too.").waitFor();
  await press("Cancel");

  await press("View");
  await page.getByTestId("view-focus").click();
  await page.getByTestId("focus-add").click();
  const name = page.getByTestId("new-focus-name");
  // Differs from "Trip" in case and by a trailing space, and still counts as taken.
  await name.fill("trip ");
  await name.press("Enter");
  await page.getByText("You already have a Reruv called trip.").waitFor();
  await name.fill("Health");
  await name.press("Enter");
  await gone(name);

  const list = page.getByTestId("chats-focus-view");
  await list.getByText("No messages yet").waitFor();
  // No notebook is named like this, so "Trip" can be listed only for the entry that the history
  // finds.
  await page.getByPlaceholder("Search anything").fill("tent");
  await gone(list.getByText("No messages yet"));
  const row = list.getByRole("button", { name: /Trip.*Bring the tent.*1 message/ });
  await row.click();
  await page.getByTestId("message-list").getByText(":Bea").waitFor();
  expect(await accessibilityFaults(page, '[data-testid="chats-focus-view"]')).toEqual([]);
  // Pins through the app's own objects; the window has to show the pin by itself.
  await inWindow(page, async ({ conversations, messagePins }) => {
    const notebook = conversations.all.find(({ contact }) => contact.nickname === "Trip");
    const [entry] = notebook?.messages ?? [];
    if (notebook && entry) await messagePins.togglePin(notebook, entry);
  });
  await page.getByRole("button", { name: "Pinned message Bring the tent" }).click();
  await page
    .getByRole("dialog")
    .getByText(/^:Bea · /)
    .waitFor();
  await page.keyboard.press("Escape");

  await row.click({ button: "right" });
  const user = new UserHome(velmura);
  await user.picks("Out");
  await press("Export Reruv");
  await expect.poll(() => user.saved(), { timeout: 30_000 }).toEqual(["Out/Trip.txt"]);
  await row.click({ button: "right" });
  await press("Delete Reruv");
  await press("Delete");
  // The search for "tent" still stands, so the remaining "Health" isn't listed either.
  await list.getByText("No Reruv matches that").waitFor();
});
