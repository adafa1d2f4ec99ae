/*
 * Drives the app's real page through the chat menu: picks a large PNG, then removes it again.
 * After each change it checks the page and also the other side, whose app object the test holds,
 * so its rows and sealed files can be read directly.
 */
import { expect, test, vi } from "vitest";
import { readPictureHeader } from "#records/media/picture-header.ts";
import { inChat, inWindow } from "#test/at-home.ts";
import { png } from "#test/pictures.ts";

const patient = { timeout: 30_000 };

test("a picture that is chosen in the chat's menu shows on both sides, until it is removed", {
  timeout: 120_000,
}, async () => {
  const { friend, page } = await inChat();
  const { media, storage } = friend.app;
  const theirs = () => media.chatPictures.chatPictureOf(friend.chat);
  const openSheet = async () => {
    await page.getByTestId("chat-header-name").click();
    await page.getByTestId("profile-row-chat_bg").click();
  };

  // A picture can only be set while the relay is there.
  await expect.poll(() => inWindow(page, (app) => app.connection.channelJoined), patient).toBe(true);
  await openSheet();
  // The wait starts before the click, or the event could pass unheard.
  const chooser = page.waitForEvent("filechooser");
  await page.getByRole("button", { name: "Choose a picture" }).click();
  await page.getByTestId("pick-from-device").click();
  await (await chooser).setFiles({
    name: "a.png",
    mimeType: "image/png",
    buffer: Buffer.from(png(4000, 3000)),
  });
  await page.getByTestId("chat-picture").waitFor();
  const { key, path } = await vi.waitUntil(theirs, patient);
  const header = readPictureHeader((await storage.readSealed(path, key)) ?? new Uint8Array());
  // The longer side goes from 4000 to 1600, a factor of 0.4, so 3000 becomes 1200.
  expect(header).toEqual({ type: "image/jpeg", width: 1600, height: 1200 });

  await openSheet();
  await page.getByTestId("chat-bg-remove").click();
  await page.getByRole("button", { name: "Remove", exact: true }).click();
  await page.getByTestId("chat-picture").waitFor({ state: "detached" });
  // The peer drops the picture only when the removal has arrived.
  await vi.waitUntil(() => !theirs(), patient);
});
