/*
 * Checks that a changed chat skin survives a restart of the phone, and that `wipe` brings the
 * plain one back in the running app.
 */
import { expect, test } from "vitest";
import { phones } from "../../test/phone.ts";
import { isPlain, withShadow } from "../ui/theme/chat-skin.ts";

test("the look of chats is kept", async () => {
  const [phone] = await phones(1);
  const skin = withShadow(phone.app.appearance.chatSkin, "sent", false);
  await phone.app.appearance.setChatSkin(skin);
  await phone.restart();
  expect(phone.app.appearance.chatSkin.sentShadow).toBe(false);
  phone.app.appearance.wipe();
  expect(isPlain(phone.app.appearance.chatSkin)).toBe(true);
});
