/*
 * Tests the contact page from its rows up to the finished window. The first test asks contactRows
 * directly which keys each kind of chat gets. The other two use a window and a befriended phone,
 * and check on both sides that settings, pictures and replies arrive. What crosses between the two
 * is polled, as it takes a while to get there.
 */
import { expect, test } from "vitest";
import type { Contact } from "#records/conversation.ts";
import { accessibilityFaults } from "#test/accessibility.ts";
import { inChat, inWindow } from "#test/at-home.ts";
import { phones } from "#test/phone.ts";
import { sample, samplePath } from "#test/samples.ts";
import { gone } from "#test/window.ts";
import { contactRows } from "./contact-rows.ts";

test("the page offers nothing that can't be done with that kind of chat", async () => {
  const [{ app }] = await phones(1, { registered: true });
  // The given fields override the defaults, and the three groups of rows are joined in the order
  // of the page.
  const keysOf = (contact: Partial<Contact>) => {
    const chat = app.conversations.create({
      id: "c1",
      nickname: "Bea",
      handle: "",
      online: false,
      ...contact,
    });
    const { actions, settings, dangers } = contactRows(app, chat);
    return [...actions, ...settings, ...dangers].map(({ key }) => key);
  };
  const ofPeople = ["call_audio", "protect", "chat_bg", "delete_edit", "gallery", "presence", "block"];
  expect(keysOf({ accountId: "bea" })).toEqual(expect.arrayContaining(ofPeople));
  // This list is compared exactly, so a row added for this kind of chat fails here; for the
  // ordinary contact above, further rows are allowed.
  expect(keysOf({ id: "f:1" })).toEqual(["data", "search", "star", "rename", "clear", "delete"]);
  const official = keysOf({ id: "c2", accountId: app.program.build.official.accountId });
  expect(official).toEqual(expect.arrayContaining(["star", "disappear", "mute", "clear"]));
  // Checks the opposite: none of the rows for people, nor rename or delete, may turn up for the
  // official account.
  expect(official.filter((key) => [...ofPeople, "rename", "delete"].includes(key))).toEqual([]);
});

test("a friend's page shows them online, and leads to their settings and their picture", {
  timeout: 90_000,
}, async () => {
  const { friend, page } = await inChat({ width: 1280, height: 800 });
  const contactPage = page.getByTestId("contact-page");
  const viewer = page.getByRole("dialog", { name: "Profile photo" });
  // Every choice closes the page, so the previous one has to be gone before the header is pressed
  // again; otherwise a later step could find the old page.
  const openPage = async () => {
    await gone(contactPage);
    await page.getByTestId("chat-header-name").press("Enter");
  };
  await friend.app.avatars.setMyAvatar(sample("photo.jpg"));
  // The friend's picture has to reach this window before the viewer can show it.
  await page.getByTestId("chat-header-avatar").locator("img").waitFor();

  await openPage();
  await contactPage.getByText("Online", { exact: true }).waitFor();
  await expect.poll(() => accessibilityFaults(page)).toEqual([]);
  await page.getByTestId("profile-row-presence").click();
  await page.getByRole("switch", { name: "Show my last seen" }).click();
  await page.getByText("They never learn when you were last here.").waitFor();
  await page.keyboard.press("Escape");
  await gone(page.getByRole("switch", { name: "Show my last seen" }));

  await openPage();
  // The row's subtitle reflects the switch that was just turned off.
  await contactPage.getByText("Online shown · last seen hidden").waitFor();
  await contactPage.getByRole("button", { name: "Profile photo" }).click();
  await viewer.getByRole("button", { name: "👍" }).click();
  await page.getByTestId("quote-thumb-avatar").locator("img").waitFor();
  // A reaction to the photo arrives as an ordinary message that quotes it, with the friend's own
  // account id after "pfp:".
  const quoteOfOwn = {
    text: "👍",
    replyToText: "Profile photo",
    replyToWire: `pfp:${friend.app.relayAccountId}`,
  };
  await expect.poll(() => friend.chat.messages.at(-1)).toMatchObject(quoteOfOwn);
  // Opening the photo was also reported to the friend, who counts one viewer.
  await expect.poll(() => friend.app.avatars.pfpViews.size).toBe(1);

  // Nothing would reach somebody who is blocked.
  await gone(viewer);
  // The block is set inside the window's own app, without going through the menus.
  await inWindow(page, ({ blocks }, id) => blocks.setBlocked(id, true), friend.app.relayAccountId ?? "");
  await page.getByTestId("chat-header-avatar").click();
  await viewer.locator("img").waitFor();
  // The picture was awaited first, so the missing button is not just one that hasn't been drawn
  // yet.
  expect(await viewer.getByRole("button", { name: "Reply to photo" }).count()).toBe(0);
});

test("the user's picture goes from a file to a friend, and the settings say who has seen it", {
  timeout: 90_000,
}, async () => {
  const { friend, page } = await inChat({ width: 1280, height: 800 });
  const openSheet = async () => {
    await page.getByTestId("chats-header-avatar").click();
    await page.getByRole("menuitem", { name: "Set avatar" }).click();
  };
  await openSheet();
  // The wait begins before the click and is only awaited after it, so the file chooser can't open
  // unnoticed.
  const chooser = page.waitForEvent("filechooser");
  await page.getByRole("button", { name: "Choose photo" }).click();
  await (await chooser).setFiles(samplePath("photo.jpg"));
  await page.getByRole("button", { name: "Use photo" }).click();
  await page.getByTestId("chats-header-avatar").locator("img").waitFor();
  await expect.poll(() => friend.app.avatars.pathOf(friend.chat)).toBeDefined();

  // The friend's app sends the notice directly, in place of somebody opening the picture on that
  // side.
  friend.app.avatars.notifyAvatarViewed(friend.chat);
  await openSheet();
  await page.getByRole("button", { name: "Seen by 1 contact" }).click();
  await page.getByRole("dialog", { name: "Seen by" }).getByText(":Bea").waitFor();
});
