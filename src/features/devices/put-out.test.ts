import { expect, test } from "vitest";
import { usualPlan } from "#features/backup/schedule/backup-plan.ts";
import { backsUpToFolder, importFile } from "#test/backups.ts";
import { pickUp, ring } from "#test/calls/calls.ts";
import { hours, minutes } from "#test/clock.ts";
import { friends, say, storedAt } from "#test/friends.ts";
import { idOf } from "#test/letters.ts";
import { type Phone, phones } from "#test/phone.ts";
// The clock can't see it being loaded by the first run.
import "#features/backup/places/destination-for.ts";

const [pin, second, third] = ["314159", "271828", "161803"] as const;
const sealedOtherwise = expect.stringContaining("made with different 12 words");

async function remove(by: Phone, device: Phone): Promise<void> {
  expect(await by.app.devices.revokeDevice(device.app.devices.deviceId ?? "")).toBeUndefined();
  await by.clock.skip(minutes(1));
}

/** An account whose first device may decide about the others at once, and which all have typed its PIN. */
async function withOthers(count: number) {
  const { a, b: friend } = await friends();
  const others = [];
  for (let made = 0; made < count; made++) others.push(await a.another());
  expect(await a.app.accountPin.setVelmuraPin(pin)).toBeUndefined();
  for (const { app } of others) expect(await app.accountPin.confirmVelmuraPin(pin)).toBeUndefined();
  await a.clock.skip(minutes(1));
  return { a, friend, others: others as [Phone, Phone, Phone] };
}

test("what is backed up after a removal or a new PIN opens on no removed device, and all of it on a new one", {
  timeout: 120_000,
}, async () => {
  const { a, friend, others } = await withOthers(3);
  const [first, next, last] = others;
  const backUp = async (by: Phone) => (await by.app.backups.archives.exportBackupToFile()) ?? "";
  await say(friend, a, "before");
  const files = [await backUp(a)];
  await remove(a, first);
  await say(friend, a, "between");
  files.push(await backUp(a));
  expect(await importFile(first, files[1])).toEqual(sealedOtherwise);
  await remove(a, next);
  await say(friend, a, "after");
  files.push(await backUp(last));
  // It knows the PIN that was in force, and could have asked for the share with that.
  const known = await a.app.secureStore.pinShare.read();
  expect(await a.app.accountPin.setVelmuraPin(second)).toBeUndefined();
  expect(await a.app.secureStore.pinShare.read()).not.toBe(known);
  files.push(await backUp(a));
  for (const file of files.slice(2)) expect(await importFile(next, file)).toEqual(sealedOtherwise);

  const fresh = await a.beside();
  fresh.app.accountPin.pinAsker = async () => ({ pin: second });
  const words = a.app.onboarding.recoveryPhrase.join(" ");
  expect(await fresh.app.recovery.restoreFromPhrase(words)).toBeUndefined();
  fresh.app.onboarding.completeOnboarding();
  for (const file of files) expect(await importFile(fresh, file)).toEqual(expect.any(Number));
  expect((await storedAt(fresh, friend)).map(({ text }) => text)).toEqual(["before", "between", "after"]);
});

test("whoever stays on the account during a removal isn't asked for the PIN, and their next backup is a whole one", async () => {
  const { a, others } = await withOthers(2);
  const [removed, tablet] = others;
  const destination = await backsUpToFolder(tablet);
  expect(await tablet.app.backups.run.backupNow()).toBe(true);
  const before = await removed.app.secureStore.pinShare.read();
  await remove(a, removed);
  const { accountPin, secureStore } = tablet.app;
  expect([accountPin.pinSetupDue, accountPin.shareOutdated]).toEqual([false, false]);
  expect(await secureStore.pinShare.read()).toBe(await a.app.secureStore.pinShare.read());
  expect(await secureStore.pinShare.read()).not.toBe(before);
  expect(await tablet.app.backups.restore.backupsIn(destination)).toHaveLength(2);
});

test("a stolen computer on which the PIN was typed erases itself, however often that has changed since", async () => {
  const { a, others } = await withOthers(1);
  const [stolen] = others;
  await stolen.stop();
  expect(await a.app.lost.reportOtherDevicesLost()).toMatchObject({ devices: 1, lane: "fast" });
  for (const next of [second, third]) expect(await a.app.accountPin.setVelmuraPin(next)).toBeUndefined();
  await a.clock.jump(hours(7 * 24));
  await stolen.start();
  await stolen.clock.skip(minutes(5));
  expect([stolen.program.lostRun.lostPhase, stolen.app.identity]).toEqual(["erased", undefined]);
});

test("a removed computer makes no scheduled backups until it has joined again", async () => {
  const { a, others } = await withOthers(1);
  const [old] = others;
  await old.app.backups.offer.answer(false);
  await backsUpToFolder(old);
  await old.app.backups.schedule.setBackupPlan({ ...usualPlan, freq: "weekly" });
  await old.clock.skip(minutes(5));
  const runs = () => old.log.filter((line) => line.includes("[backup] place_ok")).length;
  const before = runs();
  expect(before).toBeGreaterThan(0);
  await remove(a, old);
  await old.clock.jump(hours(8 * 24));
  await old.clock.skip(hours(2));
  await old.closeWindow();
  await old.clock.jump(hours(8 * 24));
  await old.clock.skip(hours(2));
  expect(runs()).toBe(before);

  await old.restart();
  old.app.accountPin.pinAsker = async () => ({ pin });
  await old.clock.settle();
  expect(await old.app.devices.joinAgain()).toBeUndefined();
  await old.clock.skip(hours(2));
  expect(runs()).toBeGreaterThan(before);
});

test("a computer that is removed during a call leaves it", async () => {
  const { a, b: friend } = await friends();
  const old = await a.another();
  await old.app.contacts.addContact("", "", idOf(friend));
  await ring(old, friend, false);
  await pickUp(friend);
  expect(old.app.calls.engine.phase).toBe("active");
  await remove(a, old);
  expect([old.app.calls.live, friend.app.calls.live]).toEqual([undefined, undefined]);
});

test.each(["removed", "lost"])(
  "a device that is %s makes no digits for the website any more",
  async (how) => {
    const { a, others } = await withOthers(2);
    const [old, tablet] = others;
    expect(await a.app.website.turnOnWebSignIn(pin)).toBeUndefined();
    await a.clock.skip(minutes(1));
    const digits = (await old.app.website.webSignInCode(a.app.connection.toldByRelay)) ?? "";
    expect(digits).toHaveLength(6);
    if (how === "removed") await remove(a, old);
    else await a.app.lost.reportOtherDevicesLost();
    await a.clock.skip(minutes(1));
    expect([a.app.website.webSignInOn, a.relay.website.keyOf(idOf(a))]).toEqual([false, undefined]);
    if (how === "removed")
      expect([tablet.app.website.webSignInOn, tablet.app.website.webKeyHere]).toEqual([false, false]);
  },
);

test("a new account gets its first message at once, also when something else connects while it is being registered", async () => {
  const [friend, newcomer] = await phones(2);
  await friend.register();
  const { test } = newcomer.relay;
  const release = test.holdRequests("/api/register");
  const starting = newcomer.app.onboarding.quickStart();
  await newcomer.clock.settle();
  // The window was hidden and comes back, and is quicker.
  const releaseSecond = test.holdRequests("/api/register");
  const connecting = newcomer.app.connection.connectChannel();
  await newcomer.clock.settle();
  // Its device is registered only once the other sign-in has ended.
  test.answer("/api/devices", 503, {}, { times: 6 });
  releaseSecond();
  await newcomer.clock.settle();
  release();
  await newcomer.clock.skip(minutes(1));
  await Promise.all([starting, connecting]);
  await friend.app.contacts.addContact("", "", idOf(newcomer));
  await say(friend, newcomer, "welcome");
  expect((await storedAt(newcomer, friend)).map(({ text }) => text)).toEqual(["welcome"]);
});
