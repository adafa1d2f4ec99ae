/*
 * Checks that the official chat is there once, with a single read message, and that this holds
 * over restarts.
 */
import { expect, test } from "vitest";
import { phones } from "#test/phone.ts";

test("everybody has the chat with Velmura once, under its own name unless the user gave it another", async () => {
  const [phone] = await phones(1, { registered: true });
  const { accountId } = phone.program.build.official;
  const chats = () => phone.app.conversations.all.filter(({ contact }) => contact.accountId === accountId);
  const [first] = chats();
  if (!first) throw new Error("no chat");
  expect(first).toMatchObject({ unread: 1, messages: [{ id: "official-w1", status: "read" }] });
  expect(phone.app.contacts.verifiedPeers.has(accountId)).toBe(true);

  // Written straight to the store, past the checks on names. The next start puts the build's own
  // name back, while a name given through `contacts` stays.
  await phone.app.messageStore.renameContact(first.contact.id, "Velmura");
  await phone.restart();
  // One empty object stands for exactly one message, so the welcome isn't added again.
  expect(chats()).toMatchObject([{ contact: { nickname: "Velmura_Beta" }, messages: [{}] }]);
  const [chat = first] = chats();
  expect(await phone.app.contacts.renameContact(chat, "Velmura help")).toBeUndefined();
  await phone.restart();
  expect(chats()).toMatchObject([{ contact: { nickname: "Velmura help" } }]);
});
