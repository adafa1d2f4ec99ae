/*
 * Plays reports of lost devices through on simulated phones with a relay between them: which
 * device is erased and when, what backup it leaves, and how a report is held or cancelled.
 * Typically one device of an account reports another, the test's clock is moved on, and
 * `expectErased` looks at what is left. The order of the steps is the scenario: whether a device
 * is locked, stopped, cut off or without a window before the report decides by which way it can
 * hear of it.
 */
import { readdir } from "node:fs/promises";
import { expect, test } from "vitest";
import { firstScreenOf } from "#app/start-up/first-screen.ts";
import { layersOf } from "#app/window/layer-rules.ts";
import { newMessage } from "#records/message.ts";
import { backsUpToFolder, importFile, shareDownloads } from "#test/backups.ts";
import { hours, minutes, seconds } from "#test/clock.ts";
import { friends, say, storedAt } from "#test/friends.ts";
import { idOf } from "#test/letters.ts";
import { type Phone, phones } from "#test/phone.ts";
import { serveNobody } from "#test/servers/server.ts";
import { UserHome } from "#test/user-home.ts";
// The clock can't see it being loaded by the first last backup.
import "#features/backup/places/destination-for.ts";

/**
 * The PIN that the devices begin with. "271830" is the other one throughout: a new PIN, or a wrong
 * guess where none was changed.
 */
const pin = "314159";

/** An account's first device, whose word counts at once, and a further one. Both know the PIN. */
async function twoDevices(): Promise<[first: Phone, second: Phone]> {
  const [first] = await phones(1, { registered: true });
  const second = await first.another();
  // The second device has joined before there is a PIN, so it has to confirm the PIN that the
  // first one sets.
  await first.app.accountPin.setVelmuraPin(pin);
  await second.app.accountPin.confirmVelmuraPin(pin);
  await first.clock.settle();
  return [first, second];
}

async function lock({ app, clock }: Phone): Promise<void> {
  await app.appLock.setAppLockEnabled(true);
  await app.appLock.lockNow();
  await clock.settle();
}

const phaseOf = ({ program }: Phone) => program.lostRun.lostPhase;

async function expectErased(phone: Phone): Promise<void> {
  const { conversations, secureStore } = phone.app;
  // The layers must be exactly "lost": one more beside it, such as the chats or the lock, fails
  // the check.
  expect([phaseOf(phone), layersOf(phone.app), conversations.all]).toEqual(["erased", ["lost"], []]);
  expect([await secureStore.mnemonic.read(), await secureStore.token.read()]).toEqual([undefined, undefined]);
  // Looks through all folders below the phone's: a name with `lost.run` anywhere in it or with
  // `.enc` at its end counts as left over.
  const files = await readdir(phone.folder, { recursive: true });
  expect(files.filter((name) => /lost\.run|\.enc$/.test(name))).toEqual([]);
}

test("a reported device erases itself at once and leaves the account, and the reporter is left alone", async () => {
  const [a, lost] = await twoDevices();
  // The count leaves out the reporter: two devices give 1. "fast" is the lane that erases at once,
  // "slow" the one that waits two days.
  expect(await a.app.lost.reportOtherDevicesLost()).toMatchObject({ devices: 1, lane: "fast" });
  await a.clock.settle();
  await expectErased(lost);
  expect([phaseOf(a), a.app.devices.ownDevices.length]).toEqual(["none", 1]);
  expect(a.app.securityAlerts.securityAlert?.kind).not.toBe("lost_reported");
  await lost.restart();
  // The cover isn't for good: after a restart the device is like one on which nobody has signed in
  // yet.
  expect([phaseOf(lost), lost.app.onboarding.onboarded]).toEqual(["none", false]);
});

test("a flag that is for another device, or doesn't prove itself, erases nothing", async () => {
  const [a] = await phones(1, { registered: true });
  const device = a.app.devices.deviceId ?? "";
  const proof = (await a.app.lost.lostProof()) ?? "";
  // Each flag has one thing wrong: the id of another device, the right id outside a list, a last
  // character that differs, one character too many, and a number for a proof. For the third, a
  // proof that ends in "0" gets a "1" and any other gets a "0", so it is sure to differ.
  const flags = [
    { targets: ["another"], proof },
    { targets: device, proof },
    { targets: [device], proof: proof.slice(0, 63) + (proof.endsWith("0") ? "1" : "0") },
    { targets: [device], proof: `${proof}0` },
    { targets: [device], proof: 7 },
  ];
  for (const flag of flags) a.relay.online.emit(idOf(a), "lost:flag", flag);
  await a.clock.settle();
  expect(phaseOf(a)).toBe("none");
  // The counter-check: the same id and proof in the right form do erase the device. Without it,
  // the test would also pass if flags from the relay were ignored altogether.
  a.relay.online.emit(idOf(a), "lost:flag", { targets: [device], proof });
  await a.clock.settle();
  await expectErased(a);
});

test("a locked device with a place for backups makes a last one before it erases itself", async () => {
  const { a, b } = await friends();
  const lost = await a.another();
  for (const phone of [a, lost]) await phone.app.accountPin.setVelmuraPin(pin);
  await lost.app.contacts.addContact("", "", idOf(b));
  await backsUpToFolder(lost);
  await say(lost, b, "hello");
  await lock(lost);
  await a.app.lost.reportOtherDevicesLost();
  await a.clock.skip(minutes(1));
  await expectErased(lost);
  expect(lost.program.lostRun.backup).toBe("done");
  const home = new UserHome(lost);
  const [name = ""] = await home.saved();
  // The other device of the account reads the file, which shows that the last backup is usable and
  // not merely there.
  expect(await importFile(a, `${home.home}/${name}`)).toEqual(expect.any(Number));
});

test("a backup that is under way when the report comes counts, and one that takes too long ends the wait", async () => {
  const [a, lost] = await twoDevices();
  const { offer, places, run } = lost.app.backups;
  await offer.answer(false);
  await places.addBackupPlace("cloud", { region: "eu" });
  // Keeps the first backup waiting at this request until `release`, so that the report finds it
  // under way.
  const release = a.relay.test.holdRequests("/cloud/eu/v1/done");
  void run.backupNow();
  await a.clock.settle();
  const { clock, conversations } = lost.app;
  const chat = conversations.create({ id: "c1", nickname: "Ann", handle: "", online: false });
  // Comes while that backup is already waiting at its end, and so gives a further backup something
  // new to save.
  await conversations.add(chat, newMessage("m1", true, "hello", clock.now(), {}));
  const { url } = await serveNobody();
  // Parts that are asked for from now on get the address of `serveNobody`, where a further upload
  // hangs.
  a.relay.test.answer("/cloud/eu/v1/parts", 200, { parts: [{ n: 1, url }] });
  await a.app.lost.reportOtherDevicesLost();
  await a.clock.skip(seconds(20));
  release();
  // With the 20 seconds before, 9:20 minutes have passed since the report and the device still
  // waits. Two minutes later, at 11:20, it must have given up, so the limit lies between the two.
  await a.clock.skip(minutes(9));
  expect(phaseOf(lost)).toBe("securing");
  await a.clock.skip(minutes(2));
  await expectErased(lost);
  // The further backup came to nothing, but the one that was under way has counted.
  expect(lost.program.lostRun.backup).toBe("done");
});

test("a device that is deleting a backup when the report comes makes its last one afterwards", async () => {
  const [a, lost] = await twoDevices();
  const { offer, places, restore, run } = lost.app.backups;
  await offer.answer(false);
  const place = await places.addBackupPlace("cloud", { region: "eu" });
  expect(await run.backupNow()).toBe(true);
  const [before] = await (await places.destinationOf(place)).list();
  if (!before) throw new Error("the cloud has one");
  // The deletion hangs here until 20 seconds after the report. The last backup has to wait for it
  // and still be made within the minute that follows, rather than be given up because the place is
  // busy.
  const release = a.relay.test.holdRequests("/cloud/eu/v1/del");
  void restore.deleteBackupIn(place, before);
  await a.clock.settle();
  await a.app.lost.reportOtherDevicesLost();
  await a.clock.skip(seconds(20));
  release();
  await a.clock.skip(minutes(1));
  await expectErased(lost);
  expect(lost.program.lostRun.backup).toBe("done");
});

test("a last backup deletes no other, whatever the lost device's clock says", async () => {
  const { a } = await friends();
  const lost = await a.another();
  await lost.app.backups.offer.answer(false);
  await shareDownloads(a, lost);
  await a.clock.skip(minutes(1));
  await backsUpToFolder(a);
  await backsUpToFolder(lost);
  await a.app.backups.run.backupNow();
  const own = await new UserHome(a).saved();
  await lost.app.appLock.setAppPin(pin);
  // 200 × 24 = 4800 hours ahead: by this clock the other device's backup is more than half a year
  // old, and a last backup that tidied up by age would delete it.
  lost.clockLead = hours(200 * 24);
  await lost.restart();
  await a.app.lost.reportOtherDevicesLost();
  await a.clock.skip(minutes(1));
  await expectErased(lost);
  expect(lost.program.lostRun.backup).toBe("done");
  // Further files may have been added, but each of those saved before the report must still be
  // there.
  expect(await new UserHome(a).saved()).toEqual(expect.arrayContaining(own));
});

test("a locked device without a place leaves its chats in the cloud, where a new computer finds them", async () => {
  const { a, b } = await friends();
  const lost = await a.another();
  await lost.app.backups.offer.answer(false);
  await lost.app.contacts.addContact("", "", idOf(b));
  await say(lost, b, "hello");
  expect(await a.app.accountPin.setVelmuraPin(pin)).toBeUndefined();
  expect(await lost.app.accountPin.confirmVelmuraPin(pin)).toBeUndefined();
  await lock(lost);
  await a.app.lost.reportOtherDevicesLost();
  await a.clock.skip(minutes(1));
  await expectErased(lost);
  expect(lost.program.lostRun.backup).toBe("done");
  const fresh = await a.beside();
  fresh.app.accountPin.pinAsker = async () => ({ pin });
  const words = a.app.onboarding.recoveryPhrase.join(" ");
  expect(await fresh.app.recovery.restoreFromPhrase(words)).toBeUndefined();
  fresh.app.onboarding.completeOnboarding();
  const { cloud, restore } = fresh.app.backups;
  // The lost device was never given a place, so the new one looks in the default region, without a
  // hint from the user.
  const there = await cloud.cloudIn(cloud.defaultCloudRegion);
  const [found] = there ? await restore.backupsIn(there) : [];
  // If no backup is found, nothing is restored and the missing "hello" fails the next line.
  if (there && found) await restore.restoreFrom(there, found);
  expect((await storedAt(fresh, b)).map(({ text }) => text)).toEqual(["hello"]);
});

// After the name come two switches: whether the device is locked before its window closes, and
// whether the account gets a new PIN after that.
test.each([
  ["with the lock on", true, false],
  ["with the lock off", false, false],
  ["when a new PIN has ended its line to the relay", false, true],
])("a device whose window is closed hears of the report without one, %s", async (_, locked, newPin) => {
  const [a, lost] = await twoDevices();
  await backsUpToFolder(lost);
  if (locked) await lock(lost);
  await lost.closeWindow();
  if (newPin) await a.app.accountPin.setVelmuraPin("271830");
  // A relay that lies gains nothing.
  const { account, device } = { account: idOf(a), device: lost.app.devices.deviceId ?? "" };
  a.relay.push.tellLost({ account, device });
  await a.clock.skip(seconds(30));
  // The relay has told of a loss that nobody reported. The words are still there, so the device
  // doesn't take the push alone for proof.
  expect(await lost.app.secureStore.mnemonic.read()).toBeTruthy();

  // Also where a thief has set the clock back.
  lost.clockLead = -hours(72);
  await a.app.lost.reportOtherDevicesLost();
  await a.clock.skip(newPin ? hours(1) : minutes(5));
  const files = async () => (await readdir(lost.folder, { recursive: true })).join("\n");
  // With the window closed there is no screen to ask, so the names on the disk are watched until
  // both the messages and `lost.run` are gone.
  await expect.poll(files).not.toMatch(/velmura_messages|lost\.run/);
  expect((await new UserHome(lost).saved()).length).toBe(1);
  await lost.restart();
  expect([lost.app.onboarding.onboarded, await lost.app.secureStore.mnemonic.read()]).toEqual([
    false,
    undefined,
  ]);
});

test.each([
  ["with a window", false],
  ["without one", true],
])("an account that isn't open is erased too, %s, and the open one goes on", async (_, isClosed) => {
  const [a, lost] = await twoDevices();
  await backsUpToFolder(lost);
  // Taken before the second account is added. After that `lost.app` is the new account's, and the
  // slot is the way back to the first one's secrets.
  const { devices, slot } = lost.app;
  const flag = { targets: [devices.deviceId ?? ""], proof: "0".repeat(64) };
  await lost.app.accounts.addAccountFromSignedIn();
  await lost.register();
  const { app } = lost;
  const left = () => lost.program.secureStoreOf(slot).mnemonic.read();
  if (isClosed) await lost.closeWindow();
  // A relay that lies gains nothing.
  a.relay.test.answer("/api/lost/check", 200, { flag }, { times: 1 });
  await a.clock.skip(hours(1));
  // The false answer was given only once and an hour has passed, so it had its chance to do harm.
  expect(await left()).toBeTruthy();

  await a.app.lost.reportOtherDevicesLost();
  await a.clock.skip(hours(1));
  await expect.poll(left).toBeUndefined();
  expect((await new UserHome(lost).saved()).length).toBe(1);
  // Without a window the program has to be started before it can be asked. With one, the same
  // `app` object and a joined channel show that the open account was neither rebuilt nor cut off.
  if (isClosed) await lost.start();
  else expect([lost.app === app, app.connection.channelJoined]).toEqual([true, true]);
  expect(layersOf(lost.app)).not.toContain("lost");
  expect([lost.app.relayAccountId, phaseOf(lost)]).toEqual([app.relayAccountId, "none"]);
  // The list of accounts has lost the erased one's slot too, and not just its contents.
  expect(lost.program.accountSlots.entries.map((entry) => entry.slot)).toEqual([lost.app.slot]);
});

test("once the only account is erased while nobody is signed in, a new one can begin, and is there after a restart", async () => {
  const [a, lost] = await twoDevices();
  await lost.app.accounts.askWhoIsThere();
  await a.app.lost.reportOtherDevicesLost();
  await a.clock.skip(hours(1));
  // Nobody is signed in, so no cover is left standing: the first screen is the one for a new user.
  await expect.poll(() => firstScreenOf(lost.app)).toBe("terms");
  await lost.register();
  // Shows that nothing left over from erasing the old account takes the new one with it at the
  // next start.
  await lost.restart();
  expect(firstScreenOf(lost.app)).toBe("home");
});

test("killing a locked device while it erases itself doesn't save its chats, even offline", async () => {
  const [a, lost] = await twoDevices();
  await lock(lost);
  // It hangs in its last backup.
  void lost.app.until(() => phaseOf(lost) === "securing").then(() => lost.wire.swallow());
  await a.app.lost.reportOtherDevicesLost();
  await a.clock.settle();
  // Switching to the second history in the middle of the erasing must change nothing: the phase
  // stays, and no decoy is shown.
  await lost.app.quiet.switchDuress();
  expect([phaseOf(lost), lost.app.quiet.decoyActive]).toEqual(["securing", false]);
  await lost.kill();

  // Cut off before it starts, the device can't hear of the report again. What it does now comes
  // from what it kept itself.
  lost.wire.cut();
  // Emptied so that "boot_locked" below can only come from the second start.
  lost.log.length = 0;
  await lost.start();
  await expectErased(lost);
  expect(lost.log.join("\n")).toContain("boot_locked");
});

test("a device that was killed while it erased itself goes on without a window", async () => {
  const [a, lost] = await twoDevices();
  // Begun by hand, with no report at the relay. What finishes the work once the window is closed
  // therefore can't be a flag that arrives anew.
  await lost.program.lostRun.begin(lost.app.slot);
  await lost.closeWindow();
  await a.clock.skip(hours(1));
  const files = async () => (await readdir(lost.folder, { recursive: true })).join("\n");
  await expect.poll(files).not.toMatch(/velmura_messages|lost\.run/);
});

// The function is what happens between the report and the next start, while the device is off. The
// switch at the end locks it before it is stopped.
test.each<[string, (a: Phone) => Promise<unknown>, boolean]>([
  ["locked", async () => {}, true],
  ["signed out by a new PIN", (a) => a.app.accountPin.setVelmuraPin("271830"), false],
  ["switched off for longer than its block", (a) => a.clock.jump(hours(32 * 24)), false],
])("a device that was %s hears of the report at its next start", async (_, meanwhile, locked) => {
  const [a, lost] = await twoDevices();
  if (locked) await lock(lost);
  await lost.stop();
  // The reporter doesn't get the relay's reply, and must still end up with one report for one
  // device.
  a.relay.test.withholdReply("/api/lost/report", 502);
  expect(await a.app.lost.reportOtherDevicesLost()).toMatchObject({ devices: 1, lane: "fast" });
  await meanwhile(a);
  await a.clock.skip(hours(1));
  await lost.start();
  await expectErased(lost);
});

test("a device that was switched off for months after Not me still erases itself", async () => {
  const [a, stolen] = await twoDevices();
  const { deviceId = "" } = stolen.app.devices;
  await stolen.stop();
  expect(await a.app.accountPin.notMe(deviceId, pin, "271830")).toBeUndefined();
  // Far longer than the 32 days of the test above, and by then the thief's device has also been
  // turned away by the new PIN.
  await a.clock.jump(hours(100 * 24));
  await a.clock.skip(hours(1));
  // That is about devices that the user has found again.
  expect(await a.app.lost.cancelLostReport({ pin: "271830" })).toBeUndefined();
  // The cancelling went through just before, and still the device is erased: neither that nor the
  // 100 days spare one that was turned away with "Not me".
  await stolen.start();
  await expectErased(stolen);
});

test.each([
  ["at once", false],
  ["at its next start", true],
])("a device on which somebody waits to replace the PIN hears of the report %s", async (_, restarts) => {
  const [a, lost] = await twoDevices();
  // Answers the question for the new PIN with "forgot", which leaves the device waiting for a
  // reset instead of signed in.
  lost.app.accountPin.pinAsker = async () => "forgot";
  await a.app.accountPin.setVelmuraPin("271830");
  await a.clock.skip(seconds(10));
  expect(lost.app.accountPin.waitsForReset).toBe(true);
  if (restarts) await lost.stop();
  await a.app.lost.reportOtherDevicesLost();
  if (restarts) await lost.start();
  // A running device gets 16 minutes, one more than the 15 that the report's dialog allows a
  // locked one. A device that starts asks right away, so one minute is enough.
  await a.clock.skip(minutes(restarts ? 1 : 16));
  await expectErased(lost);
});

test("a newcomer's report only holds the others, who cancel it with the PIN or are erased two days later", async () => {
  const [a, newcomer] = await twoDevices();
  const { connection, lost } = a.app;
  expect(await newcomer.app.lost.reportOtherDevicesLost()).toMatchObject({ devices: 1, lane: "slow" });
  await a.clock.skip(minutes(1));
  // "held" is not "erased": the device is off the relay, but its chats are still there and it can
  // cancel.
  expect([connection.channelJoined, layersOf(a.app)]).toEqual([false, expect.arrayContaining(["held"])]);
  expect(await lost.cancelLostReport()).toBe("Enter your Velmura PIN.");
  // A wrong PIN costs a try and leaves the report open, so the right one can still cancel it in
  // the next line.
  expect(await lost.cancelLostReport({ pin: "271830" })).toContain("4 tries left");
  expect(await lost.cancelLostReport({ pin })).toBeUndefined();
  await a.clock.settle();
  expect([connection.channelJoined, connection.eraseAt]).toEqual([true, undefined]);

  // A thief who could report again at once would leave the owner no time for "Not me".
  expect(await newcomer.app.lost.reportOtherDevicesLost()).toContain("try here in an hour");
  await a.clock.jump(hours(1));

  // One that was off is held at its next start. Cancelled elsewhere, it finds that out by itself.
  await a.stop();
  await newcomer.app.lost.reportOtherDevicesLost();
  await a.start();
  await a.clock.skip(minutes(1));
  expect(layersOf(a.app)).toContain("held");
  await newcomer.app.lost.cancelLostReport({ pin });
  // Nobody tells the held device that the report was cancelled elsewhere. It has to ask again by
  // itself within these 15 minutes.
  await a.clock.skip(minutes(15));
  expect([a.app.connection.channelJoined, a.app.connection.eraseAt]).toEqual([true, undefined]);

  await newcomer.app.lost.reportOtherDevicesLost();
  await a.clock.skip(minutes(1));
  // One minute and 47 hours after the report, the device is still whole. The next hour takes it to
  // 48:01, past the two days, and it is erased.
  await a.clock.jump(hours(47));
  expect(phaseOf(a)).toBe("none");
  await a.clock.skip(hours(1));
  await expectErased(a);
});

test("a device that doesn't know whether the account has its new PIN cancels its report with that", async () => {
  const [a, newcomer] = await twoDevices();
  // Two replies are withheld, so a second try doesn't tell the device either whether the relay has
  // taken the new PIN.
  for (const _ of ["once", "again"]) a.relay.test.withholdReply("/api/pin", 502);
  expect(await a.app.accountPin.setVelmuraPin("271830")).toBeUndefined();
  // Offline until the report is made; otherwise the device could settle the question of its PIN
  // before it is held.
  a.wire.cut();
  newcomer.app.accountPin.pinAsker = async () => ({ pin: "271830" });
  await newcomer.clock.skip(minutes(1));
  expect(await newcomer.app.lost.reportOtherDevicesLost()).toMatchObject({ devices: 1, lane: "slow" });
  a.wire.mend();
  await a.clock.skip(minutes(2));
  // Both at once are the case in question: held by the report, and still with a PIN that waits for
  // an answer.
  expect([layersOf(a.app), a.app.accountPin.pinWaits]).toEqual([expect.arrayContaining(["held"]), true]);
  expect(await a.app.lost.cancelLostReport({ pin: "271830" })).toBeUndefined();
  await a.clock.skip(seconds(10));
  // The cancelling has cleared up both: the device is back on the relay, and its PIN no longer
  // waits.
  expect([a.app.connection.channelJoined, a.app.accountPin.pinWaits]).toEqual([true, false]);
});

test("a device that is found before it has heard of the report is spared, and gets messages again", async () => {
  const { a, b } = await friends();
  const found = await a.another();
  await found.stop();
  await a.app.lost.reportOtherDevicesLost();
  await a.clock.settle();
  // Goes through without a PIN, unlike in the newcomer's test, since none was set here. The device
  // is still off and so hasn't heard of anything.
  expect(await a.app.lost.cancelLostReport()).toBeUndefined();
  await found.start();
  await a.clock.skip(minutes(2));
  await say(b, a, "found it?");
  expect(phaseOf(found)).toBe("none");
  // Being spared isn't enough: the report had cut the device off, and a message sent after the
  // cancelling must reach it again.
  expect((await storedAt(found, b)).map(({ text }) => text)).toContain("found it?");

  // It is turned away, and doesn't get to hear why before it is found.
  found.wire.cut();
  await a.app.lost.reportOtherDevicesLost();
  // The one failed answer is what parts the two facts: the device learns that it is blocked, but
  // not that it was reported, and so doesn't erase itself.
  a.relay.test.answer("/api/lost/check", 503, {}, { times: 1 });
  found.wire.mend();
  await a.clock.skip(minutes(2));
  expect(found.app.devices.deviceBlocked).toBe(true);
  expect(await a.app.lost.cancelLostReport()).toBeUndefined();
  // No restart and no call on the device in between: it has to find out by itself that it is let
  // in again.
  await a.clock.skip(minutes(20));
  expect([found.app.devices.deviceBlocked, found.app.connection.channelJoined]).toEqual([false, true]);
});
