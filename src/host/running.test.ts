/*
 * Checks that a data folder can't be taken while the disk around it is missing, and can be through
 * the same link once it is there.
 */
import { mkdir, readdir, symlink } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { emptyFolder } from "#test/folder.ts";
import { takeFolder } from "./running.ts";

test("Velmura doesn't begin anew where the disk with its folder isn't plugged in", async () => {
  const home = await emptyFolder();
  const away = join(home, "disk/velmura");
  const link = join(home, "velmura");
  await symlink(away, link, "junction");
  for (const folder of [away, link])
    expect(() => takeFolder(folder)).toThrow(`the disk with ${folder} isn't there`);
  // Neither try has created anything: the home folder holds just the link.
  expect(await readdir(home)).toEqual(["velmura"]);
  await mkdir(away, { recursive: true });
  expect(takeFolder(link)).toBe(true);
});
