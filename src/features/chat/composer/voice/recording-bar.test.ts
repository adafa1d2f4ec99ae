import { expect, test } from "vitest";
import { inChat } from "#test/at-home.ts";

test("what is typed while the microphone is open waits in the field, and Escape throws away no longer note unasked", {
  timeout: 120_000,
}, async () => {
  const { friend, page } = await inChat();
  const { keyboard } = page;
  const field = page.getByRole("textbox", { name: "Message" });
  const record = page.getByRole("button", { name: "Record a voice note" });
  const timer = page.getByRole("timer");

  // A second, slower click on Send hits the microphone.
  await record.click();
  await timer.filter({ hasNotText: "0:00" }).waitFor();
  await keyboard.type("see you there");
  await keyboard.press("Enter");
  await keyboard.press("Escape");
  await record.or(page.getByRole("button", { name: "Send message" })).waitFor();
  expect([await field.inputValue(), friend.chat.messages.length]).toEqual(["see you there", 0]);

  await field.fill("");
  await record.click();
  await timer.filter({ hasText: /0:0[5-9]/ }).waitFor();
  await keyboard.press("Escape");
  await page.getByRole("button", { name: "Keep it" }).click();
  await timer.filter({ hasText: "Paused" }).waitFor();
  await page.getByRole("button", { name: "Send voice note" }).click();
  await expect.poll(() => friend.chat.messages.at(-1)?.mediaKind).toBe("voice");
});
