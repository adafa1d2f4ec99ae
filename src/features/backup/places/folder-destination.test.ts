import { readdir, symlink, utimes, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { utf8 } from "#crypto/primitives/encoding.ts";
import { backsUpToFolder, permitFor } from "#test/backups.ts";
import { phones } from "#test/phone.ts";
import { keepsItsPromises } from "#test/servers/destination-promises.ts";
import { destinationFor } from "./destination-for.ts";

const first = "velmura-backup-20260105093000-1a2b3c4d.velmura";
const second = "velmura-backup-202601060930.velmura";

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
    stored: async () => (await readdir(path)).sort(),
    leave: (name) => writeFile(join(path, name), ""),
    cut: () => phone.disk.fill(),
    mend: () => phone.disk.free(),
    atOnce: true,
  };
});

test("a folder lists no links, and loses what was cut off long ago", async () => {
  const { archive, destination, path, phone } = await folder();
  await symlink(join(path, "nowhere"), join(path, "velmura-backup-20260107093000.velmura"));
  // Half of a backup that was cut off long ago, and one that another computer may still be writing.
  await writeFile(join(path, `.${first}.part`), "");
  await writeFile(join(path, `.${second}.part`), "");
  await utimes(join(path, `.${first}.part`), 0, 0);
  await destination.upload(archive, second);
  expect((await destination.list()).map(({ name }) => name)).toEqual([second]);
  expect(await readdir(path)).not.toContain(`.${first}.part`);
  const outside = { name: "../x", size: 0 };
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
  const { id } = await places.addBackupPlace(
    "webdav",
    { url: "https://nas.example.org/dav", user: "u" },
    "new",
  );
  await places.addBackupPlace("webdav", { url: "https://nas.example.org/other/", user: "u" }, "old");
  expect(places.backupPlaces).toHaveLength(3);
  expect(await phone.app.secureStore.backupSecret(id).read()).toBe("new");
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
  const elsewhere = { id: "p2", kind: "folder", on: true, s: { path: join(path, ".."), pass } };
  await expect(destinationFor(elsewhere, phone).check()).rejects.toMatchObject({
    code: "config",
    message: expect.stringContaining("Choose it again"),
  });
  await expect(backupFolders.store(archive, { path, pass }, "../a.velmura")).rejects.toMatchObject({
    code: "outside",
  });
});
