/*
 * Plays out on test phones what a computer receives that is new to its account or was off for
 * days. Texts are written, a device joins or returns, its friends get to hear of it, and after
 * some skipped time the stored texts are compared. Holds and failing answers at the relay set who
 * learns what first, so the order of the steps around them matters.
 */
import { expect, test } from "vitest";
import { messageToJson } from "#records/message.ts";
import { backupOf, importFile } from "#test/backups.ts";
import { hours, minutes, seconds } from "#test/clock.ts";
import { friends, say, storedAt } from "#test/friends.ts";
import { chainedTrio, groupChat, makeGroup, sayIn, textsAt } from "#test/groups.ts";
import { idOf } from "#test/letters.ts";
import { armLock } from "#test/media.ts";
import type { Phone } from "#test/phone.ts";

/** The account on a new computer, while the one on which it was is off. These friends look who is there. */
async function restored(old: Phone, ...friends: Phone[]): Promise<Phone> {
  // The phrase is what this helper carries over by hand. The old computer is off before the
  // restore begins, so it can't fill any gap in what the new one gets.
  const words = old.app.onboarding.recoveryPhrase.join(" ");
  await old.stop();
  const device = await old.beside();
  expect(await device.app.recovery.restoreFromPhrase(words)).toBeUndefined();
  device.app.onboarding.completeOnboarding();
  // The first minute lets the new device settle before the friends look, and the second gives them
  // time to send what it lacks.
  await device.clock.skip(minutes(1));
  for (const { app } of friends) app.presence.polls.refreshAllPresence();
  await device.clock.skip(minutes(1));
  return device;
}

test("a restored computer that is off for nine days misses nothing in its group, to which somebody is added, nor its timer", async () => {
  const { a, b, gid } = await chainedTrio();
  await a.app.contacts.addContact("", "", idOf(b));
  const newcomer = await a.beside();
  await newcomer.register();
  // In seconds: 30 × 86,400 = 2,592,000. The nine texts span nine days, so none can vanish by the
  // timer before the final comparison.
  const month = 30 * 86_400;
  expect(await a.app.disappearing.setDisappearing(groupChat(a, gid), month)).toBeUndefined();
  await a.clock.skip(minutes(1));
  const computer = await restored(b, a);
  expect(computer.app.disappearing.disappearForId(`g:${gid}`)).toBe(month);
  await computer.stop();
  const texts = Array.from({ length: 9 }, (_, day) => `Day ${day + 1}`);
  for (const text of texts) {
    // The member is added between the first and the second text, so the computer has to open texts
    // from both sides of a change that it slept through.
    if (text === "Day 2") await a.app.groups.admin.groupAddMembers(groupChat(a, gid), [idOf(newcomer)]);
    await sayIn(a, gid, text);
    await a.clock.jump(hours(24));
  }
  await computer.start();
  await a.clock.skip(minutes(5));
  expect(await textsAt(computer, gid)).toEqual(texts);
});

test("what a friend's other computer writes in a group shows on a new one at once, also when it was silent since that came", async () => {
  const { a, b, gid } = await chainedTrio();
  await a.app.contacts.addContact("", "", idOf(b));
  const silent = await a.another();
  await a.clock.skip(minutes(1));
  for (const text of ["Hello", "Hello again"]) {
    await sayIn(silent, gid, text);
    await a.clock.skip(minutes(1));
  }
  const computer = await restored(b, a, silent);
  // It hands over a new chain, so nobody is asked for others.
  await a.restart();
  await a.clock.skip(minutes(1));
  await sayIn(a, gid, "Back again");
  await a.clock.skip(minutes(1));
  // This device has written nothing since the new computer came. Five seconds leave no room for a
  // slow round of asking for its chain.
  await sayIn(silent, gid, "Good night");
  await a.clock.skip(seconds(5));
  expect(await textsAt(computer, gid)).toContain("Good night");
});

test("a computer that joins while a friend and the user's first one are offline gets what both have written by then", async () => {
  const { a, b, atA } = await friends();
  const gid = await makeGroup(a, [b]);
  await say(a, b, "Hello");
  await a.clock.skip(minutes(1));
  for (const phone of [a, b]) phone.wire.cut();
  await a.app.outgoing.sendMessage(atA, "To you");
  await b.app.outgoing.sendMessage(groupChat(b, gid), "To all");
  await a.clock.skip(minutes(30));
  const computer = await b.another();
  await a.clock.skip(minutes(1));
  // Both send before they hear of it.
  const hear = a.relay.test.hold(idOf(a));
  const answer = a.relay.test.holdRequests("/api/devices");
  // The relay still holds back what is meant for `a` and the answers about devices, so the waiting
  // texts leave for the devices that were known before the new one joined.
  for (const phone of [a, b]) phone.wire.mend();
  await a.clock.skip(minutes(2));
  answer();
  await hear();
  await a.clock.skip(minutes(10));
  for (const phone of [b, computer]) {
    const texts = (await storedAt(phone, a)).map(({ text }) => text);
    expect([texts.filter((text) => text === "To you"), await textsAt(phone, gid)]).toEqual([
      ["To you"],
      ["To all"],
    ]);
  }
});

test("of what was said before a new computer joined, it gets what nobody has read: the one that had it may be broken", async () => {
  const { a, b, atB } = await friends();
  await say(a, b, "Hello");
  // "Hello" is marked read and answered, while "Are you there?" never is. That difference decides
  // which of them comes back.
  b.app.readMarks.markRead(atB);
  await say(b, a, "Hi");
  await a.clock.skip(minutes(1));
  await say(a, b, "Are you there?");
  await a.clock.skip(minutes(3));
  const computer = await restored(b, a);
  expect((await storedAt(computer, a)).map(({ text }) => text)).toEqual(["Are you there?"]);
});

test("a new computer whose clock is ahead gets what a friend writes before hearing of it", async () => {
  const { a, b } = await friends();
  const keys = `/api/keys/${idOf(b)}`;
  const hear = a.relay.test.hold(idOf(a));
  a.relay.test.answer(keys, 500);
  // If it joins at 12:00, its own clock says 13:00. "Hello", written at 12:02, then seems 58
  // minutes older than the joining, though it was written after it.
  const computer = await b.another({ clockLead: hours(1) });
  await a.clock.skip(minutes(2));
  await say(a, b, "Hello");
  await a.clock.skip(minutes(1));
  a.relay.test.answer(keys, 500, {}, { times: 1 });
  await hear();
  await a.clock.skip(minutes(1));
  a.app.presence.polls.refreshAllPresence();
  await a.clock.skip(minutes(1));
  expect((await storedAt(computer, a)).map(({ text }) => text)).toEqual(["Hello"]);
});

test("a friend's new computer gets the latest texts, also when their writer locks just after hearing of it", async () => {
  const { a, b, atA } = await friends();
  await armLock(a);
  const texts = Array.from({ length: 10 }, (_, at) => `Text ${at + 1}`);
  for (const text of texts) await a.app.outgoing.sendMessage(atA, text);
  await a.clock.skip(minutes(1));
  // The wait is set up before the second computer exists, so the lock falls as soon as the list of
  // the friend's devices grows from one to two.
  const locked = a.app
    .until(() => a.app.peerDevices.peerDevices.get(idOf(b))?.length === 2)
    .then(() => a.app.appLock.lockNow());
  const computer = await b.another();
  await a.clock.skip(minutes(1));
  a.app.presence.polls.refreshAllPresence();
  await a.clock.skip(minutes(1));
  await locked;
  await a.app.appLock.unlock();
  await a.clock.skip(minutes(10));
  expect((await storedAt(computer, a)).map(({ text }) => text)).toEqual(texts);
});

test("what came long ago isn't new on a friend's next computer, when its writer has restored a backup that doesn't say who has it", async () => {
  const { a, b, gid } = await chainedTrio();
  await a.app.contacts.addContact("", "", idOf(b));
  const hello = await sayIn(a, gid, "Hello");
  await a.clock.skip(minutes(30));
  const chat = `g:${gid}`;
  // The copy keeps all else of the sent message but names nobody in `deliveredBy`, so "delivered"
  // is all that the restored phone can go by.
  const earlier = messageToJson({ ...hello, status: "delivered", deliveredBy: new Set() });
  const path = await backupOf(a, {
    contacts: [{ id: chat, nickname: "Sailors" }],
    messages: { [chat]: [earlier] },
  });
  const next = await a.another();
  await a.clock.skip(minutes(1));
  await a.stop();
  b.wire.cut();
  expect(await importFile(next, path)).toBe(1);
  await next.clock.skip(minutes(1));
  const computer = await restored(b, next);
  await next.clock.skip(minutes(10));
  expect(await textsAt(computer, gid)).toEqual([]);
});
