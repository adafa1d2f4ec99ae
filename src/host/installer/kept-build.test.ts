import { existsSync } from "node:fs";
import { mkdir, readFile, rename, utimes, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { emptyFolder } from "#test/folder.ts";
import { keptBuild } from "./kept-build.ts";

test("a build that runs stays whole when the checkout is built anew, and goes once nobody runs it", async () => {
  const checkout = await emptyFolder();
  const host = join(checkout, "dist/node/host.js");
  for (const part of ["dist/node", "dist/page", "node_modules"])
    await mkdir(join(checkout, part), { recursive: true });
  for (const part of ["package.json", "package-lock.json", "dist/page/index.html"])
    await writeFile(join(checkout, part), "");
  let minutes = 0;
  const build = async (text: string) => {
    await writeFile(host, text);
    await utimes(host, ++minutes * 60, minutes * 60);
    return keptBuild(checkout);
  };
  const first = await build("first");
  expect(keptBuild(checkout)).toBe(first);
  const second = await build("second");
  expect(
    await Promise.all([first, second].map((kept) => readFile(join(kept, "dist/node/host.js"), "utf8"))),
  ).toEqual(["first", "second"]);
  // No process has this number.
  await rename(join(first, `runs-${process.pid}`), join(first, "runs-99999999"));
  await build("third");
  expect([first, second].map((kept) => existsSync(kept))).toEqual([false, true]);
});
