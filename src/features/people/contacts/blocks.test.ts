/*
 * Checks what blocking turns away, on one device and across several devices of the same user. Most
 * tests take two friends, give one of them a further device, and change a block while a wire is
 * cut, a device is off or locked, or a disk is full. Then the clock moves on, so that the devices
 * can tell each other. The order of the steps is the test itself: the skips between them give each
 * message, block and end of a block a time of its own, and those times decide what is kept.
 */
import { expect, test } from "vitest";
import { asObject } from "#core/json.ts";
import { minutes, seconds } from "#test/clock.ts";
import { chatOf, friends, say, storedAt } from "#test/friends.ts";
import { groupChat, makeGroup } from "#test/groups.ts";
import { idOf } from "#test/letters.ts";
import { type Phone, phones } from "#test/phone.ts";
import { png } from "#test/pictures.ts";
import { blockAudio, blockMessages, blockVideo } from "./blocks.ts";

// Follows one account through the full block and the bits. Each `state()` gives the full block,
// the bits and whether everything is blocked.
test("somebody is blocked wholly or in part, and never both", async () => {
  const [phone] = await phones(1);
  const { blocks } = phone.app;
  const state = () => [blocks.isBlocked("x"), blocks.flagsFor("x"), blocks.blocksEverything("x")];
  await blocks.setBlockFlag("x", blockAudio | blockVideo, true);
  expect([blocks.blocksMessages("x"), blocks.blocksVideo("x")]).toEqual([false, true]);
  // A report also blocks wholly, which wipes the bits 2 | 4. Messages count as blocked from then
  // on although the bits are 0.
  await blocks.reportContact("x", "Spam or scam");
  expect([...state(), blocks.blocksMessages("x")]).toEqual([true, 0, true, true]);
  // Turning a part on replaces a full block: it starts from the stored bits, which are 0 by now,
  // so only 1 is left.
  await blocks.setBlockFlag("x", blockMessages, true);
  expect(state()).toEqual([false, 1, false]);
  await blocks.setBlocked("x", true);
  // Turning a part off during a full block starts from all the bits instead: 7 without 1 leaves 6,
  // audio and video.
  await blocks.setBlockFlag("x", blockMessages, false);
  expect(state()).toEqual([false, blockAudio | blockVideo, false]);
  await blocks.setBlockFlag("x", 7, true);
  // This ends only a full block, and there is none, so the bits stay at 7. That is why everything
  // still counts as blocked after the restart, though `isBlocked` is false.
  await blocks.setBlocked("x", false);
  await phone.restart();
  const again = phone.app.blocks;
  expect([again.isBlocked("x"), again.blocksEverything("x")]).toEqual([false, true]);
  await again.clearAllBlocks("x");
  expect(again.flagsFor("x")).toBe(0);
});

test("whoever isn't blocked any more is known as they are now, on all devices", async () => {
  const { a, b, atA } = await friends();
  const tablet = await b.another();
  await say(a, b, "hello");
  await say(b, a, "hello");
  const account = idOf(a);
  // The timer of the chat as each of the two devices has it, since both must catch up.
  const timers = () =>
    [b, tablet].map((phone) => phone.app.disappearing.disappearForId(chatOf(phone, a).contact.id));
  await b.app.blocks.setBlocked(account, true);
  await a.app.disappearing.setDisappearing(atA, 3600);
  await a.app.avatars.setMyAvatar(png(2, 2));
  // Time for the new timer and picture to arrive while the block holds, and so to be turned away.
  // Without it they might come after the block and prove nothing.
  await a.clock.skip(minutes(2));
  await b.app.blocks.setBlocked(account, false);
  await a.clock.skip(minutes(2));
  expect(timers()).toEqual([3600, 3600]);
  expect(b.app.avatars.peerAvatarPathFor(account)).toBeDefined();

  await b.app.blocks.setBlocked(account, true);
  await a.app.disappearing.setDisappearing(atA, 7200);
  await a.clock.skip(minutes(2));
  // The second round ends the block on a full disk. The profile is then asked for by way of
  // `whenThereIsRoom`, and the wait below is longer than in the first round.
  await b.disk.fill();
  await b.app.blocks.setBlocked(account, false);
  await b.disk.free();
  await a.clock.skip(minutes(7));
  expect(timers()).toEqual([7200, 7200]);
});

test("what somebody writes once they are unblocked also reaches a device that was off meanwhile", async () => {
  const { a, b } = await friends();
  const tablet = await b.another();
  const gid = await makeGroup(b, [a]);
  await b.app.blocks.setBlocked(idOf(a), true);
  await a.clock.skip(minutes(1));
  // The tablet goes off knowing of the block but not of its end, so it must learn of the end
  // before it can keep the two messages.
  await tablet.stop();
  await b.app.blocks.setBlocked(idOf(a), false);
  await a.clock.skip(seconds(5));
  await say(a, b, "to you");
  await a.app.outgoing.sendMessage(groupChat(a, gid), "to all");
  await a.clock.settle();
  await tablet.start();
  await a.clock.skip(minutes(1));
  // The last message of each chat on the tablet, so the direct chat and the group are checked
  // together.
  const heard = tablet.app.conversations.all.map(({ messages }) => messages.at(-1)?.text);
  expect(heard).toEqual(expect.arrayContaining(["to you", "to all"]));
});

test("so does what they write after both the block and its end, and nothing from between", async () => {
  const { a, b } = await friends();
  const tablet = await b.another();
  await say(a, b, "before");
  await a.clock.skip(minutes(1));
  // The tablet misses the block and its end, and hears of both at once. It can tell "between" from
  // "after" only by the times that the block carries.
  tablet.wire.cut();
  await b.app.blocks.setBlocked(idOf(a), true);
  // A message is turned away from the start of a block up to, but not including, its end. The
  // skips keep all three messages well clear of those edges.
  await a.clock.skip(minutes(1));
  await say(a, b, "between");
  await a.clock.skip(minutes(1));
  await b.app.blocks.setBlocked(idOf(a), false);
  await a.clock.skip(minutes(1));
  await say(a, b, "after");
  await a.clock.skip(minutes(1));
  tablet.wire.mend();
  await a.clock.skip(minutes(5));
  for (const phone of [b, tablet])
    expect((await storedAt(phone, a)).map(({ text }) => text)).toEqual(["before", "after"]);
});

test("a computer that was off gets all that somebody had written before they were blocked", async () => {
  const { a, b } = await friends();
  const laptop = await b.another();
  laptop.screen.allowed = true;
  const gid = await makeGroup(b, [a]);
  await a.clock.skip(minutes(1));
  await laptop.stop();
  // The texts "0" to "14", all written before the block. The comparison below also checks their
  // order.
  const texts = Array.from({ length: 15 }, (_, count) => `${count}`);
  for (const text of texts) await say(a, b, text);
  await a.app.outgoing.sendMessage(groupChat(a, gid), "to all");
  await a.clock.skip(minutes(1));
  await b.app.blocks.setBlocked(idOf(a), true);
  // The laptop starts only now, so it finds the block and the older messages waiting together.
  await a.clock.skip(minutes(1));
  await laptop.start();
  await a.clock.skip(minutes(1));
  expect(laptop.app.blocks.isBlocked(idOf(a))).toBe(true);
  expect((await storedAt(laptop, a)).map(({ text }) => text)).toEqual(texts);
  expect(groupChat(laptop, gid).messages.at(-1)?.text).toBe("to all");
  // On hearing of the block, the laptop clears the notice of their own chat but not the one of the
  // group.
  expect(laptop.screen.texts, "their own words don't stay on the desktop").toEqual(["::Sailors: to all"]);
});

test("what they wrote before the user's other computer heard of the block goes there, also where that is locked just then", async () => {
  const { a, atA, b } = await friends();
  const tablet = await b.another();
  // Cut before the block, so the tablet can't know of it and stores "between" like any other
  // message.
  b.wire.cut();
  await b.app.blocks.setBlocked(idOf(a), true);
  await a.clock.skip(minutes(1));
  await a.app.outgoing.sendMessage(atA, "between");
  await a.clock.skip(minutes(1));
  expect(await storedAt(tablet, a)).toHaveLength(1);
  b.wire.mend();
  // Set up before the clock moves, and the skip below isn't awaited, so that the store can be
  // closed as soon as the tablet knows of the block. What is to be deleted must then wait until
  // the store is open again.
  const heard = tablet.app.until(() => tablet.app.blocks.isBlocked(idOf(a)));
  const goesOn = a.clock.skip(minutes(1));
  await heard;
  await tablet.app.storeBoot.closeStore();
  await goesOn;
  await tablet.app.storeBoot.initStore();
  await a.clock.skip(minutes(1));
  expect(await storedAt(tablet, a)).toEqual([]);
});

test("what they wrote during a block that is over goes from a computer that is locked while it hears of that", async () => {
  const { a, b } = await friends();
  const laptop = await b.another();
  await a.clock.skip(minutes(1));
  // With the wire cut, the block and its end stay on this one device, and the laptop still takes
  // in "between".
  b.wire.cut();
  await b.app.blocks.setBlocked(idOf(a), true);
  await a.clock.skip(minutes(1));
  await say(a, b, "between");
  await a.clock.skip(minutes(1));
  await b.app.blocks.setBlocked(idOf(a), false);
  await a.clock.skip(minutes(1));
  // What is held here is let go further down, so that the 20 messages reach the laptop in one run.
  const release = a.relay.test.hold(idOf(b));
  for (let count = 0; count < 20; count++) await say(a, b, "after");
  await a.clock.skip(seconds(5));
  b.wire.mend();
  await a.clock.skip(minutes(1));
  const chat = chatOf(laptop, a);
  // More than three messages in the chat means that the run has begun. Closing the store at that
  // moment catches the laptop in the middle of its work.
  const isAmidst = laptop.app.until(() => chat.messages.length > 3);
  const goesOn = release().then(() => a.clock.skip(seconds(10)));
  await isAmidst;
  await laptop.app.storeBoot.closeStore();
  await goesOn;
  await laptop.app.storeBoot.initStore();
  await a.clock.skip(minutes(1));
  const texts = (await storedAt(laptop, a)).map(({ text }) => text);
  // As a set, this leaves open how many of the 20 are stored. It fails if "between" is still
  // there, or if none of them is.
  expect(new Set(texts)).toEqual(new Set(["after"]));
});

// In the first case the wire stays up, so the relay can hear of the block before the messages are
// written. In the second it is cut beforehand, and the tablet learns of the block only once the
// wire is mended.
test.each([
  ["told the relay before", async () => {}],
  ["told the relay after", (phone: Phone) => phone.wire.cut()],
])(
  "what somebody writes once they are blocked doesn't stay on a computer that was off, which was %s",
  async (_, hide) => {
    const { a, b } = await friends();
    const tablet = await b.another();
    const gid = await makeGroup(b, [a]);
    await say(a, b, "hello");
    await a.clock.skip(minutes(1));
    await tablet.stop();
    await hide(b);
    await b.app.blocks.setBlocked(idOf(a), true);
    await a.clock.skip(minutes(1));
    await say(a, b, "You can’t do this");
    await a.app.outgoing.sendMessage(groupChat(a, gid), "Nobody can");
    await a.clock.skip(minutes(1));
    // Allowed before the tablet starts, so that the empty list at the end means something: notices
    // could have been shown.
    tablet.screen.allowed = true;
    await tablet.start();
    await a.clock.skip(minutes(1));
    b.wire.mend();
    await a.clock.skip(minutes(5));
    // System lines are left out, so only what people wrote is compared.
    const heard = [chatOf(tablet, a), groupChat(tablet, gid)].map(({ messages }) =>
      messages.flatMap(({ system, text }) => (system ? [] : text)),
    );
    // "hello" is older than the block and stays. The group ends up empty because a full block also
    // covers what they write in groups.
    expect(heard).toEqual([["hello"], []]);
    expect(tablet.screen.texts).toEqual([]);
  },
);

test("who is blocked on a full disk stays blocked, also after a restart", async () => {
  const [phone] = await phones(1);
  await phone.disk.fill();
  await phone.app.blocks.setBlocked("x", true);
  // A second, unrelated change during the same shortage, to see that it is stored as well and that
  // neither is lost to the other.
  phone.app.contacts.setContactRingtone("y", "velmura");
  await phone.clock.settle();
  await phone.disk.free();
  await phone.clock.skip(seconds(30));
  // Killed, not restarted, so the block must already have reached the disk in the 30 seconds
  // before.
  await phone.kill();
  await phone.start();
  expect(phone.app.blocks.isBlocked("x")).toBe(true);
  expect([...phone.app.contacts.contactRingtones]).toEqual([["y", "velmura"]]);

  // It reaches the disk with the next change, or with the end, and never replaces what came after it.
  await phone.disk.fill();
  // The disk refuses this end of the block, and the block set after it is newer. A late attempt to
  // store the refused state must not undo that.
  await phone.app.blocks.setBlocked("x", false);
  await phone.disk.free();
  await phone.app.blocks.setBlocked("x", true);
  await phone.clock.skip(seconds(60));
  await phone.disk.fill();
  // This one is refused as well, and there is no wait after the disk is freed, so it has to be
  // stored on the way down.
  await phone.app.blocks.setBlocked("z", true);
  await phone.disk.free();
  await phone.restart();
  expect(["x", "z"].map((id) => phone.app.blocks.isBlocked(id))).toEqual([true, true]);
});

test.for(["once there is room", "in the same moment"])(
  "a block that a full disk refused doesn't come back after it was taken back %s",
  async (when) => {
    const [phone] = await phones(1);
    phone.disk.fill();
    const blocking = phone.app.blocks.setBlocked("x", true);
    // Either the refused block has run to its end before it is taken back, or it is still under
    // way, with only the clock settled. In both cases the later decision must win.
    if (when === "once there is room") await blocking;
    else await phone.clock.settle();
    phone.disk.free();
    await phone.app.blocks.setBlocked("x", false);
    await phone.clock.skip(seconds(30));
    await phone.restart();
    expect(phone.app.blocks.isBlocked("x")).toBe(false);
  },
);

test("whose calls an earlier version has blocked can be blocked wholly and let in again, and stay so on a computer that joins", async () => {
  const { a, b } = await friends();
  const friend = idOf(b);
  // Puts the bare number 6 into the book, as earlier versions did, instead of an object with parts
  // and times. The restart makes the app start from that entry, and it is read as 6 with no
  // earlier times.
  a.app.rows.decisions.set(`block ${friend}`, { value: blockAudio | blockVideo, at: a.clock.now() });
  await a.app.rows.saved();
  await a.restart();
  const tablet = await a.another();
  await a.clock.skip(minutes(1));
  expect(tablet.app.blocks.flagsFor(friend)).toBe(blockAudio | blockVideo);
  // Blocking wholly drops the old bits, so letting them in again afterwards leaves nothing
  // blocked.
  for (const isBlocked of [true, false]) {
    await a.app.blocks.setBlocked(friend, isBlocked);
    await a.clock.skip(minutes(1));
    await a.restart();
    expect([a, tablet].map(({ app }) => app.blocks.isBlocked(friend))).toEqual([isBlocked, isBlocked]);
  }
});

test("a block reaches the user's other computer while one of the two runs an earlier version", async () => {
  const { a, b } = await friends();
  const friend = idOf(b);
  const tablet = await a.another();
  await a.clock.skip(minutes(1));
  // What leaves is sealed. Where the relay's answer gets lost, it is still here.
  a.relay.test.withholdReply("sealed:send");
  await a.app.blocks.setBlocked(friend, true);
  await a.clock.settle();
  const waiting = await a.app.messageStore.loadOutbox();
  // Looks into the waiting messages for the entry of the block. Its fourth place must be the plain
  // "all", the form that earlier versions read.
  const lists = waiting.flatMap(({ content }) => asObject(content.ctl)?.list);
  expect(lists).toContainEqual(["block", friend, expect.any(Number), "all"]);
  await a.clock.skip(minutes(1));
  await say(b, a, "While they were blocked");

  // Nothing, one part and everything, each told in the old form, which carries no earlier times.
  for (const parts of [null, blockAudio, "all"]) {
    // Gives each decision a later time than the one before, so that it counts as the newer one.
    await a.clock.skip(minutes(1));
    const list = [["block", friend, a.clock.now(), parts]];
    await tablet.app.selfSync.selfSyncSent(idOf(a), { ctl: { op: "book", list } });
    await a.clock.skip(minutes(1));
    const { blocks } = a.app;
    // Turns the state back into the form that was sent: "all" for a full block, the bits for a
    // part, and null where the bits are 0.
    expect(blocks.isBlocked(friend) ? "all" : blocks.flagsFor(friend) || null).toBe(parts);
    // The message must stay away even after null has ended the block. The old form says nothing of
    // earlier times, so the device has to add the span it knew of itself.
    expect((await storedAt(a, b)).map(({ text }) => text)).not.toContain("While they were blocked");
  }
});
