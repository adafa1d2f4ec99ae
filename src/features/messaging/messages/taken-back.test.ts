/*
 * Plays out what happens to texts that are taken back, edited or answered while some device is
 * off, cut off or killed. Each test sets up phones around one simulated relay and clock, makes the
 * relay lose, hold or repeat things, and then compares the texts that each phone has stored or
 * loaded. The clock moves only when a test moves it, so every wait is a skip, jump or settle, and
 * the order of these steps decides who hears what first. Two ways of taking back run through it
 * all: unsend removes a text from the user's own devices too, while deleteForThem leaves it there.
 */
import { expect, test, vi } from "vitest";
import { fromUtf8 } from "#crypto/primitives/encoding.ts";
import type { Conversation } from "#records/conversation.ts";
import type { Message } from "#records/message.ts";
import { importFile } from "#test/backups.ts";
import { hours, minutes, seconds } from "#test/clock.ts";
import { chatOf, friends, say, storedAt } from "#test/friends.ts";
import { groupChat, makeGroup, sayIn, writtenAt } from "#test/groups.ts";
import { idOf } from "#test/letters.ts";
import { copyOfFolder } from "#test/older-copies.ts";
import { type Phone, phones } from "#test/phone.ts";
import { sendPicture } from "#test/send-media.ts";

const textsOf = (messages: readonly Message[]) => messages.map(({ text }) => text);

test("what was taken back or changed while an own device was off isn't brought there by that device", {
  timeout: 60_000,
}, async () => {
  const { a, b, atA } = await friends();
  const tablet = await a.another();
  await a.app.devices.refreshDevices();
  await say(a, b, "hi");
  await a.clock.skip(minutes(1));
  // Three losses for the three texts written next, so b has to get them by another way than the
  // first sending.
  a.relay.test.drop(idOf(b), 3);
  const both = await say(a, b, "both");
  const peer = await say(a, b, "peer");
  const edited = await say(a, b, "helo");
  // The tablet must hold all four before it stops, or it would have nothing to bring back and the
  // later checks would prove nothing.
  expect(textsOf(await storedAt(tablet, b))).toEqual(["hi", "both", "peer", "helo"]);
  await tablet.stop();
  await a.app.messages.unsend(atA, both);
  await a.app.messages.deleteForThem(atA, peer);
  await a.app.messages.editMessage(atA, edited, "hello");
  await a.clock.settle();
  const chat = atA.contact.accountId ?? "";
  const { relayAccountId: ann = "" } = a.app;
  // With a off, only the tablet can answer b's new device, and it has yet to hear of the changes
  // itself.
  await a.stop();
  const newer = await b.another();
  await a.clock.jump(hours(3));
  await tablet.start();
  // Read anew at each call, since the chat may not exist on the new device at first.
  const heard = () => textsOf(newer.app.conversations.byAccount(ann)?.messages ?? []);
  // The friend's new device asks for what it lacks.
  await newer.app.sessions.maybeRekey(ann, tablet.app.devices.deviceId ?? "");
  // The tablet holds back its answer: nothing has come after 4 minutes, all of it after 4 + 3 = 7.
  // By then it knows what was taken back.
  await a.clock.skip(minutes(4));
  expect(heard()).toEqual([]);
  await a.clock.skip(minutes(3));
  expect(heard()).toEqual(["hi", "hello"]);
  // "peer" is still on the tablet though the new device didn't get it, so keeping a text and
  // passing it on are decided apart.
  expect(textsOf(tablet.app.conversations.byAccount(chat)?.messages ?? [])).toEqual(["hi", "peer", "hello"]);
});

test("a text that was taken back before it came stays away from all devices of its reader", async () => {
  const { a, b, atA } = await friends();
  const tablet = await b.another();
  for (const text of ["hi", "ho"]) {
    await say(a, b, text);
    await a.clock.skip(minutes(1));
  }
  // The text is lost but its deletion isn't, so the devices know of the deletion before the text
  // comes once more.
  a.relay.test.drop(idOf(b), 2);
  const oops = await say(a, b, "oops");
  await a.app.messages.unsend(atA, oops);
  await a.clock.settle();
  await Promise.all([b.stop(), tablet.stop()]);
  await a.clock.jump(hours(24));
  for (const device of [b, tablet]) {
    await device.start();
    await a.clock.skip(minutes(1));
    // Exactly one such line shows that the text did come again and was turned away. Without this,
    // the next check would also pass if nothing had come at all.
    expect(device.log.filter((line) => line.includes("late_after_delete_drop"))).toHaveLength(1);
    expect(textsOf(await storedAt(device, a)).at(-1)).toBe("ho");
  }
});

test("what was taken back from the others stays among the user's own devices, with what they do to it", async () => {
  const { a, b } = await friends();
  const gid = await makeGroup(a, [b]);
  const tablet = await a.another();
  await a.app.devices.refreshDevices();
  await a.clock.skip(minutes(1));
  const inGroup = (phone: Phone) => writtenAt(phone, gid);
  // The other side of the chat depends on whose phone is read: b looks at its chat with a, while a
  // and the tablet look at theirs with b.
  const inTwo = (phone: Phone) => storedAt(phone, phone === b ? a : b);
  await say(a, b, "hi");
  // Both chats go through the same steps; only the way to read what is stored differs.
  const cases: [Conversation, Message, typeof inTwo][] = [
    [groupChat(a, gid), await sayIn(a, gid, "for my eyes"), inGroup],
    [chatOf(a, b), await say(a, b, "for my eyes"), inTwo],
  ];
  const picture = await sendPicture(a, groupChat(a, gid));
  a.relay.test.double(idOf(a), 12);
  await a.app.messages.deleteForThem(groupChat(a, gid), picture);
  for (const [chat, message, written] of cases) {
    const { messages } = a.app;
    await messages.deleteForThem(chat, message);
    await a.clock.settle();
    // Marks the end of b's log after the deletion has settled, so that only lines caused by the
    // edit and the reaction are looked at.
    const heard = b.log.length;
    await messages.editMessage(chat, message, "for our eyes");
    await messages.react(chat, message, "👍");
    await a.clock.skip(seconds(5));
    expect(b.log.slice(heard).filter((line) => /ctl|letter/.test(line))).toEqual([]);
    expect(textsOf(await written(b))).not.toContain("for my eyes");
    // Found by wire id, since the edit has changed the text.
    const kept = (await written(tablet)).find(({ wireId }) => wireId === message.wireId);
    expect(kept).toMatchObject({ text: "for our eyes" });
    // A reaction is kept in one field or in a map by account, depending on the chat, so either
    // place will do.
    expect(kept?.reaction ?? kept?.reactionsBy.get(idOf(a))).toBe("👍");
  }
  const copy = (await inGroup(tablet)).find(({ wireId }) => wireId === picture.wireId);
  // The picture's file has to outlast the deletion on the tablet as well, beyond the entry that
  // points to it.
  expect(await tablet.app.storage.hasSealed(copy?.mediaPath ?? "")).toBe(true);
});

test("a kill right after a message was taken back from the others doesn't bring it there again", async () => {
  const { a, b, atA } = await friends();
  await say(a, b, "hi");
  const oops = await say(a, b, "oops");
  // "oops" went out before the cut and "never" is written after it, so the loop below takes back
  // one text that has left and one that hasn't.
  a.wire.cut();
  await a.clock.settle();
  const waiting = await say(a, b, "never");
  for (const text of [oops, waiting]) await a.app.messages.deleteForThem(atA, text);
  await a.kill();
  a.wire.mend();
  await a.start();
  await a.clock.settle();
  // The app has started anew, so this knowledge must have been stored before the kill.
  expect(a.app.takenBack.has(oops.wireId ?? "")).toBe(true);
  expect(textsOf(await storedAt(b, a))).toEqual(["hi"]);
  // It hasn't even left.
  expect((await storedAt(a, b)).at(-1)).toMatchObject({ text: "never", status: "sending" });
});

test("a member who couldn't be reached never hears what was taken back meanwhile, also after a kill", async () => {
  const [a, b, c] = await phones(3, { registered: true });
  const gid = await makeGroup(a, [b]);
  await sayIn(a, gid, "hi");
  // Without c's keys nothing can be sealed for it, so c joins the group while messages to it have
  // to wait.
  a.relay.test.answer(`/api/keys/${idOf(c)}`, 503);
  await a.app.groups.admin.groupAddMembers(groupChat(a, gid), [idOf(c)]);
  const oops = await sayIn(a, gid, "oops");
  await a.clock.skip(minutes(1));
  // b has confirmed it, so c is the only one still owed this text when it is taken back.
  expect(oops.status).toBe("delivered");
  a.wire.cut();
  await a.clock.settle();
  await a.app.messages.deleteForThem(groupChat(a, gid), oops);
  await a.kill();
  // The keys fail once more after the start, so what waits for c has to get through a failed
  // attempt before it can go out.
  a.relay.test.answer(`/api/keys/${idOf(c)}`, 503, {}, { times: 1 });
  a.wire.mend();
  await a.start();
  await a.clock.skip(minutes(2));
  await sayIn(a, gid, "ho");
  // One line for "ho" alone: "oops" didn't even arrive to be dropped, which the stored texts by
  // themselves couldn't show.
  expect(c.log.filter((line) => line.includes("[group] recv "))).toHaveLength(1);
  expect(textsOf(await writtenAt(c, gid))).toEqual(["ho"]);
});

test("an edit that is being kept while its text is taken back doesn't leave", async () => {
  const { a, b, atA } = await friends();
  const text = await say(a, b, "helo");
  // Set after the first text, so that only what is sent from here on is recorded.
  const sealed = vi.spyOn(a.app.outgoing, "stampEnvelope");
  const { messages } = a.app;
  // Neither waits for the other: unsend runs to its first pause, then the edit starts while the
  // deletion is still under way.
  await Promise.all([messages.unsend(atA, text), messages.editMessage(atA, text, "hello")]);
  await a.clock.settle();
  const bodies = sealed.mock.calls.map(([body]) => fromUtf8(body)).join();
  // Finding the deletion proves that the spy sees what leaves, which gives the next check its
  // meaning.
  expect(bodies).toContain("unsend");
  expect(bodies).not.toContain("hello");
});

/** What a friend's new device gets from the user's other device, while the first is off. */
async function broughtBy(tablet: Phone, a: Phone, b: Phone): Promise<string[]> {
  const ann = idOf(a);
  await a.stop();
  const newer = await b.another();
  await a.clock.skip(minutes(6));
  // The resend is called directly, so the result doesn't hang on when the new device would ask.
  await tablet.app.redrive.resendOpenedElsewhere(idOf(b), newer.app.devices.deviceId ?? "", 1);
  await a.clock.skip(minutes(1));
  // An empty list also stands for a new device that has no chat with a at all.
  return textsOf(newer.app.conversations.byAccount(ann)?.messages ?? []);
}

test("an own device that had no such chat when a text was taken back doesn't bring it there again", async () => {
  const { a, b, atA } = await friends();
  const tablet = await a.another();
  await a.clock.skip(minutes(1));
  await say(a, b, "hi");
  await a.clock.skip(minutes(1));
  await tablet.app.conversations.deleteConversation(chatOf(tablet, b));
  // The copy of the text comes with the next start.
  const release = a.relay.test.hold(idOf(b));
  // This loses the copy meant for a's own devices, so that the deletion finds no chat on the
  // tablet.
  a.relay.test.drop(idOf(a));
  await a.app.messages.deleteForThem(atA, await say(a, b, "oops"));
  await a.clock.settle();
  await tablet.restart();
  await release();
  await a.clock.skip(minutes(1));
  // The late copy is shown, since the user's own devices keep what was deleted for the others.
  // "hi" went with the deleted chat.
  expect(textsOf(await storedAt(tablet, b))).toEqual(["oops"]);
  expect(await broughtBy(tablet, a, b)).toEqual([]);
});

test("an own device that gets a text again also learns that it was taken back", async () => {
  const { a, b } = await friends();
  const tablet = await a.another();
  await a.clock.skip(minutes(1));
  await say(a, b, "one");
  // Taken before "two" and "three", so putting it back sets a behind what the tablet has already
  // received from it.
  const putBack = await copyOfFolder(a);
  for (const text of ["two", "three"]) await say(a, b, text);
  await a.clock.skip(minutes(1));
  // The tablet can't open what is written next, and asks for it only after the writer's next start.
  await putBack();
  await tablet.stop();
  await a.start();
  await a.app.messages.deleteForThem(chatOf(a, b), await say(a, b, "oops"));
  await a.clock.skip(minutes(1));
  await a.restart();
  await a.clock.jump(hours(8));
  await tablet.start();
  await a.clock.skip(minutes(2));
  expect(textsOf(await storedAt(tablet, b))).toEqual(["one", "two", "three", "oops"]);
  // The tablet still shows "oops" itself, so leaving it out here means it has learned of the
  // deletion along with the text.
  expect(await broughtBy(tablet, a, b)).toEqual(["one", "two", "three"]);
});

test("what couldn't be taken back on a full disk still leaves", async () => {
  const { a, b, atA } = await friends();
  await say(a, b, "hi");
  a.wire.cut();
  await a.clock.settle();
  const text = await say(a, b, "stays");
  a.disk.fill();
  // The deletion fails as a whole: as it couldn't be stored, the text must not be held back
  // either.
  await expect(a.app.messages.deleteForThem(atA, text)).rejects.toThrow("full");
  a.disk.free();
  a.wire.mend();
  await a.clock.skip(minutes(1));
  expect(textsOf(await storedAt(b, a))).toEqual(["hi", "stays"]);
});

test("a text that is written anew goes on all own devices, and stays where nobody would get it", async () => {
  const { a, b, atA } = await friends();
  const tablet = await a.another();
  await a.app.devices.refreshDevices();
  const gid = await makeGroup(b, [a]);
  // Nothing gets through to b, so both old texts stay unconfirmed until they are tried again.
  a.relay.test.drop(idOf(b), 99);
  const old = await say(a, b, "old news");
  const inGroup = await sayIn(a, gid, "old news");
  // 721 hours are 30 days and one hour.
  await a.clock.jump(hours(721));
  // Two calls at once for the same text, which must still end in a single new one.
  await Promise.all([1, 2].map(() => a.app.redrive.resendUndelivered(atA, old)));
  await a.clock.settle();
  // The arrays have to match in length too, so a second copy or a leftover old one would fail. The
  // time is that of writing anew.
  for (const device of [a, tablet])
    expect(await storedAt(device, b)).toMatchObject([{ text: "old news", ts: a.clock.now() }]);

  await b.app.groups.admin.groupDissolve(groupChat(b, gid));
  await a.clock.settle();
  // Set by hand so that the text counts as sent but unconfirmed, now that the group is dissolved
  // and has nobody to get it.
  Object.assign(inGroup, { status: "sent" });
  await a.app.redrive.resendUndelivered(groupChat(a, gid), inGroup);
  expect(textsOf(await writtenAt(a, gid))).toEqual(["old news"]);
});

test("a text that was taken back and is tried again shows once on the user's other device", async () => {
  const [a, b, c] = await phones(3, { registered: true });
  const gid = await makeGroup(a, [b]);
  const tablet = await a.another();
  await a.app.devices.refreshDevices();
  await sayIn(a, gid, "hi");
  await a.clock.skip(minutes(1));
  // With b off and c's keys out of reach, no member can take the text, so it stays at "sending"
  // while the tablet already has its copy.
  await b.stop();
  a.relay.test.answer(`/api/keys/${idOf(c)}`, 503);
  const chat = groupChat(a, gid);
  await a.app.groups.admin.groupAddMembers(chat, [idOf(c)]);
  const text = await sayIn(a, gid, "one");
  await a.app.messages.deleteForThem(chat, text);
  await a.clock.settle();
  expect([text.status, textsOf(await writtenAt(tablet, gid))]).toEqual(["sending", ["hi", "one"]]);
  await a.app.outbox.retryStuck(chat, text);
  await a.clock.skip(minutes(1));
  // The wire id is compared as it stands after the retry, so the tablet must hold one entry, under
  // the id the message has now.
  const shown = (await writtenAt(tablet, gid)).map(({ wireId }) => wireId);
  expect([shown.length, shown[1]]).toEqual([2, text.wireId]);
});

async function cutOff({ app, wire }: Phone): Promise<void> {
  wire.cut();
  // Waits until the app itself has noticed, or what is written next could still go out over the
  // old connection.
  await app.until(() => !app.connection.channelJoined);
}

async function letIn({ app, clock, wire }: Phone): Promise<void> {
  wire.mend();
  // Connecting again depends on the clock, so it is moved by single seconds until the channel is
  // joined.
  while (!app.connection.channelJoined) await clock.skip(seconds(1));
}

/** The relay takes a moment to bring what has waited. */
async function letInSlowly(phone: Phone): Promise<void> {
  // Held before connecting, so that nothing that waited can slip in with the join. The phone is
  // then connected for two seconds without hearing the news, and an answer sent in that time would
  // go out too early.
  const release = phone.relay.test.hold(idOf(phone));
  await letIn(phone);
  await phone.clock.skip(seconds(2));
  await release();
  await phone.clock.skip(seconds(10));
}

test("an answer that waits for a connection doesn't repeat what was taken back meanwhile", async () => {
  const { a, b, atA } = await friends();
  const both = await say(a, b, "both");
  const peer = await say(a, b, "peer");
  const kept = await say(a, b, "kept");
  await cutOff(a);
  // Each answer is written with its quote while offline, so the quote has to be removed later from
  // what already waits.
  for (const { text, wireId: replyToWire } of [both, peer, kept])
    await a.app.outgoing.sendMessage(atA, `to ${text}`, { replyToText: text, replyToWire });
  await a.app.messages.unsend(atA, both);
  await a.app.messages.deleteForThem(atA, peer);
  a.wire.mend();
  await a.clock.skip(minutes(2));
  // "to peer" loses its quote although a still has that text, since what counts is that b
  // shouldn't see it.
  expect((await storedAt(b, a)).map(({ replyToText, text }) => [text, replyToText])).toEqual([
    ["kept", undefined],
    ["to both", undefined],
    ["to peer", undefined],
    ["to kept", "kept"],
  ]);
});

test("an answer doesn't repeat what was taken back elsewhere while it waited", async () => {
  const { a, b, atA } = await friends();
  const tablet = await a.another();
  await a.app.devices.refreshDevices();
  const both = await say(a, b, "both");
  const peer = await say(a, b, "peer");
  const kept = await say(a, b, "kept");
  const theirs = await say(b, a, "theirs");
  await a.clock.skip(minutes(1));
  await cutOff(a);
  for (const { text, wireId: replyToWire } of [both, peer, theirs, kept])
    await a.app.outgoing.sendMessage(atA, `to ${text}`, { replyToText: text, replyToWire });
  const there = chatOf(tablet, b);
  // The tablet has message objects of its own, so those of a can't be used there.
  const atTablet = (text: string) => there.messages.find((one) => one.text === text) as Message;
  await tablet.app.messages.unsend(there, atTablet("both"));
  await tablet.app.messages.deleteForThem(there, atTablet("peer"));
  await b.app.messages.unsend(chatOf(b, a), theirs);
  await a.clock.skip(minutes(1));
  // All three deletions were made while a was off, so its answers may leave only after the held
  // news has come.
  await letInSlowly(a);
  expect((await storedAt(b, a)).map(({ replyToText, text }) => [text, replyToText])).toEqual([
    ["kept", undefined],
    ["to both", undefined],
    ["to peer", undefined],
    ["to theirs", undefined],
    ["to kept", "kept"],
  ]);
});

test("an answer waits to hear what was taken back, however often its user has answered right after a return", async () => {
  const { a, b, atA } = await friends();
  const { wireId: replyToWire } = await say(b, a, "theirs");
  const answer = (text: string) =>
    a.app.outgoing.sendMessage(atA, text, { replyToText: "theirs", replyToWire });
  // Four quick answers after four returns, none with anything to wait for. The wait must still be
  // there in the round below.
  for (let n = 0; n < 4; n++) {
    await cutOff(a);
    await a.clock.skip(seconds(20));
    await letIn(a);
    await answer("at once");
    await a.clock.skip(minutes(1));
  }
  await cutOff(a);
  await answer("late");
  await b.app.messages.unsend(chatOf(b, a), chatOf(b, a).messages[0] as Message);
  await a.clock.skip(minutes(1));
  await letInSlowly(a);
  expect((await storedAt(b, a)).at(-1)).toMatchObject({ text: "late", replyToText: undefined });
});

test("an answer repeats what was deleted here and has come back with a backup", async () => {
  const { a, b, atA } = await friends();
  await say(b, a, "theirs");
  const backup = await a.app.backups.archives.exportBackupToFile();
  // Clearing the chat deletes the text only here, which must not be remembered as if its writer
  // had taken it back.
  await a.app.conversations.clearChat(atA);
  await importFile(a, backup);
  // Looked up again after the import, so that the quote comes from the restored message.
  const { text, wireId: replyToWire } = chatOf(a, b).messages.find(
    ({ text }) => text === "theirs",
  ) as Message;
  await a.app.outgoing.sendMessage(chatOf(a, b), "answer", { replyToText: text, replyToWire });
  await a.clock.skip(seconds(10));
  expect(await storedAt(b, a)).toContainEqual(expect.objectContaining({ text: "answer", replyToText: text }));
});

test("an answer gets out over a connection that never lasts", async () => {
  const { a, b, atA } = await friends();
  const { wireId: replyToWire } = await say(a, b, "kept");
  await a.clock.skip(minutes(1));
  await cutOff(a);
  await a.app.outgoing.sendMessage(atA, "answer", { replyToText: "kept", replyToWire });
  // Twelve rounds of 20 seconds off and about 2 on. No single connection lasts long, so waiting
  // anew after each return would keep the answer here for ever.
  for (let n = 0; n < 12; n++) {
    await a.clock.skip(seconds(20));
    await letIn(a);
    await a.clock.skip(seconds(2));
    await cutOff(a);
  }
  // The whole list is compared, so an answer sent in more than one round would show up twice.
  expect((await storedAt(b, a)).map(({ text }) => text)).toEqual(["kept", "answer"]);
});
