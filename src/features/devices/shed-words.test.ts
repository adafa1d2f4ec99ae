/*
 * Checks when a linked device gives up the account's words and when it has to keep them. Giving up
 * takes two steps: after the devices have listed each other anew the linked one logs "shed_ready",
 * and the words are gone after a later start. The tests step in between the two, by deleting the
 * other holder or changing the words, and see what the start makes of it. The last one asks
 * `wordsAreElsewhere` online, offline and after a removal.
 */
import { expect, test } from "vitest";
import { hours, minutes, seconds } from "#test/clock.ts";
import { friends, say, storedAt } from "#test/friends.ts";
import { linkedTo as neverHadWords } from "#test/linked.ts";
import { type Phone, phones } from "#test/phone.ts";

/** A further device that was linked, and was given the words. */
async function linkedTo(holder: Phone): Promise<Phone> {
  // `another` alone doesn't mark the device as linked, so the mark is saved by hand, and the
  // restart lets the app come up with it.
  const linked = await holder.another();
  await linked.app.secureStore.linkedDevice.save(true);
  await linked.restart();
  await linked.clock.skip(seconds(5));
  return linked;
}

/**
 * The holder goes first, so that the linked device fetches the list after the holder has
 * refreshed.
 */
async function listAnew(holder: Phone, linked: Phone): Promise<void> {
  for (const { app, clock } of [holder, linked]) {
    await app.devices.refreshDevices();
    await clock.skip(seconds(5));
  }
}

test("a linked device gives up the words, and keeps its history and its place in the account", async () => {
  const { a, b } = await friends();
  const linked = await linkedTo(a);
  await listAnew(a, linked);
  await say(b, a, "before");
  await linked.restart();
  await linked.clock.skip(seconds(5));
  const { devices, secureStore } = linked.app;
  expect([devices.linkedWithoutWords, await secureStore.mnemonic.read()]).toEqual([true, undefined]);
  await say(b, a, "after");
  expect((await storedAt(linked, b)).map(({ text }) => text)).toEqual(["before", "after"]);
  expect(a.app.devices.linkedWithoutWords).toBe(false);
  // Without an argument the question is about the asking device itself: the holder is now alone
  // with the words, while the linked device can rely on the holder.
  expect(await a.app.devices.wordsAreElsewhere()).toBe(false);
  expect(await linked.app.devices.wordsAreElsewhere()).toBe(true);
});

test("the last device that has the words keeps them, though it was about to give them up", async () => {
  const { a } = await friends();
  const linked = await linkedTo(a);
  await listAnew(a, linked);
  // Makes sure that the first step was reached; otherwise the words would be kept for the wrong
  // reason.
  expect(linked.log.join()).toContain("shed_ready");
  await linked.kill();
  // Takes away the other holder while the linked device is down. At its next start it must look
  // again instead of acting on what it had settled before.
  await a.app.accounts.deleteIdentity();
  await linked.start();
  await linked.clock.skip(seconds(5));
  expect(await linked.app.secureStore.mnemonic.read()).toBeDefined();
});

test("a device that was about to give up its words keeps those to which it moves the account", async () => {
  const { a } = await friends();
  const linked = await linkedTo(a);
  const pin = "246813";
  expect(await a.app.accountPin.setVelmuraPin(pin)).toBeUndefined();
  linked.app.accountPin.pinAsker = async () => ({ pin });
  await a.clock.jump(hours(73));
  await listAnew(a, linked);
  expect(linked.log.join()).toContain("shed_ready");
  const { newWords } = linked.app;
  const words = newWords.newWordsForRotation();
  expect(await newWords.requestRotation(words, pin)).toBeUndefined();
  await a.clock.jump(hours(24.1));
  await a.clock.skip(minutes(2));
  await linked.restart();
  await linked.clock.skip(minutes(2));
  // What was ready to be given up were the old words. The restart must leave the new ones alone.
  expect(linked.app.onboarding.recoveryPhrase).toEqual(words);
  expect(a.app.connection.relayStatus).toBe("registered");
});

test("whoever is about to take a device away learns whether its account keeps its words, as far as that can be told", async () => {
  const [a] = await phones(1, { registered: true });
  await a.clock.settle();
  // Leaves the wire cut, so whoever calls this has to mend it before going on.
  const offline = async () => {
    a.wire.cut();
    await a.restart();
    return a.app.devices.wordsAreElsewhere();
  };
  expect([await a.app.devices.wordsAreElsewhere(), await offline()]).toEqual([false, false]);
  a.wire.mend();
  await a.restart();
  const linked = await neverHadWords(a);
  const id = a.app.devices.deviceId;
  const { devices } = linked.app;
  // With an id the question is about that device. The linked one never had the words, so taking it
  // away loses nothing.
  expect([
    await a.app.devices.wordsAreElsewhere(devices.deviceId),
    await devices.wordsAreElsewhere(),
  ]).toEqual([true, true]);
  expect([await a.app.devices.wordsAreElsewhere(), await devices.wordsAreElsewhere(id)]).toEqual([
    false,
    false,
  ]);
  // With a second device in the account the answer hangs on more than this one knows offline, so
  // it is undefined, not false as when it was alone.
  expect(await offline()).toBeUndefined();

  // From then on the old one is offered to be erased.
  a.wire.mend();
  await a.restart();
  await a.clock.jump(hours(73));
  expect(await devices.revokeDevice(id ?? "")).toBeUndefined();
  await a.restart();
  await a.clock.skip(minutes(1));
  expect([a.app.connection.turnedAway, await a.app.devices.wordsAreElsewhere()]).toEqual([
    "device_removed",
    undefined,
  ]);
});
