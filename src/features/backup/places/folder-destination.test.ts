/*
 * Runs the folder destination on real directories, first through the promises shared by
 * destinations and then through cases that only folders have, such as links, half-written files,
 * iCloud placeholders and cloud folders that move. The plain cases start from `folder`, the iCloud
 * ones from `onMac`, which gives a phone a home with a drive in it. Files are planted, renamed or
 * removed directly on the disk, past the destination, and the tests then compare what it reports
 * with what is left there.
 */
import { copyFile, mkdir, readdir, rename, rm, symlink, utimes, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { expect, test } from "vitest";
import { utf8 } from "#crypto/primitives/encoding.ts";
import { randomBytes } from "#crypto/primitives/primitives.ts";
import { Desktop } from "#platform/node/desktop/desktop.ts";
import { NodeBackupFolders } from "#platform/node/files/backup-folders.ts";
import { NodeExports } from "#platform/node/files/exports.ts";
import { NodeFiles } from "#platform/node/files/files.ts";
import { mac } from "#platform/node/systems/mac.ts";
import type { BackupFolders } from "#platform/platform.ts";
import { backsUpToFolder, backupOf, permitFor } from "#test/backups.ts";
import { hours, seconds } from "#test/clock.ts";
import { phones } from "#test/phone.ts";
import { keepsItsPromises } from "#test/servers/destination-promises.ts";
import { UserHome } from "#test/user-home.ts";
import { BackupChain } from "../chains/backup-chain.ts";
import type { RemoteBackup } from "./destination.ts";
import { destinationFor } from "./destination-for.ts";

/**
 * Two shapes of name: this one has seconds and a chain id of eight digits, the next stops at the
 * minute and has no chain. Both have to count as backups.
 */
const first = "velmura-backup-20260105093000-1a2b3c4d.velmura";
const second = "velmura-backup-202601060930.velmura";

/**
 * The pass for the downloads folder doubles as the settings of the place, so `s` holds both the
 * path and the proof that it was chosen. The archive has six bytes, since `list` leaves out a
 * local file that has none.
 */
async function folder() {
  const [phone] = await phones(1);
  const { backupFolders, files } = phone.platform;
  const s = { ...(await backupFolders.passFor("downloads")) };
  const destination = destinationFor({ id: "p1", kind: "folder", on: true, s }, phone);
  const archive = `${files.support}/archive`;
  await files.write(archive, utf8("sealed"));
  return { archive, destination, path: s.path, phone };
}

keepsItsPromises("a folder", async () => {
  const { destination, path, phone } = await folder();
  return {
    phone,
    destination: () => destination,
    // `readdir` promises no order, so the names are sorted before they are compared.
    stored: async () => (await readdir(path)).sort(),
    leave: (name) => writeFile(join(path, name), ""),
    cut: () => phone.disk.fill(),
    mend: () => phone.disk.free(),
    atOnce: true,
  };
});

test("a folder lists no links, and loses what was cut off long ago", async () => {
  const { archive, destination, path, phone } = await folder();
  // The link has the name of a proper backup and points at nothing, so a check of names alone
  // would let it through.
  await symlink(join(path, "nowhere"), join(path, "velmura-backup-20260107093000.velmura"));
  // Half of a backup that was cut off long ago, and one that another computer may still be writing.
  await writeFile(join(path, `.${first}.part`), "");
  await writeFile(join(path, `.${second}.part`), "");
  // Puts the first part back to 1970, while the second keeps the time at which it was just
  // written. The upload that follows is what clears old parts away.
  await utimes(join(path, `.${first}.part`), 0, 0);
  await destination.upload(archive, second);
  expect((await destination.list()).map(({ name }) => name)).toEqual([second]);
  expect(await readdir(path)).not.toContain(`.${first}.part`);
  const outside = { name: "../x", size: 0 };
  // `delete` passes over a name that isn't a backup's before it reaches the folder, so this has to
  // end quietly, not with an error.
  await destination.delete(outside, permitFor(phone, outside));
});

test("a folder or server is a place once, also when the disk had no room for it at first", async () => {
  const [phone] = await phones(1, { registered: true });
  const { places } = phone.app.backups;
  phone.disk.fill();
  await expect(backsUpToFolder(phone)).rejects.toThrow();
  expect(places.backupPlaces).toEqual([]);
  phone.disk.free();
  for (let time = 0; time < 2; time++) await backsUpToFolder(phone);
  expect(places.backupPlaces).toHaveLength(1);
  // So is a server, whose password may have changed.
  await places.addBackupPlace("webdav", { url: "https://nas.example.org/dav/", user: "u" }, "old");
  const [, server] = places.backupPlaces;
  // A status with an earlier success at 5 and a failed try at 6, to see which half of it outlives
  // the new password.
  const failed = { lastOk: 5, lastTry: 6, err: "Your server did not accept the password.", code: "auth" };
  await places.noteStatuses(new Map([[server?.id ?? "", failed]]));
  const { id } = await places.addBackupPlace(
    "webdav",
    { url: "https://nas.example.org/dav", user: "u" },
    "new",
  );
  // The address without its last slash is the same server, so the id is kept. The new password
  // clears the failure, but the time of the last good backup stays 5.
  expect([places.isFailing(id), places.lastBackupOkAt]).toEqual([false, 5]);
  await places.addBackupPlace("webdav", { url: "https://nas.example.org/other/", user: "u" }, "old");
  // The folder, the server and now another path on that server, which counts as a place of its
  // own.
  expect(places.backupPlaces).toHaveLength(3);
  expect(await phone.app.secureStore.backupSecret(id).read()).toBe("new");
});

/** A phone on a Mac with iCloud Drive, which has no program to bring anything down until one is written. */
async function onMac() {
  // The folders need the phone's home, which is only there once the phone is. So this goes in
  // empty, is filled in below, and takes effect with the restart.
  const parts: { backupFolders?: BackupFolders } = {};
  const [phone] = await phones(1, { registered: true, parts });
  const { home } = new UserHome(phone);
  const drive = join(home, "Library/Mobile Documents/com~apple~CloudDocs");
  const program = join(home, "bin/brctl");
  for (const folder of [drive, join(home, "bin")]) await mkdir(folder, { recursive: true });
  const files = new NodeFiles(phone.folder);
  const desktop = Desktop.within(home, mac);
  const folders = new NodeBackupFolders(files, desktop, new NodeExports(files, desktop), randomBytes(32));
  parts.backupFolders = folders;
  await phone.restart();
  const [{ app: _, ...s } = { app: "icloud", path: "" }] = await folders.synced();
  const place = await phone.app.backups.places.addBackupPlace("icloud_folder", s);
  return { drive, home, phone, place, program, s };
}

test("old backups are tidied away without bringing down what a Mac keeps only in iCloud", async () => {
  const { phone, s } = await onMac();
  await mkdir(s.path, { recursive: true });
  // One chain with two files: the first will be only a placeholder, the second a real file whose
  // chain can be read here. The chain of `away` has nothing but a placeholder.
  const gone = ["velmura-backup-20300101000000-0a1b2c3d", "velmura-backup-20300102000000-0a1b2c3d"];
  const away = "velmura-backup-20300101000000-4e5f6071";
  // Moves the clock to January 2031, so that backups named for January 2030 are about a year old.
  await phone.clock.jump(Date.UTC(2031, 0) - phone.clock.now());
  // A placeholder is hidden and ends in `.icloud`. It is listed without size or time, so its age
  // comes from its name.
  for (const name of [gone[0], away]) await writeFile(join(s.path, `.${name}.velmura.icloud`), "");
  const change = await backupOf(phone, { v: 1, chain: { id: "0a1b2c3d", seq: 1 } });
  await copyFile(change, join(s.path, `${gone[1]}.velmura`));
  // The computer that made them has begun its next chain since. That one is its last, and stays.
  const last = "velmura-backup-20300110000000-1b2c3d4e.velmura";
  await copyFile(await backupOf(phone, { v: 1, chain: { id: "1b2c3d4e", seq: 0 } }), join(s.path, last));
  // The second whole backup goes a month later, and only by then does the clock here count as right.
  for (const days of [0, 40]) {
    await phone.clock.jump(hours(24 * days));
    expect(await phone.app.backups.run.backupNow()).toBe(true);
  }
  // Backups made during this test are named for 2031, so the filter leaves only the planted ones.
  const left = (await readdir(s.path)).filter((name) => name.includes("-2030"));
  expect(left.sort()).toEqual([`.${away}.velmura.icloud`, last]);
});

test("a backup that a Mac keeps only in iCloud still counts, and comes down for a restore", async () => {
  const { drive, home, phone, place, program, s } = await onMac();
  const { places, restore, run } = phone.app.backups;
  expect(await run.backupNow()).toBe(true);
  const [name = ""] = await readdir(s.path);
  const placeholder = join(s.path, `.${name}.icloud`);
  // Turns the finished backup into a placeholder, as when the Mac has freed its space.
  await rename(join(s.path, name), placeholder);
  await phone.app.contacts.addContact("Bea", "", "someone");
  await phone.clock.skip(seconds(1));
  expect(await run.backupNow()).toBe(true);
  const destination = await places.destinationOf(place);
  const chains = await restore.backupsIn(destination);
  // The second backup went on with the chain of the first, although the first can't be read here.
  // A new chain would show up as a second entry.
  expect(chains.map((one) => BackupChain.chainOf(one.name))).toEqual([BackupChain.chainOf(name)]);

  const backup = chains[0] as RemoteBackup;
  // There is no program to ask yet, so the machine answers `not-available`, which the destination
  // puts into words because the placeholder's size is 0.
  expect(await restore.restoreFrom(destination, backup)).toBeUndefined();
  expect(restore.importError).toContain("iCloud Drive is not available");
  await writeFile(program, "#!/bin/sh\nexit 1\n", { mode: 0o755 });
  expect(await restore.restoreFrom(destination, backup)).toBeUndefined();
  expect(restore.importError).toBe("iCloud could not start bringing that backup down.");
  // The file arrives 0.2 seconds after the program has ended, so the fetch has to wait for it and
  // can't rely on the exit code. The output is sent away so that the sleeping part holds no pipe
  // open.
  const bring = `(/bin/sleep 0.2; /bin/mv "${placeholder}" "$2") > /dev/null 2>&1 &`;
  await writeFile(program, `#!/bin/sh\n[ "$1" = download ] && ${bring}\n`, { mode: 0o755 });
  // 0 is a success here; a restore that fails gives `undefined`.
  expect(await restore.restoreFrom(destination, backup)).toBe(0);

  // With the drive gone, `synced` no longer names iCloud, and `list` fails before it could report
  // an empty folder.
  await rename(drive, join(home, "Archive"));
  await expect(destination.list()).rejects.toMatchObject({ code: "unavailable" });
  expect(await run.backupNow()).toBe(false);
});

test("a cloud's folder that is gone isn't made anew, where no backup would reach the cloud", async () => {
  const [phone] = await phones(1);
  const drive = join(new UserHome(phone).home, "Dropbox");
  await mkdir(drive, { recursive: true });
  const [{ app: _, ...s } = { app: "dropbox", path: "" }] = await phone.platform.backupFolders.synced();
  const destination = destinationFor({ id: "p1", kind: "dropbox_folder", on: true, s }, phone);
  await destination.check();
  // As when a newer Dropbox moves it on a Mac.
  const moved = join(new UserHome(phone).home, "Library/CloudStorage/Dropbox");
  await mkdir(dirname(moved), { recursive: true });
  await rename(drive, moved);
  // The first round has the folder moved, the second has it deleted altogether. In neither may
  // `check` bring the old path back, which the `ENOENT` below proves.
  for (const change of [async () => {}, () => rm(moved, { recursive: true })]) {
    await change();
    await expect(destination.check()).rejects.toMatchObject({ code: "config" });
    await expect(readdir(drive)).rejects.toMatchObject({ code: "ENOENT" });
  }
});

test("a folder that can't be used says why, and keeps no half backup", async () => {
  const { archive, destination, path, phone } = await folder();
  phone.disk.fill();
  await expect(destination.upload(archive, first)).rejects.toMatchObject({ code: "space" });
  phone.disk.free();
  expect(await readdir(path)).toEqual([]);
  const { backupFolders } = phone.platform;
  // Neither a folder that nobody chose, nor a name that leads out of one that was.
  const pass = (await backupFolders.passFor("downloads")).pass;
  // The pass was given for `path` and is used here for its parent, so it must not open it.
  const elsewhere = { id: "p2", kind: "folder", on: true, s: { path: join(path, ".."), pass } };
  await expect(destinationFor(elsewhere, phone).check()).rejects.toMatchObject({
    code: "config",
    message: expect.stringContaining("Choose it again"),
  });
  // Goes straight to the platform, where the code is still `outside`; the destination would turn
  // it into `config`. The pass is the right one, so only the name is at fault.
  await expect(backupFolders.store(archive, { path, pass }, "../a.velmura")).rejects.toMatchObject({
    code: "outside",
  });
});
