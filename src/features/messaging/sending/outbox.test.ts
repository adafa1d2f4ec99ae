/*
 * Drives two befriended users' apps over a test relay to check when unsent or unfetched messages
 * go again, and how often. Failure is staged either by replacing sealFanOut on one app's outgoing
 * object or by having the relay drop envelopes. Much of the sending runs in the background, so the
 * clock has to settle or skip before the chats, the store, the log or the relay's list are read.
 */
import { expect, test } from "vitest";
import type { Json } from "#records/message.ts";
import { hours, minutes, seconds } from "#test/clock.ts";
import { friends } from "#test/friends.ts";
import { heard } from "#test/history.ts";

test("what couldn't leave goes later, until it has failed too often for too long", async () => {
  const { a, atA, atB } = await friends();
  const { outbox, outgoing, secureStore, selfSync } = a.app;
  const { sealFanOut } = outgoing;
  outgoing.sealFanOut = async () => false;
  await outgoing.write(atA, "wait");
  await a.clock.settle();
  const [message] = atA.messages;
  if (!message) throw new Error("no message");
  // Awaited one by one, so that each round counts a failure of its own. The clock stands still
  // meanwhile, so the hour below runs from the first failure.
  for (let tries = 0; tries < 6; tries++) await outbox.flushOutbox();
  await a.clock.jump(minutes(60) - 1);
  expect(outbox.outboxStuck(message)).toBe(false);
  await a.clock.jump(1);
  expect(outbox.outboxStuck(message)).toBe(true);

  outgoing.sealFanOut = sealFanOut;
  const copies: Json[] = [];
  selfSync.selfSyncSent = async (_, copy) => void copies.push(copy);
  // A round passes over what is stuck, so the message stays "sending" although sealFanOut works
  // again. Only retryStuck, which clears its failures, gets it out.
  await outbox.flushOutbox();
  expect(message.status).toBe("sending");
  outbox.retryStuck(message);
  await a.clock.settle();
  expect(message.status).toBe("sent");
  expect(atB.messages).toMatchObject([{ text: "wait" }]);
  expect(copies).toMatchObject([{ text: "wait", mid: message.wireId }]);
  expect(await secureStore.read("velmura.outbox_fails")).toBeUndefined();
});

test("what couldn't leave goes when the window comes to the front, but for what was deleted", async () => {
  const { a, atA, atB } = await friends();
  const { lifecycle, messages, outgoing } = a.app;
  outgoing.sealFanOut = async () => false;
  for (const text of ["wait", "never mind"]) await outgoing.write(atA, text);
  await a.clock.settle();
  if (atA.messages[1]) await messages.deleteForMe(atA, atA.messages[1]);
  // The peer can be reached again while a try still fails.
  outgoing.sealFanOut = async () => {
    // Removes the replacement from the object, which uncovers the real method for the next try.
    Reflect.deleteProperty(outgoing, "sealFanOut");
    // This comes while the first round is still running. If it didn't lead to another round, the
    // false returned below would leave "wait" unsent.
    lifecycle.onAppResumed();
    return false;
  };
  lifecycle.onAppResumed();
  await a.clock.settle();
  expect(atB.messages).toMatchObject([{ text: "wait" }]);
});

test("what was still here at the end leaves after the next start, however much came since", async () => {
  const { a, atA, atB } = await friends();
  a.app.outgoing.sealFanOut = async () => false;
  await a.app.outgoing.write(atA, "wait");
  // Goes straight into the store, so that "wait" is no longer the newest message there when the
  // app starts again.
  await a.app.messageStore.insertMessage(atA.contact.id, heard("later", a.clock.now() + 1));
  await a.restart();
  await a.clock.settle();
  expect(atB.messages).toMatchObject([{ text: "wait" }]);
  const [message] = await a.app.messageStore.loadAllMessages(atA.contact.id);
  expect(message).toMatchObject({ text: "wait", status: "sent" });
});

test("what reached nobody goes again a few times, and once more to a new device", async () => {
  const { a, b, atA } = await friends();
  // The space after the event keeps "redrive" from also matching "redrive_stale_peer".
  const told = (event: string) => a.log.filter((line) => line.includes(`[msg] ${event} `));
  // Both texts, the key for previews that follows the first one, and both texts three times more.
  a.relay.test.drop(atA.contact.accountId ?? "", 9);
  for (const text of ["one", "two"]) await a.app.outgoing.write(atA, text);
  await a.clock.skip(minutes(10));
  // Two texts, three more tries each, make six lines, and none of them wakes the peer.
  expect(told("redrive").map((line) => /"wake":"(.+)"/.exec(line)?.[1])).toEqual(Array(6).fill("none"));
  expect(told("redrive_stale_peer")).toHaveLength(1);

  const tablet = await b.another();
  await a.clock.skip(minutes(1));
  const chat = tablet.app.conversations.byAccount(a.app.relayAccountId ?? "");
  expect(chat?.messages.map(({ text }) => text)).toEqual(["one", "two"]);
  expect(atA.messages.map(({ status }) => status)).toEqual(["delivered", "delivered"]);
});

test("a device can ask for what the others of its user have had", async () => {
  const { a, b, atA, atB } = await friends();
  const { outbox, outgoing, relayAccountId = "" } = a.app;
  const bea = atA.contact.accountId ?? "";
  const began = a.clock.now();
  for (const text of ["one", "two"]) await outgoing.write(atA, text);
  await a.clock.skip(seconds(10));
  const tablet = await b.another();
  const device = tablet.app.devices.deviceId ?? "";
  await a.clock.skip(minutes(1));
  const texts = () => tablet.app.conversations.byAccount(relayAccountId)?.messages.map(({ text }) => text);
  expect(texts()).toBeUndefined();

  const sent = a.relay.test.received.length;
  // One value is no time, one lies an hour after the start, and the last repeats the one before.
  // All four requests together may cause just two sends, one per text, and only to the device that
  // asked.
  for (const since of ["yesterday", began + hours(1), began, began])
    await outbox.resendOpenedElsewhere(bea, device, since);
  await a.clock.settle();
  expect(texts()).toEqual(["one", "two"]);
  expect(atB.messages).toHaveLength(2);
  expect(a.relay.test.received.slice(sent).map(({ dev }) => dev)).toEqual([device, device]);
});

test("a text that the relay has forgotten is written anew", async () => {
  const { a, atA } = await friends();
  const { messageStore, outbox, outgoing } = a.app;
  await outgoing.write(atA, "old news");
  await a.clock.settle();
  const [message] = atA.messages;
  if (!message) throw new Error("no message");
  expect(outbox.canResendUndelivered(message)).toBe(false);
  // Ages the message by 30 days without moving the clock, so that it counts as expired.
  message.ts -= hours(720);
  outbox.resendUndelivered(atA, message);
  await a.clock.settle();
  // The old message is taken out of the chat and deleted from the store in separate steps, so both
  // must end up with the new one alone.
  for (const messages of [atA.messages, await messageStore.loadAllMessages(atA.contact.id)])
    expect(messages).toMatchObject([{ text: "old news", id: "m1002", status: "sent" }]);
});
