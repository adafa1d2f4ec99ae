/*
 * Sends one message each way between the page and a friend, waiting for each to arrive, since
 * delivery takes its time.
 */
import { expect, test, vi } from "vitest";
import { inChat } from "../../test/at-home.ts";

vi.setConfig({ testTimeout: 120_000 });

test("two people write to each other", async () => {
  const { friend, page } = await inChat();
  await page.getByRole("textbox", { name: "Message" }).fill("Good morning");
  await page.keyboard.press("Enter");
  await expect.poll(() => friend.chat.messages.map(({ text }) => text)).toEqual(["Good morning"]);
  friend.say("And to you");
  await page.getByText("And to you").last().waitFor();
});
