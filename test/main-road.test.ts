/*
 * Follows a message between two registered phones on two roads: by an invite, where it arrives at
 * once as a friend's, and by a bare account id, where it waits as a request. The test's clock is
 * moved by hand, and the sender's status is compared before and after.
 */
import { expect, test } from "vitest";
import type { Conversation } from "#records/conversation.ts";
import { seconds } from "./clock.ts";
import { type Phone, phones } from "./phone.ts";

/**
 * Looks the chat up anew at each call, so it also finds one that came into being with a message.
 */
const chatWith = (here: Phone, there: Phone): Conversation => {
  const chat = here.app.conversations.byAccount(there.app.relayAccountId ?? "");
  if (!chat) throw new Error("there is no such chat");
  return chat;
};

test("whoever was invited writes to a friend, and sees that it arrived", async () => {
  const [a, b] = await phones(2, { registered: true });
  const invite = b.app.invites.myInvite();
  // Undefined means that there was no problem. Without an invite, the empty account id stands in.
  expect(await a.app.contacts.addContactFromInvite(invite ?? { accountId: "" })).toBeUndefined();
  const toB = chatWith(a, b);
  a.app.outgoing.sendMessage(toB, "Good morning");
  await a.clock.settle();
  expect(chatWith(b, a).messages.map(({ text }) => text)).toEqual(["Good morning"]);
  expect(b.app.requests.isRequest(a.app.relayAccountId)).toBe(false);
  // Still "sent" although the text is already there: word of the arrival takes some seconds more,
  // which the skip below lets pass.
  expect(toB.messages.at(-1)?.status).toBe("sent");
  await a.clock.skip(seconds(7));
  expect(toB.messages.at(-1)?.status).toBe("delivered");
});

test("a stranger has to ask, and learns nothing until there is an answer", async () => {
  const [a, b] = await phones(2, { registered: true });
  // The id is given in capitals, and the chat is still found under its usual spelling.
  expect(await a.app.contacts.addContact("B", "", b.app.relayAccountId?.toUpperCase())).toBeUndefined();
  const toB = chatWith(a, b);
  a.app.outgoing.sendMessage(toB, "Do you know me?");
  await a.clock.skip(seconds(60));
  expect(b.app.requests.isRequest(a.app.relayAccountId)).toBe(true);
  expect(toB.messages.at(-1)?.status).toBe("sent");
  // The relay has been sent nothing for the stranger, not even a receipt. A minute has passed by
  // then, so a delayed one would show as well.
  expect(a.relay.test.received.filter(({ to }) => to.includes(a.app.relayAccountId ?? ""))).toEqual([]);

  b.app.requests.acceptRequest(chatWith(b, a));
  b.app.outgoing.sendMessage(chatWith(b, a), "I do now");
  await a.clock.skip(seconds(60));
  // The acceptance is what turns the first message from "sent" to "delivered".
  expect(toB.messages.map(({ text, status }) => [text, status])).toEqual([
    ["Do you know me?", "delivered"],
    ["I do now", "read"],
  ]);
});
