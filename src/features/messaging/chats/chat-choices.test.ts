/*
 * Lets simulated phones talk to each other and checks the choices that belong to a chat: its
 * disappearing timer, its protection against screenshots, its archiving, and what the other side
 * knows of them. A test typically makes a choice on one phone, lets the clock settle or skip so
 * that the news can arrive, and then reads the state of the other. Several tests also restart a
 * phone, link a device or delete a chat in between, to show that the choice outlives it.
 */
import { expect, test } from "vitest";
import { newConversation } from "#records/conversation.ts";
import { newGroup } from "#records/group.ts";
import { hours, minutes, seconds } from "#test/clock.ts";
import { chatOf, friends, say } from "#test/friends.ts";
import { groupChat, makeGroup, noticesAt, sayIn } from "#test/groups.ts";
import { heard } from "#test/history.ts";
import { idOf } from "#test/letters.ts";
import { linkedTo } from "#test/linked.ts";
import { type Phone, phones } from "#test/phone.ts";
import { disappearLabel } from "./disappearing.ts";

test("both sides follow the timer of a chat, and what has had its time is gone from screen and disk", async () => {
  const { a, b, atA, atB } = await friends();
  await a.app.disappearing.setDisappearing(atA, 60);
  await a.clock.settle();
  expect(atA.messages.at(-1)?.text).toBe("You set disappearing messages to 1 minute");
  // The other side's notice names who set the timer, so only the shape of that name is matched.
  expect(atB.messages.at(-1)?.text).toMatch(/^:\w+ set disappearing messages to 1 minute$/);
  expect(b.app.disappearing.disappearForId(atB.contact.id)).toBe(60);

  a.app.outgoing.sendMessage(atA, "soon gone");
  // Of the timer's 60 seconds 50 pass: enough for the text to arrive, too few for it to have had
  // its time.
  await a.clock.skip(seconds(50));
  // A sealed file with a message that has already reached its end, to show that the file goes
  // along with the record.
  const file = await b.app.storage.sealAndWrite("media", "picture", new Uint8Array(9));
  await b.app.conversations.add(
    atB,
    heard("picture", b.clock.now(), { mediaPath: file.path, expiresAt: b.clock.now() }),
  );
  expect(atB.messages.map(({ text }) => text)).toContain("soon gone");
  await a.clock.skip(minutes(5));
  for (const [{ app }, chat] of [
    [a, atA],
    [b, atB],
  ] as const) {
    // The notice about the timer is all that is left, in memory and in the store. It is a system
    // message and outlives the timer it tells of.
    expect(chat.messages.map(({ system }) => system)).toEqual([true]);
    expect(await app.messageStore.loadAllMessages(chat.contact.id)).toHaveLength(1);
  }
  expect(await b.app.storage.hasSealed(file.path)).toBe(false);

  // After the restart the timer can only come from what was stored.
  await a.restart();
  expect(a.app.disappearing.disappearForId(atA.contact.id)).toBe(60);
  const group = newGroup("1", "Us", ["x"], ["x"], 1, "x");
  const chat = newConversation({ id: "g:1", nickname: "Us", handle: "", online: false }, 0, [], { group });
  // The refusal comes back as a text and not as an exception, and the timer of the group stays at
  // 0.
  expect(await a.app.disappearing.setDisappearing(chat, 60)).toContain("Only an admin");
  expect(a.app.disappearing.disappearForId("g:1")).toBe(0);
});

test("a friend can change a timer that was set while the clock here was days ahead", async () => {
  const { a, b, atA, atB } = await friends();
  // The first choice is made while the clock is three days ahead. If the two were ranked by plain
  // time alone, the friend's later choice would look older and be ignored.
  a.clockLead = hours(72);
  await a.clock.skip(minutes(2));
  await a.app.disappearing.setDisappearing(atA, 3600);
  await a.clock.settle();
  a.clockLead = 0;
  await b.app.disappearing.setDisappearing(atB, 60);
  await a.clock.settle();
  expect(a.app.disappearing.chosenFor(atA.contact.id)).toBe(60);
});

test("a timer is told in the largest unit that fits", () => {
  // Keys of an object are strings, hence the `Number` below. 90 seconds isn't a whole number of
  // minutes and so stays in seconds, while 7200 divides evenly into 2 hours. Zero's neighbours
  // below it count as off.
  const cases = {
    "-5": "Off",
    1: "1 second",
    60: "1 minute",
    90: "90 seconds",
    7200: "2 hours",
    604800: "7 days",
  };
  for (const [sec, label] of Object.entries(cases)) expect(disappearLabel(Number(sec))).toBe(label);
});

test("protecting all chats leaves alone those for which the user has chosen, and the others are told", async () => {
  const { a, b, atA, atB } = await friends();
  const toB = atA.contact.accountId ?? "";
  const toA = atB.contact.accountId ?? "";
  // Both ends of one request: whether this user asks for protection, and whether the friend knows
  // of it.
  const asked = () => [a.app.protection.protectedByMe.has(toB), b.app.protection.isProtectedByPeer(toA)];
  const photograph = async () => {
    await b.app.protection.notifyPeerOfScreenshot(atB);
    await a.clock.settle();
    return a.app.rows.photographed.has(atA.contact.id);
  };
  // Nobody has asked for protection yet, so a screenshot isn't reported.
  expect(await photograph()).toBe(false);
  // Quicker than the first one is done.
  await Promise.all([true, false].map((on) => a.app.protection.setProtectAll(on)));
  await a.clock.settle();
  // The second call, "off", has to win on both phones although the first was still running when it
  // was made.
  expect(asked()).toEqual([false, false]);
  await a.app.protection.setProtectAll(true);
  await a.clock.settle();
  expect(asked()).toEqual([true, true]);
  expect(await photograph()).toBe(true);
  // A choice by hand for this chat. Switching the general setting off and on again mustn't
  // override it.
  await a.app.protection.setProtectByHand(atA, false);
  await a.app.protection.setProtectAll(false);
  await a.app.protection.setProtectAll(true);
  await a.clock.settle();
  expect(asked()).toEqual([false, false]);

  const other = crypto.randomUUID();
  await a.app.contacts.addContact("Other", "", other);
  await a.clock.settle();
  // A contact added while all chats are protected falls under that setting without a further call.
  expect(a.app.protection.protectedByMe.has(other)).toBe(true);
});

test("who has photographed a chat is told there also after a start, and once somebody else has done so", async () => {
  const { a, b, atA, atB } = await friends();
  const carl = await a.beside();
  await carl.register();
  await a.app.contacts.addContact("", "", idOf(carl));
  await carl.app.contacts.addContact("", "", idOf(a));
  // Both chats are protected first, since a screenshot is told only where protection was asked
  // for.
  for (const chat of [atA, chatOf(a, carl)]) await a.app.protection.setProtectByHand(chat, true);
  await a.clock.settle();
  await b.app.protection.notifyPeerOfScreenshot(atB);
  await a.clock.settle();
  await carl.app.protection.notifyPeerOfScreenshot(chatOf(carl, a));
  await a.clock.settle();
  // Both marks have to come back from storage, and the second report mustn't have replaced the
  // first.
  await a.restart();
  for (const other of [b, carl]) expect(a.app.rows.photographed.has(chatOf(a, other).contact.id)).toBe(true);
});

test("an archived chat comes back, and an organisation's name is taken from whoever belongs to it", async () => {
  const { a, b, atA, atB } = await friends();
  const toB = atA.contact.accountId ?? "";
  const toA = atB.contact.accountId ?? "";
  const { chatSettings } = b.app;
  await chatSettings.setArchived(toA, true);
  a.app.outgoing.sendMessage(atA, "hello");
  await a.clock.settle();
  // The arriving message alone has brought the chat out of the archive.
  expect(chatSettings.isArchived(toA)).toBe(false);

  // The steps build on each other: " Org " is trimmed and kept, a message without a name leaves it
  // as it was, and a name of 81 characters clears it.
  for (const [said, known] of [
    [" Org ", "Org"],
    [undefined, "Org"],
    ["x".repeat(81), undefined],
  ]) {
    chatSettings.learnArchive(toA, said);
    expect(chatSettings.archivedBy(toA)).toBe(known);
  }
  // This is the phone's own account, for which it records no name.
  chatSettings.learnArchive(toB, "Org");
  expect(chatSettings.archivedBy(toB)).toBeUndefined();
});

test("a friend knows what the user asks of them also on a new device, and once they have deleted the chat", async () => {
  const { a, b, atA, atB } = await friends();
  await say(a, b, "hello");
  await a.app.protection.setProtectByHand(atA, true);
  await a.app.originals.setPeerMayDeleteEdit(atA, false);
  await a.app.disappearing.setDisappearing(atA, 3600);
  await a.clock.skip(seconds(5));
  // Looks the chat up by account on each call, because its deletion and return below would leave a
  // chat held from earlier out of date.
  const known = ({ app }: Phone) => [
    app.protection.isProtectedByPeer(a.app.relayAccountId),
    app.originals.peersKeepOriginals.has(a.app.relayAccountId),
    app.disappearing.disappearForId(app.conversations.byAccount(idOf(a))?.contact.id ?? ""),
  ];
  expect(known(b)).toEqual([true, true, 3600]);

  // This device joins after the three choices were made, so it can't have received them when they
  // were first sent.
  const other = await linkedTo(b);
  await say(b, a, "from two devices now");
  await a.clock.skip(minutes(2));
  expect(known(other)).toEqual([true, true, 3600]);

  // The timer changes while the chat is deleted here. The 7200 expected at the end shows that the
  // change wasn't lost and that the old 3600 doesn't come back.
  await b.app.conversations.deleteConversation(atB);
  await a.app.disappearing.setDisappearing(atA, 7200);
  await say(a, b, "are you there?");
  b.app.requests.acceptRequest(chatOf(b, a));
  await a.clock.skip(minutes(1));
  expect(known(b)).toEqual([true, true, 7200]);
});

test("a group's timer holds for whoever is added, and for a member who has deleted the chat", async () => {
  const [a, b, c] = await phones(3, { registered: true });
  const gid = await makeGroup(a, [b]);
  await a.app.disappearing.setDisappearing(groupChat(a, gid), 3600);
  await a.clock.skip(minutes(1));
  await a.app.contacts.addContact("", "", idOf(c));
  await a.app.groups.admin.groupAddMembers(groupChat(a, gid), [idOf(c)]);
  await a.clock.settle();
  const notices = await noticesAt(b, gid);
  // Adding a member mustn't make those already there see the notice about the timer a second time.
  expect(notices.filter((text) => text.includes("disappearing"))).toHaveLength(1);
  await b.app.conversations.deleteConversation(groupChat(b, gid));
  await sayIn(a, gid, "still here?");
  // Restarted after the chat was deleted and a new message came, so the timer has to be in storage
  // and not just in memory.
  await b.restart();
  // One deleted the chat, the other joined after the timer was set: both must hold the same 3600.
  expect([b, c].map(({ app }) => app.disappearing.disappearForId(`g:${gid}`))).toEqual([3600, 3600]);
});
