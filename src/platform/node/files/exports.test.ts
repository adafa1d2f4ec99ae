/*
 * Runs `NodeExports` on real files, with a `Desktop` inside a test home. `machine` builds the set
 * anew for each test and writes one file to export. The tests check both how a call ends and what
 * the home then holds, so a refused or stopped save that left something behind would fail.
 */
import { existsSync } from "node:fs";
import { mkdir, symlink, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { Disk } from "#test/disk.ts";
import { emptyFolder } from "#test/folder.ts";
import { UserHome } from "#test/user-home.ts";
import { Desktop } from "../desktop/desktop.ts";
import { NodeExports } from "./exports.ts";
import { NodeFiles } from "./files.ts";

async function machine(size = 10) {
  const folder = await emptyFolder();
  const desktop = new UserHome({ folder });
  const files = new NodeFiles(folder);
  // This has to come before the first write, which begins in the `unfinished` folder made here.
  await files.prepare();
  const path = `${files.documents}/copy`;
  await files.write(path, new Uint8Array(size));
  return { desktop, exports: new NodeExports(files, Desktop.within(desktop.home)), folder, path };
}

test("saves at the same moment overwrite neither each other nor what a link points to", async () => {
  const { desktop, exports, path } = await machine();
  await mkdir(join(desktop.home, "Downloads"), { recursive: true });
  await symlink(join(desktop.home, ".profile"), join(desktop.home, "Downloads/a.pdf"));
  // The link already holds "a.pdf", and creating with "wx" fails on a link even if it leads
  // nowhere. So one save gets number 1, and the other, finding that taken too, goes on to 2.
  await Promise.all([1, 2].map(() => exports.save(path, "downloads", "../a.pdf")));
  expect(await desktop.saved()).toEqual(["Downloads/a (1).pdf", "Downloads/a (2).pdf"]);
});

test("a page can't write where the user hasn't chosen, nor take or open what isn't Velmura's", async () => {
  const { desktop, exports, path } = await machine();
  const foreign = join(await emptyFolder(), "secret.txt");
  await writeFile(foreign, "");
  await desktop.installOpener();
  // Functions, so that each begins only when its turn comes. The home folder never came out of
  // `chooseFolder`, and "constructor" is a name that a lookup in a plain object would find.
  const tries = [
    () => exports.save(path, { chosen: desktop.home }, "a"),
    () => exports.save(path, "constructor" as "downloads", "a"),
    () => exports.save(foreign, "downloads", "a"),
    () => exports.open(foreign),
  ];
  for (const attempt of tries) await expect(attempt()).rejects.toMatchObject({ code: "outside" });
  expect([await desktop.saved(), await desktop.opened()]).toEqual([[], []]);
});

test("a full disk leaves no half file, and its error doesn't carry the name into the log", async () => {
  const { desktop, exports, folder, path } = await machine();
  new Disk(folder).fill();
  const error = await exports.save(path, "pictures", "Diagnosis.jpg").catch((error) => error);
  expect(error).toMatchObject({ code: "full", message: expect.not.stringContaining("Diagnosis") });
  expect(await desktop.saved()).toEqual([]);
});

test("the end of a window closes its dialog and takes back a half file and what it had opened", async () => {
  const { desktop, exports, path } = await machine(5 << 20);
  await Promise.all([desktop.hesitates(), desktop.installOpener()]);
  await exports.open(path);
  // Not awaited yet: `save` passes its check and enters itself in `#saving` before it first waits,
  // so `stop` finds it there. With 5 MiB to copy in pieces of 1 MiB, the abort comes before the
  // end.
  const results = Promise.allSettled([exports.chooseFolder(), exports.save(path, "downloads", "a")]);
  await exports.stop();
  expect(await results).toMatchObject([{ value: undefined }, { status: "rejected" }]);
  expect([await desktop.saved(), (await desktop.opened()).map(existsSync)]).toEqual([[], [false]]);
});
