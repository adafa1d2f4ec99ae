import { readdir, symlink, utimes, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { utf8 } from "#crypto/primitives/encoding.ts";
import { phones } from "#test/phone.ts";
import { UserHome } from "#test/user-home.ts";
import { destinationFor } from "./place-kinds.ts";

const first = "velmura-backup-20260105093000-1a2b3c4d.velmura";
const second = "velmura-backup-202601060930.velmura";

async function folder() {
  const [phone] = await phones(1);
  const { backupFolders, files } = phone.platform;
  const s = { ...(await backupFolders.passFor("downloads")) };
  const destination = destinationFor({ id: "p1", kind: "folder", on: true, s }, phone);
  const archive = `${files.support}/archive`;
  await files.write(archive, utf8("sealed"));
  return { archive, destination, files, home: new UserHome(phone), path: s.path, phone };
}

test("a folder gives back what it was given, and never shows or deletes the user's own files", async () => {
  const { archive, destination, files, home, path } = await folder();
  await writeFile(join(path, "holiday.velmura"), "");
  await symlink(join(path, "nowhere"), join(path, "velmura-backup-20260107093000.velmura"));
  // Half of a backup that was cut off long ago, and one that another computer may still be writing.
  await writeFile(join(path, `.${first}.part`), "");
  await writeFile(join(path, `.${second}.part`), "");
  await utimes(join(path, `.${first}.part`), 0, 0);
  const seen: number[][] = [];
  await destination.check();
  await destination.upload(archive, second);
  await destination.upload(archive, first, (done, total) => seen.push([done, total]));
  expect(seen.at(-1)).toEqual([6, 6]);
  const kept = await destination.list();
  expect(kept.map(({ name, size }) => [name, size]).sort()).toEqual([
    [first, 6],
    [second, 6],
  ]);

  const back = `${files.support}/back`;
  await destination.download({ name: first, size: 6 }, back);
  expect(await files.read(back)).toEqual(utf8("sealed"));
  for (const name of [first, first, "holiday.velmura", "../x"]) await destination.delete({ name, size: 0 });
  expect((await home.saved()).map((file) => file.replace("Downloads/", ""))).toEqual([
    "holiday.velmura",
    second,
  ]);
  await expect(destination.download({ name: first, size: 6 }, back)).rejects.toMatchObject({
    code: "not_found",
  });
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
