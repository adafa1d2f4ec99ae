import { spawnSync } from "node:child_process";
import { existsSync } from "node:fs";
import { copyFile, mkdir, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { beforeEach, expect, test } from "vitest";
import { emptyFolder } from "#test/folder.ts";

let folder: string;

/** A checkout that needs one package, which lies in it. */
beforeEach(async () => {
  folder = await emptyFolder();
  await Promise.all(["scripts", "vite"].map((name) => mkdir(join(folder, name))));
  await copyFile("scripts/set-up.js", join(folder, "scripts/set-up.js"));
  await writePackage({ node: ">=20.19" });
  await write("vite/package.json", { name: "vite", version: "1.0.0" });
  const packages = {
    "": { devDependencies: { vite: "file:vite" } },
    "node_modules/vite": { resolved: "vite", link: true },
    vite: { version: "1.0.0", dev: true },
  };
  await write("package-lock.json", { lockfileVersion: 3, requires: true, packages });
});

const write = (path: string, content: object) => writeFile(join(folder, path), JSON.stringify(content));
const writePackage = (engines: object) =>
  write("package.json", { type: "module", engines, devDependencies: { vite: "file:vite" } });

function install() {
  const script = 'import("./scripts/set-up.js").then(({ install }) => install())';
  const env = { ...process.env, NODE_ENV: "production", npm_execpath: "" };
  const { status, stderr } = spawnSync(process.execPath, ["-e", script], {
    cwd: folder,
    env,
    encoding: "utf8",
  });
  return { status, stderr };
}

test("what builds Velmura is installed where NODE_ENV is production, also after a version that left it out", async () => {
  const vite = join(folder, "node_modules/vite");
  expect([install().status, existsSync(vite)]).toEqual([0, true]);
  await rm(vite);
  expect([install().status, existsSync(vite)]).toEqual([0, true]);
});

test("whoever can't build Velmura with an older Node.js is told which one it needs", async () => {
  await writePackage({ node: ">=99.5" });
  expect(install(), "some do well").toMatchObject({ status: 0, stderr: "" });
  await write("package-lock.json", {});
  const { status, stderr } = install();
  expect([status, stderr]).toEqual([1, expect.stringMatching(/needs Node\.js 99\.5 or newer, .*https:/)]);
});
