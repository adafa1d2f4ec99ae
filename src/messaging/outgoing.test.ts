/*
 * Registers two simulated phones and follows one text from the sender's chat to the receiver's.
 * Registration comes first for both, since the chat is addressed by the account id that it
 * returns.
 */
import { expect, test } from "vitest";
import { historyKey } from "../../test/history.ts";
import { type Phone, phones } from "../../test/phone.ts";
import { VelmuraIdentity } from "../crypto/identity.ts";

async function register(phone: Phone): Promise<string> {
  const { app } = phone;
  const identity = VelmuraIdentity.generate();
  const { accountId, token } = await app.relay.register(identity.buildRegistrationBundle());
  await app.secureStore.token.save(token);
  await app.secureStore.accountId.save(accountId);
  await app.messageStore.open(historyKey, app.clock.now());
  app.identity = identity;
  app.relayAccountId = accountId;
  Object.assign(app.selfSync, { selfSyncSent: async () => {} });
  // Outgoing seeds its id counters from the message store here, so the store must be open by now.
  await app.tell("storeOpened");
  app.link.drainPreHydrationInbox();
  await app.link.connectChannel();
  await phone.clock.settle();
  return accountId;
}

test("a text arrives", async () => {
  const [a, b] = await phones(2);
  a.relay.test.without("sealed_only");
  const ids = { a: await register(a), b: await register(b) };
  const chat = a.app.conversations.create({
    ...{ id: "c1", nickname: "B", handle: "b", online: false, accountId: ids.b },
  });
  a.app.outgoing.sendMessage(chat, " hello ");
  // No wait is needed: the trimmed message is placed before the first await in sending.
  expect(chat.messages).toMatchObject([{ text: "hello", status: "sending" }]);
  await a.clock.settle();
  expect(chat.messages).toMatchObject([{ text: "hello", status: "sent" }]);
  // B made no chat beforehand; the arriving text brings it about.
  expect(b.app.conversations.byAccount(ids.a)?.messages).toMatchObject([{ text: "hello" }]);
});
