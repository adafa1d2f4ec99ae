/*
 * These tests run whole apps against a clock that they move by hand, and mostly judge a scheduled
 * text by what the other side has stored in the end. The usual path is to schedule, change
 * something while the text waits (a restart, a block, a cut connection, a full disk), move the
 * clock past its time and look at both sides. Entries still in the list, marked as held or not,
 * tell whether a text waits for its time or for the user. Since a restart may replace the app's
 * objects, later steps fetch them again through `a.app`.
 */
import { expect, test } from "vitest";
import { byUser, type Message } from "#records/message.ts";
import { hours, minutes, seconds } from "#test/clock.ts";
import { chatOf, friends, say, storedAt } from "#test/friends.ts";
import { groupChat, noticesAt, textsAt, trio } from "#test/groups.ts";
import { idOf } from "#test/letters.ts";
import { copyOfFolder } from "#test/older-copies.ts";
import { LinkCards } from "./link-cards.ts";
import { Scheduled } from "./scheduled.ts";

test("a text for later goes when its time has come, also after a start", async () => {
  const { a, b, atA, atB } = await friends();
  const { text: reply, wireId: rw } = await say(b, a, "hm?");
  const soon = a.clock.now() + seconds(30);
  const { scheduled } = a.app;
  // Trimming leaves nothing of it, so no entry is made.
  expect(await scheduled.scheduleSend(atA, " ", soon)).toBe(false);
  await scheduled.scheduleSend(atA, "second", soon, { reply, rw });
  await scheduled.scheduleSend(atA, "third", soon);
  // A time equal to now gives a lateness of 0, which counts as due already.
  await scheduled.scheduleSend(atA, "first", a.clock.now());
  await scheduled.scheduleSend(atA, "never", soon);
  // Entries keep the order in which they were added, so the last one is "never".
  await scheduled.cancelScheduled(scheduled.scheduledFor(atA.contact.id).at(-1)?.id ?? "");
  await a.clock.skip(seconds(20));
  expect(atA.messages.map(({ text }) => text)).toEqual(["hm?", "first"]);

  // Whoever writes before the stored texts were read doesn't lose them.
  await new Scheduled(a.app).scheduleSend(atA, "tomorrow", a.clock.now() + hours(24));
  await a.stop();
  await a.clock.skip(seconds(60));
  await a.start();
  await a.clock.skip(seconds(20));
  const chat = a.app.conversations.byId(atA.contact.id);
  expect(a.app.scheduled.scheduledFor(atA.contact.id)).toMatchObject([{ text: "tomorrow" }]);
  expect(chat?.messages.slice(-2)).toMatchObject([{ text: "second", replyToText: "hm?" }, { text: "third" }]);
  await a.clock.settle();
  expect(atB.messages.map(({ text }) => text)).toEqual(["hm?", "first", "second", "third"]);
});

test("a text for tomorrow waits until then on a clock that starts days ahead", async () => {
  const { a, b, atA } = await friends();
  await a.app.scheduled.scheduleSend(atA, "tomorrow", a.clock.now() + hours(24));
  // After the restart the clock here says 72 hours later, which makes the text look 48 hours late.
  // By the relay's time and the stored lead it is still 24 hours early, and the smaller of the two
  // counts.
  a.clockLead = hours(72);
  await a.restart();
  await a.clock.skip(minutes(2));
  expect(await storedAt(b, a)).toEqual([]);
  // Now the relay's time reaches the planned one as well. The lateness is a few minutes by that
  // measure, so the text isn't held as more than a day late.
  await a.clock.jump(hours(24));
  await a.clock.skip(minutes(2));
  expect((await storedAt(b, a)).map(({ text }) => text)).toEqual(["tomorrow"]);
});

test("an end in the middle neither loses nor doubles a text for later", async () => {
  const { a, atA, atB } = await friends();
  await a.clock.skip(seconds(10));
  const { linkCards, scheduled } = a.app;
  await scheduled.scheduleSend(atA, "once", a.clock.now());
  // The real method runs first and the error comes after it, so the message has left while its
  // entry is still in the list. Calling it through the prototype keeps this replacement from
  // calling itself.
  linkCards.sendMessageWithCard = async function (...message) {
    await LinkCards.prototype.sendMessageWithCard.apply(this, message);
    throw new Error("the end");
  };
  await expect(scheduled.sweepScheduledSends()).rejects.toThrow("the end");
  await a.stop();
  // Thirty hours are more than the day after which a text is held. That it has left already is
  // looked up by its wire id before it would be held, so the entry just goes, without a notice or
  // a second message.
  await a.clock.jump(hours(30));
  await a.start();
  await a.clock.skip(seconds(30));
  expect(atB.messages).toMatchObject([{ text: "once" }]);
  expect(a.app.conversations.byId(atA.contact.id)?.messages).toMatchObject([{ text: "once" }]);
  expect(a.app.scheduled.scheduledSends).toEqual([]);
});

test("a text that has left and was taken back doesn't go again from an older copy of the data folder", async () => {
  const { a, b, atA } = await friends();
  await a.app.scheduled.scheduleSend(atA, "oops", a.clock.now() + minutes(1));
  // The copy is made while "oops" still waits, so putting it back brings the entry back, with the
  // same wire id.
  const putBack = await copyOfFolder(a);
  await a.clock.skip(minutes(2));
  expect((await storedAt(b, a)).map(({ text }) => text)).toEqual(["oops"]);
  for (const message of chatOf(a, b).messages) await a.app.messages.unsend(chatOf(a, b), message);
  await a.clock.settle();
  // Compared with later as it is, whatever taking a message back leaves behind on the other side.
  const left = await storedAt(b, a);
  await putBack();
  await a.start();
  await a.clock.skip(minutes(2));
  expect(await storedAt(b, a)).toEqual(left);
});

test("a text for later quotes what its author still says when its time has come", async () => {
  const { a, b, atA, atB } = await friends();
  const said = [];
  for (const text of ["taken back", "misspelt", "kept"]) said.push(await say(b, a, text));
  // Only the words as they were at this moment are stored with the entry. The quote that is sent
  // is made anew from the message that `rw` and `ra` name.
  for (const { text: reply, wireId: rw } of said)
    await a.app.scheduled.scheduleSend(atA, `to ${reply}`, a.clock.now() + minutes(1), {
      reply,
      rw,
      ra: idOf(b),
    });
  const own = await say(a, b, "for my eyes");
  const answer = { reply: own.text, rw: own.wireId, ra: byUser };
  await a.app.scheduled.scheduleSend(atA, "to myself", a.clock.now() + minutes(1), answer);
  await a.app.messages.deleteForThem(atA, own);
  const [takenBack, misspelt] = said as [Message, Message];
  await b.app.messages.unsend(atB, takenBack);
  await b.app.messages.editMessage(atB, misspelt, "corrected");
  // The changes have to arrive before the restart, so that the quotes are made from what the chat
  // says by then.
  await a.clock.settle();
  await a.restart();
  await a.clock.skip(minutes(2));
  expect((await storedAt(b, a)).slice(-4).map(({ replyToText, text }) => [text, replyToText])).toEqual([
    ["to taken back", undefined],
    ["to misspelt", "corrected"],
    ["to kept", "kept"],
    ["to myself", undefined],
  ]);
});

test("a text for somebody who is blocked when its time comes waits for the user, and the chat says so once", async () => {
  const { a, b, atA } = await friends();
  const { contact } = atA;
  await a.app.scheduled.scheduleSend(atA, "later", a.clock.now() + seconds(30));
  await a.app.blocks.setBlocked(idOf(b), true);
  await a.clock.skip(minutes(2));
  // The mark for held is stored too. Without it, the sweeps after this restart would find the text
  // due again and add a second notice.
  await a.restart();
  await a.clock.skip(minutes(2));
  const { blocks, scheduled } = a.app;
  const [held = expect.fail("it is gone")] = scheduled.scheduledFor(contact.id);
  expect(chatOf(a, b).messages.map(({ text }) => text)).toEqual([
    expect.stringMatching(/^A scheduled text wasn’t sent, since you blocked/),
  ]);
  // While the block lasts, the user gets a reason back and the entry stays where it is.
  expect(await scheduled.sendHeld(held)).toMatch(/^Unblock them/);
  await blocks.setBlocked(idOf(b), false);
  expect(await scheduled.sendHeld(held)).toBeUndefined();
  await a.clock.settle();
  expect((await storedAt(b, a)).map(({ text }) => text)).toEqual(["later"]);
  expect(scheduled.scheduledSends).toEqual([]);
});

test("what was planned for a computer that is off leaves at its start on the next day, and later only when the user sends it", async () => {
  const { a, b, atA } = await friends();
  const { contact } = atA;
  await a.app.scheduled.scheduleSend(atA, "See you tonight!", a.clock.now() + hours(1));
  // The computer comes back after 108 * 24 = 2592 hours. This text was due at 2580, so it is 12
  // hours late and still goes; the other was due at hour 1, is 2591 hours late and is held.
  await a.app.scheduled.scheduleSend(atA, "Happy birthday!", a.clock.now() + hours(108 * 24 - 12));
  await a.stop();
  await a.clock.jump(hours(108 * 24));
  await a.start();
  await a.clock.skip(minutes(2));
  expect((await storedAt(b, a)).map(({ text }) => text)).toEqual(["Happy birthday!"]);
  const notices = (await storedAt(a, b)).flatMap(({ system, text }) => (system ? text : []));
  expect(notices).toEqual([
    expect.stringMatching(/^A scheduled text wasn’t sent, since its time was more than/),
  ]);
  const [held = expect.fail("it is gone")] = a.app.scheduled.scheduledFor(contact.id);
  // Sending by hand asks about blocks and the group, but not about lateness.
  await a.app.scheduled.sendHeld(held);
  await a.clock.settle();
  expect((await storedAt(b, a)).at(-1)?.text).toBe("See you tonight!");
});

test.for(["asleep", "off"])(
  "what falls due on an open computer without a connection goes with the next one, after a day of being %s too",
  async (how) => {
    const { a, b, atA } = await friends();
    await a.app.scheduled.scheduleSend(atA, "On my way!", a.clock.now() + minutes(1));
    a.wire.cut();
    // The text falls due within these two minutes. As there is no connection, its entry is marked
    // as due, and that mark is stored.
    await a.clock.skip(minutes(2));
    if (how === "off") await a.stop();
    // By now it is over 25 hours late, which would hold it if it weren't for the mark.
    await a.clock.jump(hours(25));
    a.wire.mend();
    if (how === "off") await a.start();
    await a.clock.skip(minutes(2));
    expect((await storedAt(b, a)).map(({ text }) => text)).toEqual(["On my way!"]);
  },
);

test("what was planned on a computer that is off doesn't go to somebody who was blocked on another one meanwhile", async () => {
  const { a, b, atA } = await friends();
  const tablet = await a.another();
  await a.clock.skip(minutes(1));
  await a.app.scheduled.scheduleSend(atA, "See you!", a.clock.now() + hours(1));
  await a.stop();
  await tablet.app.blocks.setBlocked(idOf(b), true);
  await a.clock.jump(hours(2));
  // Its time passed an hour ago, but a text for others waits until the channel is joined and the
  // outbox has caught up. By then the block from the tablet is known here.
  await a.start();
  await a.clock.skip(minutes(1));
  expect(await storedAt(b, a)).toEqual([]);
  expect(a.app.scheduled.scheduledSends).toMatchObject([{ text: "See you!", held: true }]);
});

test("a full disk neither brings back a text that was taken back nor loses one whose time has come", async () => {
  const { a, b, atA } = await friends();
  for (const text of ["never", "later"])
    await a.app.scheduled.scheduleSend(atA, text, a.clock.now() + minutes(1));
  a.disk.fill();
  // The first entry is "never". It leaves the list in memory before the disk is written, so it
  // can't go out even though the disk is full.
  await a.app.scheduled.cancelScheduled(a.app.scheduled.scheduledSends[0]?.id ?? "");
  await a.clock.skip(minutes(2));
  expect(await storedAt(b, a)).toEqual([]);
  a.disk.free();
  await a.clock.skip(minutes(1));
  // Reading the list anew shows that the disk has forgotten "never" too, and not just the memory.
  await a.restart();
  await a.clock.skip(minutes(1));
  expect((await storedAt(b, a)).map(({ text }) => text)).toEqual(["later"]);
});

test("a text for a group goes also right after a start, and stays in the list of whoever has left", async () => {
  const { a, b, c, gid } = await trio();
  const chat = groupChat(b, gid);
  await c.app.scheduled.scheduleSend(groupChat(c, gid), "mine", c.clock.now() + seconds(30));
  await c.stop();
  await b.app.scheduled.scheduleSend(chat, "later", b.clock.now() + seconds(30));
  // Leaving doesn't touch the entry. When its time comes, the group refuses the user's texts, so
  // it is held with a notice.
  await b.app.groups.admin.groupLeave(chat);
  await b.clock.skip(minutes(2));
  await c.start();
  await c.clock.skip(seconds(30));
  expect(b.app.scheduled.scheduledFor(chat.contact.id)).toMatchObject([{ text: "later" }]);
  expect((await noticesAt(b, gid)).at(-1)).toMatch(/^A scheduled text wasn’t sent/);
  expect(await textsAt(a, gid)).toEqual(["mine"]);
});
