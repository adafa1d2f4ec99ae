/*
 * Tests the rule for which photos may become an avatar, then the whole way through the viewer's
 * menu. A friend sends a photo, and the user makes it their own picture, a group's and a flash.
 * The avatars are looked up in the user's app, the flash in the friend's.
 */
import { expect, test } from "vitest";
import type { StoryItem } from "#features/flashes/story-item.ts";
import { readPictureHeader } from "#records/media/picture-header.ts";
import type { Message } from "#records/message.ts";
import { inChat, inWindow } from "#test/at-home.ts";
import { sample } from "#test/samples.ts";
import { mediaFrom } from "#test/show-media.ts";
import { canUseAsAvatar } from "./photo-as-avatar.tsx";

test("a photo that its sender wants kept in the chat isn't offered as an avatar", () => {
  const photo = { mediaKind: "image", mediaPath: "photo.enc", perms: 0 } as Message;
  // Each limit is laid over a photo that has none, so each refusal comes from that limit alone.
  const limits = [{}, { perms: 1 }, { perms: 2 }, { viewOnce: true }];
  expect(limits.map((limit) => canUseAsAvatar({ ...photo, ...limit }))).toEqual([true, false, false, false]);
});

test("a photo becomes the user's picture, that of a group which they run, or a Vazad without its place", {
  timeout: 120_000,
}, async () => {
  const { friend, page } = await inChat();
  const button = (name: string | RegExp) => page.getByRole("dialog").last().getByRole("button", { name });
  // The group must exist before the menu opens, which has "Group Avatar" only for somebody who is
  // an admin of a group.
  await inWindow(
    page,
    async ({ groups }, member) => void (await groups.admin.createGroup("Sailors", [member])),
    friend.app.relayAccountId ?? "",
  );
  // A forwarded photo is still as its sender's phone has made it.
  await mediaFrom(friend).photo({ bytes: sample("from-camera.jpg"), fwdHops: 1 });
  // The photo arrives in its own time, and the button that opens it is found by the message's id.
  const id = await inWindow(page, async (app) => {
    const found = () =>
      app.conversations.all.flatMap(({ messages }) => messages).find((one) => one.mediaPath);
    await app.until(() => found() !== undefined);
    return found()?.id;
  });
  await page.getByTestId(`media-${id}`).getByRole("button").click();

  await button("Set as avatar").click();
  await page.getByRole("menuitem", { name: "My Avatar" }).click();
  await button("Use photo").click();
  await page.getByText("Profile picture updated").waitFor();

  await button("Set as avatar").click();
  await page.getByRole("menuitem", { name: "Group Avatar" }).click();
  // The viewer wasn't opened from this group's chat, so the sheet asks which group is meant.
  await button(/Sailors/).click();
  await button("Use photo").click();
  await page.getByText("Group photo updated").waitFor();
  const haveOne = await inWindow(page, ({ avatars, conversations, relayAccountId }) =>
    [relayAccountId, conversations.all.find(({ group }) => group)].map((who) => Boolean(avatars.pathOf(who))),
  );
  expect(haveOne).toEqual([true, true]);

  await button("Set as avatar").click();
  await page.getByRole("menuitem", { name: "Vazad it" }).click();
  await page.getByText("Flashed", { exact: true }).waitFor();
  const { list, media } = friend.app.flashes;
  const seen = () => list.storiesOf(friend.chat.contact.accountId ?? "");
  await expect.poll(seen, { timeout: 30_000 }).toHaveLength(1);
  const vazad = await media.fetchStoryImage(seen()[0] as StoryItem);
  expect(Buffer.from(vazad ?? []).includes("Taken at home")).toBe(false);
  // A story that couldn't be fetched would pass the line above as an empty buffer. It fails here.
  expect(vazad && readPictureHeader(vazad)).toEqual({ type: "image/jpeg", width: 1536, height: 2048 });
});
