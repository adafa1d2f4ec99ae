/*
 * Checks how two accounts' devices recover when one can no longer open what the other sends. The
 * first table drives rekeyStep alone; the other tests run whole phones against a test relay, and
 * break things by forgetting sessions, dropping or holding what the relay carries, or making one
 * decryption fail. Repair waits on timers, so a test skips the clock past the pauses before it
 * looks at what the receiving phone has stored. What counts is that lost messages, edits and
 * withdrawals arrive in the end.
 */
import { expect, test } from "vitest";
import { hours, minutes, seconds } from "#test/clock.ts";
import { chatOf, friends, say, storedAt } from "#test/friends.ts";
import { idOf } from "#test/letters.ts";
import { rekeyStep } from "./device-session-repair.ts";
import { sessionAddress } from "./session-address.ts";

// The rows sit on the edges of the limits, which are strict: a session made 6 seconds ago and a
// question asked 20 seconds ago no longer wait, while 19 seconds still do. At five tries, 9
// minutes gives back_off once; maybeRekey then stores six, so the same 9 minutes gives a silent
// wait until 10 have passed.
test.each([
  ["wait", { madeAgo: seconds(3), askedAgo: minutes(60), tries: 0 }],
  ["ask", { madeAgo: seconds(6), askedAgo: seconds(20), tries: 0 }],
  ["wait", { madeAgo: minutes(1), askedAgo: seconds(19), tries: 1 }],
  ["ask_and_restart", { madeAgo: minutes(1), askedAgo: seconds(20), tries: 1 }],
  ["ask_and_restart", { madeAgo: minutes(1), askedAgo: seconds(20), tries: 4 }],
  ["back_off", { madeAgo: minutes(1), askedAgo: minutes(9), tries: 5 }],
  ["wait", { madeAgo: minutes(1), askedAgo: minutes(9), tries: 6 }],
  ["ask_and_restart", { madeAgo: minutes(1), askedAgo: minutes(10), tries: 6 }],
] as const)("%s %j", (step, state) => {
  expect(rekeyStep(state)).toBe(step);
});

test("what a device can't open any more comes again in a new session", async () => {
  const { a, b, atA, atB } = await friends();
  const write = async (text: string) => {
    a.app.outgoing.sendMessage(atA, text);
    await a.clock.skip(seconds(30));
  };
  // The keys are copied before the loop, so neither it nor the returned list depends on what
  // forget does to the map.
  const loseSessions = async () => {
    const { sessions } = b.app;
    const addresses = [...sessions.liveSessions.keys()];
    for (const address of addresses) await sessions.forget(address);
    return addresses;
  };
  const heard = () => b.app.conversations.byId(atB.contact.id)?.messages.map(({ text }) => text);
  // By the second one they know each other's devices.
  await write("one");
  await write("two");
  expect((await loseSessions()).some((address) => address.includes("|"))).toBe(true);
  await write("three");
  expect(heard()).toEqual(["one", "two", "three"]);
  // One question was enough: the first try only asks, and once something opens, failSince is
  // cleared, so the timer of #insist finds nothing to ask about.
  expect(b.log.filter((line) => line.includes("rekey_sent"))).toHaveLength(1);

  // After a few minutes nothing goes again by itself, unless the device begins anew or asks.
  await loseSessions();
  await b.stop();
  await write("four");
  await a.clock.skip(minutes(5));
  await b.start();
  await a.clock.skip(minutes(1));
  expect(heard()).toEqual(["one", "two", "three", "four"]);

  a.relay.test.drop(idOf(b), 4);
  await write("five");
  await a.clock.skip(minutes(5));
  // The dropped message never reaches b, so no envelope fails there and nothing calls maybeRekey
  // by itself. The test has to ask in its place.
  await b.app.sessions.maybeRekey(idOf(a), a.app.devices.deviceId ?? "");
  await a.clock.skip(minutes(1));
  expect(heard()).toEqual(["one", "two", "three", "four", "five"]);

  // So does what the user asks of their friend, and that they no longer do.
  for (const on of [true, false]) {
    await loseSessions();
    await a.app.protection.setProtectByHand(chatOf(a, b), on);
    // The restart comes before b's repair, so the withdrawal can only be repeated from what
    // outlives a's running app.
    if (!on) await a.restart();
    await a.clock.skip(minutes(3));
    expect(b.app.protection.isProtectedByPeer(idOf(a))).toBe(on);
  }
});

test("what was changed and taken back while a device couldn't read holds there too, the latter also after its sender's end", async () => {
  const { a, b } = await friends();
  const texts = async () => (await storedAt(b, a)).map(({ reaction = "", text }) => text + reaction);
  // The order matters: b loses its sessions before the change is sent, and is stopped so that it
  // can't ask at once. The end step runs after the long wait but before b is back, so a sender
  // restarted there answers the repair without its earlier memory.
  const whileUnread = async (change: () => Promise<unknown>, end = async () => {}) => {
    await a.clock.skip(minutes(3));
    for (const address of [...b.app.sessions.liveSessions.keys()]) await b.app.sessions.forget(address);
    await b.stop();
    await change();
    await a.clock.skip(minutes(5));
    await end();
    await b.start();
    await a.clock.skip(minutes(2));
  };
  const { messages, disappearing } = a.app;
  const first = await say(a, b, "secret");
  const second = await say(a, b, "wrods");
  const third = await say(a, b, "nice");
  const chat = chatOf(a, b);
  await whileUnread(async () => {
    await messages.unsend(chat, first);
    await messages.editMessage(chat, second, "words");
    await messages.react(chat, third, "👍");
    await disappearing.setDisappearing(chat, 3600);
  });
  expect(await texts()).toEqual([
    "words",
    "nice👍",
    expect.stringContaining("disappearing messages to 1 hour"),
  ]);
  await whileUnread(
    () => messages.unsend(chat, second),
    () => a.restart(),
  );
  // The slice leaves out the notice about disappearing messages, which is still the last entry.
  expect((await texts()).slice(0, -1)).toEqual(["nice👍"]);
});

test("a second repair doesn't cost what is on its way in the session that both have used", async () => {
  const { a, b, atB } = await friends();
  await say(a, b, "hello");
  const oops = await say(b, a, "oops");
  await say(a, b, "what?");
  await a.clock.skip(minutes(1));
  const releases = [a, b].map((phone) => a.relay.test.hold(idOf(phone)));
  await b.app.messages.unsend(atB, oops);
  await a.clock.settle();
  // Restarts for one address are let through once in 15 seconds, so 16 seconds lets the second one
  // really replace the session again. By then b's withdrawal, still held, was written two sessions
  // ago.
  for (const _ of [1, 2]) {
    await a.app.sessions.reinitDevice(idOf(b), b.app.devices.deviceId ?? "");
    await a.clock.skip(seconds(16));
  }
  for (const release of releases) await release();
  await a.clock.skip(minutes(1));
  expect((await storedAt(a, b)).map(({ text }) => text)).toEqual(["hello", "what?"]);
});

test("a device also gets what it couldn't open in a session that was just made, though another device has had that", async () => {
  const { a, b } = await friends();
  const c = await b.another();
  // By the second one they know each other's devices.
  for (const text of ["1", "2"]) {
    await say(a, b, text);
    await a.clock.skip(seconds(30));
  }
  const { sessions } = c.app;
  const { ratchetDecrypt } = sessions;
  // Marking the session as just made puts its age under 6 seconds, so the failure of "3" takes the
  // path through #askLater instead of asking at once.
  sessions.noteMade(sessionAddress(idOf(a), a.app.devices.deviceId));
  sessions.ratchetDecrypt = async () => {
    // The real method is put back during the first call, so only one envelope fails and "4" opens
    // normally.
    sessions.ratchetDecrypt = ratchetDecrypt;
    return { why: "failed" };
  };
  await say(a, b, "3");
  await say(a, b, "4");
  const texts = async () => (await storedAt(c, a)).map(({ text }) => text).sort();
  expect(await texts()).toEqual(["1", "2", "4"]);
  // Opening "4" cleared failSince, but #unasked still holds the time of the failure. After 20
  // seconds it is restored and sent as since, which brings "3" back.
  await a.clock.skip(minutes(1));
  expect(await texts()).toEqual(["1", "2", "3", "4"]);
});

test("an upgrade right after a repair doesn't cost what is on its way in the session before", async () => {
  const { a, b, atB } = await friends();
  await say(a, b, "hello");
  const oops = await say(b, a, "oops");
  await a.clock.skip(minutes(1));
  const peer = idOf(b);
  const device = b.app.devices.deviceId ?? "";
  const release = a.relay.test.hold(idOf(a));
  await b.app.messages.unsend(atB, oops);
  await a.clock.settle();
  // The repair comes before the device has said that it can have certified sessions.
  const { x3v2Devs } = a.app.rows;
  // While the set lacks b's device, the repair makes a session that isn't certified. Listing the
  // device afterwards lets the next message upgrade, so the session is replaced twice while b's
  // withdrawal is held.
  x3v2Devs.set(peer, new Set(["another"]));
  await a.app.sessions.reinitDevice(peer, device);
  x3v2Devs.set(peer, new Set([device]));
  await say(a, b, "and now?");
  await release();
  await a.clock.skip(minutes(1));
  expect((await storedAt(a, b)).map(({ text }) => text)).toEqual(["hello", "and now?"]);
  await say(a, b, "certified");
  // Shows that the upgrade did take place; without it the test would have covered only the repair.
  expect(a.app.sessions.liveSessions.get(`${peer}|${device}`)?.x3dhVersion).toBe(2);
});

test("a clock that is set back holds up neither a repair nor what was lost", async () => {
  const { a, b } = await friends();
  for (const phone of [a, b]) phone.clockLead = hours(24);
  await say(a, b, "hello");
  await say(b, a, "hi");
  await a.clock.skip(minutes(1));
  a.relay.test.drop(idOf(b));
  await say(a, b, "lost");
  // Pauses are measured with clock.steady(). Against a wall clock set back by 24 hours, the time
  // since an earlier mark would be negative, thus under every limit, and rekeyStep would say wait
  // for a day.
  for (const phone of [a, b]) phone.clockLead = 0;
  for (const address of [...b.app.sessions.liveSessions.keys()])
    if (address.startsWith(idOf(a))) await b.app.sessions.forget(address);
  await say(a, b, "not opened");
  await a.clock.skip(minutes(5));
  const texts = (await storedAt(b, a)).map(({ text }) => text);
  expect(texts.sort()).toEqual(["hello", "hi", "lost", "not opened"]);
});
