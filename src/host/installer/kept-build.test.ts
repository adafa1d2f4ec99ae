/*
 * Checks on a made-up checkout that a kept build survives a rebuild, and that `keptBuild` removes
 * folders whose process is gone. Each folder is named after the process that calls, so the test
 * renames it to pose as another's.
 */
import { existsSync } from "node:fs";
import { mkdir, readFile, rename, rm, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { expect, test } from "vitest";
import { emptyFolder } from "#test/folder.ts";
import { keptBuild } from "./kept-build.ts";

test("a build that runs stays whole when the checkout is built anew, and goes once nobody runs it", async () => {
  const checkout = await emptyFolder();
  const host = "dist/node/host.js";
  for (const part of ["dist/node", "dist/page", "node_modules"])
    await mkdir(join(checkout, part), { recursive: true });
  for (const part of ["package.json", "package-lock.json"]) await writeFile(join(checkout, part), "");
  const build = async (text: string) => {
    // The kept build consists of hard links, so writing into the existing file would change it
    // there too. Removing it first gives the new text a file of its own.
    await rm(join(checkout, host), { force: true });
    await writeFile(join(checkout, host), text);
    return keptBuild(checkout);
  };
  /** As if that process had started it. */
  const handTo = async (kept: string, id: number) => {
    const theirs = join(dirname(kept), String(id));
    await rename(kept, theirs);
    return theirs;
  };
  const running = await handTo(await build("first"), process.ppid);
  // No process has this number.
  const left = await handTo(await build("second"), 99999999);
  const own = await build("third");
  expect(await Promise.all([running, own].map((kept) => readFile(join(kept, host), "utf8")))).toEqual([
    "first",
    "third",
  ]);
  expect(existsSync(left)).toBe(false);
});
