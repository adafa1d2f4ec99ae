/*
 * Drives a chat page through two shortages of disk space, one for a single film and one for the
 * whole disk, and checks that the button shown for each leads to the same Data heading.
 */
import { test } from "vitest";
import { noLimit } from "#net/channel/relay-item.ts";
import { inChat, inWindow } from "#test/at-home.ts";
import { noise, uploadedInParts } from "#test/media.ts";

test("a film without room, and a full disk, lead to where files are deleted", {
  timeout: 120_000,
}, async () => {
  const { friend, page, velmura } = await inChat({ width: 400, height: 800 });
  const user = await inWindow(page, ({ relayAccountId = "" }) => relayAccountId);
  const film = await uploadedInParts(friend, noise(99));
  const dataTab = page.getByRole("heading", { name: "Data" });
  // Set before the film is sent, so that its download already lacks room when the message arrives.
  velmura.disk.leave(0);
  await friend.app.outgoing.sendOnce(
    user,
    { mid: "film", media: { kind: "video", ...film } },
    { late: noLimit },
  );
  await page.getByRole("button", { name: "No room" }).click();
  await dataTab.waitFor();

  velmura.disk.fill();
  await friend.say("Did you like it?");
  await page.getByRole("button", { name: "Chats" }).click();
  await page.getByRole("heading", { name: "The disk is full" }).waitFor();
  await page.getByRole("button", { name: "Make room" }).click();
  await dataTab.waitFor();
});
