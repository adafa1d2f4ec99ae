/*
 * Follows what a device can still do once it is removed from an account or reported lost, and what
 * the remaining ones must go on doing without the user's help. The tests start from an account
 * with several devices, put one out, turn the clock on, and then look at backups, calls, the PIN,
 * the digits for the website, or erasure. Keys and PIN shares change with a removal, so the order
 * of backup, removal and new PIN decides who can open what. One test stands apart, and registers a
 * new account while two sign-ins overlap.
 */
import { expect, test } from "vitest";
import { usualPlan } from "#features/backup/schedule/backup-plan.ts";
import { backsUpToFolder, importFile } from "#test/backups.ts";
import { pickUp, ring } from "#test/calls/calls.ts";
import { hours, minutes } from "#test/clock.ts";
import { friends, say, storedAt } from "#test/friends.ts";
import { idOf } from "#test/letters.ts";
import { type Phone, phones } from "#test/phone.ts";
import { afterChanges } from "#test/secret-changes.ts";
// The clock can't see it being loaded by the first run.
import "#features/backup/places/destination-for.ts";

const [pin, second, third] = ["314159", "271828", "161803"] as const;
/**
 * An import gives a text when it is refused and a number when it succeeds, so the tests can tell
 * the two apart by what comes back.
 */
const sealedOtherwise = expect.stringContaining("made with different 12 words");

/**
 * The minute afterwards gives the other devices time to hear of the removal and to act on it.
 */
async function remove(by: Phone, device: Phone): Promise<void> {
  expect(await by.app.devices.revokeDevice(device.app.devices.deviceId ?? "")).toBeUndefined();
  await by.clock.skip(minutes(1));
}

/** An account whose first device may decide about the others at once, and which all have typed its PIN. */
async function withOthers(count: number) {
  const { a, b: friend } = await friends();
  const others = [];
  for (let made = 0; made < count; made++) others.push(await a.another());
  // The first device sets the PIN before the others confirm it, since until then there is none to
  // confirm.
  expect(await a.app.accountPin.setVelmuraPin(pin)).toBeUndefined();
  for (const { app } of others) expect(await app.accountPin.confirmVelmuraPin(pin)).toBeUndefined();
  await a.clock.skip(minutes(1));
  // The cast only quiets the type checker. With a count of 2 the third entry is undefined, so a
  // test may take out no more devices than it asked for.
  return { a, friend, others: others as [Phone, Phone, Phone] };
}

// Four files are made: the first with everybody on the account, the second after one removal, the
// third after two, and the fourth after a new PIN as well. A removed device must fail on those
// made after it went, while a new device with the words and the PIN must open all four.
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
  // Another device than the one that did the removing makes this file, so it shows that those who
  // stayed have changed over too.
  files.push(await backUp(last));
  // It knows the PIN that was in force, and could have asked for the share with that.
  const known = await a.app.secureStore.pinShare.read();
  expect(await a.app.accountPin.setVelmuraPin(second)).toBeUndefined();
  expect(await a.app.secureStore.pinShare.read()).not.toBe(known);
  files.push(await backUp(a));
  // These are the third and fourth files, both made after this device went. It was still on the
  // account when the first two were made.
  for (const file of files.slice(2)) expect(await importFile(next, file)).toEqual(sealedOtherwise);

  await a.clock.skip(minutes(20));
  const fresh = await a.beside();
  // Answers the question for the PIN in place of a user. It has to be set before the restore,
  // which may ask, and it gives the PIN that is in force now.
  fresh.app.accountPin.pinAsker = async () => ({ pin: second });
  const words = a.app.onboarding.recoveryPhrase.join(" ");
  expect(await fresh.app.recovery.restoreFromPhrase(words)).toBeUndefined();
  fresh.app.onboarding.completeOnboarding();
  for (const file of files) expect(await importFile(fresh, file)).toEqual(expect.any(Number));
  // The files may overlap, yet each text must be stored once, and in the order in which it was
  // sent.
  expect((await storedAt(fresh, friend)).map(({ text }) => text)).toEqual(["before", "between", "after"]);
});

test.each(["", ", also after a kill"])(
  "whoever stays on the account during a removal isn't asked for the PIN, and their next backup is a whole one%s",
  async (how) => {
    const { a, others } = await withOthers(2);
    const [removed, tablet] = others;
    await tablet.app.backups.offer.answer(false);
    await backsUpToFolder(tablet);
    expect(await tablet.app.backups.run.backupNow()).toBe(true);
    // Read before the removal, to show later that the tablet's share is a new one and not merely
    // the same as the remover's.
    const before = await removed.app.secureStore.pinShare.read();
    // Set up before the removal begins, so that the tablet is killed at the first change of its
    // stored share, with whatever follows that change still undone.
    const killed = how && afterChanges(tablet, 1, "velmura.pin_share", () => tablet.kill());
    // The kill happens during the removal, so both are awaited together.
    await Promise.all([killed, remove(a, removed)]);
    if (how) await tablet.start();
    await tablet.clock.skip(minutes(5));
    const { accountPin, backups, secureStore } = tablet.app;
    expect([accountPin.pinSetupDue, accountPin.shareOutdated]).toEqual([false, false]);
    expect(await secureStore.pinShare.read()).toBe(await a.app.secureStore.pinShare.read());
    expect(await secureStore.pinShare.read()).not.toBe(before);
    const [place] = backups.places.placesOn;
    const destination = place && (await backups.places.destinationOf(place));
    // One backup was made by hand above. The second must have come by itself within the five
    // minutes, as nothing here asks for it.
    expect(destination && (await backups.restore.backupsIn(destination))).toHaveLength(2);
  },
);

// The computer is off during the report and both changes of the PIN, so it knows only a PIN that
// is two changes old. A week later it must still find out on starting that it is to erase itself,
// and end up without an identity.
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
  // Counts the successful backups in the log. Comparing the count before and after shows whether a
  // run took place.
  const runs = () => old.log.filter((line) => line.includes("[backup] place_ok")).length;
  const before = runs();
  expect(before).toBeGreaterThan(0);
  await remove(a, old);
  // Eight days are longer than the weekly plan, so a backup would be due. The same is tried again
  // with the window closed.
  await old.clock.jump(hours(8 * 24));
  await old.clock.skip(hours(2));
  await old.closeWindow();
  await old.clock.jump(hours(8 * 24));
  await old.clock.skip(hours(2));
  expect(runs()).toBe(before);

  await old.restart();
  old.app.accountPin.pinAsker = async () => ({ pin });
  await old.clock.settle();
  // With approval turned on, asking to join again isn't enough. The count must stay the same until
  // the first device has answered the request, and only then may it rise.
  expect(await a.app.devices.setDeviceApproval(true)).toBeUndefined();
  expect(await old.app.devices.joinAgain()).toBeUndefined();
  await old.clock.skip(minutes(5));
  expect(runs()).toBe(before);
  const request = String(old.app.devices.approvalRequest?.request);
  expect(await a.app.devices.answerDeviceRequest(request, true)).toBeUndefined();
  await old.clock.skip(hours(2));
  expect(runs()).toBeGreaterThan(before);
}, 90_000);

test.each(["removed", "held"])("a computer that is %s during a call leaves it", async (how) => {
  const { a, b: friend } = await friends();
  const old = await a.another();
  await old.app.contacts.addContact("", "", idOf(friend));
  await ring(old, friend, false);
  await pickUp(friend);
  expect(old.app.calls.engine.phase).toBe("active");
  if (how === "removed") await remove(a, old);
  else {
    // A third device reports the others, and the one in the call is among them. It isn't erased
    // yet but has been given a time for it, and that alone must end the call.
    await (await a.another()).app.lost.reportOtherDevicesLost();
    await a.clock.skip(minutes(1));
    expect(old.app.connection.eraseAt).toBeDefined();
  }
  // The friend's side is checked as well, so that nobody is left in a call with a device that has
  // gone.
  expect([old, friend].map(({ app }) => app.calls.live === undefined)).toEqual([true, true]);
});

test.each(["removed", "removed, as is found out later,", "lost"])(
  "a device that is %s makes no digits for the website any more",
  async (how) => {
    const { a, others } = await withOthers(2);
    const [old, tablet] = others;
    expect(await a.app.website.turnOnWebSignIn(pin)).toBeUndefined();
    await a.clock.skip(minutes(1));
    const digits = (await old.app.website.webSignInCode(a.app.connection.toldByRelay)) ?? "";
    expect(digits).toHaveLength(6);
    // The relay carries out the removal, but its reply gets lost, so the first device learns only
    // later that it worked. The website's key must go in that case too.
    if (how.includes("later")) a.relay.test.withholdReply(`/api/devices/${old.app.devices.deviceId}`);
    if (how === "lost") await a.app.lost.reportOtherDevicesLost();
    else await Promise.all([remove(a, old), a.clock.skip(minutes(1))]);
    await a.clock.skip(minutes(1));
    // The key is gone at the relay as well, so digits that the removed device could still work out
    // have nothing there to match.
    expect([a.app.website.webSignInOn, a.relay.website.keyOf(idOf(a))]).toEqual([false, undefined]);
    // After a removal the tablet is still on the account and must drop the key too. In the case of
    // a loss it is among the reported devices itself, so it isn't asked.
    if (how !== "lost")
      expect([tablet.app.website.webSignInOn, tablet.app.website.webKeyHere]).toEqual([false, false]);
  },
);

test("a new account gets its first message at once, also when something else connects while it is being registered", async () => {
  const [friend, newcomer] = await phones(2);
  await friend.register();
  const { test } = newcomer.relay;
  // Each of the two registrations gets its own hold, so that they can be let go in the opposite
  // order: the second first, then the one that began earlier.
  const release = test.holdRequests("/api/register");
  // Not awaited, because it is stuck at the held request. Settling the clock lets it get that far
  // before the second connection begins.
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

// The move to new words is requested and given a little more than a day to take effect, and then a
// device is removed. The tablet refreshes five times after that. If those refreshes used up tries
// of the PIN, the right one might be refused afterwards, so it is typed last and must be accepted.
test("after a move to new words, a removal uses up no tries of the PIN on the user's other devices", async () => {
  const { a, others } = await withOthers(2);
  const [old, tablet] = others;
  await a.clock.jump(hours(73));
  await a.app.devices.refreshDevices();
  const { newWords } = a.app;
  expect(await newWords.requestRotation(newWords.newWordsForRotation(), pin)).toBeUndefined();
  await a.clock.jump(hours(24.1));
  await a.clock.skip(minutes(5));
  await remove(a, old);
  const { accountPin } = tablet.app;
  for (let count = 0; count < 5; count++) await accountPin.refreshAccountControl("join");
  expect(await accountPin.confirmVelmuraPin(pin)).toBeUndefined();
  await accountPin.refreshAccountControl("join");
  expect(accountPin.pinSetupDue).toBe(false);
});
