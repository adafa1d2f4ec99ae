import { expect, test } from "vitest";
import { minutes } from "#test/clock.ts";
import { chatOf, friends, say, storedAt } from "#test/friends.ts";
import { linkedTo, scan } from "#test/linked.ts";
import { noise } from "#test/media.ts";
import type { Phone } from "#test/phone.ts";

const moveOf = ({ app }: Phone) => app.linking.move;
const textsAt = async (phone: Phone, friend: Phone) =>
  (await storedAt(phone, friend)).map(({ text }) => text);

test("the chats follow the account by themselves, and the old device waits for the words", async () => {
  const { a: old, b: friend } = await friends();
  await say(friend, old, "long ago");
  await old.clock.skip(minutes(20));
  const device = await linkedTo(old, { forMove: true });
  await device.app.until(() => moveOf(device).missing.join() === "words");
  await old.app.until(() => moveOf(old).missing.join() === "words");
  expect(await textsAt(device, friend)).toEqual(["long ago"]);
  expect(old.app.linking.transfer.invite).toBeUndefined();

  expect(await device.app.devices.takeWords(old.app.onboarding.recoveryPhrase.join(" "))).toBeUndefined();
  await old.app.until(() => moveOf(old).missing.length === 0);
  await old.app.devices.refreshDevices();
  expect(await old.app.devices.wordsAreElsewhere()).toBe(true);
});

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
  await device.app.until(() => transfer.engine?.phase === "transferring");
  await breaks[how](who === "old" ? old : device);
  await old.clock.skip(minutes(3));
  expect([moveOf(old).missing, moveOf(device).missing]).toEqual([["words"], ["words"]]);
  expect(await storedAt(device, friend)).toHaveLength(1);
});
