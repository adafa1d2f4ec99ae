/*
 * Follows a device from presenting itself to the relay until its channel is joined: which
 * certificate it shows, what it tries after a refusal, and how it waits for the account to let it
 * in. The first tests read the relay's answers from the phone's own log, and so depend on that log
 * being emptied before the device registers again. The later ones mostly begin with a newcomer
 * that is already held at the door.
 */
import { expect, test } from "vitest";
import { layersOf } from "#app/window/layer-rules.ts";
import { asObject } from "#core/json.ts";
import { deviceCertMsg } from "#crypto/devices/device-cert.ts";
import type { PresentedDevice } from "#net/api/device-calls.ts";
import { hours, minutes, seconds } from "#test/clock.ts";
import { type Phone, phones } from "#test/phone.ts";

/** What the relay answered each time the device presented itself. */
function registrations({ log }: Phone): number[] {
  // A line that doesn't match gives an empty list and drops out. One with `"/api/devices","s":422`
  // gives 422, and the quote after the path keeps longer paths from counting.
  return log
    .flatMap((line) => /\[http\] post .*"\/api\/devices","s":(\d+)/.exec(line)?.[1] ?? [])
    .map(Number);
}

async function again(phone: Phone): Promise<void> {
  // Emptied in place, so that the registration made during setup isn't counted with the new one.
  phone.log.length = 0;
  await phone.app.devices.registerAgain();
}

test("the last device with the words keeps them, and registers as their holder at once", async () => {
  const [a] = await phones(1, { registered: true });
  const { relay, secureStore } = a.app;
  // With this stage stored the first certificate says "linked". The relay refuses it, `present`
  // removes the stage and the stored certificate, and the second one says "holder".
  await secureStore.shedStage.save("{}");
  // Taken before it is replaced, or `listenedTo` would end up calling itself.
  const { registerDevice } = relay;
  const roles: unknown[] = [];
  const listenedTo = (device: PresentedDevice) => {
    roles.push(deviceCertMsg.parseCert(String(asObject(device.cert)?.msg))?.role);
    return registerDevice(device);
  };
  Object.assign(relay, { registerDevice: listenedTo });
  await again(a);
  expect([registrations(a), roles]).toEqual([
    [422, 200],
    ["linked", "holder"],
  ]);
  expect(await secureStore.shedStage.read()).toBeUndefined();
  expect(a.app.devices.ownDevices).toMatchObject([{ role: "holder" }]);
});

test.each([
  ["cert_sig", [422, 200], true],
  ["bad_signature", [422, 200], true],
  ["cert_required", [422], false],
])("after %s it tries without a certificate where that can help", async (error, answers, known) => {
  // Only "cert_required" is thrown on by `present`, since leaving the certificate out can't answer
  // it: one 422 and no record. After the other two a second call without one gets 200.
  const [a] = await phones(1, { registered: true });
  a.relay.test.answer("/api/devices", 422, { error }, { times: 1 });
  await again(a);
  expect(registrations(a)).toEqual(answers);
  expect(a.app.devices.deviceRecordKnown).toBe(known);
});

test("a device that has to be let in waits, and connects once it is", async () => {
  const [a] = await phones(1, { registered: true });
  await a.app.relay.setDeviceApproval(true);
  const b = await a.another();
  expect(b.app.devices.approvalRequest).toMatchObject({ device_id: b.app.devices.deviceId });
  expect(b.app.connection.channelJoined).toBe(false);

  // The request is in a's list only after a refresh.
  await a.app.devices.refreshDevices();
  const [request] = a.app.devices.deviceRequests;
  await a.app.relay.answerDeviceRequest(request?.request ?? "", true);
  await a.clock.skip(seconds(31));
  expect(b.app.devices.approvalRequest).toBeUndefined();
  expect(b.app.connection.channelJoined).toBe(true);
  expect(b.log.filter((line) => line.includes("[device] approved"))).toHaveLength(1);
});

const [pin, newPin] = ["314159", "271828"] as const;

/** An account that lets devices in, and one that waits for it. */
async function atTheDoor(): Promise<[owner: Phone, newcomer: Phone]> {
  const [a] = await phones(1, { registered: true });
  await a.app.accountPin.setVelmuraPin(pin);
  await a.clock.jump(hours(73));
  expect(await a.app.devices.setDeviceApproval(true)).toBeUndefined();
  const b = await a.beside();
  b.app.accountPin.pinAsker = async () => ({ pin });
  await b.app.recovery.restoreFromPhrase(a.app.onboarding.recoveryPhrase.join(" "));
  b.app.onboarding.completeOnboarding();
  await b.clock.skip(minutes(2));
  // Makes sure that the newcomer really waits, so that no test passes with a phone that was never
  // held.
  expect(layersOf(b.app)).toContain("held");
  return [a, b];
}

test("a device that waits while the PIN changes is asked for the new one, and comes in", async () => {
  const [a, b] = await atTheDoor();
  // The first answer stands for a user who turns away, the second for one who types the new PIN.
  // `asked` is both the count and the index.
  const replies = [undefined, { pin: newPin }];
  let asked = 0;
  b.app.accountPin.pinAsker = async () => replies[asked++];
  await a.app.accountPin.setVelmuraPin(newPin);
  await a.app.devices.refreshDevices();
  const [request] = a.app.devices.deviceRequests;
  expect(await a.app.devices.answerDeviceRequest(request?.request ?? "", true)).toBeUndefined();
  await b.clock.skip(minutes(3));
  // Whoever turns away is left alone until they ask.
  expect([asked, b.app.devices.approvalRequest === undefined]).toEqual([1, false]);
  await b.app.devices.checkApprovalNow();
  await b.clock.skip(seconds(10));
  expect([asked, b.app.devices.approvalRequest, b.app.connection.channelJoined]).toEqual([
    2,
    undefined,
    true,
  ]);
});

test("a device that waits while the account moves to new words learns that it has the old ones", async () => {
  const [a, b] = await atTheDoor();
  const { newWords } = a.app;
  expect(await newWords.requestRotation(newWords.newWordsForRotation(), pin)).toBeUndefined();
  // The move is requested first, and more than a day goes by before b is expected to have heard of
  // it. Nothing is done on b meanwhile.
  await a.clock.jump(hours(24.1));
  await a.clock.skip(minutes(3));
  expect([b.app.devices.approvalRequest, b.app.connection.relayErrorText]).toEqual([
    undefined,
    expect.stringContaining("moved to new recovery words"),
  ]);
});

test("behind the lock nobody waits to be let in", async () => {
  const [, b] = await atTheDoor();
  const { appLock, devices } = b.app;
  await appLock.setAppLockEnabled(true);
  // Keeps the check under way while the app locks. It must not be awaited before `release`, since
  // its answer is held back until then.
  const release = b.relay.test.holdRequests("/api/devices");
  const checking = devices.checkApprovalNow();
  await appLock.lockNow();
  release();
  await checking;
  await b.clock.settle();
  expect(layersOf(b.app)).not.toContain("held");
  expect(await appLock.tryUnlockWithPin(pin)).toBe(true);
  await b.clock.skip(seconds(10));
  // The lock only hid the wait: once unlocked, the phone is held as before.
  expect(layersOf(b.app)).toContain("held");
});
