/*
 * Follows what an organisation's rules do to the backups of a work account: where they go, which
 * key opens them, and what the user may still change. `putUnderRules` applies the rules and
 * `keepArchiveKey` supplies the key, and a backup goes out only once both are there. The results
 * are read from the list of places, from the objects in a test bucket and from the phone's log.
 */
import { expect, test } from "vitest";
import { runAlone } from "#app/program.ts";
import { toBase64 } from "#crypto/primitives/encoding.ts";
import { randomBytes } from "#crypto/primitives/primitives.ts";
import { readBackupKey } from "#storage/backup-key.ts";
import { backsUpToFolder } from "#test/backups.ts";
import { minutes } from "#test/clock.ts";
import { friends, say } from "#test/friends.ts";
import { ownStorage, putUnderRules } from "#test/orgs.ts";
import { type Phone, phones } from "#test/phone.ts";
import { bucket, bucketKey } from "#test/servers/bucket.ts";
import { backupTask } from "../schedule/backup-schedule.ts";

const placesOf = ({ app }: Phone) =>
  app.backups.places.backupPlaces.map(({ id, kind, on }) => [id, kind, on]);

/**
 * Counts how often the schedule found a backup due, whether or not it could then be made.
 */
const timesDue = ({ log }: Phone) => log.filter((line) => line.includes("[backup] due")).length;

test("an organisation's backups go into its own storage, sealed for it, and stay there", async () => {
  const { a, b } = await friends();
  const storage = await bucket();
  const target = { endpoint: storage.url, bucket: "backups", ...bucketKey };
  await backsUpToFolder(a);
  await say(a, b, "The figures");
  await a.app.orgs.keepArchiveKey(toBase64(randomBytes(32)));
  await putUnderRules(a, { ...ownStorage(target), archive: true });
  const { backups } = a.app;
  // The organisation's place comes first, under the fixed id `org`. The user's folder is turned
  // off but not removed.
  expect(placesOf(a)).toEqual([
    ["org", "s3", true],
    [expect.any(String), "folder", false],
  ]);
  expect(backups.schedule.backupPlan.freq).toBe("weekly");

  await a.restart();
  expect(await a.app.backups.run.backupNow()).toBe(true);
  const [name = "", ...others] = [...storage.objects.keys()];
  // Exactly one object, so nothing else was written beside the backup.
  expect([name, others]).toEqual([expect.stringMatching(/^velmura\/[0-9a-f]{24}\/velmura-backup-/), []]);
  const [place] = a.app.backups.places.backupPlaces;
  if (!place) throw new Error("no place");
  const [kept] = await a.app.backups.restore.backupsIn(await a.app.backups.places.destinationOf(place));
  if (!kept) throw new Error("no backup");
  await expect(a.app.backups.restore.deleteBackupIn(place, kept)).rejects.toThrow("Your organisation keeps");

  // A new secret opens the same storage, and its chain goes on.
  await putUnderRules(a, { ...ownStorage({ ...target, secret: "spoilt" }), archive: true });
  // The wrong secret has to fail without harming the chain: the next run, with the right one,
  // sends a `delta` and not a whole backup.
  expect(await a.app.backups.run.backupNow()).toBe(false);
  await putUnderRules(a, { ...ownStorage(target), archive: true });
  await say(a, b, "More figures");
  expect(await a.app.backups.run.backupNow()).toBe(true);
  expect(a.log.filter((line) => line.includes("place_ok")).at(-1)).toContain('"mode":"delta"');

  // The words alone don't open them.
  const path = await a.app.storage.newScratchFile("kept.velmura");
  await a.platform.files.write(path, storage.objects.get(name) ?? new Uint8Array());
  // The account's own backup key, as opposed to the organisation's archive key.
  const own = (await readBackupKey(a.app.secureStore)) ?? "";
  const read = async (key: string) =>
    (
      await a.platform.archives.read({
        keys: [key],
        paths: [path],
        history: await a.app.backups.archives.history(),
        signal: a.app.ended,
      })
    ).problem;
  // `undefined` means that the archive opened, so only the organisation's key does it.
  expect([await read(own), await read(a.app.orgs.archiveKey ?? "")]).toEqual(["unopened", undefined]);

  await putUnderRules(a, {}, { state: "offboarded" });
  expect(placesOf(a)).toEqual([[expect.any(String), "folder", false]]);
  // Leaving takes the secret of the storage off the device along with the place.
  expect(await a.app.secureStore.backupSecret("org").read()).toBeUndefined();
});

test("while the organisation has no key, a due backup asks once an hour, and runs as soon as there is one", async () => {
  const [a] = await phones(1, { registered: true });
  const storage = await bucket();
  const rules = ownStorage({ endpoint: storage.url, bucket: "backups", ...bucketKey });
  // The rules arrive while the key is still missing, so the storage is known but nothing may be
  // sent to it.
  await putUnderRules(a, rules, { escrowed: false });
  const { backups, orgs } = a.app;
  await a.clock.skip(minutes(10));
  expect(backups.places.placeStatus.get("org")).toMatchObject({
    code: "org",
    err: expect.stringMatching(/^Waiting/),
  });
  // Ten minutes have passed and the backup is still due, but it has been tried just once.
  expect(timesDue(a)).toBe(1);
  expect(storage.objects.size).toBe(0);

  await orgs.keepArchiveKey(toBase64(randomBytes(32)));
  await putUnderRules(a, rules);
  // Also when nobody has a window open.
  const { slot } = a.app;
  // With the program stopped, the object counted below can only come from the task that runs
  // alone.
  await a.program.stop();
  const task = { name: backupTask, slot, at: 0 };
  await runAlone(a.platform, a.program.build, task, new AbortController().signal);
  expect(storage.objects.size).toBe(1);
});

test("nobody adds or turns on places of their own in a work account", async () => {
  const [a] = await phones(1, { registered: true });
  await backsUpToFolder(a);
  const { places, schedule } = a.app.backups;
  const [own] = places.backupPlaces;
  for (const backup of ["none", "velmura_cloud"]) {
    await putUnderRules(a, { backup, region: "in" });
    // Turning on an own place and removing the organisation's are ignored without an error, while
    // adding one is refused aloud.
    await places.setBackupPlaceOn(own?.id ?? "", true);
    await places.removeBackupPlace("org");
    await expect(places.addBackupPlace("cloud", {})).rejects.toThrow("Your organisation");
    expect(places.placesOn.map(({ id, s }) => [id, s.region])).toEqual(
      backup === "none" ? [] : [["org", "in"]],
    );
  }
  // Turning the plan off has no effect either: it stays weekly.
  await schedule.setBackupPlan({ ...schedule.backupPlan, freq: "off" });
  expect(schedule.backupPlan.freq).toBe("weekly");
});

test("whoever comes back to a work account overwrites nothing, and restores once its organisation has answered", async () => {
  const { a, b } = await friends();
  const storage = await bucket();
  const rules = ownStorage({ endpoint: storage.url, bucket: "backups", ...bucketKey });
  const key = toBase64(randomBytes(32));
  // Both devices get the same key, or the second couldn't open what the first has sealed.
  const joinAgain = async (device: Phone) => {
    await device.app.orgs.keepArchiveKey(key);
    await putUnderRules(device, rules);
  };
  await say(a, b, "The figures");
  await joinAgain(a);
  expect(await a.app.backups.run.backupNow()).toBe(true);

  const fresh = await a.another();
  const { offer, places, restore } = fresh.app.backups;
  // Before the rules arrive, the new device has no place to back up to, but already offers a
  // restore.
  expect([offer.restoreOfferDue, placesOf(fresh)]).toEqual([true, []]);
  await joinAgain(fresh);
  await fresh.clock.skip(minutes(5));
  // Five minutes under the rules and still one object: the nearly empty device hasn't sent a
  // backup of its own before the restore.
  expect(storage.objects.size).toBe(1);
  const [place] = places.backupPlaces;
  const destination = place && (await places.destinationOf(place));
  const [found] = destination ? await restore.backupsIn(destination) : [];
  if (!destination || !found) throw new Error("no backup");
  expect(await restore.restoreFrom(destination, found)).toBe(1);
});
