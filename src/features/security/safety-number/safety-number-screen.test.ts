/*
 * Compares the number on one user's page with the one that the friend's app computes, then marks
 * it as verified through the button. Both sides must hold the other's post-quantum signing key
 * before the number is read, since it changes with that key and the two could differ for a moment.
 */
import { expect, test } from "vitest";
import { inChat, inWindow } from "#test/at-home.ts";

test("two friends see the same 60 digits, and one marks them as compared", { timeout: 90_000 }, async () => {
  const { friend, page } = await inChat();
  const user = friend.chat.contact.accountId ?? "";
  const peer = friend.app.relayAccountId ?? "";
  // The number changes once more when they learn each other's post-quantum keys, soon after they have met.
  await expect.poll(() => friend.app.peerKeys.peerPqSigningKeys.has(user)).toBe(true);
  await page.waitForFunction((peer) => window.velmura?.app.peerKeys.peerPqSigningKeys.has(peer), peer);
  await page.getByTestId("chat-header-name").click();
  await page.getByRole("button", { name: "Verify safety number" }).click();
  const shown = await page.getByTestId("safety-number").textContent();
  const theirs = await friend.app.peerKeys.computeSafetyNumber(user);
  // The page shows the digits in groups, so the white space is taken out before comparing.
  expect([shown?.replace(/\s/g, ""), theirs?.length]).toEqual([theirs, 60]);

  await page.getByRole("button", { name: "Mark as verified" }).click();
  await page.getByText("You marked this conversation verified.").waitFor();
  expect(await inWindow(page, ({ peerKeys }, peer) => peerKeys.isVerified(peer), peer)).toBe(true);
});
