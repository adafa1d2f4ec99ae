/*
 * Runs a star and a mute through a whole app and a restart, then a set of its own over a closed
 * store, where failed saves must leave it as loaded.
 */
import { expect, test } from "vitest";
import { newConversation } from "#records/conversation.ts";
import { phones } from "#test/phone.ts";
import { KeptSet } from "./kept-set.ts";

test("a choice for a chat lasts, and one that can't be stored is undone", async () => {
  const [phone] = await phones(1);
  const chat = newConversation({ id: "c1", nickname: "", handle: "", online: false }, 0, []);
  await phone.app.chatSettings.toggleStar(chat);
  await phone.app.chatSettings.toggleMute(chat);
  await phone.app.chatSettings.toggleMute(chat);
  await phone.restart();
  const { chatSettings, secureStore } = phone.app;
  expect([chatSettings.isStarred("c1"), chatSettings.isMutedChat("c1")]).toEqual([true, false]);

  const starred = new KeptSet(secureStore.starred);
  await starred.load();
  secureStore.close();
  // Only c1 changes here, since c2 is already absent; an undo of both ids would add c2.
  await expect(starred.putAll(["c1", "c2"], false)).rejects.toMatchObject({ code: "gone" });
  await expect(starred.put("c2", true)).rejects.toMatchObject({ code: "gone" });
  expect([...starred]).toEqual(["c1"]);
});
