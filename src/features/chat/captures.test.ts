/*
 * Presses Print Screen in a chat before and after the friend asks for protection, and checks both
 * sides: the notice in the page and the friend's record of who took a picture.
 */
import { expect, test } from "vitest";
import { inChat } from "#test/at-home.ts";

test("whoever asked for no screenshots is told when Print Screen is pressed in their chat, and nobody else", async () => {
  const { page, friend } = await inChat();
  const { app, chat } = friend;
  const press = () => page.getByRole("textbox", { name: "Message" }).press("PrintScreen");
  const told = page.getByText("This chat is screenshot-protected — the sender is being told.");
  const asked = () =>
    page.evaluate((id) => window.velmura?.app.protection.isProtectedByPeer(id), app.relayAccountId);

  await press();
  await app.protection.setProtectByHand(chat, true);
  // Waits until the page knows of the request. Only then does the next line show that the earlier
  // press, made without protection, was told to nobody.
  await expect.poll(asked).toBe(true);
  expect([await told.count(), app.rows.photographed.has(chat.contact.id)]).toEqual([0, false]);
  await press();
  await told.waitFor();
  await expect.poll(() => app.rows.photographed.has(chat.contact.id)).toBe(true);
});
