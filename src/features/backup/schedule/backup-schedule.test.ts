/*
 * Runs whole simulated devices through days and weeks to check when scheduled backups are made,
 * made up for, tried again or left alone. Most tests start with `withPlace`, which gives a device
 * a place and a weekly plan and lets its first run happen. They then move the clock, with `jump`
 * over long stretches and `skip` to let what is due happen, while a lock, a dead server, a full
 * cloud or a wrong clock gets in the way. What came of it is read from the log through `runsOf`,
 * from the files saved, and from the state of the places and the schedule.
 */
import { cp, mkdir, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { PlatformError } from "#platform/platform.ts";
import { readBackupKey } from "#storage/backup-key.ts";
import { hours, minutes, seconds } from "#test/clock.ts";
import { friends, say } from "#test/friends.ts";
import { armLock } from "#test/media.ts";
import { type Phone, phones } from "#test/phone.ts";
import { serveNobody } from "#test/servers/server.ts";
import { UserHome } from "#test/user-home.ts";
// The clock can't see it being loaded by the first run.
import "../places/destination-for.ts";
import { usualPlan } from "./backup-plan.ts";

const weekly = { ...usualPlan, freq: "weekly" } as const;

/** Whatever day it is, its time doesn't come today or tomorrow. */
const inThreeDays = { ...weekly, weekday: (new Date().getDay() + 3) % 7 || 7 };

/**
 * A plan that never ran is due at once, so the minute at the end is enough for the first backup. A
 * device that is still being asked about an old backup makes none here.
 */
async function withPlace(phone: Phone): Promise<void> {
  const { places, schedule } = phone.app.backups;
  await places.addBackupPlace("folder", { ...(await phone.platform.backupFolders.passFor("downloads")) });
  await schedule.setBackupPlan(weekly);
  await phone.clock.skip(minutes(1));
}

/** One that finds nothing new sends no file, and still counts. */
const runsOf = ({ log }: Phone) => log.filter((line) => line.includes("[backup] place_ok")).length;

test("a backup that was slept through or locked out is made up for once", async () => {
  const [phone] = await phones(1, { registered: true });
  const { clock, program } = phone;
  const nextSlot = () => (program.app.backups.schedule.nextBackupAt ?? 0) - clock.now();
  await withPlace(phone);
  expect(runsOf(phone)).toBe(1);

  // Wakes 30 hours after the planned time. The three hours that follow would show a second run,
  // but after the first one the next is due only at the coming slot.
  await clock.jump(nextSlot() + hours(30));
  await clock.skip(hours(3));
  expect(runsOf(phone)).toBe(2);

  await phone.app.appLock.setAppPin("314159");
  await phone.app.appLock.setAppLockEnabled(true);
  await phone.app.appLock.lockNow();
  await clock.jump(nextSlot() + hours(1));
  await clock.skip(hours(3));
  // The window is open and locked, so the due run waits, however many hours pass.
  expect(runsOf(phone)).toBe(2);
  await phone.app.appLock.unlock();
  await clock.skip(minutes(1));
  expect(runsOf(phone)).toBe(3);
});

test("a backup that an unlock makes up for has the wallet too", async () => {
  const [phone] = await phones(1, { registered: true });
  const { clock } = phone;
  await phone.app.zidure.v4.merge({ wallet: "w1" });
  await armLock(phone);
  await withPlace(phone);
  await phone.app.appLock.lockNow();
  // Eight days are longer than the week between two slots, so one passes behind the lock on
  // whatever day the test runs.
  await clock.jump(hours(8 * 24));
  await phone.app.appLock.unlock();
  await clock.skip(minutes(1));
  expect(runsOf(phone)).toBe(2);

  const { app, platform } = phone;
  const home = new UserHome(phone);
  const paths = (await home.saved()).sort().map((name) => join(home.home, name));
  const keys = [(await readBackupKey(app.secureStore)) ?? ""];
  const history = await app.backups.archives.history();
  const { signal } = new AbortController();
  const read = await platform.archives.read({ keys, paths, history, signal });
  expect(read).toMatchObject({ fields: { echoes_v4: { wallet: "w1" } } });
});

test("a device that gives up its words has nothing due any more, and nothing that failed", {
  timeout: 120_000,
}, async () => {
  const [a] = await phones(1, { registered: true });
  const b = await a.another();
  const pin = "246813";
  expect(await a.app.accountPin.setVelmuraPin(pin)).toBeUndefined();
  await b.app.backups.offer.answer(false);
  await withPlace(b);
  expect(runsOf(b)).toBe(1);
  await a.clock.jump(hours(73));
  await a.app.devices.refreshDevices();
  const { newWords } = a.app;
  expect(await newWords.requestRotation(newWords.newWordsForRotation(), pin)).toBeUndefined();
  await a.clock.jump(hours(24.1));
  await a.clock.skip(minutes(2));
  expect(b.app.newWords.news).toEqual({ arrived: true });

  const { appLock } = b.app;
  await appLock.setAppPin(pin);
  await appLock.setAppLockEnabled(true);
  // The order matters: the lock is still on when the device restarts, so the third round begins
  // with a locked start.
  for (const state of ["open", "locked", "restarted"]) {
    if (state === "locked") await appLock.lockNow();
    if (state === "restarted") await b.restart();
    // Read anew in each round, since a restart may have put another app in the place of the one
    // before.
    const { places, schedule } = b.app.backups;
    await b.clock.jump(hours(8 * 24));
    await b.clock.skip(hours(2));
    const failing = places.backupPlaces.filter(({ id }) => places.isFailing(id));
    expect({ state, next: schedule.nextBackupAt, failing }).toEqual({ state, next: undefined, failing: [] });
  }
  expect(b.log.filter((line) => line.includes("backup_build"))).toEqual([]);
});

test("without a window, a due backup is made behind the lock too, and shows nothing", async () => {
  const { a: phone, b: bea } = await friends();
  const { appLock, backups } = phone.app;
  await withPlace(phone);
  // Without something new the run would send no file, and the count of two below would miss it.
  await say(phone, bea, "new since the last backup");
  await appLock.setAppPin("314159");
  await appLock.setAppLockEnabled(true);
  await appLock.lockNow();
  const nextAt = backups.schedule.nextBackupAt ?? 0;
  phone.screen.allowed = true;
  await phone.closeWindow();
  await phone.clock.jump(nextAt - phone.clock.now());
  await phone.clock.skip(minutes(1));
  expect(await new UserHome(phone).saved()).toHaveLength(2);
  expect(phone.screen.all).toEqual([]);
});

test("a backup that a window cuts off stays due, and no place is said to have failed", async () => {
  const [phone] = await phones(1, { registered: true });
  const { clock } = phone;
  await withPlace(phone);
  const nextAt = phone.app.backups.schedule.nextBackupAt ?? 0;
  const server = await serveNobody();
  const { id } = await phone.app.backups.places.addBackupPlace(
    "webdav",
    { url: server.url, user: "u" },
    "pw",
  );
  await phone.app.appLock.setAppPin("314159");
  await phone.app.appLock.setAppLockEnabled(true);
  await phone.closeWindow();
  await clock.jump(nextAt - clock.now());
  await clock.skip(seconds(5));
  // Makes sure that the run had reached the server and was hanging there when the device stops.
  // Otherwise nothing would have been cut off.
  expect(server.asked).toBeGreaterThan(0);
  await phone.stop();
  server.hangs = false;
  await phone.start();
  const { places, schedule } = phone.app.backups;
  // Looked at before the unlock, while the backup is still owed: neither a failure nor a retry may
  // have been noted for the run that was cut off.
  expect([places.isFailing(id), schedule.backupRetryAt]).toEqual([false, undefined]);
  await phone.app.appLock.unlock();
  await clock.skip(minutes(1));
  expect(schedule.lastBackupAt).toBeGreaterThanOrEqual(nextAt);
});

test("a run that the lock cuts off is made up for, and no place is said to have failed", async () => {
  const { a: phone, b: bea } = await friends();
  const { clock, platform } = phone;
  const { places, run, schedule } = phone.app.backups;
  const server = await serveNobody();
  await places.addBackupPlace("webdav", { url: server.url, user: "u" }, "pw");
  const downloads = await platform.backupFolders.passFor("downloads");
  // Keeps the id of the folder, which works. The server hangs throughout, so only the folder can
  // show whether the lock is held against a place.
  const { id } = await places.addBackupPlace("folder", { ...downloads });
  await schedule.setBackupPlan(weekly);
  await clock.skip(minutes(5));
  await say(phone, bea, "new since the last backup");
  await phone.app.appLock.setAppPin("314159");
  await phone.app.appLock.setAppLockEnabled(true);
  void run.backupNow();
  await clock.settle();
  await phone.app.appLock.lockNow();
  await clock.skip(minutes(5));
  expect([run.backupRunning, places.isFailing(id)]).toEqual([false, false]);
  // A time that isn't in the future means that the backup is still due, so the unlock can start
  // it.
  expect(schedule.nextBackupAt).toBeLessThanOrEqual(clock.now());
  await phone.app.appLock.unlock();
  await clock.skip(minutes(5));
  expect(await new UserHome(phone).saved()).toHaveLength(2);
});

test("a place that was off while another one got its backup has its own within the hour", async () => {
  const [phone] = await phones(1, { registered: true });
  await withPlace(phone);
  const { places, run, schedule } = phone.app.backups;
  const cloud = await places.addBackupPlace("cloud", { region: "eu" });
  phone.wire.cut();
  const running = run.backupNow();
  await phone.clock.skip(minutes(3));
  // One place that got its backup is enough for the run to succeed, though the cloud is out of
  // reach.
  expect(await running).toBe(true);
  expect(places.placeStatus.get(cloud.id)).toMatchObject({ code: "network" });
  // Nothing is sealed for a place that can't be reached.
  expect(phone.log.filter((line) => line.includes("[backup] export_ok"))).toHaveLength(1);
  const { lastBackupAt } = schedule;
  phone.wire.mend();
  await phone.clock.skip(minutes(62));
  expect(places.isFailing(cloud.id)).toBe(false);
  // `runsOf` counts places, not runs: the folder twice and the cloud once make 3. The retry for
  // the cloud alone leaves `lastBackupAt` as it was, so it doesn't count as a run of the plan.
  expect([runsOf(phone), schedule.lastBackupAt]).toEqual([3, lastBackupAt]);
});

test("a clock that was years ahead for a while holds up no later backup", async () => {
  const [phone] = await phones(1, { registered: true });
  const { clock } = phone;
  await clock.jump(hours(30_000));
  await withPlace(phone);
  const folder = join(new UserHome(phone).home, "Downloads");
  await rm(folder, { recursive: true });
  await writeFile(folder, "in the way");
  // 200 hours are more than a week, so a run comes due and fails at the file that stands where the
  // folder should be.
  await clock.jump(hours(200));
  await clock.skip(minutes(1));
  await rm(folder);
  expect([runsOf(phone), phone.app.backups.schedule.backupRetryAt]).toEqual([1, expect.any(Number)]);
  // Takes back both jumps, 30,000 and 200 hours. The last success and the retry now lie more than
  // three years ahead, and a schedule that believed them would wait that long.
  await clock.jump(-hours(30_200));
  await phone.restart();
  await clock.skip(minutes(1));
  expect(runsOf(phone)).toBe(2);
  expect(phone.app.backups.schedule.nextBackupAt).toBeGreaterThan(clock.now());
});

test("a backup that fails after the clock was ahead counts as failing", async () => {
  const [phone] = await phones(1, { registered: true });
  const { clock } = phone;
  await clock.jump(hours(2));
  await withPlace(phone);
  // Now the success is later by the clock than the failure that follows, so comparing the two
  // times alone would call the place fine.
  await clock.jump(-hours(2));
  const folder = join(new UserHome(phone).home, "Downloads");
  await rm(folder, { recursive: true });
  await writeFile(folder, "in the way");
  const { places, run } = phone.app.backups;
  await run.backupNow();
  expect(places.backupPlaces.map(({ id }) => places.isFailing(id))).toEqual([true]);
});

test("whoever comes back and starts fresh finds their old backup later, even where only one is kept", {
  timeout: 120_000,
}, async () => {
  const [old] = await phones(1, { registered: true });
  await withPlace(old);
  const [left = ""] = await new UserHome(old).saved();
  const phone = await old.another();
  await mkdir(join(new UserHome(phone).home, "Downloads"), { recursive: true });
  await cp(join(new UserHome(old).home, left), join(new UserHome(phone).home, left));
  await withPlace(phone);
  // With one to keep, `pruneBackups` has no room for an older chain of the device itself. The
  // copied one was made by another computer, and as no later chain of that kind follows, it counts
  // as needed and stays.
  await phone.app.backups.schedule.setBackupPlan({ ...weekly, keep: 1 });
  await phone.restart();
  await phone.clock.skip(hours(2));
  // Still being asked, so the empty account isn't backed up.
  expect(runsOf(phone)).toBe(0);
  await phone.app.backups.offer.answer(false);
  await phone.clock.skip(hours(1));
  expect(runsOf(phone)).toBe(1);
  const kept = await new UserHome(phone).saved();
  expect([kept.length, kept.includes(left)]).toEqual([2, true]);
});

test.each([
  ["folder", "device", { path: "/backups" }],
  ["cloud", "relay", { region: "eu" }],
])("the one %s of an earlier version becomes a place that runs every week", async (kind, target, s) => {
  const [phone] = await phones(1, { registered: true });
  const { backupFolder, backupTarget, relayBackupEnabled } = phone.app.secureStore;
  await backupFolder.save("/backups");
  await backupTarget.save(target);
  await relayBackupEnabled.save(true);
  // The second start must find the place already made and not add it again.
  for (let start = 0; start < 2; start++) {
    await phone.restart();
    const { places, schedule } = phone.app.backups;
    expect(places.backupPlaces).toMatchObject([{ kind, on: true, s }]);
    expect(schedule.backupPlan).toEqual(weekly);
  }
});

test("a history that no backup can hold is sealed again at the next planned time, not before", {
  timeout: 120_000,
}, async () => {
  const [phone] = await phones(1, { registered: true });
  const { archives, schedule } = phone.app.backups;
  let tries = 0;
  // Replaced before the first run, so that each attempt to seal is counted and fails in the same
  // way.
  phone.platform.archives.write = async () => {
    tries++;
    throw new PlatformError("too-long", "more than 1 GB");
  };
  await withPlace(phone);
  // Moves the planned time out of the way: from a Thursday, (4 + 3) % 7 is 0 and becomes 7,
  // Sunday. In the ten hours up to the jump, a try can't come from the plan.
  await schedule.setBackupPlan(inThreeDays);
  await phone.clock.skip(hours(5));
  expect(tries).toBe(1);
  // An owed backup gets one more try, and again none in the hours after it.
  await schedule.oweBackup();
  await phone.clock.skip(hours(5));
  expect(tries).toBe(2);
  await phone.clock.jump((schedule.nextBackupAt ?? 0) - phone.clock.now());
  await phone.clock.skip(hours(5));
  expect(tries).toBe(3);
  expect(await archives.exportBackupToFile()).toBeUndefined();
  expect(archives.exportError).toContain("Clear chats");
});

test.each([
  ["is full", { cloudBytesEach: 1 }, 24],
  ["takes none so large", { cloudBackupBytes: 1 }, 7 * 24],
])(
  "a backup for a cloud that %s isn't sealed again each hour, and comes soon after there is room",
  async (_, limits, wait) => {
    const [phone] = await phones(1, { registered: true });
    const { clock, relay } = phone;
    // A copy, because `Object.assign` changes the limits of the relay in place and they are put
    // back later.
    const before = { ...relay.limits };
    Object.assign(relay.limits, limits);
    const { places, schedule } = phone.app.backups;
    const { id } = await places.addBackupPlace("cloud", { region: "eu" });
    await schedule.setBackupPlan(inThreeDays);
    await clock.skip(hours(5));
    expect(phone.log.filter((line) => line.includes("place_fail"))).toHaveLength(1);
    Object.assign(relay.limits, before);
    // The full cloud is tried again after a day, before the planned time. For the one that takes
    // none so large, a whole week passes, and with it a planned time.
    await clock.jump(hours(wait));
    await clock.skip(hours(1));
    expect(places.isFailing(id)).toBe(false);
  },
);

test("a computer that was switched off in the middle of a backup to the cloud makes it up the next day", async () => {
  const [phone] = await phones(1, { registered: true });
  const { clock, relay } = phone;
  const { id } = await phone.app.backups.places.addBackupPlace("cloud", { region: "eu" });
  const goOn = relay.test.holdRequests("/cloud/eu/v1/parts");
  await phone.app.backups.schedule.setBackupPlan(inThreeDays);
  await clock.skip(seconds(5));
  const begun = relay.cloud.store.get<{ size: number }>("SELECT size FROM backups");
  // The cloud has noted the size although the parts are held back. With room for one and a half,
  // the unfinished backup and a new one don't fit together, so what was begun must not block the
  // next.
  relay.limits.cloudBytesEach = 1.5 * (begun?.size ?? expect.fail());
  await phone.kill();
  goOn();
  await phone.start();
  await clock.skip(minutes(1));
  await clock.jump(hours(24));
  await clock.skip(minutes(1));
  expect(phone.app.backups.places.isFailing(id)).toBe(false);
  // A place that was never tried again might not count as failing either, so a success has to be
  // on record too.
  expect(phone.app.backups.places.placeStatus.get(id)?.lastOk).toBeDefined();
});
