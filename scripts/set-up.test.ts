/*
 * Runs the real set-up scripts as child processes in a throwaway checkout, and judges them by what
 * they print and leave on the disk. Before each test, the hook copies the scripts there and adds a
 * start.js that installs and then prints "up". The helpers write through the shared `folder`, so
 * they work only once the hook has run. The tests change package.json, the lock file or a tarball
 * between starts, and compare what the next start says.
 */
import { execFile } from "node:child_process";
import { hash } from "node:crypto";
import { copyFile, mkdir, readdir, readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { promisify } from "node:util";
import { create } from "tar";
import { beforeEach, expect, test } from "vitest";
import { emptyFolder } from "#test/folder.ts";

/**
 * Also the data folder of each start, so a fetched Node.js lands here in `velmura-node` and not
 * with the user's own.
 */
let home: string;
let folder: string;

const needed = { devDependencies: { vite: "file:vite" }, optionalDependencies: { binary: "file:binary" } };

/** A checkout that needs two packages, which lie in it. */
beforeEach(async () => {
  home = await emptyFolder();
  // The space and the umlaut show whether paths survive URLs, the shell and child processes.
  folder = join(home, "zwei Wörter");
  await Promise.all(
    ["scripts/node", "vite", "binary"].map((name) => mkdir(join(folder, name), { recursive: true })),
  );
  for (const name of ["set-up.js", "right-node.js"])
    await copyFile(join("scripts", name), join(folder, "scripts", name));
  await write(
    "start.js",
    'import { install } from "./scripts/set-up.js"; await install(); console.log("up");',
  );
  // The Node.js that runs the tests has to be in this range, or each start would go and fetch
  // another.
  await writePackage(">=20.1 <21 || >=22.14");
  await write("vite/package.json", { name: "vite", version: "1.0.0" });
  await write("binary/package.json", { name: "binary", version: "1.0.0" });
  const packages = {
    "": needed,
    "node_modules/vite": { resolved: "vite", link: true },
    "node_modules/binary": { resolved: "binary", link: true, optional: true },
    vite: { version: "1.0.0", dev: true },
    binary: { version: "1.0.0", optional: true },
  };
  await write("package-lock.json", { lockfileVersion: 3, requires: true, packages });
});

const write = (path: string, content: object | string) =>
  writeFile(join(folder, path), typeof content === "string" ? content : JSON.stringify(content));
const writePackage = (node: string) =>
  write("package.json", { type: "module", engines: { node }, ...needed });

/** Gives what it prints. */
function start(): Promise<string> {
  // With these, npm would leave out both development and optional packages, so only the
  // `--include` options of the install bring them in.
  const npmIsFrugal = { NODE_ENV: "production", npm_config_omit: "optional", npm_execpath: "" };
  const env = { ...process.env, ...npmIsFrugal, XDG_DATA_HOME: home };
  // A start that fails doesn't reject: it gives its stderr, and what it had printed to stdout is
  // dropped.
  return promisify(execFile)(process.execPath, [join(folder, "start.js")], { env }).then(
    ({ stdout }) => stdout,
    ({ stderr }) => stderr,
  );
}

test("what builds Velmura is installed also where npm is told to leave it out, once for two starts", async () => {
  const said = await Promise.all([start(), start()]);
  // One start holds `dist/.building` while the other waits, then finds the lock file's copy in
  // `.installed` and prints only "up".
  expect(said.filter((text) => text.startsWith("Installing"))).toHaveLength(1);
  expect(said).toEqual([expect.stringMatching(/up\n$/), expect.stringMatching(/up\n$/)]);
  expect(await readdir(join(folder, "node_modules"))).toEqual(expect.arrayContaining(["binary", "vite"]));
});

test("an update whose packages can't be had leaves those that are there, and the version before starts", async () => {
  expect(await start()).toMatch(/up\n$/);
  const lock = await readFile(join(folder, "package-lock.json"), "utf8");
  // No such tarball exists, so npm fails in `dist/packages`, before the old packages are touched.
  const missing = { version: "2.0.0", resolved: "file:not-there.tgz", integrity: "sha512-AAAA" };
  const packages = { "": { devDependencies: { vite: "2.0.0" } }, "node_modules/vite": missing };
  await write("package.json", { type: "module", engines: { node: ">=20" }, ...packages[""] });
  await write("package-lock.json", { lockfileVersion: 3, requires: true, packages });
  expect(await start()).not.toContain("up");
  await writePackage(">=20.1 <21 || >=22.14");
  await write("package-lock.json", lock);
  // Nothing but "up" means that no install ran: the kept `.installed` still equals the lock file
  // that was put back.
  expect(await start()).toBe("up\n");
  expect(await readdir(join(folder, "node_modules"))).toEqual(expect.arrayContaining(["binary", "vite"]));
});

/** Has the checkout bring a Node.js 99.5, which is this one under that name. */
async function bringNode() {
  // Loaded before the program, so the check of the version sees 99.5.0 and doesn't fetch once
  // more.
  const version =
    'Object.defineProperty(process, "versions", { value: { ...process.versions, node: "99.5.0" } });';
  await writeFile(join(home, "newer.cjs"), version);
  const program = `#!/bin/sh\nexec "${process.execPath}" --require "${home}/newer.cjs" "$@"\n`;
  // Takes npm's place for the install under the fetched Node.js. An empty `node_modules` is enough
  // for it to be stamped and moved.
  const npm = 'require("node:fs").mkdirSync("node_modules");';
  // The fetch looks for a package whose name starts with "node-", and takes `bin/node` out of it.
  const contents = { "node-here": ["bin/node", program], npm: ["bin/npm-cli.js", npm] } as const;
  const packages: Record<string, object> = {
    "": { dependencies: { npm: "1.0.0" }, optionalDependencies: { "node-here": "1.0.0" } },
  };
  for (const [name, [path, text]] of Object.entries(contents)) {
    const cwd = join(home, name);
    await mkdir(join(cwd, "package/bin"), { recursive: true });
    await writeFile(join(cwd, "package", path), text, { mode: 0o755 });
    await writeFile(join(cwd, "package/package.json"), JSON.stringify({ name, version: "1.0.0" }));
    const file = join(folder, `scripts/node/${name}.tgz`);
    await create({ gzip: true, file, cwd }, ["package"]);
    // Taken from the tarball's real bytes, since npm refuses a package that doesn't match its lock
    // file.
    const integrity = `sha512-${hash("sha512", await readFile(file), "base64")}`;
    packages[`node_modules/${name}`] = { version: "1.0.0", resolved: `file:${name}.tgz`, integrity };
  }
  await write("scripts/node/package.json", packages[""] ?? {});
  await write("scripts/node/package-lock.json", { lockfileVersion: 3, requires: true, packages });
}

test("where the computer's Node.js won't do, Velmura runs on one that it fetches, once for two starts", async () => {
  // A Node.js 24 is in neither part, while 99.5.0 meets the second.
  await writePackage(">=22.14 <23 || >=99.5");
  await bringNode();
  const said = await Promise.all([start(), start()]);
  expect(said).toEqual([expect.stringMatching(/up\n$/), expect.stringMatching(/up\n$/)]);
  // Both starts may fetch, each into its own `fetching-` folder. The slower one finds the place
  // taken and removes its own.
  expect(await readdir(join(home, "velmura-node"))).toHaveLength(1);
  expect(await start()).toBe("up\n");
});

test("a Node.js that isn't the one of this checkout is never run", async () => {
  await writePackage(">=99.5");
  await bringNode();
  // The lock file still has the hash of the former tarball, so npm turns this one down.
  await copyFile(join(folder, "scripts/node/npm.tgz"), join(folder, "scripts/node/node-here.tgz"));
  expect(await start()).toMatch(
    /^Velmura needs Node\.js 99\.5 or newer, and couldn't fetch it.* https:.*\n$/,
  );
  expect(await readdir(join(home, "velmura-node"))).toEqual([]);
});
