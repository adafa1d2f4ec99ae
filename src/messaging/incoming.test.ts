/*
 * Sends one text between two registered phones over the test relay and looks for it among the
 * receiver's loaded messages.
 */
import { expect, test } from "vitest";
import { type Phone, phones } from "../../test/phone.ts";
import type { Conversation } from "../records/conversation.ts";

/**
 * The lookup comes first because create puts another chat in the list even when the account has
 * one.
 */
function chatWith(phone: Phone, peer: Phone): Conversation {
  const { conversations } = phone.app;
  const accountId = peer.app.relayAccountId ?? "";
  const contact = { id: `c${accountId}`, nickname: "peer", handle: "peer", online: false, accountId };
  return conversations.byAccount(accountId) ?? conversations.create(contact);
}

function textsFrom(phone: Phone, peer: Phone): string[] {
  return (
    phone.app.conversations.byAccount(peer.app.relayAccountId ?? "")?.messages.map(({ text }) => text) ?? []
  );
}

test("texts arrive", async () => {
  const [a, b] = await phones(2, { registered: true });
  a.relay.test.without("sealed_only");
  // connectChannel returns at once while a channel stands, so each link is disconnected first.
  for (const { app } of [a, b]) {
    app.link.disconnect();
    await app.link.connectChannel();
  }
  await a.clock.settle();
  a.app.outgoing.sendMessage(chatWith(a, b), "hello");
  await a.clock.skip(1000);
  expect(textsFrom(b, a)).toEqual(["hello"]);
});
