/*
 * Runs the app lock on simulated phones with a clock, disk and relay connection that the tests
 * control. They check that a locked app holds no identity, chats or sessions, that messages on
 * their way at that moment are neither lost nor doubled, and how wrong PINs are counted across
 * restarts, full disks and other ways in. Time moves only when a test moves it, so anything that
 * waits for a delay has to be started first and awaited after the clock has been moved.
 */
import { expect, test } from "vitest";
import { layersOf } from "#app/window/layer-rules.ts";
import { hours, minutes, seconds } from "#test/clock.ts";
import { chatOf, friends, say } from "#test/friends.ts";
import { type Phone, phones } from "#test/phone.ts";

const pin = "314159";
const wrong = "271828";

/**
 * The PIN comes first: without one, turning the lock on has no effect, as a test below shows.
 */
async function turnOn({ app }: Phone): Promise<void> {
  await app.appLock.setAppPin(pin);
  await app.appLock.setAppLockEnabled(true);
}

/** Nothing can be read or sent, whatever is asked for. */
async function expectClosed({ app }: Phone): Promise<void> {
  // Tries to connect on purpose, so the checks below show that the lock withstands it and not just
  // that nobody asked.
  await app.connection.connectChannel();
  const { appLock, conversations, messageStore, relayChannel, sessions } = app;
  expect([appLock.locked, relayChannel, conversations.all]).toEqual([true, undefined, []]);
  expect([await messageStore.walHealth(), sessions.liveSessions.size]).toEqual([undefined, 0]);
}

test("what comes while it is locked lies in its chat once, however it is opened", async () => {
  const { a, b, atA, atB } = await friends();
  await turnOn(b);
  const sent: string[] = [];
  const write = async (text: string) => {
    a.app.outgoing.sendMessage(atA, text);
    await a.clock.settle();
    sent.push(text);
  };
  await write("before");
  // Two rounds: one stays in the running app, the other restarts it while locked. The texts are
  // the count so far, "1" and then "2", so each differs from the others and a double or a gap
  // shows in the final list.
  for (const goOn of [async () => {}, () => b.restart()]) {
    await b.app.appLock.lockNow();
    expect(b.app.identity).toBeUndefined();
    await write(`${sent.length}`);
    await goOn();
    await expectClosed(b);

    // Emptied so that the count below covers this opening alone.
    b.log.length = 0;
    const { appLock, conversations, connection, requests } = b.app;
    // Three ways in at the same moment, one with spaces around the PIN. All have to succeed, yet
    // the log may show a single opening.
    const opened = [appLock.tryUnlockWithPin(pin), appLock.tryUnlockWithPin(` ${pin} `), appLock.unlock()];
    expect(await Promise.all(opened)).toEqual([true, true, true]);
    await a.clock.settle();
    expect(b.log.filter((line) => line.includes("store_path"))).toHaveLength(1);
    expect([appLock.pinFailures, connection.channelJoined, requests.requestIds.size]).toEqual([0, true, 0]);
    expect(conversations.byId(atB.contact.id)?.messages.map(({ text }) => text)).toEqual(sent);
  }
});

test.for(["the lock", "the end"])(
  "what was written just before %s still leaves, without its card",
  async (what) => {
    const { a, b, atA, atB } = await friends();
    await turnOn(a);
    // A promise that doesn't settle: the card's page is still being fetched when the lock or the
    // end comes, so the message has to leave without it.
    const page = new Promise<undefined>(() => {});
    a.program.linkPreviewFetcher.fetch = () => page;
    await a.app.linkCards.sendMessageWithCard(atA, "https://velmura.invalid");
    await a.app.outgoing.sendMessage(atA, "next");
    await (what === "the lock" ? a.app.appLock.lockNow() : a.stop());
    await b.clock.settle();
    expect(atB.messages.map(({ text }) => text)).toEqual(["https://velmura.invalid", "next"]);
  },
);

test("a relay that doesn't answer delays the lock by a second, in which the window is covered and nothing comes in", async () => {
  const { a, b, atB } = await friends();
  await turnOn(a);
  a.wire.swallow();
  await say(a, b, "late");
  // Not awaited yet, because the lock waits for the relay until the clock has moved on by a
  // second. Until then the cover is up while the store is still open.
  const locking = a.app.appLock.lockNow();
  await a.clock.settle();
  expect(layersOf(a.app)).toContain("lock");
  expect(a.app.storeBoot.isOpen).toBe(true);
  await a.clock.skip(seconds(1));
  await locking;
  await expectClosed(a);
  a.wire.mend();
  // The message arrived during the wait, yet it isn't in the chat. It comes in after the unlock,
  // once the connection works again.
  expect(atB.messages).toEqual([]);
  await a.app.appLock.unlock();
  await a.clock.skip(minutes(1));
  expect(atB.messages).toMatchObject([{ text: "late" }]);
});

test("wrong PINs still count after a new start when the disk is full", async () => {
  const [phone] = await phones(1, { registered: true });
  await turnOn(phone);
  await phone.app.messageStore.keepRoom();
  await phone.app.appLock.lockNow();
  phone.disk.fill();
  // Three wrong tries are what starts the wait, so the restart must find all of them even though
  // the disk had no room.
  for (let tries = 0; tries < 3; tries++) await phone.app.appLock.tryUnlockWithPin(wrong);
  await phone.restart();
  expect(phone.app.appLock.pinLockoutRemainingMs).toBeGreaterThan(0);
});

test("wrong PINs make it wait, wrong words don't, and whoever was let in otherwise has made no mistake", async () => {
  const [phone] = await phones(1, { registered: true });
  const { accountPin, appLock, onboarding, storeBoot } = phone.app;
  // No PIN has been set at this point, so the switch stays off and `lockNow` locks nothing.
  await appLock.setAppLockEnabled(true);
  await appLock.lockNow();
  expect([appLock.appLockEnabled, appLock.locked]).toEqual([false, false]);
  // Upper case and line breaks between the words, to show that neither matters when they are typed
  // in.
  const words = onboarding.recoveryPhrase.join("\n  ").toUpperCase();

  await turnOn(phone);
  await appLock.lockNow();
  // The fourth try is the right PIN and is still refused, because the wait has begun. It isn't
  // counted either: the failures stay at 3.
  for (const typed of [wrong, wrong, wrong, pin]) expect(await appLock.tryUnlockWithPin(typed)).toBe(false);
  expect([appLock.pinFailures, appLock.pinLockoutRemainingMs]).toEqual([3, minutes(30)]);
  expect(await appLock.tryUnlockWithPhrase("legal winner thank year")).toBe(false);
  expect(await appLock.tryUnlockWithPhrase(words)).toBe(true);
  expect([appLock.pinFailures, appLock.pinLockoutRemainingMs]).toEqual([0, 0]);

  await appLock.lockNow();
  // The wrong PIN reports true because the other way in has opened the app meanwhile. The check
  // for 0 failures further down covers this try as well.
  expect(await Promise.all([appLock.tryUnlockWithPin(wrong), appLock.unlock()])).toEqual([true, true]);
  await appLock.lockNow();
  const { dbKeyFor } = storeBoot;
  // With no key to be had, the right PIN can't open the store. That returns false but must not
  // count as a wrong try.
  storeBoot.dbKeyFor = async () => undefined;
  expect(await appLock.tryUnlockWithPin(pin)).toBe(false);
  storeBoot.dbKeyFor = dbKeyFor;
  // Left running on purpose: a lock that follows right behind an unlock has to win.
  appLock.unlock();
  await appLock.lockNow();
  await expectClosed(phone);
  expect(appLock.pinFailures).toBe(0);
  expect(await appLock.tryUnlockWithPin(pin)).toBe(true);

  // Exactly seven days is still in time, and one millisecond more makes the PIN due.
  await phone.clock.jump(hours(7 * 24));
  expect(await appLock.pinDueThisWeek()).toBe(false);
  await phone.clock.jump(1);
  expect(await appLock.pinDueThisWeek()).toBe(true);
  appLock.requirePinChange();
  expect(accountPin.pinMustChange).toBe(true);
  // The demand for a new PIN has to outlast a restart, and so does the lock.
  await phone.restart();
  expect([phone.app.accountPin.pinMustChange, phone.app.appLock.locked]).toEqual([true, true]);
});

test("the right PIN opens it on a full disk too, and the user reads why nothing can be kept", async () => {
  const [phone] = await phones(1, { registered: true });
  const { appLock, conversations, snacks } = phone.app;
  await turnOn(phone);
  await appLock.lockNow();
  phone.disk.fill();
  expect(await appLock.tryUnlockWithPin(pin)).toBe(true);
  expect(conversations.all.length).toBeGreaterThan(0);
  expect(JSON.stringify(snacks.shown)).toContain("The disk is full");
});

test("a chat that was read right before the lock stays read", async () => {
  const { a, b, atB } = await friends();
  await turnOn(b);
  const { status } = await say(a, b, "hello");
  expect([status, atB.unread]).toEqual(["sent", 1]);
  // The lock follows before the read mark can be relied on to have left. It has to survive on this
  // side and still reach the sender after the unlock.
  b.app.readMarks.markRead(atB);
  await b.app.appLock.lockNow();
  await b.app.appLock.unlock();
  await b.clock.skip(seconds(10));
  expect(chatOf(b, a).unread).toBe(0);
  expect(chatOf(a, b).messages).toMatchObject([{ status: "read" }]);
});
