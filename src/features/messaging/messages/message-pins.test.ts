import { expect, test } from "vitest";
import type { Message } from "#records/message.ts";
import { friends } from "#test/friends.ts";

test("pins stay with their chat until it is emptied", async () => {
  const { a, atA } = await friends();
  const { outgoing } = a.app;
  for (const text of ["one", "two"]) await outgoing.write(atA, text);
  outgoing.insertSystemNotice(atA, "notice");
  const [one, two, notice] = atA.messages as [Message, Message, Message];
  for (const message of [notice, two, one, two]) await a.app.messagePins.togglePin(atA, message);
  expect(a.app.messagePins.pinnedIn(atA)).toEqual([one, notice]);
  await a.restart();

  const { conversations, messagePins, secureStore } = a.app;
  const chat = conversations.byId(atA.contact.id);
  if (!chat) throw new Error("no chat");
  expect(messagePins.pinnedIn(chat).map(({ text }) => text)).toEqual(["one", "notice"]);
  const previews = [two.wireId ?? "", "elsewhere"].map((wire) => messagePins.pinnedPreview(chat, wire));
  expect(previews).toEqual(["two", "Pinned message"]);
  for (const message of chat.messages) message.viewOnce = true;
  expect(messagePins.pinnedPreview(chat, two.wireId ?? "")).toBe("Pinned message");
  await conversations.clearChat(chat);
  expect((await secureStore.pins.read()).size).toBe(0);
});
