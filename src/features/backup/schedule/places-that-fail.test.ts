/*
 * Phones with a clock that the tests move are given places that refuse, vanish or answer with
 * errors, and what gets sealed, sent and kept is counted. The waits follow the pauses of the
 * schedule: an hour for a place that can't be reached, a day for one that has said no. A trouble
 * is mostly set before the plan, because a phone without any backup has its first run due at once,
 * and the planned weekday is too far off to explain a later one.
 */
import { mkdir, rm, symlink } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { hours, minutes } from "#test/clock.ts";
import { Drive } from "#test/disk.ts";
import { type Phone, phones } from "#test/phone.ts";
import { bucket, bucketKey } from "#test/servers/bucket.ts";
import { mailServer } from "#test/servers/mail-server.ts";
import { serve } from "#test/servers/server.ts";
import { UserHome } from "#test/user-home.ts";
// The clock can't see it being loaded by the first run.
import "../places/destination-for.ts";
import { usualPlan } from "./backup-plan.ts";

/** Whatever day it is, its time doesn't come today or tomorrow. */
const inThreeDays = { ...usualPlan, freq: "weekly", weekday: (new Date().getDay() + 3) % 7 || 7 } as const;

/**
 * Counts backups that were made, even if no place took them. That is the costly part, which hourly
 * tries mustn't repeat.
 */
const sealed = ({ log }: Phone) => log.filter((line) => line.includes("[backup] export_ok")).length;

/** Hour by hour. Servers may take some real time for each backup. */
async function pass({ app, clock }: Phone, count: number): Promise<void> {
  // One long jump would leave a run unfinished while the clock went on. In steps of an hour, each
  // try ends before the next may fall due.
  for (let hour = 0; hour < count; hour++) {
    await clock.jump(hours(1));
    await app.backups.run.underWay;
  }
}

/**
 * `refusals` is the server's own object, so a test that sets `refusals.PUT` changes the answers
 * from then on, and `undefined` lets requests through again.
 */
async function withBucket() {
  const server = await bucket();
  const [phone] = await phones(1, { registered: true });
  const s = { endpoint: server.url, bucket: "backups", access: bucketKey.access };
  const { id } = await phone.app.backups.places.addBackupPlace("s3", s, bucketKey.secret);
  return { ...server, id, phone };
}

// Both answers must be read as "space". A 403 without that body counts as "auth" in a later test.
test.each([
  [507, ""],
  [403, "<Error><Code>QuotaExceeded</Code></Error>"],
])("a full storage that answers %i %s is sent no backup each hour, and one the next day", async (...full) => {
  const { id, objects, phone, refusals } = await withBucket();
  const { places, schedule } = phone.app.backups;
  refusals.PUT = full;
  await schedule.setBackupPlan(inThreeDays);
  await pass(phone, 12);
  expect(places.placeStatus.get(id)).toMatchObject({ code: "space", err: "Your storage is out of space." });
  expect(sealed(phone)).toBe(1);
  refusals.PUT = undefined;
  // 12 and 14 hours make 26, just past the day's pause but well before the planned weekday. So it
  // is the retry that arrives.
  await pass(phone, 14);
  expect([places.isFailing(id), objects.size]).toEqual([false, 1]);
});

test("changes that don't get through cost no older backup", async () => {
  const { objects, phone, refusals } = await withBucket();
  const { run } = phone.app.backups;
  // The storage is filled up to the number of backups to keep, so that any further whole one needs
  // the place of an old one.
  for (let month = 0; month < usualPlan.keep; month++) {
    await phone.clock.jump(hours(31 * 24));
    expect(await run.backupNow()).toBe(true);
  }
  // Gives the next run a change to send, which is less than a whole backup.
  await phone.app.handles.setMyStatus("at sea");
  refusals.PUT = [503, ""];
  expect(await run.backupNow()).toBe(false);
  expect(objects.size).toBe(usualPlan.keep);
  // After a holiday, a whole one is due, which would only take the place of the oldest.
  await phone.clock.jump(hours(35 * 24));
  for (const _ of ["at once", "again"]) {
    expect(await run.backupNow()).toBe(false);
    await phone.clock.skip(minutes(1));
  }
  // Two tries have failed, yet only one old backup is gone: the second finds the room that the
  // first has made.
  expect(objects.size).toBe(usualPlan.keep - 1);
});

test("a mail server that refuses a letter gets the next one a day later", async () => {
  let letters = 0;
  const { ca, port } = await mailServer({
    onData: (stream, _, done) => {
      letters++;
      // The letter must be read to its end before it is turned down, as "end" doesn't come
      // otherwise. 550 is a lasting refusal in SMTP, so trying again within the hour would be of
      // no use.
      stream.resume().once("end", () => done(Object.assign(new Error("no such box"), { responseCode: 550 })));
    },
  });
  const build = { dialler: { localhost: { address: "127.0.0.1", ca } } };
  const [phone] = await phones(1, { registered: true, build });
  const { places, schedule } = phone.app.backups;
  const s = { host: "localhost", port: `${port}`, user: "ana@example.org", to: "box@example.org" };
  await places.addBackupPlace("email", s, "pw");
  await schedule.setBackupPlan(inThreeDays);
  await pass(phone, 12);
  expect(letters).toBe(1);
  await pass(phone, 14);
  expect(letters).toBe(2);
});

test("a drive that isn't plugged in at the planned hour has its backup soon after it is, and nobody else gets a new one", async () => {
  const [phone] = await phones(1, { registered: true });
  const { clock, platform, relay } = phone;
  const { places, schedule } = phone.app.backups;
  const { home } = new UserHome(phone);
  const drive = join(phone.folder, "drive");
  const chosen = await platform.backupFolders.passFor("downloads");
  // The folder is chosen while it exists, then replaced by a link to a directory that isn't there
  // until `mkdir`, as with an unplugged drive.
  await rm(join(home, "Downloads"), { recursive: true });
  await symlink(drive, join(home, "Downloads"));
  const folder = await places.addBackupPlace("folder", { ...chosen });
  await places.addBackupPlace("cloud", { region: "eu" });
  await schedule.setBackupPlan(inThreeDays);
  await clock.skip(hours(5));
  expect([places.isFailing(folder.id), sealed(phone)]).toEqual([true, 1]);
  const inCloud = () => relay.cloud.store.all("SELECT name FROM backups WHERE whole");
  const before = inCloud();
  const next = schedule.nextBackupAt;
  await mkdir(drive);
  // A missed place is due an hour after its last try, so at most an hour from now. The minute
  // leaves time for the run.
  await clock.skip(hours(1) + minutes(1));
  expect(places.isFailing(folder.id)).toBe(false);
  // The retry went to the folder alone: the cloud has no new backup, and the planned time hasn't
  // moved.
  expect([inCloud(), schedule.nextBackupAt]).toEqual([before, next]);
});

test("nothing goes into the folder of a drive that isn't mounted, and its chain goes on once it is", async () => {
  const [phone] = await phones(1, { registered: true });
  const { places, run } = phone.app.backups;
  const drive = new Drive(join(new UserHome(phone).home, "Downloads"), 1e9);
  const { id } = await places.addBackupPlace("folder", {
    ...(await phone.platform.backupFolders.passFor("downloads")),
  });
  expect(await run.backupNow()).toBe(true);
  const before = await new UserHome(phone).saved();
  drive.unmount();
  await phone.clock.skip(minutes(1));
  expect(await run.backupNow()).toBe(false);
  expect(places.placeStatus.get(id)?.code).toBe("config");
  drive.mount();
  expect(await run.backupNow()).toBe(true);
  // The same files as before the drive was gone, so the run neither began a new chain nor left
  // anything extra.
  expect(await new UserHome(phone).saved()).toEqual(before);
});

test.each([503, 429])(
  "a storage that has answered %i while another place got its backup has its own within the hour",
  async (status) => {
    const { id, phone, refusals } = await withBucket();
    const { places, schedule } = phone.app.backups;
    await places.addBackupPlace("cloud", { region: "eu" });
    refusals.GET = [status, ""];
    await schedule.setBackupPlan(inThreeDays);
    await phone.clock.skip(hours(2));
    // The one sealed backup is the cloud's. Hourly tries at the storage fail before anything is
    // sealed for it.
    expect([places.isFailing(id), sealed(phone)]).toEqual([true, 1]);
    refusals.GET = undefined;
    await phone.clock.skip(hours(1) + minutes(1));
    expect(places.isFailing(id)).toBe(false);
  },
);

test("a key that may not write any more costs no backup each hour, and with a new one the storage has its own soon", async () => {
  const { id, objects, phone, refusals } = await withBucket();
  const { places, run, schedule } = phone.app.backups;
  refusals.PUT = [403, ""];
  await schedule.setBackupPlan(inThreeDays);
  await pass(phone, 12);
  expect([places.placeStatus.get(id)?.code, sealed(phone)]).toEqual(["auth", 1]);
  await places.addBackupPlace("cloud", { region: "eu" });
  // A run counts as made when one place has it, here the cloud, although the storage still
  // refuses.
  expect(await run.backupNow()).toBe(true);
  refusals.PUT = undefined;
  const { s } = places.backupPlaces.find((place) => place.id === id) ?? expect.fail();
  await places.addBackupPlace("s3", s, bucketKey.secret);
  // A mended place has no failure code any more, but its last try is later than its last success.
  // `#placesMissed` therefore takes it up an hour after that try.
  await phone.clock.skip(hours(1) + minutes(1));
  expect(objects.size).toBe(1);
});

test("the only place has its backup at once when the user has signed in there again", async () => {
  const { id, objects, phone, refusals } = await withBucket();
  const { places, schedule } = phone.app.backups;
  refusals.PUT = [403, ""];
  await schedule.setBackupPlan(inThreeDays);
  await phone.clock.skip(minutes(1));
  expect(places.placeStatus.get(id)?.code).toBe("auth");
  refusals.PUT = undefined;
  const { s } = places.backupPlaces[0] ?? expect.fail();
  await places.addBackupPlace("s3", s, bucketKey.secret);
  // Unlike with a second place, there is no hour to wait: nothing has arrived anywhere yet, so the
  // whole schedule is due, not just a retry.
  await phone.clock.skip(minutes(1));
  expect(objects.size).toBe(1);
});

test("nothing is sealed for a server that lacks the folder above the one for backups", async () => {
  // WebDAV answers MKCOL with 409 when the folder above is missing, so the folder for backups
  // can't be made either.
  const answers: Record<string, number> = { PROPFIND: 404, MKCOL: 409 };
  const { url } = await serve(({ method = "" }, response) =>
    response.writeHead(answers[method] ?? 409).end(),
  );
  const [phone] = await phones(1, { registered: true });
  const { places, schedule } = phone.app.backups;
  const { id } = await places.addBackupPlace("webdav", { url, user: "u" }, "pw");
  await schedule.setBackupPlan(inThreeDays);
  await pass(phone, 3);
  expect([places.placeStatus.get(id)?.code, sealed(phone)]).toEqual(["config", 0]);
});

test("a computer whose clock was wrong for a while sends the cloud what it has missed", async () => {
  const [phone] = await phones(1, { registered: true });
  const { places, schedule } = phone.app.backups;
  const { id } = await places.addBackupPlace("cloud", { region: "eu" });
  await places.addBackupPlace("folder", { ...(await phone.platform.backupFolders.passFor("downloads")) });
  phone.clockLead = minutes(20);
  await schedule.setBackupPlan(inThreeDays);
  await phone.clock.skip(minutes(5));
  expect(places.isFailing(id)).toBe(true);
  // The last try now lies in the future, at about 20 minutes when the clock says 5.
  // `#placesMissed` takes such a time as now, so the retry doesn't wait for the clock to catch up.
  phone.clockLead = 0;
  await phone.clock.skip(hours(2));
  expect(places.isFailing(id)).toBe(false);
});

test("two weeks of failed tries are told, but neither a holiday, nor one place of two, nor what the user has switched off", async () => {
  const { phone, refusals } = await withBucket();
  const { app, clock } = phone;
  // Read through `phone.app` each time, since the test restarts the phone halfway.
  const gap = () => phone.app.recovery.gap;
  await app.onboarding.markPhraseConfirmed();
  expect(await app.backups.run.backupNow()).toBe(true);
  await app.backups.schedule.setBackupPlan(inThreeDays);
  refusals.PUT = [403, ""];
  // The new status gives the run something to send. A single jump stands for a computer that was
  // off all that time, so the days hold one try rather than many.
  const tryAfter = async (days: number) => {
    await phone.app.handles.setMyStatus(`after ${clock.now()}`);
    await clock.jump(hours(24 * days));
    await phone.app.backups.run.underWay;
  };
  await tryAfter(8);
  await tryAfter(50);
  // 58 days have passed since the last backup, but 50 of them in one stretch without tries, which
  // mustn't pass for two weeks of failing.
  expect(gap()).toBeUndefined();
  await phone.restart();
  await tryAfter(8);
  expect(gap()).toBe("backups");

  const { places, run, schedule } = phone.app.backups;
  // `placeToMend` is silent while the plan is off, and the failure is told again as soon as there
  // is a plan.
  await schedule.setBackupPlan(usualPlan);
  expect(gap()).toBeUndefined();
  await schedule.setBackupPlan(inThreeDays);
  expect(gap()).toBe("backups");
  await places.addBackupPlace("cloud", { region: "eu" });
  expect(await run.backupNow()).toBe(true);
  expect([gap(), phone.app.recovery.backupsNeedCare]).toEqual([undefined, true]);
  // Three times eight days are well over two weeks for the storage, but the cloud has its backups,
  // and `placeToMend` speaks up only if every place that was tried has failed that long.
  await tryAfter(8);
  await tryAfter(8);
  await tryAfter(8);
  expect(gap()).toBeUndefined();
});
