/*
 * Sends a text between two registered phones and follows its status at the sender and its arrival
 * at the other side.
 */
import { expect, test } from "vitest";
import { type Phone, phones } from "../../test/phone.ts";
import type { Conversation } from "../records/conversation.ts";

/** Two who know each other, each with the chat that they have with the other. */
async function friends(): Promise<{ a: Phone; b: Phone; atA: Conversation; atB: Conversation }> {
  const [a, b] = await phones(2);
  // Set before either phone registers, so that both meet a relay without this feature.
  a.relay.test.without("sealed_only");
  await Promise.all([a.register(), b.register()]);
  const chats = [];
  for (const [me, other] of [
    [a, b],
    [b, a],
  ] as const) {
    await me.app.storeBoot.initStore();
    await me.app.contacts.addContact("", "", other.app.relayAccountId);
    const chat = me.app.conversations.byAccount(other.app.relayAccountId ?? "");
    if (!chat) throw new Error("no chat");
    chats.push(chat);
  }
  const [atA, atB] = chats as [Conversation, Conversation];
  // Lets the work begun by setting up finish, so that the test starts from rest.
  await a.clock.settle();
  return { a, b, atA, atB };
}

test("a text arrives", async () => {
  const { a, atA, atB } = await friends();
  a.app.outgoing.sendMessage(atA, " hello ");
  // Checked before the clock moves: the message appears at once, trimmed, and is still on its way.
  expect(atA.messages).toMatchObject([{ text: "hello", status: "sending" }]);
  await a.clock.settle();
  expect(atA.messages).toMatchObject([{ text: "hello", status: "sent" }]);
  expect(atB.messages).toMatchObject([{ text: "hello", mine: false }]);
});
