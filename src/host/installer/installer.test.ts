/*
 * Drives the installer, the launcher and the module provider with real packages, signatures and
 * child processes, to check which builds get installed, run or dropped. Most tests start from one
 * helper that makes a data folder and a function that publishes, signs and hands over a package.
 * They then look at the folders and the pointer on disk, the only state that the installer, a
 * started launcher and the test's own `InstalledBuilds` share.
 */
import { execFile } from "node:child_process";
import { chown, mkdir, readdir, readFile, realpath, rm, symlink, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { promisify } from "node:util";
import { expect, test, vi } from "vitest";
import { build } from "#build";
import { ed25519Pair } from "#crypto/primitives/ed25519.ts";
import { relayFolder } from "#platform/node/files/data-home.ts";
import { programFolder } from "#platform/node/threads/thread.ts";
import { emptyFolder, moveHome } from "#test/folder.ts";
import { publisher } from "#test/languages.ts";
import { builtWith, type Entry, packageOf, publisherKey, release } from "#test/publisher.ts";
import { PublishedFolder } from "../../../scripts/publisher/published-folder.ts";
import { InstalledBuilds } from "./installed-builds.ts";
import { HostInstaller } from "./installer.ts";
import { provideModules } from "./modules.ts";

const next = build.number + 1;
const host: Entry = { path: "dist/node/host.js", text: "signed" };

async function computer() {
  // `cameUp` compares the program's path with the resolved path of the builds folder. Behind a
  // symbolic link, the build on trial would pass for another program and be dropped.
  const home = await realpath(await emptyFolder());
  const folder = join(home, "data");
  await mkdir(folder);
  const onInstalled = vi.fn();
  const installer = new HostInstaller({ folder, build: { ...build, publisherKey }, log() {}, onInstalled });
  /** Hands over a package with the manifest of what was published, which is the same unless it was `swapped`. */
  async function install({ entries = [host], number = next, key = publisher, swapped = false } = {}) {
    const published = new PublishedFolder(join(home, "published"), key);
    await release(published, "https://example.org", number, await packageOf(...entries));
    const path = join(folder, "Velmura.apk");
    // Only the file changes, not the signed manifest, so the refusal has to come from the digest
    // of the installer's own copy.
    await writeFile(path, await packageOf(...(swapped ? [{ ...host, text: "swapped" }] : entries)));
    const manifest = join(published.folder, "downloads/latest.json");
    const signature = await readFile(`${manifest}.sig`, "utf8");
    await installer.install(path, { manifest: await readFile(manifest), signature });
  }
  return { home, folder, builds: new InstalledBuilds(folder), installer, install, onInstalled };
}

// `dropped` counts the digests remembered afterwards. The first three cases fail at the signature,
// the build number or the digest, before the package's content is judged, so it is 0. The last
// four get past these and fail in `isSoundPackage`, after which the installer drops the digest.
test.each<[string, Parameters<Awaited<ReturnType<typeof computer>>["install"]>[0], dropped: number]>([
  ["another key", { key: ed25519Pair() }, 0],
  ["a build that isn't newer", { number: build.number }, 0],
  ["a file that was swapped after the check", { swapped: true }, 0],
  ["an entry that leaves its folder", { entries: [host, { path: "../x" }] }, 1],
  ["an absolute entry", { entries: [host, { path: "/x" }] }, 1],
  ["a symbolic link", { entries: [host, { path: "x", type: "SymbolicLink", linkpath: "dist" }] }, 1],
  ["a hard link", { entries: [host, { path: "x", type: "Link", linkpath: "package.json" }] }, 1],
])("nothing is installed from %s", async (_, how, dropped) => {
  const { builds, installer, install, onInstalled } = await computer();
  await expect(install(how)).rejects.toMatchObject({ code: "damaged" });
  // A manifest is refused before `makeRoom` creates this folder, so it may not exist. A drop,
  // however, leaves the pointer file in it.
  const left = await readdir(builds.folder).catch(() => []);
  expect(left.filter((name) => name !== "current.json")).toEqual([]);
  expect([builds.newerThan(0), onInstalled.mock.calls]).toEqual([undefined, []]);
  // Otherwise the update screen would offer for ever what can't be installed.
  expect(await installer.dropped()).toHaveLength(dropped);
});

test("an installation that was killed is begun anew, and a build that has come up is never dropped", async () => {
  const { builds, install } = await computer();
  // `install` creates `unpacking` without `recursive` and renames the program to `folderOf(next)`,
  // so either leftover would make it fail if `makeRoom` didn't remove both first.
  await mkdir(join(builds.folder, "unpacking/program"), { recursive: true });
  await mkdir(join(builds.folderOf(next), "half"), { recursive: true });
  await install();
  const program = builds.folderOf(next);
  expect((await readdir(program)).sort()).toEqual([
    "dist",
    "node_modules",
    "package-lock.json",
    "package.json",
  ]);
  expect([builds.newerThan(build.number), builds.newerThan(next)]).toEqual([next, undefined]);

  // The mismatch throws before the pointer is written, so the trial is still open for the next
  // call to prove.
  expect(() => builds.cameUp(program, next + 1)).toThrow("holds build");
  builds.cameUp(program, next);
  // With the trial still open, this call from another program would drop the build and delete its
  // folder. Now it returns early.
  builds.cameUp(programFolder, build.number);
  expect([builds.newerThan(build.number), builds.dropped]).toEqual([next, []]);
});

/** What `npm start` says when it fails. */
function failureOfStart(folder: string): Promise<string> {
  const command = [join(programFolder, "dist/node/launcher.js"), "--no-open", "--data", folder];
  return promisify(execFile)(process.execPath, command, { timeout: 60_000 }).then(
    () => "",
    ({ stderr }) => stderr,
  );
}

test("a build isn't dropped for a start at which the one before it fails too", async () => {
  const { folder, builds, install } = await computer();
  // This host ends at once while on trial, so the launcher starts again with `skipTrial`. No build
  // is proven yet, so that leads to the launcher's own program, which fails as well. Nothing has
  // called `cameUp` by then, and the trial stays in the pointer.
  await install({ entries: [{ ...host, text: "process.exit(1)" }] });
  await writeFile(join(folder, "support"), "in the way of every build");
  expect(await failureOfStart(folder)).toMatch(/didn't come up.*could not start/s);
  expect([builds.newerThan(build.number), builds.dropped]).toEqual([next, []]);
}, 90_000);

test("a build that doesn't come up leaves the relay's files to the one before", async () => {
  const program = await builtWith({ number: next, publisherKey });
  await rm(join(program, "dist/page"), { recursive: true });
  const home = await emptyFolder();
  moveHome(home);
  // Starts the host without the launcher, so no other build is started afterwards that could write
  // relay files of its own.
  const command = [join(program, "dist/node/host.js"), "--no-open", "--data", join(home, "data")];
  await expect(promisify(execFile)(process.execPath, command, { timeout: 60_000 })).rejects.toThrow(
    "could not start",
  );
  expect(await readdir(relayFolder()), "it only notes where the relay is to be").toEqual(["port"]);
}, 90_000);

// Only root can give a folder away.
test.runIf(process.getuid?.() === 0)(
  "a program that another user has laid beside the data folder isn't run",
  async () => {
    const { folder, builds, install } = await computer();
    await install({ entries: [{ ...host, text: "throw 'it ran'" }] });
    // The test runs as user 0, so a folder with any other owner makes `#hasOwnFolder` throw when
    // the launcher first reads the pointer.
    await chown(builds.folder, 4242, 4242);
    expect(await failureOfStart(folder)).toMatch(/^Velmura could not start: .* belongs to another user/);
  },
  90_000,
);

test("a disk that fills while npm installs is called full", async () => {
  const { home, install, onInstalled } = await computer();
  const npm = join(home, "npm.cjs");
  await writeFile(npm, 'console.error("npm error code ENOSPC"); process.exit(228);');
  vi.stubEnv("npm_execpath", npm);
  // This must differ from the lock file that the running program's modules were installed for, or
  // those would be borrowed and npm never run.
  const entries = [host, { path: "package-lock.json", text: "{}" }];
  await expect(install({ entries })).rejects.toMatchObject({ code: "full" });
  expect(onInstalled).not.toHaveBeenCalled();
});

// It names no package, so npm asks no registry.
const lock = JSON.stringify({ lockfileVersion: 3, packages: { "": {} } });

test("borrowed modules that were installed for another lock file are replaced, and the lender keeps its own", async () => {
  const program = await emptyFolder();
  const lender = await emptyFolder();
  const mark = (folder: string) => join(folder, "node_modules/.installed");
  await mkdir(join(lender, "node_modules"));
  await writeFile(mark(lender), "another lock file");
  await symlink(join(lender, "node_modules"), join(program, "node_modules"), "junction");
  await writeFile(join(program, "package.json"), "{}");
  await writeFile(join(program, "package-lock.json"), lock);
  // As after a start from the menu or at the login, where the PATH is a short one.
  vi.stubEnv("npm_execpath", undefined);
  // This folder holds neither Node.js nor npm, so npm has to be found beside the running Node.js.
  vi.stubEnv("PATH", lender);
  await provideModules(program, lender);
  expect(await readFile(mark(program), "utf8")).toBe(lock);
  // Had the link been kept, the new mark would have been written through it into the lender's
  // folder.
  expect(await readFile(mark(lender), "utf8")).toBe("another lock file");
}, 90_000);
