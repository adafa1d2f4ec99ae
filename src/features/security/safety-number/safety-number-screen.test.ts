import { expect, test } from "vitest";
import { inChat, inWindow } from "#test/at-home.ts";

test("two friends see the same 60 digits, and one marks them as compared", { timeout: 90_000 }, async () => {
  const { friend, page } = await inChat();
  await page.getByTestId("chat-header-name").click();
  await page.getByRole("button", { name: "Verify safety number" }).click();
  const shown = await page.getByTestId("safety-number").textContent();
  const theirs = await friend.app.peerKeys.computeSafetyNumber(friend.chat.contact.accountId);
  expect([shown?.replace(/\s/g, ""), theirs?.length]).toEqual([theirs, 60]);

  await page.getByRole("button", { name: "Mark as verified" }).click();
  await page.getByText("You marked this conversation verified.").waitFor();
  const peer = friend.app.relayAccountId;
  expect(await inWindow(page, ({ peerKeys }, peer) => peerKeys.isVerified(peer), peer)).toBe(true);
});
