/*
 * Checks that a device and the relay end up with the same PIN when a change is disturbed by a lost
 * answer, a full disk, a kill, a missing connection or a newer change. The tests start from an
 * account with a PIN, cause the disturbance through the relay, disk or wire of the test phone, and
 * then let time pass or refresh. The outcome is mostly judged by expectPin, which asks both sides.
 * The last tests cover devices on which a new PIN may count for the lock alone.
 */
import { expect, test } from "vitest";
import { hours, minutes, seconds } from "#test/clock.ts";
import { linkedTo } from "#test/linked.ts";
import { type Phone, phones } from "#test/phone.ts";
import { Place } from "#ui/over/place.ts";
import { tellSaved } from "./pin-setup.ts";

const [first, second, third] = ["314159", "271828", "161803"] as const;

async function withPin(): Promise<Phone> {
  const [phone] = await phones(1, { registered: true });
  expect(await phone.app.accountPin.setVelmuraPin(first)).toBeUndefined();
  return phone;
}

async function signIn(device: Phone, pin: string, account: Phone): Promise<string | undefined> {
  // Gives the PIN when asked without a message. A message means that the question comes with a
  // complaint, and then the asker gives up, so a wrong PIN ends the sign-in instead of being
  // offered for ever.
  device.app.accountPin.pinAsker = async ({ message }) => (message ? undefined : { pin });
  return device.app.recovery.restoreFromPhrase(account.app.onboarding.recoveryPhrase.join(" "));
}

/** It opens Velmura there, and signs a new device in. */
async function expectPin(phone: Phone, pin: string): Promise<void> {
  // Both checks are needed. If the phone had taken second while the relay still held first, the
  // lock would open with second, but the new device could not sign in with it.
  expect(await phone.app.appLock.verifyAppPin(pin)).toBe(true);
  expect(await signIn(await phone.beside(), pin, phone)).toBeUndefined();
}

// Each row gets the phone and the change that is already under way, and brings the phone back to a
// state in which the change can be completed.
test.each<[string, (phone: Phone, changing: Promise<unknown>) => Promise<void>]>([
  [
    "whose answers are lost",
    async (phone, changing) => {
      // One answer is already withheld by the test itself, so this takes away a second one as
      // well. The refresh at the end has to settle what the relay holds.
      phone.relay.test.withholdReply("/api/pin");
      await phone.clock.skip(seconds(40));
      expect(await changing).toBeUndefined();
      await phone.app.accountPin.refreshAccountControl("resume");
    },
  ],
  [
    "for which the disk has no more room once the relay has it",
    async (phone, changing) => {
      // These seconds let the request reach the relay before the disk fills. Filled earlier, the
      // disk would stop the change before it was sent, which is another test's case.
      await phone.clock.skip(seconds(5));
      phone.disk.fill();
      await phone.clock.skip(seconds(20));
      expect(await changing).toBeUndefined();
      await phone.kill();
      phone.disk.free();
      await phone.start();
    },
  ],
  [
    "that is cut off by a kill",
    async (phone) => {
      // The running change is not awaited here, since the kill may leave it without an end.
      await phone.clock.skip(seconds(5));
      await phone.kill();
      await phone.start();
    },
  ],
])("a change of the PIN %s leaves one PIN", async (_, overtake) => {
  const a = await withPin();
  a.relay.test.withholdReply("/api/pin");
  await overtake(a, a.app.accountPin.setVelmuraPin(second));
  await a.clock.skip(seconds(10));
  // The relay has taken second in all three cases, so going back to first would leave two
  // different PINs.
  await expectPin(a, second);
});

test("nothing is sent that the disk can't keep, and a refusal leaves the old PIN", async () => {
  const a = await withPin();
  // The disk is full before the change starts, so it has to fail on the phone with a reason the
  // user can act on.
  a.disk.fill();
  expect((await a.app.accountPin.setVelmuraPin(second))?.text).toContain("The disk is full.");
  a.disk.free();
  a.relay.test.answer("/api/pin", 500, { error: "failed" }, { times: 1 });
  expect((await a.app.accountPin.setVelmuraPin(second))?.text).toContain("could not keep your PIN");
  // A PIN left over from either failed attempt would be taken up again after the restart. That
  // first still works on both sides shows that none was.
  await a.restart();
  await expectPin(a, first);
});

test("what a gateway says in the relay's place is no refusal, and 'Not me' isn't sent on a full disk", async () => {
  const a = await withPin();
  const b = await a.beside();
  await signIn(b, first, a);
  await b.clock.settle();
  // A 502 doesn't tell whether the relay has taken the PIN, so the change counts as made and is
  // settled later. The 500 in the test above is a refusal and brings the old PIN back.
  for (const _ of ["once", "again"]) a.relay.test.withholdReply("/api/pin", 502);
  expect(await a.app.accountPin.setVelmuraPin(second)).toBeUndefined();
  await a.app.accountPin.refreshAccountControl("resume");
  const { deviceId = "" } = b.app.devices;
  a.disk.fill();
  expect(await a.app.accountPin.notMe(deviceId, second, third)).toContain("The disk is full.");
  a.disk.free();
  // The same doubt for "Not me": after a 504 the call reports no error, and third has to be the
  // PIN on both sides.
  a.relay.test.withholdReply("/api/security/not-me", 504);
  expect(await a.app.accountPin.notMe(deviceId, second, third)).toBeUndefined();
  await expectPin(a, third);
});

test("a device without the words asks for a PIN that was changed while it was off", async () => {
  const a = await withPin();
  const b = await linkedTo(a);
  await b.app.accountPin.refreshAccountControl("resume");
  await b.app.accountPin.confirmVelmuraPin(first);
  await b.restart();
  await b.clock.settle();
  // Shows that first stays confirmed over a restart. The question further down is thus caused by
  // the change and not by the restart.
  expect(b.app.accountPin.pinSetupDue).toBe(false);
  await b.stop();
  // Two changes while the device is off: it has to ask for the latest PIN, and second never
  // matters to it.
  for (const pin of [second, third]) await a.app.accountPin.setVelmuraPin(pin);
  await b.start();
  await b.clock.skip(seconds(10));
  expect(b.app.accountPin.pinSetupDue).toBe(true);
  expect(await b.app.accountPin.confirmVelmuraPin(third)).toBeUndefined();
  expect(await b.app.appLock.verifyAppPin(third)).toBe(true);
});

test("somebody who forgot the PIN gets in without a connection, and the new one reaches the account later", async () => {
  const a = await withPin();
  const { appLock, onboarding } = a.app;
  const words = onboarding.recoveryPhrase.join(" ");
  await appLock.setAppLockEnabled(true);
  a.wire.cut();
  await a.restart();
  // Taken from the phone again after the restart, instead of going on with the objects from before
  // it.
  const { accountPin, snacks } = a.app;
  expect(await a.app.appLock.tryUnlockWithPhrase(words)).toBe(true);
  a.app.appLock.requirePinChange();
  expect(await accountPin.setVelmuraPin(second)).toBeUndefined();
  // The new PIN is accepted without a connection: the duty to change it is over, the change waits
  // for the relay, and no message disturbs the user.
  expect([accountPin.pinMustChange, accountPin.pinWaits, snacks.shown]).toEqual([false, true, undefined]);
  a.wire.mend();
  await a.clock.skip(minutes(3));
  expect(accountPin.pinWaits).toBe(false);
  await expectPin(a, second);
});

test("a change that waits doesn't take the place of a newer PIN", { timeout: 60_000 }, async () => {
  const a = await withPin();
  const b = await a.beside();
  await signIn(b, first, a);
  await b.clock.settle();
  const c = await linkedTo(a);
  await c.app.accountPin.refreshAccountControl("resume");
  expect(await c.app.accountPin.confirmVelmuraPin(first)).toBeUndefined();
  for (const { app } of [b, c]) {
    expect(await app.accountPin.setVelmuraPin(second)).toBeUndefined();
    // On both devices the change to second is accepted but has yet to take effect for the account,
    // which leaves room for a newer one.
    expect(app.accountPin.pinWaits).toBe(true);
  }
  // Lets b answer when it is asked for the PIN that the account now has. Device c gets no such
  // answer and has to show the question.
  b.app.accountPin.pinAsker = async () => ({ pin: third });
  expect(await a.app.accountPin.setVelmuraPin(third)).toBeUndefined();
  await a.clock.skip(minutes(1));
  expect(await b.app.appLock.verifyAppPin(third)).toBe(true);

  await a.clock.jump(hours(73));
  // By now the waiting changes could go through. Sending second at this point would undo third,
  // which was set after it.
  for (const { app } of [b, c]) await app.accountPin.refreshAccountControl("resume");
  await a.clock.settle();
  expect(c.app.accountPin.pinSetupDue).toBe(true);
  expect(await c.app.accountPin.confirmVelmuraPin(third)).toBeUndefined();
  await expectPin(a, third);
});

test("where the account's PIN isn't known, a forgotten one is replaced for the lock alone until the relay answers", async () => {
  const a = await withPin();
  // As after a PIN that another device has changed.
  await a.app.secureStore.pinVerifier.remove();
  a.wire.cut();
  await a.restart();
  const { accountPin, appLock } = a.app;
  appLock.requirePinChange();
  expect(await accountPin.setVelmuraPin(second)).toBeUndefined();
  expect([accountPin.pinMustChange, await appLock.verifyAppPin(second)]).toEqual([false, true]);
  a.wire.mend();
  await a.clock.skip(minutes(3));
  expect(accountPin.pinSetupDue).toBe(true);
  // The account has kept first all along. Once it is confirmed, it opens the lock too, in place of
  // second.
  expect(await accountPin.confirmVelmuraPin(first)).toBeUndefined();
  await expectPin(a, first);
});

test("a forgotten PIN is replaced for the lock also on a device that was removed, or that a move to new words has left behind", {
  timeout: 60_000,
}, async () => {
  const [a] = await phones(1, { registered: true });
  const removed = await a.another();
  const leftBehind = await a.another();
  expect(await a.app.accountPin.setVelmuraPin(first)).toBeUndefined();
  expect(await leftBehind.app.accountPin.confirmVelmuraPin(first)).toBeUndefined();
  await a.clock.jump(hours(73));
  const { devices, newWords } = a.app;
  await devices.refreshDevices();
  expect(await devices.revokeDevice(removed.app.devices.deviceId ?? "")).toBeUndefined();
  expect(await newWords.requestRotation(newWords.newWordsForRotation(), first)).toBeUndefined();
  // The phone that asked for the new words is off while the time runs out, and the other devices
  // find out by themselves what has become of them.
  await a.stop();
  await a.clock.jump(hours(24.1));
  await a.clock.skip(minutes(2));
  expect([removed.app.connection.turnedAway, leftBehind.app.newWords.keysOutdated]).toEqual([
    "device_removed",
    true,
  ]);
  // Neither device can change the account's PIN any more. Without a PIN for the lock alone, its
  // user would be stuck at the demand for a new one.
  for (const { app } of [removed, leftBehind]) {
    app.appLock.requirePinChange();
    expect(await app.accountPin.setVelmuraPin(second)).toBeUndefined();
    expect([app.accountPin.pinMustChange, await app.appLock.verifyAppPin(second)]).toEqual([false, true]);
    tellSaved(new Place(app), false);
    expect(app.snacks.shown?.message).toBe("Saved.");
  }
});
