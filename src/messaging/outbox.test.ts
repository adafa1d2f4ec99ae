/*
 * Follows messages that couldn't leave or didn't arrive, and expects them to go again. Failure is
 * staged in two places: a sealFanOut that gives false keeps a message on the phone, while the
 * relay's drop loses it on the way. Status, history and log then show what became of it.
 */
import { expect, test } from "vitest";
import { minutes } from "../../test/clock.ts";
import { friends } from "../../test/friends.ts";
import { heard } from "../../test/history.ts";
import type { Json } from "../records/message.ts";

test("what couldn't leave goes later, until it has failed too often for too long", async () => {
  const { a, atA, atB } = await friends();
  const { outbox, outgoing, secureStore, selfSync } = a.app;
  const { sealFanOut } = outgoing;
  outgoing.sealFanOut = async () => false;
  await outgoing.write(atA, "wait");
  await a.clock.settle();
  const [message] = atA.messages;
  if (!message) throw new Error("no message");
  for (let tries = 0; tries < 6; tries++) await outbox.flushOutbox();
  // One tick short of the hour, six failed flushes aren't enough to make the message stuck; the
  // next tick is expected to.
  await a.clock.jump(minutes(60) - 1);
  expect(outbox.outboxStuck(message)).toBe(false);
  await a.clock.jump(1);
  expect(outbox.outboxStuck(message)).toBe(true);

  outgoing.sealFanOut = sealFanOut;
  const copies: Json[] = [];
  selfSync.selfSyncSent = async (_, copy) => void copies.push(copy);
  // Sealing works again by now, yet the message is expected to stay until retryStuck frees it,
  // since it already counts as stuck.
  await outbox.flushOutbox();
  expect(message.status).toBe("sending");
  outbox.retryStuck(message);
  await a.clock.settle();
  expect(message.status).toBe("sent");
  expect(atB.messages).toMatchObject([{ text: "wait" }]);
  expect(copies).toMatchObject([{ text: "wait", mid: message.wireId }]);
  expect(await secureStore.read("velmura.outbox_fails")).toBeUndefined();
});

test("what was still here at the end leaves after the next start, however much came since", async () => {
  const { a, atA, atB } = await friends();
  a.app.outgoing.sealFanOut = async () => false;
  await a.app.outgoing.write(atA, "wait");
  // Stored directly and with a later time, so the waiting text isn't the newest in the history
  // when the phone starts again.
  await a.app.messageStore.insertMessage(atA.contact.id, heard("later", a.clock.now() + 1));
  await a.restart();
  await a.clock.settle();
  expect(atB.messages).toMatchObject([{ text: "wait" }]);
  const [message] = await a.app.messageStore.loadAllMessages(atA.contact.id);
  expect(message).toMatchObject({ text: "wait", status: "sent" });
});

test("what reached nobody goes again a few times, and once more to a new device", async () => {
  const { a, b, atA } = await friends();
  // The space after the event's name keeps redrive from also counting the redrive_stale_peer
  // lines.
  const told = (event: string) => a.log.filter((line) => line.includes(`[msg] ${event} `));
  // The two first sends and the six redrives expected below add up to these eight.
  a.relay.test.drop(atA.contact.accountId ?? "", 8);
  for (const text of ["one", "two"]) await a.app.outgoing.write(atA, text);
  await a.clock.skip(minutes(10));
  expect(told("redrive").map((line) => /"wake":"(.+)"/.exec(line)?.[1])).toEqual(Array(6).fill("none"));
  expect(told("redrive_stale_peer")).toHaveLength(1);

  const tablet = await b.another();
  await a.clock.skip(minutes(1));
  const chat = tablet.app.conversations.byAccount(a.app.relayAccountId ?? "");
  expect(chat?.messages.map(({ text }) => text)).toEqual(["one", "two"]);
  expect(atA.messages.map(({ status }) => status)).toEqual(["delivered", "delivered"]);
});
