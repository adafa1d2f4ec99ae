/*
 * Drives simulated phones through what an organisation's rules do to a work account: the forced
 * message timer and its withdrawal, the ban on forwarding to outsiders, and the notice of who
 * keeps a chat. Each test sets rules on one phone with putUnderRules, then reads what the app
 * stores or answers there or on another phone. Time is moved by hand through the phones' clocks,
 * so a day's timer can run out at once.
 */
import { expect, test } from "vitest";
import type { Message } from "#records/message.ts";
import { chatOf, friends, say, storedAt } from "#test/friends.ts";
import { groupChat, makeGroup, sayIn } from "#test/groups.ts";
import { idOf } from "#test/letters.ts";
import { putUnderRules } from "#test/orgs.ts";
import { type Phone, phones } from "#test/phone.ts";
import { sendAlbum, sendFile, sendPicture, sendVoice } from "#test/send-media.ts";

/**
 * In seconds, like disappear_s and msgTtlSec, while expiresAt and sentAt are in milliseconds. Sent
 * at 1,000,000 and expiring at 87,400,000, a message gives 86,400 in lifeOf; an expiresAt of
 * -86,400,000 is read as a length and gives the same.
 */
const day = 86_400;

/** Seconds from the moment it was sent; 0 for ever. */
const lifeOf = ({ expiresAt, sentAt = 0 }: Message) =>
  expiresAt && Math.round((expiresAt < 0 ? -expiresAt : expiresAt - sentAt) / 1000);

test("whatever a work account sends has its organisation's timer, from the first message after an offline start", async () => {
  const { a, b } = await friends();
  await putUnderRules(a, { disappear_s: day });
  const gid = await makeGroup(a, [b]);
  // Cut before the restart, so that the app comes up with no connection and the first message has
  // to take its timer from what the phone had stored.
  a.wire.cut();
  await a.restart();
  const toB = chatOf(a, b);
  const { cards, outgoing } = a.app;

  const offline = await say(a, b, "Written on the train");
  expect([offline.status, lifeOf(offline)]).toEqual(["sending", day]);
  a.wire.mend();
  await a.clock.skip(5000);
  // These three ask for more than a day, less, and no end. Their results are not read here: one
  // left at a week or for ever would outlive the sweep at the end and break its count.
  await outgoing.sendMessage(toB, "For a week", { msgTtlSec: 7 * day });
  await outgoing.sendMessage(toB, "For an hour", { msgTtlSec: 3600 });
  await outgoing.sendMessage(toB, "For ever", { msgTtlSec: 0 });
  await cards.locations.sendLocation(toB, undefined, { lat: 1, lon: 2 });
  expect(lifeOf(await sayIn(a, gid, "To all"))).toBe(day);
  for (const to of [toB, groupChat(a, gid)]) {
    expect(lifeOf(await sendPicture(a, to, { msgTtlSec: 7 * day }))).toBe(day);
    expect(lifeOf(await sendVoice(a, to))).toBe(day);
    expect((await sendAlbum(a, to, 2)).map(lifeOf)).toEqual([day, day]);
  }
  // Documents have no timer, as the composer says.
  expect(lifeOf(await sendFile(a, b))).toBe(0);

  // What came only after the jump below would last for another day.
  const written = async (phone: Phone, other: Phone) =>
    (await storedAt(phone, other)).filter(({ system }) => !system);
  // System lines are left out on both sides, so the loop below ends once b holds as many real
  // messages as a has in this chat.
  const all = (await written(a, b)).length;
  while ((await written(b, a)).length < all) await a.clock.skip(1000);
  const arrived = await written(b, a);
  expect(arrived.filter(({ expiresAt }) => expiresAt === 0).map(({ mediaKind }) => mediaKind)).toEqual([
    "file",
  ]);
  // The extra minute puts even the last timer of exactly one day behind the clock. The sweep is
  // called directly, so the count does not hang on when the app would run it, and the file is the
  // one message left.
  await b.clock.jump(day * 1000 + 60_000);
  await b.app.disappearing.sweepExpiredMessages();
  expect(await written(b, a)).toHaveLength(1);
});

test("the chat's own timer comes back once the organisation has none, and nothing is told to the other side", async () => {
  const { a, b, atA, atB } = await friends();
  const { disappearing } = a.app;
  await disappearing.setDisappearing(atA, 7 * day);
  await putUnderRules(a, { disappear_s: day });
  // The organisation's day wins over the chat's week while the rule holds. The week is back after
  // the empty rules below, so the rule must lie over the chat's setting without replacing it.
  expect(disappearing.disappearForId(atA.contact.id)).toBe(day);
  await putUnderRules(a, {});
  expect(disappearing.disappearForId(atA.contact.id)).toBe(7 * day);
  await a.clock.settle();
  expect(b.app.disappearing.disappearForId(atB.contact.id)).toBe(7 * day);
});

test("what may not be forwarded out reaches a colleague, and no group with one outsider", async () => {
  const [a, colleague, outsider] = await phones(3, { registered: true });
  await a.app.contacts.addContact("Cora", "", idOf(colleague));
  await a.app.contacts.addContact("Otto", "", idOf(outsider));
  const inside = await makeGroup(a, [colleague], "Us");
  const mixed = await makeGroup(a, [colleague, outsider]);
  // Only the colleague is named as a peer. The outsider is a contact of a as well, which shows
  // that being a contact is not enough.
  await putUnderRules(a, { forward_out: false }, { peers: [idOf(colleague)] });
  const conversation = chatOf(a, outsider);
  const message = await say(a, outsider, "The figures");
  const forward = (to: typeof conversation) =>
    a.app.sharing.forwarding.forwardMessage(to, { conversation, messages: [message] });
  // The last case forwards into the very chat that the message came from, and even that is
  // refused.
  expect([
    await forward(chatOf(a, colleague)),
    await forward(groupChat(a, inside)),
    await forward(groupChat(a, mixed)),
    await forward(chatOf(a, outsider)),
  ]).toEqual([true, true, false, false]);
});

test("those who write to a work account learn who keeps their chat, and hear when that ends", async () => {
  const { a, b } = await friends();
  const another = await a.another();
  const keeperAtB = () => b.app.chatSettings.archivedBy(idOf(a));
  await putUnderRules(a, { backup: "own", archive: true });
  await say(a, b, "Hello");
  expect(keeperAtB()).toBe("Acme");
  expect(another.app.chatSettings.archivedBy(idOf(a))).toBeUndefined();
  // Backup stays as it was and only the archive is dropped, so the keeper's name must hang on the
  // archive alone. As above, a message is sent before b is asked.
  await putUnderRules(a, { backup: "own" });
  await say(a, b, "Hello again");
  expect(keeperAtB()).toBeUndefined();
});
