/*
 * Plays whole conversations between two phones over a faulty line, to check what becomes of the
 * envelope that begins a session when it is lost, late or no longer wanted. The tests break the
 * wire or the relay, move the clock on and then compare what each phone has stored or logged.
 */
import { expect, test } from "vitest";
import { engineOf } from "#test/calls/calls.ts";
import { minutes, seconds } from "#test/clock.ts";
import { chatOf, friends, say, storedAt } from "#test/friends.ts";
import { idOf } from "#test/letters.ts";
import type { Phone } from "#test/phone.ts";

/** Two friends who have never written to each other. */
async function newFriends(): Promise<{ a: Phone; b: Phone }> {
  const { a, b } = await friends();
  // A peer has two addresses, the account alone and account|device. Both go on both phones, so
  // that the next message has to begin a session.
  const forget = ({ app }: Phone, other: Phone) =>
    [idOf(other), `${idOf(other)}|${other.app.devices.deviceId}`].map((one) => app.sessions.forget(one));
  await Promise.all([...forget(a, b), ...forget(b, a)]);
  return { a, b };
}

const textsAt = async (phone: Phone, other: Phone) =>
  (await storedAt(phone, other)).filter(({ mediaKind }) => mediaKind === "none").map(({ text }) => text);
const repairsOf = ({ log }: Phone) => log.filter((line) => /decrypt_fail|rekey/.test(line));

test("after two calls that never left, the next word begins a session that its reader knows", async () => {
  const { a, b } = await newFriends();
  a.wire.cut();
  // One call isn't enough: its unanswered session ends up as the previous one. When the second
  // gives way too, changePlaces() must not bring that one back, since b never got its first
  // envelope, so it leaves none in use.
  for (let call = 0; call < 2; call++) {
    const placed = engineOf(a).startCall(idOf(b));
    await a.clock.skip(seconds(5));
    await engineOf(a).hangUp();
    await placed;
    await a.clock.skip(minutes(2));
  }
  a.wire.mend();
  await a.clock.skip(seconds(20));
  await say(a, b, "hello");
  expect([await textsAt(b, a), repairsOf(b)]).toEqual([["hello"], []]);
});

test("what is said behind the first word of a session over a dead line doesn't overtake it", async () => {
  const { a, b } = await newFriends();
  a.wire.swallow();
  const placed = engineOf(a).startCall(idOf(b));
  await a.clock.skip(seconds(10));
  a.wire.mend();
  await a.clock.skip(seconds(20));
  expect([engineOf(b).phase, repairsOf(b)]).toEqual(["incoming", []]);
  await engineOf(a).hangUp();
  await placed;
  await a.clock.settle();
  expect(engineOf(b).phase).not.toBe("incoming");
});

test("a first text that was deleted while it was sending doesn't come with the next one", async () => {
  const { a, b } = await newFriends();
  a.wire.swallow();
  const secret = await say(a, b, "secret");
  await a.clock.skip(seconds(10));
  // The text sits in the envelope that began the session, which is kept until the relay has it and
  // goes ahead of later words. Unless the deletion reaches that envelope too, b gets "secret"
  // before "next".
  await a.app.messages.deleteForMe(chatOf(a, b), secret);
  await a.clock.skip(seconds(10));
  await say(a, b, "next");
  a.wire.mend();
  await a.clock.skip(minutes(2));
  expect(await textsAt(b, a)).toEqual(["next"]);
});

test("an envelope that came before the first one of its session is opened right after it", async () => {
  const { a, b } = await newFriends();
  a.relay.test.reorder(idOf(b));
  await Promise.all(["one", "two"].map((text) => a.app.outgoing.sendMessage(chatOf(a, b), text)));
  await a.clock.settle();
  expect((await textsAt(b, a)).sort()).toEqual(["one", "two"]);
  const device = b.app.devices.deviceId ?? "";
  // Showing both texts isn't enough: an envelope left waiting here would mean that b hadn't
  // finished with it.
  expect(b.relay.envelopes.waiting(idOf(b), device, 0, 100)).toEqual([]);
});

test("when the peer has a session after all that had given way to the one before, what they say in it isn't lost", async () => {
  const { a, b } = await friends();
  await say(a, b, "one");
  const two = await say(b, a, "two");
  for (const address of [idOf(b), `${idOf(b)}|${b.app.devices.deviceId}`])
    await a.app.sessions.withRatchet(address, () => a.app.sessions.retire(address));
  a.relay.test.withholdReply("sealed:send");
  const placed = engineOf(a).startCall(idOf(b));
  await a.clock.skip(seconds(2));
  b.wire.cut();
  await engineOf(a).hangUp();
  await placed;
  await a.clock.skip(minutes(2));
  await a.app.outgoing.sendMessage(chatOf(a, b), "three");
  // b writes in the session that gave way at a, where it is now the previous one and unanswered.
  // read() opens the edit there and, if both are of the same kind and the one in use was answered,
  // lets them change places.
  await b.app.messages.editMessage(chatOf(b, a), two, "two!");
  await a.clock.skip(minutes(2));
  b.wire.mend();
  await a.clock.skip(minutes(2));
  const all = ["one", "three", "two!"];
  expect([(await textsAt(a, b)).sort(), (await textsAt(b, a)).sort()]).toEqual([all, all]);
});
