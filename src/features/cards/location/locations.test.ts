/*
 * Runs whole phones against a test relay, with clocks that the tests move on, and checks which
 * position each side ends up with. Most tests start a live share on a locator that counts its
 * answers, so the latitude in a text tells which answer arrived last, and walk.lat how many were
 * given. A text that ends in "live,1" is a share that is over; a running one has its end time
 * there. The expected numbers fit a question every 25 seconds.
 */
import { expect, test } from "vitest";
import type { Locator } from "#platform/platform.ts";
import { liveUntilOf } from "#records/cards/location.ts";
import type { Conversation } from "#records/conversation.ts";
import type { Message } from "#records/message.ts";
import { hours, minutes, seconds } from "#test/clock.ts";
import { chatOf, friends, storedAt } from "#test/friends.ts";
import { groupChat, shareChains, textsAt, trio } from "#test/groups.ts";
import { idOf } from "#test/letters.ts";
import { type Phone, phones } from "#test/phone.ts";
import { armQuietSwitch, switchOver } from "#test/quiet.ts";

/**
 * The latitude is 0 here and 1 in the walker's first answer, so a text that begins with 1.0 proves
 * that an update arrived, and not just the card.
 */
const start = { lat: 0, lon: 7 };

/** Somebody who is one degree further north each time. `whileAsked` happens before the answer comes. */
function walker() {
  // Tests replace whileAsked as they go, to fail, hang or do something in the middle of a
  // question.
  const walk = { lat: 0, whileAsked: async (): Promise<unknown> => undefined };
  const locator: Locator = {
    ask: async () => "granted",
    async position() {
      await walk.whileAsked();
      // Counted after the wait, so a question that fails or never returns leaves the number as it
      // was.
      return { ...start, lat: ++walk.lat };
    },
  };
  return { walk, parts: { locator } };
}

/**
 * Reads what the phone has stored, not what it shows, and gives undefined when no location is
 * there.
 */
async function lastAt(phone: Phone, other: Phone): Promise<string | undefined> {
  return (await storedAt(phone, other)).findLast(({ mediaKind }) => mediaKind === "location")?.text;
}

/** Waits until the phone has noticed. A card that it sealed before that could open a session, and then has to go. */
async function goOffline({ app, clock, wire }: Phone): Promise<void> {
  wire.cut();
  // Cutting the wire isn't noticed at once, so the tests go on when the app itself knows that it
  // is offline.
  await app.until(() => !app.connection.channelJoined);
  await clock.settle();
}

test("a location sent once keeps its reply and the chat's timer", async () => {
  const { a, atA, atB } = await friends();
  // Set before the location is sent, so that the message takes it on. The timer is in seconds and
  // expiresAt in milliseconds: 3600 becomes 3_600_000.
  await a.app.disappearing.setDisappearing(atA, 3600);
  await a.app.cards.locations.sendLocation(atA, { text: "Where?", wire: "w1" }, { lat: 1.5, lon: -0.25 });
  await a.clock.settle();
  const expiresAt = a.clock.now() + 3_600_000;
  // The search passes over system lines. Coordinates are written with six decimals, so 1.5 becomes
  // 1.500000.
  expect(atB.messages.find(({ system }) => !system)).toMatchObject({
    text: "1.500000,-0.250000",
    replyToText: "Where?",
    expiresAt,
  });
});

test("a live share moves, outlasts a failed position, obeys only its author, and ends on time", async () => {
  const { walk, parts } = walker();
  const { a, b, atA, atB } = await friends({ parts });
  const until = a.clock.now() + minutes(5);
  await a.app.cards.locations.sendLiveLocation(atA, 5, start);
  const target = atA.messages.at(-1)?.wireId;
  // The first question fails, which must not end the share. The second one, within the next half
  // minute, gets latitude 1, because the failure didn't count.
  walk.whileAsked = () => Promise.reject(new Error("no position"));
  await a.clock.skip(seconds(30));
  walk.whileAsked = async () => {};
  await a.clock.skip(seconds(30));
  // The friend tries to move and to end a share that isn't theirs. Neither side may take any of
  // it.
  await b.app.controls.queue(atB, { op: "locup", target, lat: 9, lon: 9 });
  await b.app.controls.queue(atB, { op: "locend", target });
  await a.clock.settle();
  const both = () => Promise.all([lastAt(a, b), lastAt(b, a)]);
  expect(await both()).toEqual(Array(2).fill(`1.000000,7.000000,live,${until}`));

  await a.clock.skip(minutes(4));
  // Even the author's own position, queued when the five minutes are up, must not replace the last
  // one. The 10 is the count of good answers: from the question at 50 seconds to the one at 275,
  // every 25 seconds.
  await a.app.controls.queue(atA, { op: "locup", target, lat: 9, lon: 9 });
  await a.clock.skip(minutes(1));
  expect(await both()).toEqual(Array(2).fill("10.000000,7.000000,live,1"));
});

/**
 * What the user does while the phone waits for its position.
 */
type Ending = (a: Phone, chat: Conversation, card: Message) => Promise<unknown>;

// The last column says whether the friend learns of the end. Somebody who is blocked isn't told,
// so their card keeps the end time of 13 digits instead of the 1.
test.each<[string, Ending, boolean]>([
  ["stops sharing", ({ app }, chat, card) => app.cards.locations.stopLiveLocation(chat, card), true],
  ["deletes the message", ({ app }, chat, card) => app.messages.deleteForMe(chat, card), true],
  ["clears the chat", ({ app }, chat) => app.conversations.clearChat(chat), true],
  ["locks", ({ app }) => app.appLock.close(), true],
  ["deletes the chat", ({ app }, chat) => app.conversations.deleteConversation(chat), true],
  ["blocks the friend", ({ app }, chat) => app.blocks.setBlocked(chat.contact.accountId ?? "", true), false],
])("no position leaves that comes after the user %s", async (_, end, isTold) => {
  const { walk, parts } = walker();
  const { a, b, atA } = await friends({ parts });
  await a.app.cards.locations.sendLiveLocation(atA, 60, start);
  const card = atA.messages.at(-1) ?? expect.fail("no card");
  await a.clock.skip(seconds(30));
  // Set after the first position has left, so the ending falls into the second question. That
  // answer still comes, hence the 2, but the friend stays at latitude 1, and no third question
  // follows.
  walk.whileAsked = () => end(a, atA, card);
  await a.clock.skip(minutes(2));
  expect(walk.lat).toBe(2);
  expect(await lastAt(b, a)).toMatch(isTold ? /^1\.0+,7\.0+,live,1$/ : /^1\.0+,7\.0+,live,\d{13}$/);
});

test("no position leaves for a message that was taken away from the friend", async () => {
  const { walk, parts } = walker();
  const { a, atA } = await friends({ parts });
  await a.app.cards.locations.sendLiveLocation(atA, 60, start);
  await a.clock.skip(seconds(30));
  // Taking the message away from the friend ends the share too: the own copy stays and reads as
  // stopped, and the locator isn't asked again.
  await a.app.messages.deleteForThem(atA, atA.messages.at(-1) ?? expect.fail("no card"));
  await a.clock.skip(minutes(2));
  expect([walk.lat, atA.messages.at(-1)?.text]).toEqual([1, "1.000000,7.000000,live,1"]);
});

test("the switch to the quiet session ends a share, also in a chat that is shown there", async () => {
  const { walk, parts } = walker();
  const { a, b, atA } = await friends({ parts });
  // The switch has to be armed before the share begins, as the share must already be running when
  // it happens.
  await armQuietSwitch(a, [atA]);
  await a.app.cards.locations.sendLiveLocation(atA, 60, start);
  await a.clock.skip(seconds(30));
  await switchOver(a);
  // Makes sure that the switch took place. Otherwise the share could have ended for another
  // reason.
  expect(a.app.quiet.decoyActive).toBe(true);
  await a.clock.skip(minutes(2));
  expect([walk.lat, await lastAt(b, a)]).toEqual([1, "1.000000,7.000000,live,1"]);
});

test("a computer that never says where it is doesn't keep the user waiting", async () => {
  const { walk, parts } = walker();
  const [phone] = await phones(1, { parts });
  walk.whileAsked = () => new Promise(() => {});
  // The catch is attached at once, because the promise fails while the clock is being moved,
  // before anything awaits it. The question itself never returns, so the error can come just from
  // the app's own limit, within 15 seconds.
  const asked = phone.app.cards.locations.currentPosition().catch((error) => error);
  await phone.clock.skip(seconds(15));
  expect(await asked).toMatchObject({ code: "timeout" });
});

test("after a kill nothing is shared any more, and the user can still say so", async () => {
  const { walk, parts } = walker();
  const { a, b, atA } = await friends({ parts });
  await a.app.cards.locations.sendLiveLocation(atA, 60, start);
  await a.clock.skip(seconds(30));
  await a.kill();
  await a.start();
  await a.clock.skip(minutes(2));
  // The restarted app doesn't take the share up again, so the locator still stands at its one
  // answer.
  expect(walk.lat).toBe(1);

  a.wire.cut();
  // Looked up again, since atA belongs to the app that was killed. The stop is given offline and
  // has to reach the friend once the wire is mended.
  const chat = chatOf(a, b);
  await a.app.cards.locations.stopLiveLocation(chat, chat.messages.at(-1) ?? expect.fail("no card"));
  a.wire.mend();
  await a.clock.skip(minutes(2));
  expect(await lastAt(b, a)).toBe("1.000000,7.000000,live,1");
});

test("in a group it moves for every member, until the sharer is removed", async () => {
  const { walk, parts } = walker();
  const { a, b, c, gid } = await trio({ parts });
  await b.app.cards.locations.sendLiveLocation(groupChat(b, gid), 60, start);
  await a.clock.skip(seconds(30));
  // The sharer is removed by somebody else and must notice it without a stop of their own. Their
  // own card ends, and the two who remain stay at the first position.
  await a.app.groups.admin.groupRemoveMember(groupChat(a, gid), idOf(b));
  await a.clock.skip(minutes(2));
  expect(walk.lat).toBe(1);
  for (const phone of [a, c]) expect(await textsAt(phone, gid)).toEqual([expect.stringMatching(/^1\.0+,7/)]);
  expect(await textsAt(b, gid)).toEqual(["1.000000,7.000000,live,1"]);
});

test("whoever is added to the group later isn't sent the positions of a share that began before", async () => {
  const { a, b, gid } = await trio({ parts: walker().parts });
  const d = await a.beside();
  await d.register();
  await a.app.cards.locations.sendLiveLocation(groupChat(a, gid), 60, start);
  await a.clock.settle();
  await a.app.groups.admin.groupAddMembers(groupChat(a, gid), [idOf(d)]);
  // Lets the traffic of the joining pass first. What the relay receives in the minute after it is
  // then counted by receiver.
  await a.clock.skip(minutes(5));
  const { received } = a.relay.test;
  const before = received.length;
  await a.clock.skip(minutes(1));
  const reached = new Set(received.slice(before).flatMap(({ to }) => to));
  // That positions reach b shows that the share is still running, without which d's getting
  // nothing would prove little.
  expect([reached.has(idOf(b)), reached.has(idOf(d))]).toEqual([true, false]);
});

test.each([
  ["a friend", false],
  ["a group", true],
])("a position that was lost on its way to %s doesn't leave again after the stop", async (_, inGroup) => {
  const { walk, parts } = walker();
  const { a, b, c, gid } = await trio({ parts });
  await shareChains([a, b, c], gid);
  await a.app.contacts.addContact("Bea", "", idOf(b));
  const chat = inGroup ? groupChat(a, gid) : chatOf(a, b);
  await a.app.cards.locations.sendLiveLocation(chat, 60, start);
  await a.clock.skip(seconds(30));
  // The wire stays up but loses what is sent. Together with the 30 seconds before, the 21 pass the
  // second question at 50, so position 2 is the one that is lost.
  a.wire.swallow();
  await a.clock.skip(seconds(21));
  await a.app.cards.locations.stopLiveLocation(chat, chat.messages.at(-1) ?? expect.fail("no card"));
  // Cutting and mending makes the phone connect anew, which is when something unconfirmed would
  // leave again. The friend has to end at latitude 1 and stopped, without ever showing 2.
  a.wire.cut();
  a.wire.mend();
  await a.clock.skip(minutes(3));
  expect(walk.lat).toBe(2);
  expect(inGroup ? (await textsAt(b, gid)).at(-1) : await lastAt(b, a)).toBe("1.000000,7.000000,live,1");
});

test("a share that was begun and stopped offline never leaves, not even when it is tried again", async () => {
  const { a, b, atA } = await friends({ parts: walker().parts });
  await goOffline(a);
  await a.app.cards.locations.sendLiveLocation(atA, 60, start);
  await a.clock.skip(minutes(1));
  const card = atA.messages.at(-1) ?? expect.fail("no card");
  await a.app.cards.locations.stopLiveLocation(atA, card);
  a.wire.mend();
  await a.clock.skip(minutes(2));
  // The card stays behind as stuck, so the user can press to try again. Even that must not send a
  // share that is already over.
  expect(a.app.outbox.outboxStuck(card)).toBe(true);
  await a.app.outbox.retryStuck(atA, card);
  await a.clock.skip(minutes(2));
  expect(await lastAt(b, a)).toBeUndefined();
});

// The last column is what the other member has in the end: the stopped card, or nothing at all
// when the sharer was offline from before the share until after leaving.
test.each([
  ["ends it for the members", false, ["1.000000,7.000000,live,1"]],
  ["keeps back one that hasn't left", true, []],
])("leaving the group of a share %s", async (_, isOffline, seen) => {
  const { a, b, gid } = await trio({ parts: walker().parts });
  if (isOffline) await goOffline(b);
  await b.app.cards.locations.sendLiveLocation(groupChat(b, gid), 60, start);
  await a.clock.skip(seconds(30));
  await b.app.groups.admin.groupLeave(groupChat(b, gid));
  b.wire.mend();
  await a.clock.skip(minutes(2));
  expect(await textsAt(a, gid)).toEqual(seen);
  // In both cases the leaving itself arrives, also the one that was done offline.
  expect(groupChat(a, gid).group.members).not.toContain(idOf(b));
});

test("another own device stops a share in a group", async () => {
  const { walk, parts } = walker();
  const { a, b, c, gid } = await trio({ parts });
  const tablet = await b.another();
  await b.app.devices.refreshDevices();
  // Gives the devices time to learn of the tablet before the share begins on the other one.
  await b.clock.skip(minutes(1));
  await shareChains([a, b, c, tablet], gid);
  await b.app.cards.locations.sendLiveLocation(groupChat(b, gid), 60, start);
  await b.clock.skip(seconds(30));
  const chat = groupChat(tablet, gid);
  const card = chat.messages.at(-1) ?? expect.fail("no card");
  await tablet.app.cards.locations.stopLiveLocation(chat, card);
  await b.clock.skip(minutes(2));
  // The phone that shares heeds the stop from the tablet and asks for no further position.
  expect(walk.lat).toBe(1);
  for (const phone of [a, b, c]) expect(await textsAt(phone, gid)).toEqual(["1.000000,7.000000,live,1"]);
});

test("while the disk is full, the user's own card shows no more than the friend sees", async () => {
  const { parts } = walker();
  const { a, atA, atB } = await friends({ parts });
  const shown = () => [atA, atB].map((chat) => chat.messages.at(-1)?.text.slice(0, 3));
  await a.app.cards.locations.sendLiveLocation(atA, 60, start);
  await a.clock.skip(seconds(30));
  a.disk.fill();
  // Within this minute the questions at 50 and 75 seconds get answers 2 and 3, which can't be
  // stored. Neither side may show them, or the user would believe that the friend knows a place
  // that was never sent.
  await a.clock.skip(seconds(60));
  expect(shown()).toEqual(["1.0", "1.0"]);
  a.disk.free();
  // The question at 100 seconds falls into this stretch and gets answer 4. The share went on
  // through the failures, and the two lost positions aren't made up for.
  await a.clock.skip(seconds(25));
  expect(shown()).toEqual(["4.0", "4.0"]);
});

test("a share ends in time when the user sets the clock back", async () => {
  const { parts } = walker();
  const { a, b, atA } = await friends({ parts });
  a.clockLead = hours(5);
  await a.app.cards.locations.sendLiveLocation(atA, 15, start);
  await a.clock.skip(minutes(1));
  // By the phone's clock the end now lies more than five hours ahead. The share must still end
  // after the 15 minutes that really pass, on both sides.
  a.clockLead = 0;
  await a.clock.skip(minutes(15));
  for (const text of [await lastAt(a, b), await lastAt(b, a)]) expect(text).toMatch(/,live,1$/);
});

test.each([minutes(90), -minutes(90)])(
  "a friend sees a share as live for as long as the user chose, where the clock is off by %d ms",
  async (lead) => {
    const { a, b } = await friends({ parts: walker().parts });
    // The clock is changed while the app is stopped, so it starts with the wrong time. The chat is
    // looked up after that, in the app that runs now.
    await a.stop();
    a.clockLead = lead;
    await a.start();
    await a.app.cards.locations.sendLiveLocation(chatOf(a, b), 15, start);
    await a.clock.settle();
    const until = liveUntilOf((await lastAt(b, a)) ?? "");
    // The friend's clock is compared with the end as sent, the sharer's with the end turned into
    // its own time. Both have to find 15 minutes left, though the clocks are 90 apart; rounding
    // takes up the moments spent on sending.
    const left = [until - b.clock.now(), a.app.connection.fromShared(until) - a.app.clock.now()];
    expect(left.map((ms) => Math.round(ms / minutes(1)))).toEqual([15, 15]);
  },
);
