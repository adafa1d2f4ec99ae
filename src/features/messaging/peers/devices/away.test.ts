import { expect, test } from "vitest";
import { decodePayRequest } from "#records/cards/pay-request.ts";
import { decodePoll } from "#records/cards/poll.ts";
import type { Conversation } from "#records/conversation.ts";
import { importFile } from "#test/backups.ts";
import { hours, minutes, seconds } from "#test/clock.ts";
import { chatOf, friends, say, storedAt } from "#test/friends.ts";
import { chainedTrio, groupChat, makeGroup, sayIn, textsAt, writtenAt } from "#test/groups.ts";
import { idOf } from "#test/letters.ts";
import { copyOfRelay } from "#test/older-copies.ts";
import type { Phone } from "#test/phone.ts";
import { sendPicture } from "#test/send-media.ts";

const days = (count: number) => hours(24 * count);

/** A computer is off for a time, and the others are there. They do something on the first day, and each time after so many. */
async function whileOff(
  phone: Phone,
  [every, times]: [number, number],
  work: (day: number) => Promise<unknown>,
): Promise<void> {
  await phone.stop();
  for (let time = 0; time < times; time++) {
    await work(time * every + 1);
    await phone.clock.skip(minutes(1));
    await phone.clock.jump(days(every));
  }
  await phone.start();
  await phone.clock.skip(minutes(10));
}

test("what a new member writes reaches whoever is back after their certificate was renewed", async () => {
  const { a, b, gid } = await chainedTrio();
  const newcomer = await a.beside();
  await newcomer.register();
  await a.clock.jump(days(25));
  await whileOff(b, [3, 3], async (day) => {
    if (day > 1) return;
    await a.app.groups.admin.groupAddMembers(groupChat(a, gid), [idOf(newcomer)]);
    await a.clock.settle();
    newcomer.app.groups.welcome.admit(gid);
    await sayIn(newcomer, gid, "Dinner?");
  });
  expect(await textsAt(b, gid)).toEqual(["Dinner?"]);
});

test("what a friend has written while somebody was away for longer than the relay keeps it comes by itself", async () => {
  const { a, atA, b } = await friends();
  await say(a, b, "Hello");
  const began = a.clock.now();
  await whileOff(b, [20, 5], async (day) => {
    await a.app.outgoing.sendMessage(atA, `Day ${day}`);
    if (day === 21) await sendPicture(a, atA);
  });
  const stored = (await storedAt(b, a)).sort((one, other) => (one.sentAt ?? 0) - (other.sentAt ?? 0));
  const told = stored.map(({ mediaKind, sentAt = 0, text }) => [
    text || mediaKind,
    Math.round((sentAt - began) / days(1)) + 1,
  ]);
  expect(told).toEqual([
    ["Hello", 1],
    ["Day 1", 1],
    ["Day 21", 21],
    ["image", 21],
    ["Day 41", 41],
    ["Day 61", 61],
    ["Day 81", 81],
  ]);
  expect(atA.messages.filter(({ status }) => status !== "delivered")).toEqual([]);
});

test("so does what was written in a group, to those who were in it then", async () => {
  const { a, b, c, gid } = await chainedTrio();
  await whileOff(c, [12, 5], async (day) => {
    for (const writer of [a, b]) await sayIn(writer, gid, `${day}`);
  });
  expect((await textsAt(c, gid)).sort()).toEqual(["1", "1", "13", "13", "25", "25", "37", "37", "49", "49"]);
  const own = (await writtenAt(a, gid)).filter(({ mine }) => mine);
  expect(own.map(({ deliveredBy }) => deliveredBy.size)).toEqual(Array(5).fill(2));
});

test("what a computer that was off gets from another one of its user doesn't go again to members who have it", async () => {
  const { a, c, gid } = await chainedTrio();
  const desktop = await a.another();
  await a.clock.skip(minutes(2));
  await whileOff(desktop, [40, 1], () => sayIn(a, gid, "Dinner?"));
  await importFile(desktop, await a.app.backups.archives.exportBackupToFile());
  expect(await textsAt(desktop, gid)).toEqual(["Dinner?"]);
  await c.app.profile.ask([idOf(a)]);
  await a.clock.skip(minutes(10));
  expect(desktop.log.filter((line) => line.includes("missed_again"))).toEqual([]);
});

test("nothing goes again to a member who has given up Velmura when somebody is back from a long absence", async () => {
  const { a, b, c, gid } = await chainedTrio();
  await c.stop();
  for (let week = 0; week < 5; week++) {
    await sayIn(a, gid, `Week ${week}`);
    await a.clock.jump(days(7));
    await a.clock.skip(minutes(2));
  }
  await whileOff(a, [20, 2], async (day) => {
    if (day === 1) await sayIn(b, gid, "Are you there?");
  });
  expect((await textsAt(a, gid)).at(-1)).toBe("Are you there?");
  expect(a.log.filter((line) => line.includes("missed_again"))).toEqual([]);
});

test("what a member has missed goes to them after two absences, though the relay says nothing of them at the return", async () => {
  const { a, b, gid } = await chainedTrio();
  const theirs = `/api/keys/${idOf(b)}`;
  await b.stop();
  await sayIn(a, gid, "Are you there?");
  await a.clock.jump(days(35));
  await a.stop();
  await b.start();
  for (let week = 0; week < 10; week++) {
    await b.clock.jump(days(7));
    await b.clock.skip(minutes(2));
  }
  a.relay.test.answer(theirs, 503);
  await a.start();
  await a.clock.skip(minutes(1));
  // Once more, and never again.
  a.relay.test.answer(theirs, 503, {}, { times: 1 });
  await a.clock.skip(minutes(10));
  expect(await textsAt(b, gid)).toEqual(["Are you there?"]);
});

test("what somebody has written, changed and taken back in a group reaches whoever was away for long, although its author has left", async () => {
  const { a, b, c, gid } = await chainedTrio();
  const { messages } = b.app;
  const hello = await sayIn(b, gid, "Helo");
  const oops = await sayIn(b, gid, "Oops");
  await a.app.cards.polls.createGroupPoll(groupChat(a, gid), "Where?", ["Here", "There"], false);
  await a.clock.skip(minutes(1));
  await whileOff(c, [20, 2], async (day) => {
    if (day === 1) {
      await sayIn(b, gid, "Dinner?");
      await sendPicture(b, groupChat(b, gid), { caption: "Our table" });
      await messages.editMessage(groupChat(b, gid), hello, "Hello");
      await messages.unsend(groupChat(b, gid), oops);
      for (const poll of groupChat(b, gid).messages.filter(({ mediaKind }) => mediaKind === "poll"))
        await b.app.cards.polls.votePoll(groupChat(b, gid), poll, 1);
    } else expect(await b.app.groups.admin.groupLeave(groupChat(b, gid))).toBe(true);
  });
  const [first, poll, ...others] = await writtenAt(c, gid);
  expect([first, ...others].map((message) => message?.text)).toEqual(["Hello", "Dinner?", "Our table"]);
  expect(others.at(-1)?.mediaPath).toBeDefined();
  expect([...decodePoll(poll?.text ?? "").votes.values()]).toEqual([1]);
  expect(groupChat(c, gid).group.members).toEqual([a, c].map(idOf));
});

test("after the relay was put back, each friend hears once what was changed", async () => {
  const { a, b } = await friends();
  const hello = await say(a, b, "Helo");
  await a.app.messages.editMessage(chatOf(a, b), hello, "Hello");
  await a.clock.skip(minutes(1));
  const putBack = await copyOfRelay(a);
  await putBack();
  await a.clock.skip(minutes(10));
  expect(a.log.filter((line) => line.includes("changes_again"))).toHaveLength(1);
});

test("what was said in a group while somebody was blocked isn't for them later either", async () => {
  const { a, c, gid } = await chainedTrio();
  const { blocks, messages } = a.app;
  await blocks.setBlocked(idOf(c), true);
  const said = await sayIn(a, gid, "Carla mustn't know");
  await messages.editMessage(groupChat(a, gid), said, "Carla mustn't hear");
  await a.clock.skip(minutes(1));
  await blocks.setBlocked(idOf(c), false);
  await sayIn(a, gid, "Hello Carla");
  await c.app.profile.ask([idOf(a)]);
  await a.clock.skip(minutes(1));
  expect(await textsAt(c, gid)).toEqual(["Hello Carla"]);
});

test("what a friend has taken back since goes from a computer that was off for months, also when that writes at once", async () => {
  const { a, b } = await friends();
  const desktop = await a.another();
  await a.clock.skip(minutes(1));
  await say(desktop, b, "Hello");
  await a.clock.skip(minutes(1));
  const oops = await say(b, a, "Oops");
  await a.clock.skip(minutes(1));
  expect((await storedAt(desktop, b)).map(({ text }) => text)).toEqual(["Hello", "Oops"]);
  await desktop.app.scheduled.scheduleSend(chatOf(desktop, b), "Planned", a.clock.now() + days(69.9));
  await whileOff(desktop, [10, 7], async (day) => {
    if (day === 1) await b.app.messages.unsend(chatOf(b, a), oops);
  });
  expect((await storedAt(desktop, b)).map(({ text }) => text)).toEqual(["Hello", "Planned"]);
  expect((await storedAt(b, a)).map(({ text }) => text)).toEqual(["Hello", "Planned"]);
});

test("what a friend has changed and taken back meanwhile is heard from their next computer too", async () => {
  const { a, atA, b } = await friends();
  const gid = await makeGroup(a, [b]);
  const { messages, onboarding } = a.app;
  const kept = await say(a, b, "Kpet");
  const oops = await say(a, b, "Oops");
  const liked = await say(b, a, "Good?");
  const keptThere = await sayIn(a, gid, "Kpet");
  const oopsThere = await sayIn(a, gid, "Oops");
  await a.clock.skip(minutes(1));
  const newer = await a.beside();
  await whileOff(b, [35, 2], async (day) => {
    if (day > 1) return;
    await messages.editMessage(atA, kept, "Kept");
    await messages.unsend(atA, oops);
    const theirs = atA.messages.find(({ wireId }) => wireId === liked.wireId);
    if (theirs) await messages.react(atA, theirs, "👍");
    await messages.editMessage(groupChat(a, gid), keptThere, "Kept");
    await messages.unsend(groupChat(a, gid), oopsThere);
    await a.clock.skip(minutes(1));
    const path = await a.app.backups.archives.exportBackupToFile();
    await a.stop();
    expect(await newer.app.recovery.restoreFromPhrase(onboarding.recoveryPhrase.join(" "))).toBeUndefined();
    newer.app.onboarding.completeOnboarding();
    await a.clock.skip(minutes(1));
    await importFile(newer, path);
  });
  const stored = await storedAt(b, newer);
  expect(stored.map(({ reaction, text }) => [text, reaction])).toEqual([
    ["Kept", undefined],
    ["Good?", "👍"],
  ]);
  expect(await textsAt(b, gid)).toEqual(["Kept"]);
});

test("a payment, votes and a group's timer are told again to whoever was away for over a month", async () => {
  const { a, atA, b } = await friends();
  const gid = await makeGroup(a, [b]);
  const { cards, disappearing } = a.app;
  await b.app.cards.payments.sendPayRequest(chatOf(b, a), "Rent", "b@okbank", 150);
  for (const isAnonymous of [false, true])
    await cards.polls.createGroupPoll(groupChat(a, gid), "Where?", ["Here", "There"], isAnonymous);
  await a.clock.skip(minutes(1));
  await whileOff(b, [35, 1], async () => {
    for (const request of atA.messages.filter(({ mediaKind }) => mediaKind === "pay"))
      await cards.payments.markPaid(atA, request);
    for (const poll of groupChat(a, gid).messages.filter(({ mediaKind }) => mediaKind === "poll"))
      await cards.polls.votePoll(groupChat(a, gid), poll, 1);
    await disappearing.setDisappearing(groupChat(a, gid), 86_400);
    await a.clock.skip(minutes(1));
    await a.restart();
  });
  const [request] = await storedAt(b, a);
  expect(decodePayRequest(request?.text ?? "").paid).toBe(true);
  const votes = (await writtenAt(b, gid)).map(({ text }) => [...decodePoll(text).votes.values()]);
  expect(votes).toEqual([[1], [1]]);
  expect(b.app.disappearing.chosenFor(`g:${gid}`)).toBe(86_400);
});

test("a chat that was emptied stays so when a friend is back who never heard that their last text had come", async () => {
  const { a, atB, b } = await friends();
  await say(a, b, "Bye");
  await a.stop();
  expect(atB.messages).toHaveLength(1);
  await b.clock.jump(days(35));
  await b.app.conversations.clearChat(atB);
  await a.start();
  await b.clock.skip(minutes(10));
  expect(chatOf(a, b).messages.map(({ status }) => status)).toEqual(["delivered"]);
  expect(await storedAt(b, a)).toEqual([]);
});

test("what two friends have written, changed and read arrives when they were away one after the other", async () => {
  const { a, atA, b } = await friends();
  const idOfA = idOf(a);
  const pass = async (weeks: number) => {
    for (let week = 0; week < weeks; week++) {
      await a.clock.jump(days(7));
      await a.clock.skip(minutes(2));
    }
  };
  const hello = await say(a, b, "Helo");
  await a.clock.skip(minutes(1));
  await b.stop();
  await a.app.outgoing.sendMessage(atA, "Are you there?");
  await a.app.messages.editMessage(atA, hello, "Hello");
  await pass(5);
  await a.stop();
  await b.start();
  const atB = b.app.conversations.byAccount(idOfA) as Conversation;
  b.app.readMarks.markRead(atB);
  await b.app.outgoing.sendMessage(atB, "I am back");
  await pass(6);
  await a.start();
  await a.clock.skip(minutes(20));
  expect((await storedAt(b, a)).map(({ text }) => text).sort()).toEqual([
    "Are you there?",
    "Hello",
    "I am back",
  ]);
  expect((await storedAt(a, b)).map(({ status }) => status)).toEqual(["read", "read", "read"]);
});

test("a group that was made before the relay was put back from a copy reaches whoever was off, and their other computer says that chats are missing", async () => {
  const { a, atA, b } = await friends();
  const desktop = await b.another();
  await a.clock.skip(minutes(2));
  const putBack = await copyOfRelay(a);
  await desktop.stop();
  await b.stop();
  const group = await a.app.groups.admin.createGroup("Sailors", [atA.contact.accountId ?? ""]);
  const gid = group?.group?.id ?? "";
  await sayIn(a, gid, "Ahoy");
  await a.clock.skip(minutes(1));
  await putBack();
  await b.start();
  await desktop.start();
  await a.clock.skip(minutes(5));
  expect(groupChat(b, gid).contact.nickname).toBe("Sailors");
  expect(await textsAt(b, gid)).toEqual(["Ahoy"]);
  expect(desktop.app.losses.has("missed_chats")).toBe(true);
});

const takeAlong = {
  "with a backup": async (from: Phone, to: Phone) => {
    await importFile(to, await from.app.backups.archives.exportBackupToFile());
  },
  "by a sync": async (from: Phone, to: Phone) => {
    const syncing = from.app.linking.sync.startLinkedSync(to.app.devices.deviceId ?? "", "New");
    await from.clock.settle();
    await to.app.linking.sync.acceptSyncInvite();
    await syncing;
    await from.clock.skip(minutes(1));
  },
};

test.each(["with a backup", "by a sync"] as const)(
  "what was written on a computer that is gone since reaches a friend who was off for long, from the next one, which has the chats %s",
  async (way) => {
    const { a, b, atA } = await friends();
    const other = await a.beside();
    await other.register();
    const gid = await makeGroup(a, [b, other]);
    await sayIn(a, gid, "Hello");
    await a.clock.skip(minutes(1));
    let newer = a;
    await whileOff(b, [10, 5], async (day) => {
      if (day === 1) await sayIn(a, gid, "Before the new one");
      if (day === 11) {
        newer = await a.another();
        await a.clock.skip(minutes(2));
        await takeAlong[way](a, newer);
        await a.app.outgoing.sendMessage(atA, "On the old one");
        await sayIn(a, gid, "On the old one");
      }
      if (day === 21) {
        expect(await newer.app.devices.revokeDevice(a.app.devices.deviceId ?? "")).toBeUndefined();
        await a.stop();
      }
    });
    expect(await textsAt(b, gid)).toEqual(["Hello", "Before the new one", "On the old one"]);
    expect((await storedAt(b, newer)).map(({ text }) => text)).toEqual(["On the old one"]);
    const own = await writtenAt(newer, gid);
    expect(own.map(({ deliveredBy }) => deliveredBy.size)).toEqual([2, 2, 2]);
  },
);

test("what a new member wrote over a month ago comes also where the news of them does so slowly", async () => {
  const { a, b, gid } = await chainedTrio();
  const newcomer = await a.beside();
  const account = idOf(b);
  await newcomer.register();
  await b.stop();
  await a.app.groups.admin.groupAddMembers(groupChat(a, gid), [idOf(newcomer)]);
  await a.clock.settle();
  newcomer.app.groups.welcome.admit(gid);
  await sayIn(newcomer, gid, "Dinner?");
  await a.clock.jump(days(40));
  const release = a.relay.test.hold(account);
  await b.start();
  await a.clock.skip(seconds(12));
  await release();
  await a.clock.skip(minutes(10));
  expect(await textsAt(b, gid)).toEqual(["Dinner?"]);
});

test("the first words in a group after a long absence reach whoever was added meanwhile, and nobody who was removed", async () => {
  const { a, b, c, gid } = await chainedTrio();
  const newcomer = await a.beside();
  await newcomer.register();
  await c.stop();
  for (let week = 0; week < 6; week++) {
    if (week === 0) {
      const { admin } = a.app.groups;
      await admin.groupRemoveMember(groupChat(a, gid), idOf(b));
      await admin.groupAddMembers(groupChat(a, gid), [idOf(newcomer)]);
      await a.clock.settle();
      newcomer.app.groups.welcome.admit(gid);
    }
    await a.clock.jump(days(7));
    await a.clock.skip(minutes(2));
  }
  await c.start();
  await sayIn(c, gid, "I am back!");
  await c.clock.skip(minutes(2));
  expect(await textsAt(b, gid)).toEqual([]);
  expect(await textsAt(a, gid)).toEqual(["I am back!"]);
  expect(await textsAt(newcomer, gid)).toEqual(["I am back!"]);
});

test("they do so too where the only member who is there has another computer by now", async () => {
  const { a, b, c, gid } = await chainedTrio();
  const newcomer = await a.beside();
  await newcomer.register();
  await c.stop();
  await a.app.groups.admin.groupAddMembers(groupChat(a, gid), [idOf(newcomer)]);
  await b.another();
  await a.clock.skip(minutes(2));
  newcomer.app.groups.welcome.admit(gid);
  await a.stop();
  await b.stop();
  await c.clock.jump(days(40));
  await c.start();
  await sayIn(c, gid, "I am back!");
  await c.clock.skip(minutes(2));
  expect(await textsAt(newcomer, gid)).toEqual(["I am back!"]);
});

test("whoever was removed reads nothing that a member writes who was away, and whom nobody could tell", async () => {
  const { a, b, c, gid } = await chainedTrio();
  await c.stop();
  await a.app.groups.admin.groupRemoveMember(groupChat(a, gid), idOf(b));
  await a.clock.skip(minutes(1));
  await a.stop();
  await b.stop();
  await c.clock.jump(days(40));
  await c.start();
  await sayIn(c, gid, "I am back!");
  await c.clock.skip(minutes(2));
  await b.start();
  await b.clock.skip(minutes(2));
  expect(await textsAt(b, gid)).toEqual([]);
});
