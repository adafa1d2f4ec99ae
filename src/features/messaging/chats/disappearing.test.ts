/*
 * Runs simulated phones on a clock that the tests move by hand, and checks when messages with a
 * timer go and when they have to stay. Between stop and start, or while it runs, a phone gets a
 * clock that leads or lags and a wire that is cut or swallows what is sent, so that it has to
 * decide without knowing the right time. Some checks read the chat in memory, others what storedAt
 * gives, since a message can be hidden in the one while it is still kept in the other.
 */
import { expect, test } from "vitest";
import { hours, minutes, seconds } from "#test/clock.ts";
import { chatOf, friends, say, storedAt } from "#test/friends.ts";
import { heard } from "#test/history.ts";
import type { Phone } from "#test/phone.ts";

const textsAt = async (phone: Phone, other: Phone) => (await storedAt(phone, other)).map(({ text }) => text);

test.each([
  ["behind", -hours(5)],
  ["ahead", hours(5)],
])("what comes while the clock is hours %s disappears in time once that is right", async (_, lead) => {
  const { a, atA, b } = await friends();
  await a.app.disappearing.setDisappearing(atA, 3600);
  await b.stop();
  await a.app.outgoing.sendMessage(atA, "Overnight");
  // Eight hours are more than the timer's 3600 seconds, yet the message has to be there below: its
  // hour runs at b from when it comes, not from when it was sent.
  await a.clock.jump(hours(8));
  b.clockLead = lead;
  await b.start();
  await a.clock.skip(minutes(1));
  b.clockLead = 0;
  await a.clock.skip(minutes(50));
  expect(await textsAt(b, a)).toContain("Overnight");
  // 1 + 50 + 10 make 61 minutes since b started, just past the hour; at 51 it still had to be
  // there.
  await a.clock.skip(minutes(10));
  expect(await textsAt(b, a)).not.toContain("Overnight");
});

test.each([
  ["is there at once", true],
  ["can't be reached yet", false],
])(
  "a clock that starts hours ahead takes no unread message away, where the relay %s",
  async (_, isOnline) => {
    const { a, b } = await friends();
    await a.app.disappearing.setDisappearing(chatOf(a, b), 3600);
    await say(a, b, "Unread");
    await b.stop();
    // Five hours ahead is more than the timer's one, so by this clock the message seems over as
    // soon as b starts.
    b.clockLead = hours(5);
    if (!isOnline) b.wire.cut();
    await b.start();
    await a.clock.skip(minutes(1));
    b.wire.mend();
    b.clockLead = 0;
    await a.clock.skip(minutes(5));
    // Looked up in memory, because a sweep that may not delete yet takes messages out there only,
    // and they have to be put back.
    expect(chatOf(b, a).messages.map(({ text }) => text)).toContain("Unread");
  },
);

test("a clock that started hours ahead and is set right takes nothing away, however long the relay can't be reached", async () => {
  const { a, b } = await friends();
  await a.app.disappearing.setDisappearing(chatOf(a, b), 3600);
  await say(a, b, "Unread");
  await b.stop();
  b.clockLead = hours(5);
  b.wire.cut();
  await b.start();
  await a.clock.skip(minutes(1));
  b.clockLead = 0;
  await a.clock.skip(minutes(5));
  expect(chatOf(b, a).messages.map(({ text }) => text)).toContain("Unread");
  // The wire is still cut. After 61 minutes the hour is over by the right clock too, so the
  // message goes without the relay's help.
  await a.clock.skip(minutes(55));
  expect(await textsAt(b, a)).not.toContain("Unread");
});

test("after a start, what is over shows on no page, and a relay that doesn't answer holds nothing up", async () => {
  const { a, atA, b } = await friends();
  await a.app.disappearing.setDisappearing(atA, 3600);
  for (let n = 0; n < 90; n++) await a.app.outgoing.sendMessage(atA, "Over");
  await a.app.disappearing.setDisappearing(atA, 0);
  for (let n = 0; n < 90; n++) await a.app.outgoing.sendMessage(atA, "Stays");
  await a.clock.settle();
  await b.stop();
  await a.clock.jump(hours(8));
  b.wire.swallow();
  // Not awaited here, since the start may hang on the silent relay; the store has to be open two
  // seconds later all the same.
  const started = b.start();
  await a.clock.skip(seconds(2));
  expect(b.app.storeBoot.isOpen).toBe(true);
  await b.app.chatHistory.loadOlderMessages(chatOf(b, a));
  const shown = chatOf(b, a).messages.map(({ text }) => text);
  expect(shown.filter((text) => text === "Stays")).toHaveLength(90);
  expect(shown).not.toContain("Over");
  await started;
});

test("of many that have had their time all go, some at a time, so that others get their turn", async () => {
  const { b, atB } = await friends();
  const { id } = atB.contact;
  const expiresAt = b.clock.now() - 1;
  // These go into the store only, so the count in memory is set by hand below.
  for (let n = 1; n <= 450; n++)
    await b.app.messageStore.insertMessage(id, heard(`over ${n}`, n, { expiresAt }), { unread: n });
  atB.unread = 450;
  const left = async () =>
    (await b.app.messageStore.loadAllMessages(id)).filter(({ text }) => text.startsWith("over")).length;
  const sweeping = b.app.disappearing.sweepExpiredMessages();
  let seen = await left();
  // Ends with the first batch that is gone. Had one purge taken all 450, this would read 0 and the
  // next check would fail.
  while (seen === 450) seen = await left();
  expect(seen).toBeGreaterThan(0);
  await sweeping;
  expect([await left(), atB.unread]).toEqual([0, 0]);
});

test.each([
  ["wakes", false],
  ["starts behind its lock", true],
])("a computer that %s hours ahead and without a connection has time to ask", async (_, isLocked) => {
  const { a, b } = await friends();
  await a.app.disappearing.setDisappearing(chatOf(a, b), 3600);
  await say(a, b, "Unread");
  if (isLocked) {
    await b.app.appLock.setAppPin("739184");
    await b.app.appLock.setAppLockEnabled(true);
  }
  await b.stop();
  if (isLocked) b.clockLead = hours(5);
  b.wire.cut();
  await b.start();
  expect(b.app.appLock.locked).toBe(isLocked);
  await a.clock.skip(minutes(5));
  b.clockLead = hours(5);
  // For these 30 seconds the clock is wrong and nobody can be asked, so a sweep that went by it
  // would delete the message.
  await a.clock.skip(seconds(30));
  b.wire.mend();
  await b.app.appLock.unlock();
  await a.clock.skip(minutes(1));
  b.clockLead = 0;
  await a.clock.skip(minutes(5));
  expect(chatOf(b, a).messages.map(({ text }) => text)).toContain("Unread");
});

test("what is written on a train goes with a timer that was set before, on another device or by the friend", async () => {
  const { a, atA, b } = await friends();
  const tablet = await a.another();
  await say(b, a, "Hello");
  await a.clock.skip(minutes(1));
  tablet.wire.cut();
  b.wire.cut();
  await say(tablet, b, "Before");
  await a.clock.skip(minutes(1));
  // Falls between the two texts from the tablet: "Before" was written a minute earlier and stays,
  // "After" a minute later and goes within the day, although its writer knew of no timer.
  await a.app.disappearing.setDisappearing(atA, 86_400);
  await a.clock.skip(minutes(1));
  await say(tablet, b, "After");
  await say(b, a, "An answer");
  await a.clock.skip(minutes(1));
  for (const { wire } of [tablet, b]) wire.mend();
  await a.clock.skip(minutes(2));
  const all = () => Promise.all([textsAt(a, b), textsAt(tablet, b), textsAt(b, a)]);
  for (const texts of await all())
    expect(texts).toEqual(expect.arrayContaining(["Before", "After", "An answer"]));
  await a.clock.jump(hours(25));
  await a.clock.skip(minutes(1));
  for (const texts of await all()) {
    expect(texts).toEqual(expect.arrayContaining(["Hello", "Before"]));
    expect(texts).not.toContain("After");
    expect(texts).not.toContain("An answer");
  }
});

test("a friend who dates a timer back takes nothing away that was there before, on any device", async () => {
  const { a, b, atB } = await friends();
  const tablet = await a.another();
  for (const [from, to] of [[a, b] as const, [b, a] as const]) await say(from, to, "Proof");
  await a.clock.skip(minutes(10));
  // Queued directly, because setDisappearing would choose the time itself and couldn't date it
  // back.
  await b.app.controls.queue(atB, { op: "disappear", sec: 60, at: a.clock.now() - hours(24) });
  await a.clock.skip(minutes(5));
  await tablet.app.book.askOthers();
  await a.clock.skip(minutes(5));
  for (const phone of [a, tablet]) {
    expect(phone.app.disappearing.chosenFor(chatOf(phone, b).contact.id)).toBe(60);
    // Ten minutes have passed since the control, far more than its 60 seconds. The timer is taken
    // over, but holds only for what is written later, so both texts, one from each side, are left.
    expect((await textsAt(phone, b)).filter((text) => text === "Proof")).toHaveLength(2);
  }
});
