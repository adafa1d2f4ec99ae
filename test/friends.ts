import type { Conversation } from "#records/conversation.ts";
import type { Message } from "#records/message.ts";
import { type Phone, type PhoneOptions, phones } from "./phone.ts";

/** Two who have each other among their contacts, each with the chat that they have with the other. */
export async function friends(
  options: PhoneOptions = {},
): Promise<{ a: Phone; b: Phone; atA: Conversation; atB: Conversation }> {
  const [a, b] = await phones(2, { ...options, registered: true });
  const [atA, atB] = await Promise.all([befriend(a, b), befriend(b, a)]);
  await a.clock.settle();
  return { a, b, atA, atB };
}

async function befriend({ app }: Phone, { app: { relayAccountId = "" } }: Phone): Promise<Conversation> {
  const problem = await app.contacts.addContact("", "", relayAccountId);
  const chat = app.conversations.byAccount(relayAccountId);
  if (problem || !chat) throw new Error(problem ?? "no chat");
  return chat;
}

/** The chat that a phone has with another's account, as it stands after restarts and locks. */
export function chatOf({ app }: Phone, other: Phone): Conversation {
  const chat = app.conversations.byAccount(other.app.relayAccountId ?? "");
  if (!chat) throw new Error("no chat");
  return chat;
}

/** What the history has of that chat, loaded or not; nothing when there is no such chat. */
export async function storedAt({ app }: Phone, other: Phone): Promise<Message[]> {
  const chat = app.conversations.byAccount(other.app.relayAccountId ?? "");
  return chat ? app.messageStore.loadAllMessages(chat.contact.id) : [];
}

/** Sends a text, waits for what comes of it at once, and gives its message. */
export async function say(from: Phone, to: Phone, text: string): Promise<Message> {
  const chat = chatOf(from, to);
  await from.app.outgoing.sendMessage(chat, text);
  const message = chat.messages.findLast((one) => one.mine && one.text === text);
  await from.clock.settle();
  if (!message) throw new Error("no message");
  return message;
}
