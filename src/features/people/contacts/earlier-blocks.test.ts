/*
 * Plays out blocks between two friends, a and b, and checks what is left of a's doings on b's
 * devices once things settle. The tests share a pattern: b blocks a on one device, a goes on
 * writing, and time passes on the test clock. Another device of b's is often off or not yet there,
 * so it has to catch up on texts and blocks together. The order of the clock steps matters, since
 * what counts is whether something left before, during or after the block.
 */
import { expect, test } from "vitest";
import { engineOf } from "#test/calls/calls.ts";
import { days, hours, minutes, seconds } from "#test/clock.ts";
import { chatOf, friends, say, storedAt } from "#test/friends.ts";
import { groupChat, makeGroup } from "#test/groups.ts";
import { idOf } from "#test/letters.ts";
import type { Phone } from "#test/phone.ts";
import { blockAudio, blockMessages } from "./blocks.ts";

/** What is there of the other one, with reactions. */
async function heard(by: Phone, from: Phone, gid?: string) {
  // The group's messages come after those of the direct chat, so the expected lists have the
  // direct texts first, whatever the times.
  const inGroup = gid === undefined ? [] : groupChat(by, gid).messages;
  // A reaction stands before its text, so one that got through would show as "👎 hi" where the
  // tests expect "hi".
  return [...(await storedAt(by, from)), ...inGroup].flatMap(({ reaction, system, text }) =>
    system ? [] : [reaction, text].filter(Boolean).join(" "),
  );
}

// The second row has the block outlast a long absence, so that what was held back can't turn up
// merely because it is old by then.
test.each([
  ["ten seconds", seconds(10)],
  ["half a year", days(180)],
])("what somebody did while they were blocked for %s never comes, on any device", async (_, long) => {
  // Before the first block b has got "hello" and "a secret", and a has got "hi". Those are what a
  // later edits, takes back and reacts to.
  const { a, b } = await friends();
  const tablet = await b.another();
  const desktop = await b.another();
  const gid = await makeGroup(b, [a]);
  const hello = await say(a, b, "hello");
  const secret = await say(a, b, "a secret");
  await say(b, a, "hi");
  // A reaction is given to the copy in a's own chat, so that copy is looked up by its text.
  const hi = chatOf(a, b).messages.find(({ text }) => text === "hi") ?? expect.fail("no text");
  await a.clock.skip(minutes(1));
  // The desktop sees neither round as it happens, and gets all of it at once when it starts again.
  await desktop.stop();
  // The second round shows that lifting a block and setting it again keeps both spans apart from
  // the time between them.
  for (const word of ["one", "two"]) {
    await b.app.blocks.setBlocked(idOf(a), true);
    await a.clock.skip(seconds(2));
    await say(a, b, word);
    await a.app.outgoing.sendMessage(groupChat(a, gid), `${word} to all`);
    await a.app.messages.editMessage(chatOf(a, b), hello, word);
    await a.app.messages.react(chatOf(a, b), hi, word === "one" ? "👎" : "🤡");
    // Taking back a text is the one thing here that does count during a block: "a secret" is
    // missing from the lists expected below.
    if (word === "two") await a.app.messages.unsend(chatOf(a, b), secret);
    await engineOf(a).startCall(idOf(b));
    await a.clock.skip(seconds(3));
    await engineOf(a).hangUp();
    await a.clock.skip(seconds(3));
    await a.clock.jump(long);
    await b.app.blocks.setBlocked(idOf(a), false);
    await a.clock.skip(minutes(5));
  }
  // To a the text still looks merely sent, even after the block is over.
  expect(chatOf(a, b).messages.map(({ status, text }) => `${text} ${status}`)).toContain("two sent");
  await desktop.start();
  await a.clock.skip(minutes(5));
  await say(a, b, "hello again");
  await a.clock.skip(minutes(5));
  // "hello" without its edits, "hi" without a reaction and no group texts: that covers each way
  // in. The empty log stands for the two calls.
  for (const device of [b, tablet, desktop]) {
    expect(await heard(device, a, gid)).toEqual(["hello", "hi", "hello again"]);
    expect(device.app.calls.log.entries).toEqual([]);
  }
});

test("a computer that was off follows the timers that somebody set before they were blocked, and none since", async () => {
  const { a, b } = await friends();
  const desktop = await b.another();
  const gid = await makeGroup(a, [b]);
  await a.clock.skip(minutes(1));
  await desktop.stop();
  // Sets the same time in the group and in the direct chat, as a block has to hold for both.
  const setTimers = async (lasts: number) => {
    for (const chat of [groupChat(a, gid), chatOf(a, b)])
      await a.app.disappearing.setDisappearing(chat, lasts);
    await a.clock.skip(minutes(1));
  };
  await setTimers(600);
  await b.app.blocks.setBlocked(idOf(a), true);
  await a.clock.skip(minutes(1));
  await setTimers(60);
  // The block is still on here. The desktop meets the 600 from before it and the 60 from during it
  // in one go, and has to tell them apart.
  await desktop.start();
  await a.clock.skip(minutes(5));
  for (const device of [b, desktop]) {
    const chats = [chatOf(device, a), groupChat(device, gid)];
    expect(chats.map(({ contact }) => device.app.disappearing.chosenFor(contact.id))).toEqual([600, 600]);
  }
});

// Here the wrong state is allowed for a moment: after five seconds both texts are there, and later
// "one" goes. The unread count has to go down with it, to 1.
test("a new computer that gets them before it hears of the block shows them no longer", async () => {
  const { a, b } = await friends();
  await b.app.blocks.setBlocked(idOf(a), true);
  await a.clock.skip(seconds(2));
  await say(a, b, "one");
  await a.clock.skip(seconds(2));
  await b.app.blocks.setBlocked(idOf(a), false);
  await say(a, b, "two");
  const laptop = await b.another();
  await a.clock.skip(seconds(5));
  expect(await heard(laptop, a)).toEqual(["one", "two"]);
  await a.clock.skip(minutes(5));
  expect([await heard(laptop, a), chatOf(laptop, a).unread]).toEqual([["two"], 1]);
});

test("only what was blocked stays away, also from a device that was off", async () => {
  const { a, b } = await friends();
  const desktop = await b.another();
  const gid = await makeGroup(b, [a]);
  await a.clock.skip(minutes(1));
  await desktop.stop();
  const { blocks } = b.app;
  const write = async (word: string) => {
    await say(a, b, word);
    await a.app.outgoing.sendMessage(groupChat(a, gid), `${word} to all`);
    await a.clock.skip(minutes(1));
  };
  // Each word is written under another state: no block, audio only, messages too, and none again.
  // The desktop is off for all four.
  await write("one");
  await blocks.setBlockFlag(idOf(a), blockAudio, true);
  await write("two");
  await blocks.setBlockFlag(idOf(a), blockMessages, true);
  await write("three");
  await blocks.clearAllBlocks(idOf(a));
  await write("four");
  await desktop.start();
  await a.clock.skip(minutes(5));
  // A block on messages keeps "three" out of the direct chat alone. In the group all four words
  // arrive.
  const inGroup = ["one", "two", "three", "four"].map((word) => `${word} to all`);
  for (const device of [b, desktop])
    expect(await heard(device, a, gid)).toEqual(["one", "two", "four", ...inGroup]);
});

test.each([
  ["the friend's is a second behind", { friends: -seconds(0.9), after: seconds(0.5) }],
  ["the friend's is days behind", { friends: -days(3), after: minutes(1) }],
  ["the user's is days ahead", { users: days(3), after: minutes(1) }],
  ["the friend's was set back, and they write without a line", { setBack: hours(5), after: hours(1) }],
])("a text that leaves after the block comes, and stays, whatever the clocks show: %s", async (_, how) => {
  // A row names just the clocks that it moves, and the others stay at 0.
  const { friends: lead = 0, users = 0, setBack = 0, after } = { friends: 0, users: 0, setBack: 0, ...how };
  const { a, b } = await friends();
  const tablet = await b.another();
  Object.assign(a, { clockLead: lead });
  for (const device of [b, tablet]) device.clockLead = users;
  for (const phone of [a, b, tablet]) await phone.restart();
  await a.clock.skip(minutes(5));
  await b.app.blocks.setBlocked(idOf(a), true);
  // The block lasts longer than any of the clocks is off. A text stamped three days early
  // therefore falls inside it by the clock, though it left afterwards.
  await a.clock.jump(days(10));
  await a.clock.skip(minutes(5));
  await b.app.blocks.setBlocked(idOf(a), false);
  await a.clock.skip(after);
  // The clock goes back while the app is stopped and the wire is cut, so a starts without a line
  // to learn the time from. One hour after the block, set back by five, reads as four hours before
  // its end.
  if (setBack) {
    a.wire.cut();
    await a.stop();
    a.clockLead -= setBack;
    await a.start();
  }
  await a.app.messages.editMessage(chatOf(a, b), await say(a, b, "I mis you"), "I miss you");
  a.wire.mend();
  await a.clock.skip(minutes(5));
  // Another change to the blocks, once the text is there, must not sweep it away.
  await b.app.blocks.setBlockFlag(idOf(a), blockAudio, true);
  await a.clock.skip(minutes(1));
  for (const device of [b, tablet]) expect(await heard(device, a)).toEqual(["I miss you"]);
});
