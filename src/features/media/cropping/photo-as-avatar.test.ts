import { expect, test } from "vitest";
import type { Message } from "#records/message.ts";
import { inChat, inWindow } from "#test/at-home.ts";
import { mediaFrom } from "#test/show-media.ts";
import { canUseAsAvatar } from "./photo-as-avatar.tsx";

test("a photo that its sender wants kept in the chat isn't offered as an avatar", () => {
  const photo = { mediaKind: "image", mediaPath: "photo.enc", perms: 0 } as Message;
  const limits = [{}, { perms: 1 }, { perms: 2 }, { viewOnce: true }];
  expect(limits.map((limit) => canUseAsAvatar({ ...photo, ...limit }))).toEqual([true, false, false, false]);
});

test("a photo becomes the user's picture, or that of a group which they run", {
  timeout: 120_000,
}, async () => {
  const { friend, page } = await inChat();
  const button = (name: string | RegExp) => page.getByRole("dialog").last().getByRole("button", { name });
  await inWindow(
    page,
    async ({ groups }, member) => void (await groups.admin.createGroup("Sailors", [member])),
    friend.app.relayAccountId ?? "",
  );
  await mediaFrom(friend).photo();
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
  await button(/Sailors/).click();
  await button("Use photo").click();
  await page.getByText("Group photo updated").waitFor();
  const haveOne = await inWindow(page, ({ avatars, conversations, relayAccountId }) =>
    [relayAccountId, conversations.all.find(({ group }) => group)].map((who) => Boolean(avatars.pathOf(who))),
  );
  expect(haveOne).toEqual([true, true]);
});
