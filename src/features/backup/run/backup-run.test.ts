/*
 * Takes whole backup runs and restores through trouble: a kill, a lock, a full disk, damaged
 * files, a wrong clock, several computers in one folder, a reset PIN and another relay. Most tests
 * back up to a folder, change something, run `backupNow` again and then count the backups that are
 * left or restore one on a fresh computer. Forgetting the state of a chain makes the next run
 * begin a new backup instead of adding to the old one, and a clock step in between gives it a
 * later date. Lists from `backupsIn` have the newest first, and many checks rely on that order.
 */
import { copyFile, readFile, rm, truncate, writeFile } from "node:fs/promises";
import { expect, onTestFinished, test } from "vitest";
import { utf8 } from "#crypto/primitives/encoding.ts";
import { historyNames } from "#storage/history/names.ts";
import { rowFileName } from "#storage/rows/row-file.ts";
import { startedWith } from "#test/another-relay.ts";
import { backsUpToFolder, importFile, shareDownloads } from "#test/backups.ts";
import { hours, minutes } from "#test/clock.ts";
import { emptyFolder } from "#test/folder.ts";
import { friends, say, storedAt } from "#test/friends.ts";
import { armLock } from "#test/media.ts";
import { Phone, phones } from "#test/phone.ts";
import { startRelay } from "#test/relay.ts";
import { sendPicture } from "#test/send-media.ts";
import { UserHome } from "#test/user-home.ts";
import type { Backups } from "../backups.ts";
import { BackupChain } from "../chains/backup-chain.ts";
import type { RemoteBackup } from "../places/destination.ts";
// The clock can't see it being loaded by the first run.
import "../places/destination-for.ts";
import type { BackupPlace } from "../places/place.ts";
import { usualPlan } from "../schedule/backup-plan.ts";

/** Does something once a run or a restore has come so far. */
function once({ app }: Phone, isSo: () => boolean, act: () => unknown): Promise<void> {
  // The condition is looked at only when the app notifies its listeners, not at the call itself.
  // So this has to be set up before the run or restore is started, or the moment may pass unseen.
  return new Promise((resolve, reject) => {
    const end = app.listen(() => {
      if (!isSo()) return;
      // Listening ends before `act` runs, since `act` may change the app and would otherwise be
      // called again.
      end();
      Promise.resolve(act()).then(() => resolve(), reject);
    });
  });
}

test("a run that is killed leaves no part of a backup, and the next one succeeds at once", async () => {
  const { a, b } = await friends();
  await say(a, b, "hello");
  await backsUpToFolder(a);
  const { run } = a.app.backups;
  const killed = once(
    a,
    () => run.backupStage?.startsWith("Sending") === true,
    () => a.kill(),
  );
  // Not awaited, because the app is killed in the middle of it. The test waits for the kill
  // instead.
  void run.backupNow();
  await killed;
  const home = new UserHome(a);
  expect(await home.saved()).toEqual([]);

  await a.start();
  // No time is let pass on purpose. `takeBackupLock` turns a run away for three hours after a lock
  // was written, so a lock left by the killed run has to be released at the start.
  expect(await a.app.backups.run.backupNow()).toBe(true);
  expect(await home.saved()).toEqual([expect.stringMatching(/velmura-backup-\d{14}-[0-9a-f]{8}\.velmura$/)]);
  const fresh = await a.another();
  const [name = ""] = await home.saved();
  // One restored message shows that the file is complete, and not merely that it has the right
  // name.
  expect(await importFile(fresh, `${home.home}/${name}`)).toBe(1);
});

test("a restore that is killed is completed by the next one", async () => {
  const { a, b } = await friends();
  for (const text of ["one", "two", "three"]) await say(a, b, text);
  const path = await a.app.backups.archives.exportBackupToFile();
  const fresh = await a.another();
  // The kill comes as soon as the restore reports that it is under way, so it may have written
  // some of the messages or none.
  const killed = once(
    fresh,
    () => fresh.app.backups.restore.restoring,
    () => fresh.kill(),
  );
  void importFile(fresh, path);
  await killed;
  await fresh.start();
  await importFile(fresh, path);
  // The texts are sorted because their order isn't the point. Each must be there once, so the
  // second import may neither leave a gap nor double what the first one had written.
  expect((await storedAt(fresh, b)).map(({ text }) => text).sort()).toEqual(["one", "three", "two"]);
});

test("a lock that comes down in a run puts it off, and no chat is reported as gone", async () => {
  const { a, b } = await friends();
  await say(a, b, "hello");
  await backsUpToFolder(a);
  await armLock(a);
  const { places, run } = a.app.backups;
  const locked = once(
    a,
    () => run.backupStage?.startsWith("Sending") === true,
    () => a.app.appLock.lockNow(),
  );
  // The lock comes down while the backup is being sent. The run ends with false, yet no status is
  // noted for the place, as a run that is put off is no failure of the place.
  expect(await run.backupNow()).toBe(false);
  // Waiting for this as well makes the test fail if the lock itself couldn't be set.
  await locked;
  expect([...places.placeStatus.values()]).toEqual([]);
  await a.app.appLock.tryUnlockWithPin("739184");
  expect(await run.backupNow()).toBe(true);
});

test("a place keeps so many chains, but what was there before the words were typed stays", async () => {
  const { a, b } = await friends();
  await say(a, b, "hello");
  await backsUpToFolder(a);
  await a.app.backups.run.backupNow();
  await a.clock.skip(minutes(1));
  const fresh = await a.another();
  const { backups } = fresh.app;
  // The fresh computer uses the folder of the first one, where a backup made before it existed
  // already lies.
  const destination = await backsUpToFolder(fresh, a);
  await backups.schedule.setBackupPlan({ ...backups.schedule.backupPlan, keep: 1 });
  const chains = async () => (await backups.restore.backupsIn(destination)).length;
  // Each call leaves one more chain, as the state of the last one is forgotten first. Without that
  // the run could add to the chain it had begun.
  const startChain = async (after = minutes(1)) => {
    await fresh.clock.jump(after);
    await backups.chains.forgetChainState(backups.places.backupPlaces[0]?.id ?? "");
    expect(await backups.run.backupNow()).toBe(true);
  };
  await startChain();
  // The newest one is from here, and brings nothing back from before.
  const [newest] = await backups.restore.backupsIn(destination);
  // It holds nothing that this computer lacks, hence 0. Restoring it must not count as having
  // restored the older one.
  expect(newest && (await backups.restore.restoreFrom(destination, newest))).toBe(0);
  await startChain();
  // With `keep` at 1 there are still two: the newest one from here, and the one from before, whose
  // message hasn't been brought back yet.
  expect(await chains()).toBe(2);
  // The list has the newest first, so the last entry is the backup of the first computer.
  const old = (await backups.restore.backupsIn(destination)).at(-1);
  expect(old && (await backups.restore.restoreFrom(destination, old))).toBe(1);
  // The computer that made it may still be in use.
  await startChain();
  expect(await chains()).toBe(2);
  // Two more jumps of 31 days go by without a new backup from the first computer. Then its old
  // one, which has been restored, goes too.
  for (let month = 0; month < 2; month++) await startChain(hours(31 * 24));
  expect(await chains()).toBe(1);
});

test("of two people on one computer, neither takes the other's backup for their own, however large it is", async () => {
  const [phone] = await phones(1, { registered: true });
  // This is 25 times 1048576, or 26214400 bytes, so the first account's backup is a large one.
  const { key } = await phone.app.storage.sealAndWrite("transcripts", "t", new Uint8Array(25 << 20));
  phone.app.rows.transcripts.set("t", { k: key, rec: "r" });
  await backsUpToFolder(phone);
  expect(await phone.app.backups.run.backupNow()).toBe(true);
  await phone.app.accounts.addAccountFromSignedIn();
  await phone.register();
  await phone.clock.skip(minutes(1));
  const destination = await backsUpToFolder(phone);
  // The second account is the current one by now, so these are its own parts of the app and not
  // those of the account that made the first backup.
  const { accountPin, backups } = phone.app;
  expect(await backups.run.backupNow()).toBe(true);
  const whose = async () =>
    (await backups.restore.backupsIn(destination)).map(({ isOfAccount }) => isOfAccount);
  // The newest comes first: the second account's own, then the one of the first account, which is
  // known to be foreign.
  expect(await whose()).toEqual([true, false]);
  // One that doesn't open may be the account's own then.
  accountPin.oldBackupsAt = phone.clock.now() + hours(1);
  // While old backups are still due to open, one that can't be opened is undecided, so the answer
  // is undefined and no longer false.
  expect(await whose()).toEqual([true, undefined]);
});

test("computers that share a folder keep each other's backups, and the last one of a computer that is gone", async () => {
  const { a, b: other } = await friends();
  // This is a second computer of the same account, whereas `other` belongs to somebody else. The
  // three stand for the three kinds of owner in one folder.
  const b = await a.another();
  for (const phone of [b, other]) await shareDownloads(a, phone);
  const destination = await backsUpToFolder(a);
  for (const phone of [b, other]) await backsUpToFolder(phone);
  expect(await other.app.backups.run.backupNow()).toBe(true);
  // Nobody else has backed up yet, so the one file there is the foreign one. It has to outlast
  // everything below.
  const [foreign] = await destination.list();
  const both = [a, b];
  const [ofA, ofB] = both.map(({ app }) => app.backups) as [Backups, Backups];
  const chains = async () => (await ofA.restore.backupsIn(destination)).map(({ name }) => name);
  // Each computer keeps one chain. The limit holds for each by itself, so two computers may leave
  // two.
  for (const { schedule } of [ofA, ofB]) await schedule.setBackupPlan({ ...schedule.backupPlan, keep: 1 });
  for (let month = 0; month < 4; month++)
    for (const phone of both) {
      await phone.clock.jump(hours(31 * 24));
      expect(await phone.app.backups.run.backupNow()).toBe(true);
      const [newest] = await chains();
      // After each run the newest backup has to be recognised as made by the computer that has
      // just run, although both use the same account.
      expect(await phone.app.backups.chains.isOfDevice(BackupChain.chainOf(newest ?? ""))).toBe(true);
    }
  // Its clock is wrong for a while, and nobody tells it.
  a.wire.cut();
  // With the connection cut, the computer takes a time 200 days ahead for true, and dates its
  // backup by it.
  a.clockLead = hours(200 * 24);
  expect(await ofA.run.backupNow()).toBe(true);
  a.clockLead = 0;
  a.wire.mend();
  const left = await chains();
  // One of each computer and the foreign one. The date in the future must not push out the backup
  // of the second computer.
  expect(left).toHaveLength(3);
  const others = (await ofA.restore.backupsIn(destination)).filter(({ isOfAccount }) => !isOfAccount);
  expect(others).toMatchObject([{ name: foreign?.name, isOfAccount: false }]);
  // The backup dated ahead stands first in the list, so the second computer's comes at index 1,
  // although it may be the one made last in real time.
  expect(await ofA.chains.isOfDevice(BackupChain.chainOf(left[0] ?? ""))).toBe(true);
  expect(await ofB.chains.isOfDevice(BackupChain.chainOf(left[1] ?? ""))).toBe(true);

  await ofB.schedule.setBackupPlan({ ...ofB.schedule.backupPlan, keep: 2 });
  await b.clock.jump(hours(7 * 24));
  await ofB.chains.forgetChainState(ofB.places.backupPlaces[0]?.id ?? "");
  expect(await ofB.run.backupNow()).toBe(true);
  // The first entry is still the one dated 200 days ahead. The newest of the second computer is
  // therefore the second entry.
  const [, lastOfB] = await chains();
  // One of the first computer, two of the second, which now keeps two, and the foreign one.
  expect(await chains()).toHaveLength(4);
  await b.stop();
  // The 231 days are 31 more than the 200 by which the clock was ahead, so the next backup is
  // dated after the one from the wrong clock and comes first again.
  await a.clock.jump(hours(231 * 24));
  expect(await ofA.run.backupNow()).toBe(true);
  // The second computer has been off for months, so its older backup is gone, but its last one
  // stays, as does the foreign one.
  expect(await chains()).toEqual([expect.any(String), lastOfB, foreign?.name]);
  expect(await ofA.chains.isOfDevice(BackupChain.chainOf((await chains())[0] ?? ""))).toBe(true);
});

test("a run that is asked for twice is one, and a place keeps what others have there and what it was just sent", async () => {
  const [a, b] = await phones(2, { registered: true });
  await backsUpToFolder(b);
  await b.app.backups.run.backupNow();
  // The saved name starts with the folder, which is why it is compared by its end here and
  // stripped of "Downloads/" further down.
  const [others = ""] = await new UserHome(b).saved();
  const destination = await backsUpToFolder(a, b);
  const { backups } = a.app;
  const keep = (count: number) =>
    backups.schedule.setBackupPlan({ ...backups.schedule.backupPlan, keep: count });
  const isOver: boolean[] = [];
  // Both calls are made before either can finish. As each ends, it is noted whether a run is still
  // going on.
  const runs = [1, 2].map(() =>
    backups.run.backupNow().finally(() => isOver.push(!backups.run.backupRunning)),
  );
  expect(await Promise.all(runs)).toEqual([true, false]);
  // The refused call ends first, while the other is still running. When the real run ends, it must
  // no longer be reported as running.
  expect(isOver).toEqual([false, true]);

  // Its clock was wrong.
  const [first] = (await destination.list()).filter(({ name }) => !others.endsWith(name));
  const path = a.app.backups.run.workFile("early");
  await destination.download(first as RemoteBackup, path);
  // The same bytes are put there again under a date in 2099, as a computer with a wrong clock
  // would have done.
  await destination.upload(path, "velmura-backup-20990101000000-0a1b2c3d.velmura");
  // The last eight characters of the name are the chain. It is noted as made by this device,
  // because no run here has done so, and a foreign one would not be cleared away.
  await backups.chains.noteWhose("0a1b2c3d", "device");
  await keep(1);
  await backups.chains.forgetChainState(backups.places.backupPlaces[0]?.id ?? "");
  await a.clock.skip(minutes(1));
  expect(await backups.run.backupNow()).toBe(true);
  const left = (await destination.list()).map(({ name }) => name);
  // What is left is the other person's backup and the one just sent. Going by the newest date
  // alone would keep the one from 2099 and delete the one that has just arrived.
  expect(left).toHaveLength(2);
  expect(left).toContain(others.replace("Downloads/", ""));
  expect(left).not.toContain(first?.name);
  expect(left).not.toContain("velmura-backup-20990101000000-0a1b2c3d.velmura");

  // What others add takes no room from the account's own.
  const foreign = (await destination.list()).find(({ name }) => others.endsWith(name));
  await destination.download(foreign as RemoteBackup, path);
  // Now a foreign backup has the date in 2099, under a chain that nobody has noted as this
  // device's.
  await destination.upload(path, "velmura-backup-20990101000000-4e5f6071.velmura");
  await keep(2);
  await backups.chains.forgetChainState(backups.places.backupPlaces[0]?.id ?? "");
  await a.clock.skip(minutes(1));
  expect(await backups.run.backupNow()).toBe(true);
  // Keeping two means the previous own backup and the new one. If the foreign one from 2099 took
  // one of the two places, the previous one would be missing here.
  expect((await destination.list()).map(({ name }) => name)).toEqual(expect.arrayContaining(left));
});

test.each([100, 0])(
  "a backup that was cut to %i bytes in its folder gives way to a new one",
  async (left) => {
    const { a, b } = await friends();
    await say(a, b, "hello");
    await backsUpToFolder(a);
    const { run } = a.app.backups;
    expect(await run.backupNow()).toBe(true);
    const [cut = ""] = await new UserHome(a).saved();
    // The file is shortened behind the app's back. The state of the chain is not forgotten in this
    // test, so the next run has to notice the damage by itself.
    await truncate(`${new UserHome(a).home}/${cut}`, left);
    await a.clock.skip(minutes(1));
    expect(await run.backupNow()).toBe(true);
    const fresh = await a.another();
    const destination = await backsUpToFolder(fresh, a);
    const [newest] = await destination.list();
    // The message comes back from the newest backup alone, so that one can't have been built on
    // the cut file.
    expect(newest && (await fresh.app.backups.restore.restoreFrom(destination, newest))).toBe(1);
  },
);

test("a backup counts only once the place shows all of it, and is sent again within the hour", async () => {
  const [a] = await phones(1, { registered: true });
  const { id } = await a.app.backups.places.addBackupPlace("cloud", { region: "eu" });
  await a.app.backups.schedule.setBackupPlan({ ...usualPlan, freq: "weekly" });
  const { places, run } = a.app.backups;
  const hold = () => a.relay.test.holdRequests("/cloud/eu/v1/list");
  // The list request is held twice, to stop the run at two moments: when it asks what the place
  // has, and when it asks after sending.
  const begin = hold();
  const running = run.backupNow();
  await a.clock.settle();
  begin();
  // The next hold is set right after the first is let go, with no waiting in between, so the
  // second request can't slip through.
  const goOn = hold();
  await a.clock.settle();
  // The backup has been sent, but its size is not asked yet. The place will now tell 5 bytes, and
  // the run must not count it as arrived.
  a.relay.cloud.store.run("UPDATE backups SET size = 5");
  goOn();
  expect(await running).toBe(false);
  expect(places.placeStatus.get(id)).toMatchObject({ code: "cut" });
  // Nobody asks for a backup here. The retry has to come by itself within the hour, and clears the
  // failure.
  await a.clock.skip(hours(1) + minutes(1));
  expect(places.isFailing(id)).toBe(false);
});

test("older backups stay as long as a photo can't be read, also once backups leave media out", async () => {
  const { a, b } = await friends();
  await sendPicture(a, b);
  await backsUpToFolder(a);
  const backUp = async (media: boolean) => {
    const { archives, chains, places, run, schedule } = a.app.backups;
    await schedule.setBackupPlan({ ...schedule.backupPlan, keep: 1, media });
    await chains.forgetChainState(places.backupPlaces[0]?.id ?? "");
    await a.clock.skip(minutes(1));
    expect(await run.backupNow()).toBe(true);
    // The two results belong together: while the newest backup lacks something, the older ones
    // must not be cleared away, although `keep` is 1.
    return [archives.lacksMessages, (await new UserHome(a).saved()).length];
  };
  expect(await backUp(true)).toEqual([false, 1]);
  a.disk.damage();
  // The photo can't be read from here on, so the backup is made without it, and the first one,
  // which has it, stays.
  expect(await backUp(true)).toEqual([true, 2]);
  // Leaving media out doesn't make the loss good. The older ones stay, which makes three.
  expect(await backUp(false)).toEqual([true, 3]);
  a.disk.mend();
  // Once the photo can be read and is in the newest backup, the limit of one holds again, and the
  // two others go at once.
  expect(await backUp(true)).toEqual([false, 1]);
});

test("an older backup stays while it alone has a photo whose file has vanished, and brings that back", async () => {
  const { a, b } = await friends();
  const { mediaPath = "" } = await sendPicture(a, b);
  const destination = await backsUpToFolder(a);
  const { archives, chains, places, restore, run, schedule } = a.app.backups;
  await schedule.setBackupPlan({ ...schedule.backupPlan, keep: 1 });
  const backUp = async () => {
    await chains.forgetChainState(places.backupPlaces[0]?.id ?? "");
    await a.clock.skip(minutes(1));
    expect(await run.backupNow()).toBe(true);
    return [archives.lacksMessages, (await destination.list()).length];
  };
  expect(await backUp()).toEqual([false, 1]);
  const [before] = await destination.list();
  // The file alone is removed, while the message that belongs to it stays in the chat.
  await rm(mediaPath);
  expect(await backUp()).toEqual([true, 2]);
  // No message is missing, hence 0. The restore still brings back the file, as the next run shows:
  // it lacks nothing, and the older backup may go.
  expect(before && (await restore.restoreFrom(destination, before))).toBe(0);
  expect(await backUp()).toEqual([false, 1]);
});

test.each([
  ["can't be read", (path: string) => writeFile(path, "damaged")],
  ["is gone", (path: string) => rm(path)],
])("a circle outlasts the backups that are made once the file that held it %s", async (_, lose) => {
  const [a] = await phones(1, { registered: true });
  await backsUpToFolder(a);
  await a.app.backups.schedule.setBackupPlan({ ...usualPlan, keep: 1 });
  await a.app.circles.upsertCircle({ id: "c", name: "Choir", ds: 0, pr: false, mu: false });
  expect(await a.app.backups.run.backupNow()).toBe(true);
  await a.stop();
  // The app is stopped meanwhile, so it can't write the file again from what it has in memory, and
  // meets the damage at its next start.
  await lose(`${a.folder}/support/${rowFileName("")}`);
  await a.start();
  // Two runs, each with a limit of one backup. If the loss were taken for a deletion, the backup
  // that has the circle would be cleared away by now.
  for (let n = 0; n < 2; n++) {
    await a.clock.skip(minutes(1));
    expect(await a.app.backups.run.backupNow()).toBe(true);
  }
  const fresh = await a.another();
  const destination = await backsUpToFolder(fresh, a);
  const { restore } = fresh.app.backups;
  // It isn't known which of the backups has the circle, so each is restored. One without it must
  // not take it away again.
  for (const one of await restore.backupsIn(destination)) await restore.restoreFrom(destination, one);
  expect(fresh.app.circles.circle("c")?.name).toBe("Choir");
});

test("older backups may go again once circles can be read again", async () => {
  const [a] = await phones(1, { registered: true });
  await backsUpToFolder(a);
  await a.app.circles.upsertCircle({ id: "c", name: "Choir", ds: 0, pr: false, mu: false });
  const path = `${a.folder}/support/${rowFileName("")}`;
  const lacksAnything = async () => {
    await a.clock.skip(minutes(1));
    expect(await a.app.backups.run.backupNow()).toBe(true);
    return a.app.backups.archives.lacksMessages;
  };
  await a.stop();
  const whole = await readFile(path);
  for (const [bytes, lacks] of [
    [whole.map((byte) => byte ^ 1), true],
    [whole, false],
  ] as const) {
    await writeFile(path, bytes);
    await a.start();
    expect(await lacksAnything()).toBe(lacks);
    // Stopping here keeps the app from writing to the file while the next round replaces it.
    await a.stop();
  }
});

test("a transcript can be read after a restore when it was edited between two backups, and is as long as before", async () => {
  const [a] = await phones(1, { registered: true });
  await backsUpToFolder(a);
  const { backups, calls, rows, storage } = a.app;
  const { key } = await storage.sealAndWrite("transcripts", "t", utf8("On Friday"));
  rows.transcripts.set("t", { k: key, rec: "r" });
  await backups.run.backupNow();
  await a.clock.skip(minutes(1));
  // Both texts have nine characters, so the sealed file can't be told from the earlier one by its
  // length. A run that went by size alone would leave the edit out.
  await calls.transcripts.updateTranscriptText("t", "On Sunday");
  await backups.run.backupNow();
  const fresh = await a.another();
  const destination = await backsUpToFolder(fresh, a);
  const { restore } = fresh.app.backups;
  const [newest] = await restore.backupsIn(destination);
  if (newest) await restore.restoreFrom(destination, newest);
  expect(await fresh.app.calls.transcripts.transcriptText("t")).toBe("On Sunday");
});

test("backup files that are made at the same time are whole, each of them", async () => {
  const { a, b } = await friends();
  await say(a, b, "hello");
  const { archives } = a.app.backups;
  // Both begin before either is done, so they must not share a file while they are being built.
  const paths = await Promise.all([archives.exportBackupToFile(), archives.exportBackupToFile()]);
  // Each file goes to a computer of its own. On the same one, the second import would find the
  // message already there and give 0.
  for (const path of paths) expect(await importFile(await a.another(), path)).toBe(1);
});

test("a run for which the computer has no room says so, also when it is full before it begins", async () => {
  const [a] = await phones(1, { registered: true });
  await backsUpToFolder(a);
  const { places, run } = a.app.backups;
  a.disk.fill();
  expect(await run.backupNow()).toBe(false);
  // The failure is noted as one of building the backup, which sets it apart from a place that
  // refuses or cuts it.
  expect([...places.placeStatus.values()]).toMatchObject([{ code: "build" }]);
  a.disk.free();
  expect(await run.backupNow()).toBe(true);
});

/**
 * "-wal" and "-shm" are the files SQLite keeps beside a database. They go along with it, as the
 * log could still hold some of the messages. Either may be absent, hence `force`.
 */
const losses: [what: string, spoil: (file: string) => Promise<unknown>][] = [
  ["damaged", (file) => writeFile(file, "no history".repeat(1000))],
  ["missing", (file) => Promise.all(["", "-wal", "-shm"].map((part) => rm(file + part, { force: true })))],
];

for (const [what, spoil] of losses)
  test(`chats that are lost with a ${what} history aren't backed up as deleted`, async () => {
    const { a, b } = await friends();
    await say(a, b, "hello");
    const destination = await backsUpToFolder(a);
    await a.app.backups.schedule.setBackupPlan({ ...a.app.backups.schedule.backupPlan, keep: 1 });
    await a.app.backups.run.backupNow();
    const [before] = await destination.list();
    await a.kill();
    // The start that meets the spoiled history is 1000 hours earlier, and the next comes 1001
    // hours later. The last run is thus an hour after the backup, but more than 41 days after the
    // loss.
    await a.clock.jump(-hours(1000));
    await spoil(`${a.folder}/support/${historyNames("").main}`);
    // The user closes the window as soon as the empty list shows.
    a.log.length = 0;
    void a.start();
    // This gives way to the app's own work until it logs the rows, so that the kill comes early in
    // the start, but not before the loss can be met.
    while (!a.log.some((line) => line.includes("store_rows"))) await new Promise(setImmediate);
    await a.kill();
    await a.clock.jump(hours(1001));
    await a.start();
    const { places, restore, run } = a.app.backups;
    expect(await run.backupNow()).toBe(true);
    const there = await places.destinationOf(places.placesOn[0] as BackupPlace);
    const [, old] = await restore.backupsIn(there);
    // The limit is one, yet the backup from before the loss is still there beside the new one.
    // Chats that vanished with their file must not count as deleted.
    expect(old?.name).toBe(before?.name);
    expect(old && (await restore.restoreFrom(there, old))).toBe(1);
  });

test("backups from before a reset of the PIN stay, and open when the relay lets them", async () => {
  const { a, b } = await friends();
  await say(a, b, "hello");
  await a.app.accountPin.setVelmuraPin("314159");
  const path = `${a.folder}/kept.velmura`;
  await copyFile((await a.app.backups.archives.exportBackupToFile()) ?? "", path);
  await a.app.backups.places.addBackupPlace("cloud", { region: "eu" });
  expect(await a.app.backups.run.backupNow()).toBe(true);
  await a.clock.skip(minutes(1));

  // A second computer joins by the recovery phrase and says that the PIN was forgotten. The reset
  // can be completed after seven days, and from then on the older file doesn't open for a while.
  const fresh = await a.beside();
  const { accountPin, connection, recovery } = fresh.app;
  accountPin.pinAsker = async () => "forgot";
  await recovery.restoreFromPhrase(a.app.onboarding.recoveryPhrase.join(" "));
  await fresh.clock.jump(hours(7 * 24));
  expect(await accountPin.completePinResetHere(async () => ({ pin: "161803" }))).toBeUndefined();
  fresh.app.onboarding.completeOnboarding();
  await fresh.clock.skip(minutes(1));
  expect(connection.channelJoined).toBe(true);
  // Instead of a number the import gives a sentence with the date, so the user knows to keep the
  // file.
  expect(await importFile(fresh, path)).toMatch(
    /^Backups from before your PIN was reset open again on \d.*\. Keep them\.$/,
  );

  // Also without the relay, it is known that they are still needed.
  fresh.wire.cut();
  await fresh.restart();
  expect(fresh.app.accountPin.oldBackupsAt).toBeGreaterThan(fresh.clock.now());
  fresh.wire.mend();
  // A clock that is ahead opens nothing, and has nobody ask all the time.
  fresh.clockLead = hours(48);
  // In truth 22 days pass, but the computer's own clock shows 24. By its own reckoning the date
  // has come, while the relay still says no.
  await fresh.clock.jump(hours(22 * 24));
  await fresh.app.accountPin.refreshAccountControl("test");
  await fresh.clock.settle();
  expect(fresh.app.accountPin.oldBackupsClosed).toBe(true);
  fresh.clockLead = 0;
  // The relay refuses once more after the clock has been set right. The first refresh below gets
  // that answer, and the second has to ask again in spite of it.
  fresh.relay.test.answer("/api/pin/previous-share", 404, {}, { times: 1 });
  await fresh.clock.jump(hours(2 * 24));
  for (let time = 0; time < 2; time++) await fresh.app.accountPin.refreshAccountControl("test");
  await fresh.clock.settle();
  // The date is dropped once the old backups can be opened, and the import then gives a number
  // again.
  expect(fresh.app.accountPin.oldBackupsAt).toBeUndefined();
  expect(await importFile(fresh, path)).toBe(1);
  await fresh.app.backups.places.addBackupPlace("cloud", { region: "eu" });
  const cloud = await fresh.app.backups.cloud.cloudIn("eu");
  // This is the cloud backup that the first computer made before the reset.
  const [before] = (await cloud?.list()) ?? [];
  expect(await fresh.app.backups.run.backupNow()).toBe(true);
  expect(before).toBeDefined();
  // It has to be listed exactly as before, next to the one that was just made after the reset.
  expect(await cloud?.list()).toContainEqual(before);
});

test("without words there is nothing to seal with, and without a place nowhere to go", async () => {
  const [a] = await phones(1);
  // This phone isn't registered. Neither call throws: the run gives false, and the export gives no
  // path.
  expect(await a.app.backups.run.backupNow()).toBe(false);
  expect(await a.app.backups.archives.exportBackupToFile()).toBeUndefined();
});

test("at another relay backups open only here until there is a new PIN, and earlier ones once the old relay was used", async () => {
  const { a, b } = await friends();
  await say(a, b, "hello");
  expect(await a.app.accountPin.setVelmuraPin("314159")).toBeUndefined();
  const kept = async ({ app }: Phone, path: string) => {
    await copyFile((await app.backups.archives.exportBackupToFile()) ?? "", path);
    return path;
  };
  const before = await kept(a, `${a.folder}/before.velmura`);
  await a.stop();
  // The same folder is opened again, but with a new relay that starts empty. The first phone had
  // to stop before, as both use the same files.
  const there = new Phone(
    a.folder,
    await startRelay({ clock: a.clock, folder: await emptyFolder() }),
    a.clock,
    {},
  );
  onTestFinished(() => there.stop());
  await there.start();
  await there.clock.skip(minutes(1));
  const { accountPin, backups, onboarding } = there.app;
  // The account is the same, but this relay knows of no PIN yet, so for now a backup could be
  // opened on this computer alone.
  expect(backups.keys.openOnlyHere).toBe(true);
  expect(await accountPin.setVelmuraPin("161803")).toBeUndefined();
  expect(backups.keys.openOnlyHere).toBe(false);

  const fresh = await there.beside({ build: { isRelayHere: false } });
  fresh.app.accountPin.pinAsker = async () => ({ pin: "161803" });
  await fresh.app.recovery.restoreFromPhrase(onboarding.recoveryPhrase.join(" "));
  fresh.app.onboarding.completeOnboarding();
  // The file was made under the PIN at the old relay, which this one can't help with. The user is
  // told where it would open.
  expect(await importFile(fresh, before)).toContain("start Velmura with that one");
  expect(await importFile(fresh, await kept(there, `${a.folder}/after.velmura`))).toBe(1);
  await fresh.stop();
  const atOldRelay = await startedWith(a.wire, fresh, 1);
  atOldRelay.app.accountPin.pinAsker = async () => ({ pin: "314159" });
  expect(await atOldRelay.app.connection.goAlong()).toBeUndefined();
  // The 0 means that the file could be opened and had nothing new, as its message has already come
  // with the later one. A file that stays closed gives a sentence instead.
  expect(await importFile(atOldRelay, before)).toBe(0);
});
