import type { Conversation } from "#records/conversation.ts";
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
