/*
 * Starts one phone, puts the given messages into its store under a chat with the person `c1`, then
 * reloads the app's chats from that store, and gives the phone with the first of them.
 */
import type { Conversation } from "#records/conversation.ts";
import type { Message } from "#records/message.ts";
import { historyKey, person } from "./history.ts";
import { type Phone, phones } from "./phone.ts";

/** A phone that was started with one chat, whose messages these are. */
export async function phoneWith(messages: Message[]): Promise<[Phone, Conversation]> {
  const [phone] = await phones(1);
  const { app, clock } = phone;
  await app.messageStore.open(historyKey, clock.now());
  app.conversations.create(person("c1"));
  for (const message of messages) await app.messageStore.insertMessage("c1", message);
  // Replaces the list, with the entry that `create` made, by what the store holds; `chat` is read
  // after it.
  app.conversations.replaceAll(await app.messageStore.loadConversations(false));
  await app.chatHistory.loadWindows();
  const [chat] = app.conversations.all;
  if (!chat) throw new Error("no chat");
  return [phone, chat];
}
