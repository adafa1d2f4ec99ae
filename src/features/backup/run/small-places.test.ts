/*
 * Runs backups against drives and servers with little room, and checks that old ones make way
 * without leaving anybody without a backup that opens. The sizes follow from `whole`:
 * `fillWithCalls` makes a backup about that large, and each limit is a multiple of it, so that the
 * number of backups that fit is known. Most tests then move the clock by weeks or months, wait for
 * the run and look at the newest backup in the place. `restoredFrom` goes further and restores it
 * on a new computer, where the count of messages tells which backup it was.
 */
import { watch } from "node:fs";
import { readdir, rm, stat, symlink, writeFile } from "node:fs/promises";
import { basename, join } from "node:path";
import { expect, test } from "vitest";
import { backsUpToFolder, shareDownloads } from "#test/backups.ts";
import { hours } from "#test/clock.ts";
import { Drive } from "#test/disk.ts";
import { friends, say } from "#test/friends.ts";
import { type Phone, phones } from "#test/phone.ts";
import { hasServers } from "#test/servers/debian-servers.ts";
import { before } from "#test/servers/front.ts";
import { serve } from "#test/servers/server.ts";
import { webDavServer } from "#test/servers/webdav-server.ts";
import { UserHome } from "#test/user-home.ts";
import { madeAt } from "../chains/backup-chain.ts";
// The clock can't see it being loaded by the first run.
import "../places/destination-for.ts";
import { usualPlan } from "../schedule/backup-plan.ts";

const megabyte = 1 << 20;
/** What a whole backup takes once `fillWithCalls` has run. The changes of a week take little beside it. */
const whole = 16 * megabyte;

async function fillWithCalls({ app: { rows, storage } }: Phone): Promise<void> {
  // One transcript of 15 MB makes up nearly all of the backup, and the 16 in `whole` leave 1 MB
  // for the rest.
  const { key } = await storage.sealAndWrite("transcripts", "t", new Uint8Array(15 * megabyte));
  rows.transcripts.set("t", { k: key, rec: "r" });
}

/** The newest backup there, and how many messages a new computer gets from it. */
async function restoredFrom(phone: Phone, folder?: "downloads" | "pictures"): Promise<number | undefined> {
  const fresh = await phone.another();
  // The new computer gets the home of the first one, and so sees the same folders. Its own home
  // has to go first, as a link can't be made where something exists.
  await rm(new UserHome(fresh).home, { recursive: true, force: true });
  await symlink(new UserHome(phone).home, new UserHome(fresh).home);
  const { places, restore } = fresh.app.backups;
  const s = folder ? await fresh.platform.backupFolders.passFor(folder) : { region: "eu" };
  const kind = folder ? "folder" : "cloud";
  const destination = await places.destinationOf({ id: "p", kind, on: true, s: { ...s } });
  const [newest] = await restore.backupsIn(destination);
  // Stays undefined where the place has no backup, which no expected count equals.
  const count = newest && (await restore.restoreFrom(destination, newest));
  await fresh.stop();
  return count;
}

test("small places have a fresh backup in each week of a year, and a new computer restores from it", {
  timeout: 180_000,
}, async () => {
  const { a, b } = await friends();
  await fillWithCalls(a);
  const { backupFolders } = a.platform;
  const { places, run, schedule } = a.app.backups;
  // The usual plan keeps three in each place.
  new Drive(`${new UserHome(a).home}/Downloads`, 3 * whole + megabyte);
  // 25 MB hold one whole backup and the small changes after it, but never two whole ones, although
  // the plan would keep three.
  new Drive(`${new UserHome(a).home}/Pictures`, 1.5 * whole + megabyte);
  a.relay.limits.cloudBytesEach = 1.5 * whole + megabyte;
  await places.addBackupPlace("folder", { ...(await backupFolders.passFor("downloads")) });
  await places.addBackupPlace("folder", { ...(await backupFolders.passFor("pictures")) });
  await places.addBackupPlace("cloud", { region: "eu" });
  await schedule.setBackupPlan({ ...usualPlan, freq: "weekly" });
  for (let week = 1; week <= 52; week++) {
    await say(a, b, `week ${week}`);
    await a.clock.jump(hours(7 * 24));
    // The places are only looked at once the run has ended, or the newest backup could still be on
    // its way.
    await run.underWay;
    for (const place of places.backupPlaces) {
      const [newest] = await (await places.destinationOf(place)).list();
      const isFresh = newest !== undefined && a.clock.now() - madeAt(newest) < hours(24);
      expect([week, place, isFresh]).toEqual([week, place, true]);
    }
    // One message is sent each week, so the backup of week 26 has to bring 26 of them.
    if (week % 26 === 0)
      for (const folder of ["downloads", "pictures", undefined] as const)
        expect([folder, await restoredFrom(a, folder)]).toEqual([folder, week]);
  }
});

test.skipIf(!hasServers).each([
  ["500", 500],
  ["405", 405],
  ["that it has a file of which it keeps only the start", 201],
] as const)(
  "a server that answers %s where it is full never goes without a new backup for long",
  async (_, status) => {
    const { a, b } = await friends();
    await fillWithCalls(a);
    const { folder, url } = await webDavServer();
    const room = 2 * whole + megabyte;
    const used = async () => {
      const files = await Promise.all((await readdir(folder)).map((name) => stat(join(folder, name))));
      return files.reduce((sum, { size }) => sum + size, 0);
    };
    const full = before(url, async ({ headers, method, url: path = "" }) => {
      // Counts what lies in the folder before each upload. With 33 MB of room, two whole backups
      // take about 32, and a third is refused.
      const isRefused = method === "PUT" && (await used()) + Number(headers["content-length"]) > room;
      // Here the upload seems to have worked, but the file has only five bytes, so the answer
      // alone doesn't tell that the place is full.
      if (isRefused && status === 201) await writeFile(join(folder, basename(path)), "VLMB2");
      return isRefused ? status : undefined;
    });
    const { places, run, schedule } = a.app.backups;
    const place = await places.addBackupPlace("webdav", { url: (await serve(full)).url, user: "u" }, "pw");
    await schedule.setBackupPlan({ ...usualPlan, freq: "weekly" });
    const weeks: number[] = [];
    for (let week = 1; week <= 26; week++) {
      await say(a, b, `week ${week}`);
      await a.clock.jump(hours(7 * 24));
      await run.underWay;
      const [newest] = await (await places.destinationOf(place)).list();
      weeks.push(newest ? (a.clock.now() - madeAt(newest)) / hours(7 * 24) : Infinity);
    }
    // It was full for a while, and has made room.
    expect(Math.max(...weeks)).toBeGreaterThan(4);
    // None of these answers says that there is no room, so all older chains but the sound one may
    // go only once the place has failed for `fourWeeks`. That is why the newest backup gets older
    // than four weeks. A place with none at all counts as `Infinity` and fails here.
    expect(Math.max(...weeks)).toBeLessThan(6);
  },
  120_000,
);

/** Resolves once this has happened so many times in a folder. */
function once(folder: string, isIt: (name: string) => boolean, times: number): Promise<void> {
  return new Promise((resolve) => {
    const watcher = watch(folder, (_, name) => {
      // Names that don't match leave the count alone, since `--times` is only reached after `isIt`
      // has said yes.
      if (!isIt(name ?? "") || --times > 0) return;
      watcher.close();
      resolve();
    });
  });
}

test("whoever is killed while they make room has their newest backup there, and others who share the drive keep theirs", async () => {
  const { a, b } = await friends();
  const other = await a.another();
  await shareDownloads(a, other);
  const downloads = `${new UserHome(a).home}/Downloads`;
  const drive = new Drive(downloads, 1e9);
  const destination = await backsUpToFolder(other);
  await backsUpToFolder(a);
  const month = hours(30 * 24);
  for (const phone of [other, a, a]) {
    await fillWithCalls(phone);
    await a.clock.jump(month);
    expect(await phone.app.backups.run.backupNow()).toBe(true);
  }
  const ofOther = (await destination.list()).at(-1);
  // The drive holds three whole backups now, one of `other` and two of `a`, and 56 MB are too few
  // for a fourth. The next run has to delete one first.
  drive.hold(3.5 * whole);
  const isUnfinished = (name: string) => name.startsWith(".");
  const isBackup = (name: string) => name.startsWith("velmura");
  // The numbers count events in the folder. For finished backups the first is the deletion of the
  // oldest and the second the arrival of the new one, and unfinished files have names that start
  // with a dot.
  const moments = [
    ["the oldest has gone", isBackup, 1],
    ["the new one is half there", isUnfinished, 5],
    ["the new one is there, and nothing has noted that", isBackup, 2],
  ] as const;
  for (const [index, [moment, isIt, times]] of moments.entries()) {
    await say(a, b, moment);
    await a.clock.jump(month);
    const killed = once(downloads, isIt, times).then(() => a.kill());
    void a.app.backups.run.backupNow();
    await killed;
    // In round `index` there are `index + 1` messages, but the last is only in the backup of this
    // round. Killed before that is there, the place gives `index`, and in the third round 3.
    expect([moment, await restoredFrom(other, "downloads")]).toEqual([moment, index + (times === 2 ? 1 : 0)]);
    await a.start();
    expect([moment, await a.app.backups.run.backupNow()]).toEqual([moment, true]);
    expect([moment, await restoredFrom(other, "downloads")]).toEqual([moment, index + 1]);
  }
  expect(await destination.list()).toContainEqual(ofOther);
});

test("a place with room for one backup takes it at once after a run that was cut off there", async () => {
  const [a] = await phones(1, { registered: true });
  await fillWithCalls(a);
  const downloads = `${new UserHome(a).home}/Downloads`;
  // 17 MB leave 1 MB beside a whole backup, so what the killed run has left must not stay in the
  // way of the next.
  new Drive(downloads, whole + megabyte);
  await backsUpToFolder(a);
  const killed = once(downloads, (name) => name.startsWith("."), 5).then(() => a.kill());
  void a.app.backups.run.backupNow();
  await killed;
  await a.start();
  expect(await a.app.backups.run.backupNow()).toBe(true);
});

test("a new computer whose backups don't fit beside those that it has restored takes their place a month later", async () => {
  const { a, b } = await friends();
  await fillWithCalls(a);
  new Drive(`${new UserHome(a).home}/Downloads`, 3 * whole + megabyte / 4);
  await backsUpToFolder(a);
  for (const _ of [1, 2]) {
    await a.clock.jump(hours(31 * 24));
    expect(await a.app.backups.run.backupNow()).toBe(true);
  }
  await a.clock.jump(hours(24));
  const fresh = await a.another();
  await rm(new UserHome(fresh).home, { recursive: true, force: true });
  await symlink(new UserHome(a).home, new UserHome(fresh).home);
  await a.stop();
  const { offer, places, restore, run, schedule } = fresh.app.backups;
  const destination = await backsUpToFolder(fresh);
  const [old] = await restore.backupsIn(destination);
  expect(old && (await restore.restoreFrom(destination, old))).toBeDefined();
  await schedule.setBackupPlan({ ...usualPlan, freq: "weekly" });
  await offer.answer(true);
  const codes: (string | undefined)[] = [];
  const gaps: (string | undefined)[] = [];
  for (let week = 1; week <= 6; week++) {
    await say(b, fresh, `week ${week}`);
    await fresh.clock.jump(hours(7 * 24));
    await run.underWay;
    codes.push(...Array.from(places.placeStatus.values(), ({ code }) => code));
    gaps.push(fresh.app.recovery.gap);
  }
  // Some run must have met the full drive, or the test would show nothing, and the last one must
  // have got through.
  expect([codes.includes("space"), codes.at(-1)]).toEqual([true, undefined]);
  expect([gaps.includes("backups"), gaps.at(-1)]).toEqual([true, undefined]);
});

test("a computer without room for a whole backup seals none, tries again a day later, and goes on with the one before", async () => {
  const { a, b } = await friends();
  await fillWithCalls(a);
  const own = new Drive(a.app.storage.dirFor("backup"), whole);
  const destination = await backsUpToFolder(a);
  const { places, run, schedule } = a.app.backups;
  // Three days from now, with 7 for Sunday: from a Thursday, (4 + 3) % 7 is 0 and becomes 7. No
  // planned time comes in the 26 hours of the first two passes, so only the retry can make the
  // backup there.
  await schedule.setBackupPlan({ ...usualPlan, freq: "weekly", weekday: (new Date().getDay() + 3) % 7 || 7 });
  const pass = async (count: number, ms: number) => {
    for (; count > 0; count--) {
      await a.clock.jump(ms);
      await run.underWay;
    }
  };
  const failures = () => a.log.filter((line) => line.includes("place_fail")).length;
  await pass(12, hours(1));
  expect([failures(), [...places.placeStatus.values()]]).toMatchObject([1, [{ code: "build" }]]);
  own.hold(3 * whole);
  await pass(14, hours(1));
  expect(await destination.list()).toHaveLength(1);
  own.hold(whole);
  for (let week = 1; week <= 6; week++) {
    await say(a, b, "hello");
    await pass(1, hours(7 * 24));
    // A week's changes fit on the small drive, where another whole backup wouldn't, so each week
    // adds one file to the same chain.
    expect(await destination.list()).toHaveLength(1 + week);
  }
  // What would have filled it.
  expect(a.log.filter((line) => line.includes("the disk is full"))).toEqual([]);
});
