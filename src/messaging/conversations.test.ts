/*
 * Checks that paging back through a chat brings each stored message once and in order, even after
 * an old one has come in late.
 */
import { expect, test } from "vitest";
import { heard, historyKey, person } from "../../test/history.ts";
import { type Phone, phones } from "../../test/phone.ts";
import type { Conversation } from "../records/conversation.ts";

/** A phone that has one chat with so many messages, a second apart, and has just been started. */
async function phoneWithChat(count: number): Promise<[Phone, Conversation]> {
  const [phone] = await phones(1);
  const { app, clock } = phone;
  await app.messageStore.open(historyKey, clock.now());
  const chat = app.conversations.create(person("c1"));
  for (let n = 1; n <= count; n++) await app.messageStore.insertMessage("c1", heard(`in${n}`, 1000 * n));
  app.conversations.all = await app.messageStore.loadConversations(false);
  return [phone, app.conversations.byId("c1") ?? chat];
}

const textsOf = ({ messages }: Conversation) => messages.map(({ text }) => text);

test("a late message from long ago leaves no gap when one pages back", async () => {
  const [{ app }, chat] = await phoneWithChat(200);
  await app.chatHistory.loadWindows([chat]);
  expect([chat.messages.length, chat.historyComplete]).toEqual([80, false]);

  await app.conversations.add(chat, heard("late", 1500));
  // It now stands first, though in2 to in120 aren't loaded yet. Paging back from its time, 1500,
  // would find only in1 and leave them out.
  expect(textsOf(chat).slice(0, 2)).toEqual(["late", "in121"]);
  // Both calls start before either has ended; the second gives 0 instead of loading the same page
  // again.
  const pages = [chat, chat].map((one) => app.chatHistory.loadOlderMessages(one));
  expect(await Promise.all(pages)).toEqual([80, 0]);
  // Of 200 messages, 80 were in the window and 80 in the first page.
  expect(await app.chatHistory.loadOlderMessages(chat)).toBe(40);
  expect(chat.historyComplete).toBe(true);
  const all = Array.from({ length: 200 }, (_, index) => `in${index + 1}`);
  expect(textsOf(chat)).toEqual([...all.slice(0, 1), "late", ...all.slice(1)]);
});
