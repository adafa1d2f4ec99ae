/*
 * Runs moves between simulated phones with a clock that the tests turn themselves. Nearly all of
 * them link a second device to an old one and then wait until the old one's list of missing parts
 * shrinks from chats and words to words alone, and in some to nothing. In between they lose
 * answers, kill, lock or cut off a device, or end the move. What they check is mostly the record
 * that each side keeps in Move, and the messages that are stored in the end.
 */
import { expect, test } from "vitest";
import type { Message } from "#records/message.ts";
import { hours, minutes } from "#test/clock.ts";
import { chatOf, friends, say, storedAt } from "#test/friends.ts";
import { makeGroup, sayIn, textsAt } from "#test/groups.ts";
import { linkedTo, scan } from "#test/linked.ts";
import { noise } from "#test/media.ts";
import type { Phone } from "#test/phone.ts";
import { chatsLine } from "./move-texts.ts";

const moveOf = ({ app }: Phone) => app.linking.move;

test("each year a new computer takes over all that the last one had, and that one goes", {
  timeout: 120_000,
}, async () => {
  const { a, b: friend } = await friends();
  const gid = await makeGroup(a, [friend]);
  const words = a.app.onboarding.recoveryPhrase.join(" ");
  // Sorting leaves only the question which texts are there, and how often, not in which order a
  // device keeps them.
  const textsOf = (messages: Message[]) => messages.map(({ text }) => text).sort();
  let old = a;
  for (const year of [1, 2]) {
    await say(old, friend, `${year}, to the friend`);
    await say(friend, old, `${year}, from the friend`);
    await sayIn(friend, gid, `${year}, in the group`);
    await old.clock.skip(minutes(20));
    // They hear of the new one only when the old one has gone.
    if (year === 1) await friend.kill();
    const device = await linkedTo(old, { forMove: true });
    // The missing parts keep their fixed order, so they read "chats,words" at first. Exactly
    // "words" means that the chats have arrived and nothing else has.
    await old.app.until(() => moveOf(old).missing.join() === "words");
    expect([old, device].map((phone) => phone.app.linking.transfer.invite)).toEqual([undefined, undefined]);
    expect(await device.app.devices.takeWords(words)).toBeUndefined();
    // The new device reports what it has in a signal, and the old one copies that into its own
    // record. That takes a while, so the old one must not be deleted before its list is empty.
    await old.app.until(() => moveOf(old).missing.length === 0);
    await old.app.devices.refreshDevices();
    expect(await old.app.devices.wordsAreElsewhere()).toBe(true);
    await old.app.accounts.deleteIdentity();
    if (year === 1) await friend.start();
    // Twelve jumps of 30 days make 360 days. The two minutes after each let the device do what has
    // become due.
    for (let month = 0; month < 12; month++) {
      await device.clock.jump(hours(30 * 24));
      await device.clock.skip(minutes(2));
    }
    expect(textsOf(await storedAt(device, friend))).toEqual(textsOf(await storedAt(friend, device)));
    expect(await textsAt(device, gid)).toEqual(await textsAt(friend, gid));
    // In the second round this device is the old one, so it has to pass on what it got by a move
    // itself, besides what came later.
    old = device;
  }
  // One text in each direction for each of two years makes four. The texts in the group are
  // compared separately.
  expect(await storedAt(old, friend)).toHaveLength(4);
});

test("a new computer that is exchanged after two days hands the account on", async () => {
  const { a: old } = await friends();
  const words = old.app.onboarding.recoveryPhrase.join(" ");
  let last = old;
  // The same words serve both rounds, as they belong to the account and not to a device. Each
  // round deletes the device before, so in the end only the last one can hold the account.
  for (const _ of ["bought", "exchanged"]) {
    const device = await linkedTo(last, { forMove: true });
    expect(await device.app.devices.takeWords(words)).toBeUndefined();
    await last.app.until(() => moveOf(last).missing.length === 0);
    await last.app.accounts.deleteIdentity();
    await device.clock.jump(hours(48));
    await device.clock.skip(minutes(2));
    last = device;
  }
  expect(last.app.connection.channelJoined).toBe(true);
});

// The new device is off when the move ends, and can learn of it in two ways. The old one sends it
// the end with no time limit, if it knows the device already. Otherwise the new one speaks up when
// it joins, and the old one, which has no such move now, answers that it is over.
test("a move that is stopped on one device is over on the other, also when that was off, and a link is none", async () => {
  const { a: old } = await friends();
  const device = await linkedTo(old, { forMove: true });
  await device.kill();
  await moveOf(old).end();
  await device.start();
  await device.app.until(() => moveOf(device).current === undefined);
  // A plain link hands over no move, so the new device keeps no record, and the old one never
  // began one.
  const linked = await linkedTo(old);
  expect([old, linked].map((phone) => moveOf(phone).current)).toEqual([undefined, undefined]);
});

// The old device writes down its move before it sends the invitation, so the new one may answer
// while the old one still waits for the relay. Here the first one or two replies to it are
// withheld.
test.each([1, 2])("a move begins although %i answers to the old device are lost", async (times) => {
  const { a: old } = await friends();
  const device = await old.beside();
  const { newDevice } = device.app.linking;
  const code = await newDevice.beginDeviceLink();
  for (let n = 0; n < times; n++) old.relay.test.withholdReply("POST /api/provision");
  // Not awaited yet: the scan can't finish without its answer, and the new device has to poll in
  // the meantime.
  const scanned = scan(old, code, true);
  await old.clock.settle();
  expect(await newDevice.pollDeviceLink()).toBe(true);
  await old.clock.skip(minutes(1));
  expect(await scanned).toBeUndefined();
  await old.app.until(() => moveOf(old).missing.join() === "words");
});

test("a device that goes away before it has said who it is still gets everything", async () => {
  const { a: old } = await friends();
  const device = await old.beside();
  const { app } = device;
  await scan(old, await app.linking.newDevice.beginDeviceLink(), true);
  // The kill may break this off halfway, so nobody waits for it, and its failure is swallowed.
  // Otherwise the rejection would go unhandled and fail the run.
  void app.linking.newDevice.pollDeviceLink().catch(() => {});
  await app.until(() => app.identity !== undefined);
  await device.kill();
  await device.start();
  await old.clock.skip(minutes(1));
  expect(moveOf(old).missing).toEqual(["words"]);
});

test("the old device knows after a restart too that it couldn't read all of its chats", async () => {
  const { a: old, b: friend } = await friends();
  const chat = chatOf(old, friend);
  // The small file comes first, and its stored copy is removed below, so that one message can't be
  // packed whole. The large one is there to be sent while the wire is cut.
  for (const size of [1000, 4_000_000])
    await old.app.media.sending.sendFile(chat, noise(size), "image/x-raw", `${size}.raw`);
  await old.clock.skip(minutes(20));
  await old.app.program.platform.files.remove(chat.messages[0]?.mediaPath ?? "");
  const device = await old.beside();
  const { newDevice, transfer } = device.app.linking;
  await scan(old, await newDevice.beginDeviceLink(), true);
  await newDevice.pollDeviceLink();
  await device.app.until(() => transfer.engine?.phase === "transferring");
  // The new device can't say yet that all of it has come.
  old.wire.cut();
  // The chats still get across with the wire cut, but the new device's report of them doesn't. So
  // the old device is done with sending and yet counts the chats as missing.
  await old.app.until(() => old.app.linking.transfer.engine?.phase === "done");
  // After the kill, only the stored record can still tell that something couldn't be read. The
  // line about the chats shows this once they no longer count as missing.
  await old.kill();
  old.wire.mend();
  await old.start();
  await old.app.until(() => moveOf(old).missing.join() === "words");
  expect(chatsLine(old.app)).toContain("can’t be read");
});

// The record still says that both parts arrived. But on the old device a part also counts as
// missing once the other device is gone from the account, so the list goes from empty back to
// both.
test("the old device may not go once the new one was removed, whatever that has got", async () => {
  const { a: old } = await friends();
  const device = await linkedTo(old, { forMove: true });
  await device.app.devices.takeWords(old.app.onboarding.recoveryPhrase.join(" "));
  await old.app.until(() => moveOf(old).missing.length === 0);
  expect(await old.app.devices.revokeDevice(device.app.devices.deviceId ?? "")).toBeUndefined();
  expect(moveOf(old).missing).toEqual(["chats", "words"]);
});

/**
 * Ways to disturb a phone in the middle of a transfer. Each one also brings it back, so that
 * whatever happens afterwards is the move going on by itself.
 */
const breaks = {
  async kill(phone: Phone) {
    phone.rtc.connection.close();
    await phone.kill();
    await phone.start();
  },
  async lock({ app, clock }: Phone) {
    await app.appLock.close();
    await clock.skip(minutes(5));
    await app.appLock.unlock();
  },
  // Cutting the wire alone wouldn't stop the chats, as the test with the unreadable file shows. So
  // the direct connection is closed as well.
  async cut({ clock, rtc, wire }: Phone) {
    wire.cut();
    rtc.connection.close();
    await clock.skip(minutes(5));
    wire.mend();
  },
};

test.each([
  ["kill", "old"],
  ["kill", "new"],
  ["lock", "old"],
  ["lock", "new"],
  ["cut", "old"],
  ["cut", "new"],
] as const)("a move goes on by itself after a %s of the %s device", { timeout: 60_000 }, async (how, who) => {
  const { a: old, b: friend } = await friends();
  await old.app.media.sending.sendFile(chatOf(old, friend), noise(4_000_000), "image/x-raw", "ship.raw");
  await old.clock.skip(minutes(20));
  const device = await old.beside();
  const { newDevice, transfer } = device.app.linking;
  expect(await scan(old, await newDevice.beginDeviceLink(), true)).toBeUndefined();
  await newDevice.pollDeviceLink();
  // The break has to fall into the transfer itself. Any earlier, it would test the linking
  // instead.
  await device.app.until(() => transfer.engine?.phase === "transferring");
  await breaks[how](who === "old" ? old : device);
  // The new device asks again when it rejoins, or one minute after a failed transfer, and then
  // after two minutes more. Three minutes leave room for that.
  await old.clock.skip(minutes(3));
  // Each side works this out from its own record, so both together show that the report arrived
  // too.
  expect([moveOf(old).missing, moveOf(device).missing]).toEqual([["words"], ["words"]]);
  expect(await storedAt(device, friend)).toHaveLength(1);
});
