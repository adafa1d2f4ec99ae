/*
 * Sets up whole phones with a relay and a clock that the tests move by hand, and checks what
 * becomes of things that can't leave at once. A test usually takes two friends, disturbs the wire,
 * the relay's limits, the disk or a device, and then lets the user do something. The fault comes
 * before the deed, since on a working link the deed would be through before it had to wait. Then
 * the fault is lifted, the clock moves on so that retries can run, and the stored texts at both
 * ends are compared. Much of what is expected rests on the rules of OutboxLine: order is kept,
 * repeats do no harm, and being offline is no failure.
 */
import { expect, test } from "vitest";
import { hours, minutes, seconds } from "#test/clock.ts";
import { emptyFolder } from "#test/folder.ts";
import { chatOf, friends, say, storedAt } from "#test/friends.ts";
import { heard } from "#test/history.ts";
import { idOf } from "#test/letters.ts";
import { type Phone, phones } from "#test/phone.ts";
import { startRelay } from "#test/relay.ts";
import { newItem } from "./outbox-kinds.ts";

/**
 * Reads what the first phone has stored of its chat with the second, so textsAt(b, a) tells what
 * has arrived at b. The stored order is kept, which lets the tests check order as well as content.
 */
async function textsAt(phone: Phone, other: Phone): Promise<string[]> {
  return (await storedAt(phone, other)).map(({ text }) => text);
}

/**
 * The wire is mended while the phone is down, so the new start finds a working link at once. What
 * still leaves afterwards must have come from the disk.
 */
async function killAndStart(phone: Phone): Promise<void> {
  await phone.kill();
  phone.wire.mend();
  await phone.start();
}

test.for(["mended", "killed"])(
  "what the user did while the wire swallowed arrives in order, and at their other device too: %s",
  async (how) => {
    // Both texts get through while the wire is fine, so that the edits and the unsend below
    // concern messages that b already has.
    const { a, b, atA } = await friends();
    const typo = await say(a, b, "helo");
    const oops = await say(a, b, "oops");
    // There is no session with it yet, so the first envelope of one is swallowed as well.
    const tablet = await a.another();
    await a.app.devices.refreshDevices();
    await a.clock.skip(minutes(1));
    const { disappearing, messages } = a.app;
    a.wire.swallow();
    await messages.unsend(atA, oops);
    // Two edits of one text show whether order holds: if the first overtook the second, b would
    // end with "hallo".
    for (const text of ["hallo", "hello"]) await messages.editMessage(atA, typo, text);
    await say(a, b, "lunch?");
    await disappearing.setDisappearing(atA, 3600);
    await a.clock.skip(seconds(60));
    if (how === "killed") await killAndStart(a);
    else a.wire.mend();
    // Longer than the 10 seconds for which a line rests after two connections in a row were lost
    // under it.
    await a.clock.skip(seconds(15));
    // "oops" is gone, "helo" has become "hello", and the 3600 seconds show up as a notice of 1
    // hour.
    expect(await textsAt(b, a)).toEqual(["hello", "lunch?", expect.stringContaining("1 hour")]);
    // The tablet joined after "helo" and "oops" were sent. An edit or unsend of something it never
    // had must not leave a text there.
    expect(await textsAt(tablet, b)).toEqual(["lunch?", expect.stringContaining("1 hour")]);
    expect(await a.app.messageStore.loadOutbox()).toEqual([]);
  },
);

test("a session whose first envelope was swallowed doesn't cost what is sent in it later", async () => {
  const { a, b, atA } = await friends();
  const tablet = await a.another();
  await a.app.devices.refreshDevices();
  await a.clock.skip(minutes(1));
  a.wire.swallow();
  await a.app.selfSync.selfSyncSent(idOf(b), { mid: "w1", text: "first" });
  await a.clock.skip(seconds(60));
  await killAndStart(a);
  // This second thing goes to the tablet in the session whose start was swallowed. It has to be
  // readable there although the first try never arrived.
  await a.app.originals.setPeerMayDeleteEdit(atA, false);
  await a.clock.settle();
  expect(await textsAt(tablet, b)).toEqual(["first"]);
  // The two settings are opposites: a peer who may not delete or edit is one whose originals are
  // kept.
  expect(tablet.app.originals.keepsOriginalsFrom(idOf(b))).toBe(true);
  expect(tablet.log.join()).not.toContain("decrypt_fail");
});

test("an unsend that the relay has no time for goes again", async () => {
  const { a, b, atA } = await friends();
  const message = await say(a, b, "oops");
  await a.clock.skip(seconds(10));
  const { limits } = a.relay.test;
  const usual = limits.envelopesPerMinute;
  // With no envelope allowed per minute, the relay turns the unsend away although the link is up.
  // The line then keeps the item, because "later" doesn't finish it.
  limits.envelopesPerMinute = 0;
  await a.app.messages.unsend(atA, message);
  await a.clock.skip(seconds(10));
  expect(await textsAt(b, a)).toEqual(["oops"]);
  limits.envelopesPerMinute = usual;
  // The test doesn't flush anything itself. The outbox has to try again on its own within these 45
  // seconds.
  await a.clock.skip(seconds(45));
  expect(await textsAt(b, a)).toEqual([]);
});

test("however often the relay had no room for it, what waited can be read once there is some", async () => {
  const { a, b, atA } = await friends();
  const message = await say(a, b, "oops");
  await a.clock.skip(seconds(10));
  const { limits } = a.relay.test;
  const usual = limits.messagesSpareBytes;
  // The relay now wants more spare room than there can be, so it has none for any message.
  limits.messagesSpareBytes = Number.MAX_SAFE_INTEGER;
  for (const text of ["one", "two", "three", "four", "five"]) await a.app.outgoing.sendMessage(atA, text);
  await a.app.messages.unsend(atA, message);
  // Nine minutes leave time for many lost connections. The line repeats one lost envelope as it
  // was before it encrypts anything else, so the session doesn't run ahead of what b can follow.
  await a.clock.skip(minutes(9));
  limits.messagesSpareBytes = usual;
  await a.clock.skip(minutes(1));
  // The unsend was queued last and "oops" is gone as well, so the whole line got through, with the
  // five texts in order.
  expect(await textsAt(b, a)).toEqual(["one", "two", "three", "four", "five"]);
  expect(b.log.join()).not.toContain("decrypt_fail");
});

test("a text is 'sending' until the relay has answered, and a start sends it at once, however much came since", async () => {
  const { a, b, atA } = await friends();
  a.wire.swallow();
  await a.app.outgoing.sendMessage(atA, "wait");
  // Puts a message with a later time behind the waiting one, so that the waiting text is no longer
  // the last in its chat when the phone starts.
  await a.app.messageStore.insertMessage(atA.contact.id, heard("later", a.clock.now() + 1));
  await a.clock.skip(seconds(5));
  // The first status is the one in memory, the second the one on the disk. Both have to say that
  // no answer has come yet.
  expect([atA.messages[0]?.status, (await storedAt(a, b))[0]?.status]).toEqual(["sending", "sending"]);
  await killAndStart(a);
  // The clock hasn't been moved since the start, so the text can't have waited for a later retry.
  expect(await textsAt(b, a)).toEqual(["wait"]);
  expect((await storedAt(a, b))[0]?.status).toBe("sent");
});

test("what leaves right after a start takes the sessions of the devices, which a deleted chat doesn't end", async () => {
  const { a, b, atA, atB } = await friends();
  await say(b, a, "hello");
  await a.clock.skip(minutes(1));
  // b deletes the chat and adds a again, but keeps its sessions. Were they dropped with the chat,
  // b couldn't read what a encrypts in the one it still has.
  await b.app.conversations.deleteConversation(atB);
  await b.app.contacts.addContact("", "", idOf(a));
  a.wire.cut();
  // Done with the wire cut, so that it waits in the outbox and is among the first things to leave
  // after the start.
  await a.app.protection.setProtectByHand(atA, true);
  await a.clock.settle();
  await killAndStart(a);
  expect(b.app.protection.isProtectedByPeer(idOf(a))).toBe(true);
});

test("what a newer version has left in the outbox waits for that, and nothing waits behind it", async () => {
  const { a, b, atA } = await friends();
  // Takes a valid item apart to give it a kind that outboxKinds doesn't have. A line looks up the
  // kind of each item it reaches, so this one must not stand in the way of the text that follows.
  const { kind, ...item } = newItem("control", { chat: atA.contact.id, to: idOf(b) });
  await a.app.messageStore.addToOutbox([{ ...item, kind: "notYetKnown" as typeof kind }]);
  await killAndStart(a);
  await say(a, b, "hello");
  await a.clock.settle();
  expect(await textsAt(b, a)).toEqual(["hello"]);
  // The array has to match in length too: the unknown item is still there, and "hello" has left
  // the disk.
  expect(await a.app.messageStore.loadOutbox()).toMatchObject([{ id: item.id }]);
});

test("a text whose promise has settled survives a kill at that very moment", async () => {
  const { a, b, atA } = await friends();
  // No time passes between this promise and the kill. The text can only survive if it was on the
  // disk before the promise settled.
  await a.app.outgoing.sendMessage(atA, "kept");
  await killAndStart(a);
  await a.clock.skip(seconds(10));
  expect(await textsAt(b, a)).toEqual(["kept"]);
});

test("on a full disk nothing looks done that isn't", async () => {
  const { a, b, atA } = await friends();
  const message = await say(a, b, "hello");
  const { disappearing, messages, outgoing } = a.app;
  a.disk.fill();
  // Functions rather than promises, so that each deed begins on the full disk and after the one
  // before it has failed.
  const deeds = [
    () => outgoing.sendMessage(atA, "lost"),
    () => messages.editMessage(atA, message, "bye"),
    () => messages.react(atA, message, "👍"),
    () => messages.unsend(atA, message),
    () => disappearing.setDisappearing(atA, 60),
  ];
  for (const deed of deeds) await expect(deed()).rejects.toThrow();
  a.disk.free();
  // Anything that was queued in spite of the error would have a minute to leave and show up at b.
  await a.clock.skip(minutes(1));
  // Looks in a's memory, on a's disk and on b's disk. An edit, reaction or unsend that took hold
  // in one of them would differ from the plain "hello".
  for (const seen of [atA.messages, await storedAt(a, b), await storedAt(b, a)])
    expect(seen.map(({ text, reaction }) => [text, reaction])).toEqual([["hello", undefined]]);
  expect(disappearing.disappearForId(atA.contact.id)).toBe(0);
});

test.for(["first of its session", "later one"])(
  "a text that is too large shows as not sent, goes once only, and holds up nothing: %s",
  async (which) => {
    const { a, b, atA } = await friends();
    if (which === "later one") await say(a, b, "hello");
    const { outbox, outgoing } = a.app;
    // Both are sent together with the large one in front, so "next" has to get past a refusal in
    // its own line.
    await Promise.all(["x".repeat(1_000_000), "next"].map((text) => outgoing.sendMessage(atA, text)));
    await a.clock.skip(minutes(3));
    // Counted from the end, because in one of the two cases "hello" stands before them.
    expect(atA.messages.slice(-2).map((message) => outbox.outboxStuck(message))).toEqual([true, false]);
    expect((await textsAt(b, a)).at(-1)).toBe("next");
    // A refusal finishes the item, and the round goes on with the next one. A second line in the
    // log would mean that the large text had been sent again.
    expect(a.log.filter((line) => line.includes("outbox_refused"))).toHaveLength(1);
  },
);

test("what the relay refused for good stays here, also after a restart, until the user tries again", async () => {
  const { a, b } = await friends();
  await say(a, b, "hello");
  // The text alone has as many characters as the envelope may have, so its envelope is too long
  // once anything is added.
  a.relay.test.limits.envelopeLength = 20_000;
  const message = await say(a, b, "x".repeat(20_000));
  expect(a.app.outbox.outboxStuck(message)).toBe(true);
  // The limit is raised before the restart, so a text that went again by itself would now be
  // taken. That b still has one message proves that it stayed here.
  a.relay.test.limits.envelopeLength = 1_000_000;
  await a.restart();
  await a.clock.skip(minutes(2));
  expect(await storedAt(b, a)).toHaveLength(1);
  // The chat is fetched again after the restart, and the message to retry is taken from it rather
  // than from what the test held before.
  const chat = chatOf(a, b);
  await a.app.outbox.retryStuck(chat, chat.messages.at(-1) ?? message);
  await a.clock.settle();
  expect([chat.messages.at(-1)?.status, (await storedAt(b, a)).length]).toEqual(["sent", 2]);
  // A successful retry also clears the stored note of the failure, so that a later start doesn't
  // show the text as stuck.
  expect(await a.app.secureStore.read("velmura.outbox_fails")).toBeUndefined();
});

test("a text is given up after an hour of failures with the link up, and never for being offline", async () => {
  const { a, b } = await friends();
  await say(a, b, "hello");
  const { outbox } = a.app;
  a.wire.cut();
  const message = await say(a, b, "wait");
  // Tries without a link don't count, however many there are: the line doesn't send when the
  // channel carries nothing, and so never comes to count a failure.
  for (let tries = 0; tries < 6; tries++) await outbox.flushOutbox();
  await a.clock.jump(minutes(90));
  // Set before the wire is mended. Otherwise the text would leave with the first connection.
  a.relay.test.limits.envelopesPerMinute = 0;
  a.wire.mend();
  await a.clock.skip(minutes(5));
  // 5 and 54 minutes make 59 with the link up, just short of the hour. The 90 minutes offline add
  // nothing, or the text would be given up by now.
  await a.clock.jump(minutes(54));
  expect(outbox.outboxStuck(message)).toBe(false);
  // Now it is 61 minutes, and the text is given up.
  await a.clock.jump(minutes(2));
  expect(outbox.outboxStuck(message)).toBe(true);
  a.relay.test.limits.envelopesPerMinute = 1000;
  await a.clock.skip(minutes(1));
  // The relay has time again, but what was given up doesn't leave by itself, and the outbox has
  // nothing more to do.
  expect([await textsAt(b, a), outbox.outboxBusy]).toEqual([["hello"], false]);
});

test("an hour of sleep is no hour of failures: what waited for a busy relay leaves afterwards", async () => {
  const { a, b } = await friends();
  await say(a, b, "hello");
  a.relay.test.limits.envelopesPerMinute = 0;
  const message = await say(a, b, "wait");
  await a.clock.skip(minutes(5));
  a.relay.test.limits.envelopesPerMinute = 1000;
  // The first failure is more than two hours old now, but only five minutes of that were spent
  // trying. Age alone must not give the text up.
  await a.clock.jump(hours(2));
  expect(a.app.outbox.outboxStuck(message)).toBe(false);
  await a.clock.skip(minutes(1));
  expect(await textsAt(b, a)).toEqual(["hello", "wait"]);
});

test("the time of a disappearing text begins when it has left, however long that takes", async () => {
  const { a, b, atA } = await friends();
  // In a's memory, on a's disk and on b's disk, since the text has to vanish from all three.
  const seen = async () => [atA.messages.map(({ text }) => text), await textsAt(a, b), await textsAt(b, a)];
  a.wire.cut();
  await a.app.outgoing.sendMessage(atA, "brief", { msgTtlSec: 600 });
  // Twenty minutes offline are twice the 600 seconds the text may last. If its time began with the
  // writing, it would be gone before it could leave.
  await a.clock.skip(minutes(20));
  a.wire.mend();
  await a.clock.skip(minutes(5));
  expect(await seen()).toEqual([["brief"], ["brief"], ["brief"]]);
  // With the 5 minutes before, 15 have passed since the link came back, which is more than the 10
  // allowed.
  await a.clock.skip(minutes(10));
  expect(await seen()).toEqual([[], [], []]);
});

test("a disappearing text that was taken back before it had left goes from here in time", async () => {
  const { a, b, atA } = await friends();
  a.wire.cut();
  await a.app.outgoing.sendMessage(atA, "brief", { msgTtlSec: 600 });
  // The text never leaves, so its time can't begin with that. It still has to end on this phone.
  for (const message of atA.messages) await a.app.messages.deleteForThem(atA, message);
  await a.clock.skip(minutes(5));
  expect(await textsAt(a, b)).toEqual(["brief"]);
  // 5 and 6 minutes make 11, one more than the text may last.
  await a.clock.skip(minutes(6));
  expect([atA.messages, await textsAt(a, b)]).toEqual([[], []]);
});

test("a disappearing text that was read and is gone doesn't come back when the answer to it was lost", async () => {
  const { a, b, atA } = await friends();
  await say(a, b, "hello");
  // The relay passes the text on but its answer doesn't come, so a has to take it for not sent
  // while b already shows it.
  a.relay.test.withholdReply("sealed:send");
  await a.app.outgoing.sendMessage(atA, "brief", { msgTtlSec: 10 });
  await a.clock.settle();
  expect(await textsAt(b, a)).toEqual(["hello", "brief"]);
  a.wire.cut();
  // Four times the 10 seconds of the text, so it is gone at b before a can send it again.
  await a.clock.skip(seconds(40));
  a.wire.mend();
  const seen = new Set<number>();
  // Looks every second, because a text that came back for its 10 seconds would be missed by one
  // look at the end. The set holds just 1 if "hello" stood alone throughout.
  for (let second = 0; second < 60; second++) {
    await a.clock.skip(seconds(1));
    seen.add((await textsAt(b, a)).length);
  }
  expect([[...seen], a.app.outbox.outboxBusy]).toEqual([[1], false]);
});

test("what was written to a new contact while offline leaves with the next connection", async () => {
  const [a, b] = await phones(2, { registered: true });
  // The link still seems to stand, so the keys are asked for, in vain.
  a.wire.swallow();
  // Not awaited here: adding the contact asks for keys that can't come while the wire swallows. It
  // is awaited once the link is back.
  const added = a.app.contacts.addContact("", "", idOf(b));
  await a.clock.settle();
  const message = await say(a, b, "hello");
  await a.clock.skip(seconds(15));
  a.wire.mend();
  await a.clock.skip(seconds(30));
  await added;
  expect([await textsAt(b, a), message.status]).toEqual([["hello"], "sent"]);
});

test("a chat whose keys can't be had holds up no other, and the tick sends it once they can", async () => {
  const { a, b } = await friends();
  const c = await a.beside();
  await c.register();
  await say(a, b, "hello");
  // The relay fails to give c's keys five times and then answers as usual.
  a.relay.test.answer(`/api/keys/${idOf(c)}`, 503, {}, { times: 5 });
  await a.app.contacts.addContact("", "", idOf(c));
  const waiting = await say(a, c, "hello");
  const other = await say(a, b, "and you");
  // Each chat has a line of its own, so the one for c waits while the one for b goes on.
  expect([waiting.status, other.status]).toEqual(["sending", "sent"]);
  await a.clock.skip(minutes(5));
  expect(await textsAt(c, a)).toEqual(["hello"]);
});

test("a text for somebody who has just moved to new words doesn't wait longer than the relay fails to give their keys", async () => {
  const { a, b } = await friends();
  await b.app.accountPin.setVelmuraPin("246813");
  await b.clock.jump(hours(73));
  await b.app.devices.refreshDevices();
  await b.app.newWords.requestRotation(b.app.newWords.newWordsForRotation(), "246813");
  a.wire.cut();
  await b.clock.jump(hours(24.1));
  await b.clock.skip(minutes(2));
  // Holds back b's keys until a has heard of the move. The failures set below then fall on the
  // look-up that belongs to the new words.
  const release = a.relay.test.holdRequests(`/api/keys/${idOf(b)}`);
  a.wire.mend();
  // Not awaited yet, because the requests are still held. The test has to step in while this
  // minute runs.
  const joined = a.clock.skip(minutes(1));
  await a.app.until(() => a.app.rows.peerRotations.get(idOf(b)) !== undefined);
  a.relay.test.answer(`/api/keys/${idOf(b)}`, 503, {}, { times: 8 });
  release();
  await joined;
  await say(a, b, "hello");
  await a.clock.skip(minutes(10));
  expect(await textsAt(b, a)).toEqual(["hello"]);
});

test.for(["deleteForMe", "unsend", "deleteForThem", "clearChat", "deleteConversation"] as const)(
  "nothing is encrypted while offline, so a waiting text and its edit never leave after %s",
  async (deed) => {
    const { a, b, atA } = await friends();
    await say(a, b, "hello");
    await a.clock.skip(seconds(10));
    const { conversations, messages, messageStore } = a.app;
    a.wire.cut();
    await a.clock.settle();
    // Encrypting changes a session. If the stored sessions are the same after the text and its
    // edit, nothing was encrypted for them.
    const sessions = await messageStore.loadSessionsByPrefix("");
    const message = await say(a, b, "secret");
    await messages.editMessage(atA, message, "top secret");
    await a.clock.skip(seconds(10));
    expect(await messageStore.loadSessionsByPrefix("")).toEqual(sessions);
    const received = a.relay.test.received.length;
    if (deed === "clearChat" || deed === "deleteConversation") await conversations[deed](atA);
    else await messages[deed](atA, message);
    a.wire.mend();
    await a.clock.skip(minutes(1));
    // These two tell the peer something, so one envelope leaves even though the text never did.
    // The other three concern this side alone and send nothing.
    const unsends = deed === "unsend" || deed === "deleteForThem" ? 1 : 0;
    expect(a.relay.test.received.length - received).toBe(unsends);
    // The outbox is empty as well, so the text and its edit aren't merely waiting for a later
    // connection.
    expect([await textsAt(b, a), await messageStore.loadOutbox()]).toEqual([["hello"], []]);
  },
);

test("an unsend still arrives when its chat is deleted before it could leave", async () => {
  const { a, b, atA } = await friends();
  const message = await say(a, b, "oops");
  a.wire.cut();
  await a.app.messages.unsend(atA, message);
  // Deleting the chat must not take the waiting unsend with it, and the kill makes sure that it is
  // still on the disk.
  await a.app.conversations.deleteConversation(atA);
  await killAndStart(a);
  await a.clock.skip(minutes(1));
  expect(await textsAt(b, a)).toEqual([]);
});

test("a text for an account that is gone shows as not sent at once", async () => {
  const { a, b } = await friends();
  await say(a, b, "hello");
  await b.app.relay.deleteAccount();
  const message = await say(a, b, "anybody there?");
  // The clock isn't moved: an account that is gone is final, unlike one that merely has no device
  // at the moment, for which a text waits.
  expect(a.app.outbox.outboxStuck(message)).toBe(true);
});

test("what was written to somebody whose only computer had left the account goes once, by itself, when they are back on two", async () => {
  const { a, b, atA } = await friends();
  await say(a, b, "hello");
  await a.clock.skip(minutes(1));
  // Copied before the identity is deleted, because they are needed to restore it later.
  const words = b.app.onboarding.recoveryPhrase.join(" ");
  await b.app.accounts.deleteIdentity();
  const { messages, outbox, outgoing } = a.app;
  for (const text of ["where are you?", "oops", "call me"]) await outgoing.sendMessage(atA, text);
  await a.clock.skip(minutes(1));
  const waiting = atA.messages.slice(1);
  expect(waiting.map((message) => outbox.outboxStuck(message))).toEqual([false, false, false]);
  // The slice picks "oops", the middle one of the three, which is taken back while nobody is there
  // to read it.
  for (const oops of waiting.slice(1, 2)) await messages.deleteForThem(atA, oops);
  await a.clock.jump(hours(24));
  // a is off while b comes back on two devices, so it has to find out about them after its start.
  await a.stop();
  expect(await b.app.recovery.restoreFromPhrase(words)).toBeUndefined();
  b.app.onboarding.completeOnboarding();
  await b.another();
  await a.start();
  await a.clock.skip(minutes(1));
  a.app.presence.polls.refreshAllPresence();
  await a.clock.skip(minutes(1));
  expect(await textsAt(b, a)).toEqual(["where are you?", "call me"]);
  // "oops" keeps "sending", as it was taken back and never left. The texts around it went without
  // the user doing anything.
  expect((await storedAt(a, b)).map(({ status }) => status)).toEqual([
    "delivered",
    "sent",
    "sending",
    "sent",
  ]);
  expect(a.log.filter((line) => line.includes("[msg] send "))).toHaveLength(3);
});

test.for(["had no computer", "were off when their move to new words ended"])(
  "what was written to somebody goes by itself once they are back, and doesn't look lost until then: they %s",
  async (why) => {
    const { a, b, atA } = await friends();
    const words = b.app.onboarding.recoveryPhrase.join(" ");
    if (why === "had no computer") await b.app.accounts.deleteIdentity();
    else {
      await b.app.accountPin.setVelmuraPin("246813");
      await b.clock.jump(hours(73));
      await b.app.devices.refreshDevices();
      await b.app.newWords.requestRotation(b.app.newWords.newWordsForRotation(), "246813");
      await b.stop();
      await a.clock.jump(hours(24.1));
      // Makes a look again at once, so that it knows b's devices are gone before it writes.
      await a.app.peerDevices.lookUpAnew(atA.contact.accountId ?? "");
    }
    await a.app.outgoing.sendMessage(atA, "where are you?");
    // Twice the hour after which failures give a text up. While the peer is known to have no
    // device, the line counts no failures, so the text still looks as if it is on its way.
    await a.clock.skip(hours(2));
    const message = atA.messages.findLast(({ mine }) => mine) ?? expect.fail("no message");
    expect([message.status, a.app.outbox.outboxStuck(message)]).toEqual(["sending", false]);
    // The line stays quiet until there is news of b's devices or a look-up is due, so two hours
    // bring a handful of tries at most.
    expect(a.log.filter((line) => line.includes("outbox_waits")).length).toBeLessThan(6);
    if (why === "had no computer") {
      expect(await b.app.recovery.restoreFromPhrase(words)).toBeUndefined();
      b.app.onboarding.completeOnboarding();
    } else await b.start();
    // Nothing here tells a that b is back. It has to notice and send within these 40 minutes.
    await a.clock.skip(minutes(40));
    expect(await textsAt(b, a)).toEqual(["where are you?"]);
  },
);

test("what found nobody stays with the user when they have blocked its reader since", async () => {
  const { a, b, atA } = await friends();
  const words = b.app.onboarding.recoveryPhrase.join(" ");
  await b.app.accounts.deleteIdentity();
  await a.app.outgoing.sendMessage(atA, "where are you?");
  await a.clock.skip(minutes(1));
  // Blocked only after the text was written. The line passes over what its road doesn't admit, so
  // the item stays where it is instead of being refused.
  await a.app.blocks.setBlocked(atA.contact.accountId ?? "", true);
  expect(await b.app.recovery.restoreFromPhrase(words)).toBeUndefined();
  b.app.onboarding.completeOnboarding();
  await b.clock.skip(minutes(1));
  // Brings the news of b's new device, which would otherwise set the waiting text going.
  await a.app.peerDevices.lookUpAnew(atA.contact.accountId ?? "");
  await a.clock.skip(minutes(1));
  expect(atA.messages).toMatchObject([{ status: "sending" }]);
  expect(await textsAt(b, a)).toEqual([]);
});

test("a text that is written while the relay has begun anew by mistake arrives once that is as it was", async () => {
  const { a, b, atA } = await friends();
  const { clock, relay } = a;
  const port = Number(new URL(relay.url).port);
  const folder = relay.board.folder;
  await relay.stop();
  // An empty relay at the same port: a reaches it as before, but it knows none of the accounts.
  const empty = await startRelay({ port, folder: await emptyFolder(), clock });
  await clock.skip(minutes(10));
  await a.app.outgoing.sendMessage(atA, "Anybody there?");
  await clock.skip(minutes(10));
  await empty.stop();
  // The old folder is back, and with it the accounts. The text arrives only if the empty relay's
  // answers didn't make a give it up.
  await startRelay({ port, folder, clock });
  await clock.skip(minutes(10));
  expect(await textsAt(b, a)).toEqual(["Anybody there?"]);
});
