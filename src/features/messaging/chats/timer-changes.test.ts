/*
 * Plays out changes of a chat's disappearing timer while a device is cut off, stopped, blocked or
 * newly restored, and checks which texts are left on every side. A test sets up phones, changes
 * the timer on one of them while another can't hear of it, then brings that one back and moves the
 * clock. The order of these steps is what is tested: a device cut off a step earlier or later
 * would know another timer. The final checks usually come 25 hours later, when a timer of one day
 * has run out.
 */
import { expect, test } from "vitest";
import { importFile } from "#test/backups.ts";
import { hours, minutes, seconds } from "#test/clock.ts";
import { chatOf, friends, say, storedAt } from "#test/friends.ts";
import { chainedTrio, groupChat, sayIn, sendBody, textsAt } from "#test/groups.ts";
import { idOf } from "#test/letters.ts";
import type { Phone } from "#test/phone.ts";

/**
 * In seconds, 24 times 3600, as setDisappearing and ttl take it. The clock is moved with hours(),
 * minutes() and seconds() instead.
 */
const day = 86_400;

/**
 * System lines are left out, so that the counts and lists below are of written texts alone.
 */
const textsWith = async (phone: Phone, other: Phone) =>
  (await storedAt(phone, other)).flatMap(({ system, text }) => (system ? [] : [text]));

test("what is written in a group after its timer was turned off stays at a member whose laptop slept meanwhile", async () => {
  const { a, b, c, gid } = await chainedTrio();
  await a.app.disappearing.setDisappearing(groupChat(a, gid), day);
  await a.clock.skip(minutes(1));
  // By now c has had a minute to hear of the timer of one day, but it misses that it is turned
  // off.
  c.wire.cut();
  await a.clock.skip(minutes(1));
  await a.app.disappearing.setDisappearing(groupChat(a, gid), 0);
  await a.clock.skip(minutes(1));
  const said = ["One", "Two", "Three", "Four", "Five"];
  for (const text of said) await sayIn(b, gid, text);
  await a.clock.jump(minutes(30));
  // Has to come before the wire is mended, since c then gets what it has missed: the change of the
  // timer and five texts.
  a.relay.test.reorder(idOf(c), 6);
  c.wire.mend();
  await a.clock.skip(minutes(5));
  await a.clock.jump(hours(25));
  await a.clock.skip(minutes(5));
  // Only which texts are left counts, not their order. Note that said.sort() sorts the list itself
  // in place.
  for (const phone of [a, b, c]) expect((await textsAt(phone, gid)).sort()).toEqual(said.sort());
});

test("300 texts behind, the user's second computer keeps what was written after the timer was turned off", async () => {
  const { a, atA, b } = await friends();
  const tablet = await a.another();
  await a.app.disappearing.setDisappearing(atA, day);
  await a.clock.skip(minutes(1));
  tablet.wire.cut();
  // The other side turns it off here, while the texts come from the user's own first device, so
  // the tablet has to bring together two senders.
  await b.app.disappearing.setDisappearing(chatOf(b, a), 0);
  await a.clock.skip(minutes(1));
  for (let n = 0; n < 300; n++) await a.app.outgoing.sendMessage(atA, `Text ${n}`);
  await a.clock.skip(minutes(1));
  a.relay.test.reorder(idOf(a), 20);
  tablet.wire.mend();
  await a.clock.skip(minutes(5));
  // Shows that all 300 have arrived before the day is over. Without this, a text lost on the way
  // would look like one that the timer took.
  expect(await textsWith(tablet, b)).toHaveLength(300);
  await a.clock.jump(hours(25));
  await a.clock.skip(minutes(5));
  for (const phone of [a, tablet]) expect(await textsWith(phone, b)).toHaveLength(300);
});

test("back after 40 days, a member keeps what was written in the last month, though the timer was turned off before", async () => {
  const { a, b, c, gid } = await chainedTrio();
  await a.app.disappearing.setDisappearing(groupChat(a, gid), day);
  await a.clock.skip(minutes(1));
  await c.stop();
  await a.app.disappearing.setDisappearing(groupChat(a, gid), 0);
  const said: string[] = [];
  for (let week = 1; week <= 5; week++) {
    // Five rounds of 8 days make the 40. The first text is written on day 8, so it is about 32
    // days old when c starts again.
    await a.clock.jump(hours(24 * 8));
    await a.clock.skip(minutes(1));
    said.push(`Week ${week}`);
    await sayIn(b, gid, `Week ${week}`);
  }
  await c.start();
  await a.clock.skip(minutes(10));
  await a.clock.jump(hours(25));
  await a.clock.skip(minutes(5));
  // The list needs no sorting, as "Week 1" to "Week 5" are in order already. With ten rounds it
  // would: "Week 10" sorts before "Week 2".
  expect((await textsAt(c, gid)).sort()).toEqual(said);
});

test("a timer that waits for the relay's time takes nothing of what follows the next one, which the user's other device has set", async () => {
  const { a, atA, b, atB } = await friends();
  const tablet = await a.another();
  // Held until release() below, so that both changes of the timer and the text are sent while the
  // relay's time is still awaited.
  const release = a.relay.test.holdRequests("/api/health");
  tablet.clockLead = minutes(3);
  await b.app.disappearing.setDisappearing(atB, day);
  await a.clock.skip(seconds(1));
  await a.app.disappearing.setDisappearing(atA, 0);
  await a.clock.skip(seconds(1));
  const mid = `w-1-${a.app.devices.deviceId}`;
  // Goes from a to its own account, as the copy of a text to b, and has no ttl to say how long it
  // lasts.
  await sendBody(a, a, { ss: { to: idOf(b), mid, text: "By an earlier version", sts: a.clock.now() } });
  release();
  await a.clock.skip(seconds(10));
  // Without an entry the value would be undefined, which toBeNull refuses. So this also proves
  // that the tablet has noted the choice.
  expect(tablet.app.book.last("timer", `a:${idOf(b)}`)?.value).toBeNull();
  await a.clock.jump(hours(25));
  await a.clock.skip(minutes(1));
  expect(await textsWith(tablet, b)).toEqual(["By an earlier version"]);
});

test("a text of an earlier version that got the chat's timer is given back when this device hears that it was turned off", async () => {
  const { a, atA, b, atB } = await friends();
  await a.app.disappearing.setDisappearing(atA, day);
  await a.clock.skip(minutes(1));
  // Taken a minute before the two texts and sent only hours after them, as the time at which the
  // timer was turned off.
  const setOff = a.clock.now();
  await a.clock.skip(minutes(1));
  await sendBody(b, a, { mid: "w-1", text: "Stays", sts: a.clock.now() });
  // Unlike the first text, this one brings its own ttl, so it goes after a day whatever is said of
  // the chat's timer.
  await sendBody(b, a, { mid: "w-2", text: "Goes", sts: a.clock.now(), ttl: day });
  await a.clock.jump(hours(2));
  await b.app.controls.queue(atB, { op: "disappear", sec: 0, at: setOff });
  await a.clock.jump(hours(25));
  await a.clock.skip(minutes(1));
  expect(await textsWith(a, b)).toEqual(["Stays"]);
});

test("what was written before the relay had a timer stays with everybody, and a timer that comes late holds until the next one", async () => {
  const { a, b, c, gid } = await chainedTrio();
  const all = [a, b, c];
  a.wire.cut();
  await a.app.disappearing.setDisappearing(groupChat(a, gid), day);
  await a.clock.skip(minutes(1));
  await sayIn(b, gid, "Before anybody could know");
  await a.clock.skip(minutes(1));
  // Cut before a is back, or b would hear of the timer and its next text would not be written in
  // ignorance of it.
  b.wire.cut();
  a.wire.mend();
  await a.clock.skip(minutes(2));
  await b.app.outgoing.sendMessage(groupChat(b, gid), "While it was on");
  await a.clock.skip(minutes(1));
  await a.app.disappearing.setDisappearing(groupChat(a, gid), 0);
  await a.clock.skip(minutes(1));
  a.relay.test.reorder(idOf(b), 2);
  b.wire.mend();
  await a.clock.skip(minutes(2));
  // Both texts are everywhere at first, so that the one missing a day later was taken by the
  // timer.
  for (const phone of all) expect(await textsAt(phone, gid)).toHaveLength(2);
  await a.clock.jump(hours(25));
  await a.clock.skip(minutes(1));
  for (const phone of all) expect(await textsAt(phone, gid)).toEqual(["Before anybody could know"]);
});

test("whoever an admin lets in again after a block hears that the group's timer was turned off meanwhile", async () => {
  const { a, b, c, gid } = await chainedTrio();
  const tablet = await c.another();
  await a.app.disappearing.setDisappearing(groupChat(a, gid), day);
  await a.clock.skip(minutes(1));
  await a.app.blocks.setBlocked(idOf(c), true);
  await a.app.disappearing.setDisappearing(groupChat(a, gid), 0);
  await a.clock.skip(minutes(1));
  await a.app.blocks.setBlocked(idOf(c), false);
  await a.clock.skip(minutes(1));
  await sayIn(c, gid, "Friends again");
  await a.clock.jump(hours(25));
  await a.clock.skip(minutes(1));
  // Had c or its tablet kept the timer of one day, the text would be gone there after these 25
  // hours.
  for (const phone of [a, b, c, tablet]) expect(await textsAt(phone, gid)).toEqual(["Friends again"]);
});

test("whoever is let into a group again hears that its timer was turned off", async () => {
  const { a, b, c, gid } = await chainedTrio();
  const { admin } = a.app.groups;
  await a.app.disappearing.setDisappearing(groupChat(a, gid), day);
  await a.clock.skip(minutes(1));
  await admin.groupRemoveMember(groupChat(a, gid), idOf(c));
  await a.clock.skip(minutes(1));
  await a.app.disappearing.setDisappearing(groupChat(a, gid), 0);
  await a.clock.skip(minutes(1));
  await admin.groupAddMembers(groupChat(a, gid), [idOf(c)]);
  await a.clock.skip(minutes(1));
  // Exactly 0 is asked for: a member who has noted no choice at all, and gives undefined, fails
  // too.
  for (const phone of [a, b, c]) expect(phone.app.disappearing.chosenFor(`g:${gid}`)).toBe(0);
});

// The first number is the timer that c knows when it writes, the second the one set after it was
// cut off. With 7 and 0 the text goes after a week though the timer is off; with 0 and 7 it stays.
test.each([
  [7, 0],
  [0, 7],
])(
  "what somebody writes on five weeks at sea lasts as long there as at all others: %i days, then %i",
  async (known, next) => {
    const { a, b, c, gid } = await chainedTrio();
    const set = async (days: number) => {
      await a.app.disappearing.setDisappearing(groupChat(a, gid), days * day);
      await a.clock.skip(minutes(1));
    };
    await set(known);
    c.wire.cut();
    await set(next);
    await c.app.outgoing.sendMessage(groupChat(c, gid), "Land!");
    // These 21 days and the 14 below are the five weeks. The timer is changed twice more in them,
    // and c hears of neither until its wire is mended.
    await a.clock.jump(hours(24 * 21));
    await set(1);
    await a.clock.jump(hours(24 * 14));
    await set(0);
    c.wire.mend();
    await a.clock.skip(minutes(10));
    await a.clock.jump(hours(24 * 6));
    await a.clock.skip(minutes(1));
    // Written over five weeks ago, yet still there 6 days after it could be sent: the week doesn't
    // run out while the text waits at c.
    for (const phone of [a, b, c]) expect(await textsAt(phone, gid)).toEqual(["Land!"]);
    await a.clock.jump(hours(24 * 2));
    await a.clock.skip(minutes(1));
    // Now 8 days have passed since c was back, so a timer of 7 days has run out. What c knew
    // decides, not what was set later.
    for (const phone of [a, b, c]) expect(await textsAt(phone, gid)).toEqual(known > 0 ? [] : ["Land!"]);
  },
);

/** Ways to miss something that a friend does. Each gives the device on which the user is back. */
const missing: Readonly<
  Record<string, (b: Phone, friend: string, work: () => Promise<void>) => Promise<Phone>>
> = {
  "six weeks away": async (b, _, work) => {
    // Stopped before the friend does anything, so that b can learn of it only after its start.
    await b.stop();
    await work();
    for (let week = 0; week < 6; week++) {
      await b.clock.jump(hours(24 * 7));
      await b.clock.skip(minutes(1));
    }
    await b.start();
    return b;
  },
  "a block": async (b, friend, work) => {
    await b.app.blocks.setBlocked(friend, true);
    await work();
    await b.app.blocks.setBlocked(friend, false);
    return b;
  },
  "a backup on a new computer": async (b, _, work) => {
    // Written before work(), so what the new computer imports still has the timer on. The words,
    // too, are read before b stops.
    const path = await b.app.backups.archives.exportBackupToFile();
    const newer = await b.beside();
    const words = b.app.onboarding.recoveryPhrase.join(" ");
    await b.stop();
    await work();
    expect(await newer.app.recovery.restoreFromPhrase(words)).toBeUndefined();
    newer.app.onboarding.completeOnboarding();
    await importFile(newer, path);
    return newer;
  },
};

// Each way is tried twice, without and with a restart, which makes six cases. The tuples are const
// so that each argument keeps its own type.
test.each(
  Object.entries(missing).flatMap(([what, miss]) => [
    [what, miss, false] as const,
    [`${what} and a restart`, miss, true] as const,
  ]),
)(
  "after %s, what somebody writes lasts as long there as at a friend who has turned the timer off, and hasn't told them again yet",
  async (_, miss, isRestarted) => {
    const { a, atA, b } = await friends();
    const friend = idOf(a);
    await a.app.disappearing.setDisappearing(atA, day);
    await a.clock.skip(minutes(1));
    const back = await miss(b, friend, async () => {
      await a.app.disappearing.setDisappearing(atA, 0);
      await a.clock.skip(minutes(1));
      // The friend is gone before the user is back and can't tell the choice again until a starts
      // below.
      await a.stop();
    });
    if (isRestarted) {
      await back.clock.skip(minutes(5));
      // What the device has learned in these five minutes has to outlast the restart.
      await back.restart();
    }
    const chat = back.app.conversations.byAccount(friend) ?? expect.fail("there is no chat");
    await back.app.outgoing.sendMessage(chat, "I am back");
    await back.clock.skip(minutes(10));
    await back.clock.jump(hours(3));
    await a.start();
    await a.clock.skip(minutes(10));
    expect(await textsWith(a, back)).toEqual(["I am back"]);
    await a.clock.jump(hours(25));
    await a.clock.skip(minutes(1));
    // Compares the two sides with each other, not with a fixed list: the text may stay or go, but
    // alike on both.
    expect(await textsWith(back, a)).toEqual(await textsWith(a, back));
  },
);

test("what is written without a connection goes by the timer that a friend sets meanwhile, also on the day of their unblocking", async () => {
  const { a, atA, b } = await friends();
  const friend = idOf(a);
  await b.app.blocks.setBlocked(friend, true);
  await b.app.blocks.setBlocked(friend, false);
  await b.clock.skip(hours(1));
  // From here b can't hear of the timer of one hour, and writes its text without knowing it.
  b.wire.refuse();
  await a.app.disappearing.setDisappearing(atA, 3600);
  await a.clock.skip(minutes(1));
  await b.app.outgoing.sendMessage(chatOf(b, a), "One");
  b.wire.mend();
  await b.clock.skip(minutes(5));
  expect(await textsWith(a, b)).toEqual(["One"]);
  await b.clock.skip(hours(2));
  // Gone at b as well, although the timer was set while b had no connection.
  for (const texts of [await textsWith(a, b), await textsWith(b, a)]) expect(texts).toEqual([]);
});

test("a timer takes nothing away that was there before, although the relay's clock has fallen hours behind since", async () => {
  const { a, atA, b } = await friends();
  await say(a, b, "One");
  await say(b, a, "Two");
  // With the relay 2 hours behind, a timer set 5 minutes after the texts seems set 1 hour and 55
  // minutes before them. Going by that time alone, it would take both.
  a.relay.test.clockLead = hours(-2);
  await a.clock.skip(minutes(5));
  await a.app.disappearing.setDisappearing(atA, day);
  await a.clock.skip(minutes(1));
  await a.clock.jump(hours(25));
  await a.clock.skip(minutes(1));
  for (const texts of [await textsWith(a, b), await textsWith(b, a)]) expect(texts).toHaveLength(2);
});
