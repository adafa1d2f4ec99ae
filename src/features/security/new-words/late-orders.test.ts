/*
 * Checks which orders a device obeys that was locked while its account moved to new words twice.
 * leftBehind() builds that state, and each test then gives one order from the up-to-date device: a
 * loss report, Not me, or deleting the account everywhere. The order has to work although the
 * receiver only knows keys from two moves ago, while a proof made with those old words must no
 * longer erase the current device.
 */
import { expect, test } from "vitest";
import { hours, minutes } from "#test/clock.ts";
import { type Phone, phones } from "#test/phone.ts";

const pin = "246813";

/** A device that was locked during two moves of its account to new words, beside the one that has made them. */
async function leftBehind(): Promise<{ a: Phone; stolen: Phone; oldProof: string }> {
  const [a] = await phones(1, { registered: true });
  const stolen = await a.another();
  expect(await a.app.accountPin.setVelmuraPin(pin)).toBeUndefined();
  // Read before the moves, as it is made from the words of that moment.
  const oldProof = (await a.app.lost.lostProof()) ?? "";
  await a.clock.jump(hours(73));
  await a.app.devices.refreshDevices();
  await stolen.app.appLock.setAppPin(pin);
  await stolen.app.appLock.setAppLockEnabled(true);
  // Locked before the first move, so that it takes part in neither.
  await stolen.app.appLock.lockNow();
  for (let moves = 0; moves < 2; moves++) {
    const { newWords } = a.app;
    expect(await newWords.requestRotation(newWords.newWordsForRotation(), pin)).toBeUndefined();
    await a.clock.jump(hours(24.1));
    await a.clock.skip(minutes(2));
  }
  return { a, stolen, oldProof };
}

test("a stolen computer that was locked during two moves erases itself, and old words erase nothing", async () => {
  const { a, stolen, oldProof } = await leftBehind();
  const targets = [a.app.devices.deviceId ?? ""];
  // Aimed at a itself, once with the old proof alone and once with it listed as a former one too.
  for (const flag of [
    { targets, proof: oldProof },
    { targets, proof: oldProof, former: [oldProof] },
  ])
    a.relay.online.emit(a.app.relayAccountId ?? "", "lost:flag", flag);
  await a.clock.settle();
  expect(a.program.lostRun.lostPhase).toBe("none");
  expect(await a.app.lost.reportOtherDevicesLost()).toMatchObject({ devices: 1 });
  await a.clock.skip(minutes(30));
  expect(stolen.program.lostRun.lostPhase).toBe("erased");
});

test("a stolen computer that has missed a move is erased by Not me as well", async () => {
  const { a, stolen } = await leftBehind();
  const id = stolen.app.devices.deviceId ?? "";
  expect(await a.app.accountPin.notMe(id, pin, "975318")).toBeUndefined();
  await a.clock.skip(minutes(30));
  expect(stolen.program.lostRun.lostPhase).toBe("erased");
});

test("a device that has missed a move goes with its account when that is deleted everywhere", async () => {
  const { a, stolen } = await leftBehind();
  expect(await a.app.accounts.deleteAccountEverywhere({ pin })).toBeUndefined();
  // The result isn't checked. What counts is that the words are gone in the end.
  await stolen.app.appLock.tryUnlockWithPin(pin);
  await a.clock.skip(minutes(5));
  expect(await stolen.app.secureStore.mnemonic.read()).toBeUndefined();
});
