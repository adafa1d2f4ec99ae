/*
 * Plays out, on test devices with a clock that can be moved, what becomes of backups once an
 * account has gone over to new recovery words. The helpers build an account, let further devices
 * in, and either complete a move or lose the only computer while the move is waiting. The tests
 * then restore from files, a folder or the cloud, with the old words, the new ones or both. Much
 * hangs on order: what is exported or uploaded before a move belongs to the old words, what comes
 * after it to the new.
 */
import { copyFile, mkdir } from "node:fs/promises";
import { expect, test } from "vitest";
import { toBase64 } from "#crypto/primitives/encoding.ts";
import { randomBytes } from "#crypto/primitives/primitives.ts";
import { importFile } from "#test/backups.ts";
import { hours, minutes } from "#test/clock.ts";
import { say, storedAt } from "#test/friends.ts";
import { type Phone, phones } from "#test/phone.ts";
// The clock can't see it being loaded by the first backup.
import "../places/destination-for.ts";

const pin = "246813";

/** Two devices of one account, long enough in it that its moves are quick, and a friend. */
async function settledIn() {
  const [a, f] = await phones(2, { registered: true });
  // The PIN has to exist before the second device joins, since that one answers the question for
  // it with this value.
  expect(await a.app.accountPin.setVelmuraPin(pin)).toBeUndefined();
  const b = await joined(a);
  // The jump comes after b has joined, so 73 hours lie between its joining and whatever move a
  // test makes.
  await a.clock.jump(hours(73));
  await a.app.devices.refreshDevices();
  // Devices a and b share one account, so f adds only a's id, while a and b each add f.
  for (const [one, other] of [
    [a, f],
    [f, a],
    [b, f],
  ] as const)
    await one.app.contacts.addContact("", "", other.app.relayAccountId ?? "");
  return { a, b, f };
}

/** A further device, let in with the words and the PIN. */
async function joined(phone: Phone): Promise<Phone> {
  const device = await phone.beside();
  // Set before the words go in, because the restore asks for the PIN on its way and would
  // otherwise find nobody to answer.
  device.app.accountPin.pinAsker = async () => ({ pin });
  const words = phone.app.onboarding.recoveryPhrase.join(" ");
  expect(await device.app.recovery.restoreFromPhrase(words)).toBeUndefined();
  device.app.onboarding.completeOnboarding();
  await device.app.backups.offer.answer(false);
  await device.clock.settle();
  return device;
}

async function move({ app, clock }: Phone): Promise<void> {
  await app.devices.refreshDevices();
  // Undefined means that the move was accepted, not that it is done. It still has to wait, so the
  // clock goes on by a little more than a day, 24 hours and 6 minutes, and then by two minutes for
  // the work that has become due.
  expect(await app.newWords.requestRotation(app.newWords.newWordsForRotation(), pin)).toBeUndefined();
  await clock.jump(hours(24.1));
  await clock.skip(minutes(2));
}

test("a backup file from before two moves opens where they were made, and wherever a later backup was restored", {
  timeout: 240_000,
}, async () => {
  const { a, f } = await settledIn();
  await say(a, f, "long ago");
  const old = await a.app.backups.archives.exportBackupToFile();
  await move(a);
  // As somebody could make it who has these words.
  const { formerKeys } = a.app.secureStore;
  const known = await formerKeys.read();
  // Each known entry is saved twice, the second time with another signing value. The file exported
  // next carries this list, and the true one is put back before the second move, so the false
  // entries exist in that file alone.
  await formerKeys.save([...known, ...known.map((one) => ({ ...one, signing: "planted" }))]);
  const planted = await a.app.backups.archives.exportBackupToFile();
  await formerKeys.save(known);
  await move(a);
  // Zero means that the file was opened and held nothing new, as this device still has the
  // message. A file that can't be opened gives a text instead, as it does for the fresh device
  // below.
  for (const file of [old, planted]) expect(await importFile(a, file)).toBe(0);
  // Opening the file isn't enough to have its list of keys believed: the entries that were made up
  // must not have been taken over.
  expect((await formerKeys.read()).map(({ signing }) => signing)).not.toContain("planted");

  const later = await a.app.backups.archives.exportBackupToFile();
  const fresh = await joined(a);
  expect(await importFile(fresh, old)).toMatch(/My old 12 words/);
  const downloads = await fresh.platform.backupFolders.passFor("downloads");
  await mkdir(downloads.path, { recursive: true });
  // The copy gets a name of the form that backups in a folder have, with a time and an id, so that
  // the place lists it.
  await copyFile(old ?? "", `${downloads.path}/velmura-backup-20260105093000-0a1b2c3d.velmura`);
  const folder = await fresh.app.backups.places.destinationOf({
    id: "p",
    kind: "folder",
    on: true,
    s: { ...downloads },
  });
  // It may be the account's own, as long as this device lacks the keys of before.
  expect(await fresh.app.backups.restore.backupsIn(folder)).toMatchObject([{ isOfAccount: undefined }]);
  // The later backup brings the former keys along. With them the same file in the same folder is
  // known as the account's own, and it opens with 0 new messages, since "long ago" has just come
  // with the later one.
  expect(await importFile(fresh, later)).toBeGreaterThan(0);
  expect(await fresh.app.backups.restore.backupsIn(folder)).toMatchObject([{ isOfAccount: true }]);
  expect(await importFile(fresh, old)).toBe(0);
  // One entry for each of the two moves.
  expect((await fresh.app.secureStore.formerKeys.read()).map(({ done }) => done)).toEqual([true, true]);

  // Whoever else can open an archive, such as an organisation, learns nothing that opens another.
  const key = toBase64(randomBytes(32));
  const path = (await a.app.backups.archives.exportBackupToFile({ sealedFor: key })) ?? "";
  const history = await a.app.backups.archives.history();
  const read = await a.platform.archives.read({ keys: [key], paths: [path], history, signal: a.app.ended });
  // Finding the contacts shows that the archive was really read. Without this, the next check
  // would also pass on a read that had failed.
  expect("fields" in read && Object.keys(read.fields)).toContain("contacts");
  expect(JSON.stringify(read)).not.toContain("former_keys");
});

/**
 * A computer is lost while its move waits, with two messages that are only in the cloud. Gives both lists of words, the next computer, and
 * the friend.
 */
async function lostWhileMoving() {
  const [a, f] = await phones(2, { registered: true });
  expect(await a.app.accountPin.setVelmuraPin(pin)).toBeUndefined();
  await a.clock.jump(hours(73));
  await a.app.contacts.addContact("", "", f.app.relayAccountId ?? "");
  await f.app.contacts.addContact("", "", a.app.relayAccountId ?? "");
  await say(a, f, "long ago");
  await say(f, a, "and since");
  await a.clock.skip(minutes(3));
  await a.app.backups.places.addBackupPlace("cloud", { region: "eu" });
  // The backup has to be in the cloud before the move is asked for, so that it lies under the old
  // words.
  expect(await a.app.backups.run.backupNow()).toBe(true);
  // Taken down now, as the old words are needed after this computer is gone.
  const old = a.app.onboarding.recoveryPhrase.join(" ");
  const words = a.app.newWords.newWordsForRotation();
  await a.app.devices.refreshDevices();
  expect(await a.app.newWords.requestRotation(words, pin)).toBeUndefined();
  await a.clock.skip(minutes(5));
  const fresh = await a.beside();
  // The old computer stops before the 48 hours pass, so it can't take part when the wait of a day
  // is over, and can't bring its backups over to the new words.
  await a.stop();
  await fresh.clock.jump(hours(48));
  return { f, fresh, old, words: words.join(" ") };
}

async function restoreFromCloud({ app: { backups } }: Phone): Promise<number | undefined> {
  // Restores the first backup it comes upon and looks no further. Undefined stands both for
  // nothing found and for a restore that failed, so a test that must tell them apart also looks at
  // importError.
  for (const cloud of await backups.cloud.allIn("eu"))
    for (const backup of await backups.restore.backupsIn(cloud))
      return backups.restore.restoreFrom(cloud, backup);
  return undefined;
}

test("whoever loses their only computer while the move waits finds and opens its backups with the words from before, and talks to their friends again", {
  timeout: 240_000,
}, async () => {
  const { f, fresh, old, words } = await lostWhileMoving();
  fresh.app.accountPin.pinAsker = async () => ({ pin });
  // The move took effect without the lost computer: the old words no longer let anybody in, the
  // new ones do.
  expect(await fresh.app.recovery.restoreFromPhrase(old)).toBeDefined();
  expect(await fresh.app.recovery.restoreFromPhrase(words)).toBeUndefined();
  fresh.app.onboarding.completeOnboarding();
  await fresh.clock.skip(minutes(5));
  const { backups, newWords } = fresh.app;
  // The entries are worked out from left to right, so the flag is read before the restore is
  // tried. With the new words alone, no backup is found.
  expect([newWords.lacksFormerWords, await restoreFromCloud(fresh)]).toEqual([true, undefined]);
  // The current words are refused here, as they say nothing about the keys of before.
  expect(await newWords.enterFormerWords(words)).toMatch(/not the 12 words/);
  expect(await newWords.enterFormerWords(old)).toBeUndefined();
  // The two messages are "long ago" and "and since", both written before the backup.
  expect([newWords.lacksFormerWords, await restoreFromCloud(fresh)]).toEqual([false, 2]);
  await backups.offer.answer(true);
  await say(fresh, f, "back again");
  await say(f, fresh, "at last");
  await fresh.clock.skip(minutes(2));
  const texts = async (at: Phone, other: Phone) => (await storedAt(at, other)).map(({ text }) => text);
  for (const all of [await texts(f, fresh), await texts(fresh, f)])
    expect(all).toEqual(expect.arrayContaining(["back again", "at last"]));
  // Having typed the old words as former ones doesn't make them good for letting a device in.
  const other = await fresh.beside();
  expect(await other.app.recovery.restoreFromPhrase(old)).toBeDefined();
});

test("whoever has forgotten the PIN as well types the words from before once, and those backups open when the relay gives out their share", {
  timeout: 240_000,
}, async () => {
  const { fresh, old, words } = await lostWhileMoving();
  const { accountPin, backups, newWords, onboarding, recovery } = fresh.app;
  accountPin.pinAsker = async () => "forgot";
  expect(await recovery.restoreFromPhrase(words)).toBeDefined();
  // A week and one hour, 169 hours in all, so that the wait for the PIN's reset is over when it is
  // completed with another PIN.
  await fresh.clock.jump(hours(24 * 7 + 1));
  expect(await accountPin.completePinResetHere(async () => ({ pin: "161803" }))).toBeUndefined();
  onboarding.completeOnboarding();
  await fresh.clock.skip(minutes(5));
  expect(await newWords.enterFormerWords(old)).toBeUndefined();
  // The former words are accepted, yet the backup doesn't open at once. The error names a time,
  // which tells this case from a cloud with nothing in it.
  expect(await restoreFromCloud(fresh)).toBeUndefined();
  expect(backups.restore.importError).toMatch(/open again on/);
  // After 24 further days the same call brings both messages, without the words being typed again.
  await fresh.clock.jump(hours(24 * 24));
  await fresh.clock.skip(minutes(5));
  expect(await restoreFromCloud(fresh)).toBe(2);
});

test("what other devices have in the cloud moves along to the new words, also when they send it late", {
  timeout: 240_000,
}, async () => {
  const { a, b, f } = await settledIn();
  // Both helpers read the relay's own table, so they show what lies there whichever words a device
  // has. Two rows of owners mean that the old place and the new one are both in use.
  const owners = () => a.relay.cloud.store.all("SELECT DISTINCT owner FROM backups");
  const kept = () => a.relay.cloud.store.all<{ name: string }>("SELECT name FROM backups ORDER BY name");
  const backUp = async (phone: Phone) => {
    await phone.clock.skip(minutes(1));
    await phone.app.backups.places.addBackupPlace("cloud", { region: "eu" });
    expect(await phone.app.backups.run.backupNow()).toBe(true);
  };
  await say(b, f, "hello");
  await backUp(a);
  // Only a has backed up so far, so this row is a's. After b's backup, the name that differs from
  // it must be b's.
  const [ofA] = kept();
  await backUp(b);
  const ofB = kept().find(({ name }) => name !== ofA?.name);
  // This handle is fetched before the move and goes on pointing to the old place, which lets the
  // test look in there and upload to it later.
  const before = await a.app.backups.cloud.cloudIn("eu");
  const profile = randomBytes(60);
  await before?.putProfile(profile);

  await move(a);
  await a.clock.skip(minutes(5));
  // Still two backups, but under a single owner. The one from b kept its name, while a's old one
  // is gone and another stands in its place.
  expect([kept().length, owners().length]).toEqual([2, 1]);
  expect(kept()).toContainEqual(ofB);
  expect(kept()).not.toContainEqual(ofA);
  expect(await before?.list()).toEqual([]);
  expect(await before?.getProfile()).not.toEqual(profile);

  const cloud = await a.app.backups.cloud.cloudIn("eu");
  const found = (await cloud?.list())?.find(({ name }) => name === ofB?.name);
  // Being listed under the new words isn't enough, it must open too. Any number will do here, even
  // 0, since a failed restore gives undefined.
  expect(cloud && found && (await a.app.backups.restore.restoreFrom(cloud, found))).toBeDefined();

  // A device that has missed the move still sends its backup to the old place.
  const file = await a.app.backups.archives.exportBackupToFile();
  await before?.upload(file ?? "", "velmura-backup-20300101000000-1a2b3c4d.velmura");
  // The late upload makes the old place an owner again, next to the new one.
  expect(owners()).toHaveLength(2);
  await a.clock.jump(hours(31 * 24));
  await a.clock.skip(minutes(5));
  expect(await a.app.backups.run.backupNow()).toBe(true);
  await a.clock.skip(minutes(1));
  expect(owners()).toHaveLength(1);
  // One owner is left and the late backup is still there, so it was moved and not just deleted.
  // The cloud keeps it under a shorter name, without the prefix and with another ending.
  expect(kept().map(({ name }) => name)).toContain("20300101000000-1a2b3c4d.vlmb");
});
