/*
 * Walks through the Data tab in a real page, with three photos from two people. Each step builds
 * on what the one before left, so the expected counts only hold in this order.
 */
import { expect, test } from "vitest";
import { noForward, noSave } from "#records/message.ts";
import { accessibilityFaults } from "#test/accessibility.ts";
import { friendOf, inChat } from "#test/at-home.ts";
import { mediaFrom } from "#test/show-media.ts";
import { UserHome } from "#test/user-home.ts";
import { gone } from "#test/window.ts";

/**
 * For what takes its time, such as photos that are still arriving.
 */
const patient = { timeout: 30_000 };

test("the Data tab lists, exports and deletes what came, and offers it to another chat", {
  timeout: 180_000,
}, async () => {
  const home = await inChat({ width: 1280, height: 760 });
  const { friend, page, velmura } = home;
  const cem = await friendOf(home, "Cem");
  const button = (name: string) => page.getByRole("button", { name, exact: true });
  const tiles = page.getByRole("list", { name: "Media" }).locator("[data-testid^=media-]");
  const shows = (count: number) => expect.poll(() => tiles.count(), patient).toBe(count);
  // Waits until the menu is gone, so that it can't catch the next click.
  async function choose(menu: string, entry: string): Promise<void> {
    await button(menu).click();
    await page.getByRole("menu").getByText(entry, { exact: true }).click();
    await gone(page.getByRole("menu"));
  }
  await mediaFrom(friend).photo({ caption: "the sea" });
  await mediaFrom(friend).photo({ perms: noSave | noForward });
  await mediaFrom(cem).photo();

  // Attaching: what may not be forwarded isn't offered.
  await page.getByTestId("attach-Media").click();
  await page.getByTestId("pick-from-data").click();
  // Three photos came, but the one with `noForward` is left out.
  await shows(2);
  // The search ignores case: "SEA" finds the caption "the sea".
  await page.getByRole("searchbox", { name: "Search name" }).fill("SEA");
  await shows(1);
  await page.locator("[data-testid^=data-pick-]").click();
  await page.getByTestId("data-picker-attach").click();
  await page.getByRole("dialog").getByRole("button", { name: "Send" }).click();
  await friend.app.until(() => friend.chat.messages.some(({ mediaPath, mine }) => !mine && mediaPath));

  // From the chat's menu, the tab has this chat alone.
  await button("Chat menu").click();
  await page.getByRole("menuitem", { name: "Data" }).click();
  // Two received from this friend and the one just sent. Cem's isn't counted.
  await shows(3);
  expect(await accessibilityFaults(page, "main:has([data-testid=data-scope-line])")).toEqual([]);
  await choose("Filter", "Received Media");
  await shows(2);
  const user = new UserHome(velmura);
  await user.picks("Out");
  await page
    .getByRole("button", { name: /^Select all/ })
    .first()
    .click();
  await choose("Quick actions", "Export Selected");
  // Both received photos were selected, but the one with `noSave` isn't exported.
  await expect.poll(() => user.saved(), patient).toEqual(["Out/photo.jpg"]);
  // This button is hidden while items are selected, so its return shows that the export ended the
  // selection.
  await page.getByTestId("data-back-to-chat").waitFor();

  // The menu key picks, and the cursor stays on the item.
  await tiles.first().getByRole("button").press("Shift+F10");
  await page.getByText("1 selected").waitFor();
  await page.locator("[data-testid^=data-pick-]:focus").waitFor();
  await choose("Quick actions", "Delete Selected");
  await button("Delete").click();
  await shows(1);

  await page.getByTestId("data-scope-reset").click();
  await button("Confirm").click();
  // The photo left in this chat, and Cem's.
  await shows(2);
  await choose("Sort", "By :Handles");
  await page.getByRole("list", { name: "Media" }).getByRole("heading", { name: "Cem" }).waitFor();
  await shows(2);
  await tiles.last().getByRole("button").click();
  // The last tile opens as the second of two, so the viewer follows the list.
  await page.getByText("2/2", { exact: true }).waitFor();
});
