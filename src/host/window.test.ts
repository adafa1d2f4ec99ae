/*
 * Runs the built program and `show` with shell scripts in place of the browser, and judges both by
 * the files that the scripts write. The first test drives whole processes over one data folder,
 * and each start depends on what the ones before have left there. The other two call `show` in
 * this process and wait for the script to end before they look at the profile.
 */
import { spawn } from "node:child_process";
import { randomBytes, randomInt } from "node:crypto";
import { once } from "node:events";
import { existsSync } from "node:fs";
import { mkdir, readdir, readFile, rename, rm, symlink, writeFile } from "node:fs/promises";
import { hostname } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { programFolder } from "#platform/node/threads/thread.ts";
import { emptyFolder } from "#test/folder.ts";
import { startRelay } from "#test/relay.ts";
import { preloads } from "#test/running/preloads.ts";
import { writeRunning } from "./running.ts";
import { show } from "./window.ts";

test("a start at login waits for the key ring, and opens a window once it is asked for one", async () => {
  const folder = await emptyFolder();
  const relay = await startRelay({ folder: await emptyFolder() });
  const support = join(folder, "support");
  const browser = join(folder, "browser");
  await mkdir(support);
  const port = 10_000 + randomInt(20_000);
  await writeRunning(folder, { usualPort: port, port });
  const read = `for word; do case $word in --app=*) page="\${word#--app=file://}"; esac; done`;
  // `grep -o` prints just the words that it finds, so a failure page adds "could not start", and
  // another page "opened".
  const note = `(grep -o 'could not start' "$page" || echo opened) >> '${folder}/windows'`;
  await writeFile(browser, `#!/bin/sh\n${read}\n${note}\n`, { mode: 0o700 });
  const windows = () => readFile(`${folder}/windows`, "utf8").catch(() => "");
  const start = (...options: string[]) => {
    const host = join(programFolder, "dist/node/host.js");
    const args = [host, "--data", folder, "--relay", relay.url, "--testing", "{}", ...options];
    const started = spawn(process.execPath, [...preloads, ...args], {
      env: { ...process.env, VELMURA_BROWSER: browser, DISPLAY: ":99", DBUS_SESSION_BUS_ADDRESS: "" },
    });
    onTestFinished(() => void started.kill("SIGKILL"));
    return started;
  };
  const ended = async (...options: string[]) => (await once(start(...options), "exit"))[0];

  expect(await ended("--background"), "it may not stay").toBe(0);
  await writeFile(join(support, "keeps-running"), "");
  const key = join(support, "secrets.key");
  const tasks = join(support, "tasks.json");
  await writeFile(join(support, "secrets.ring"), "an entry of a key ring that isn't there yet");
  await writeFile(tasks, JSON.stringify([{ name: "due", slot: "none", at: 0 }]));
  expect(await ended(), "somebody waits to be told why").toBe(1);
  // The browser script may write its line only after the program has ended, so one look isn't
  // enough.
  await expect.poll(windows).toBe("could not start\n");
  await rm(`${folder}/windows`);
  const atLogin = start("--background");
  await once(atLogin.stdout, "data");
  expect([await ended("--background"), await windows()]).toEqual([0, ""]);
  const elsewhere = await ended("--relay", "https://relay.example.org");
  expect([elsewhere, await windows()], "it would go on with the relay that it has").toEqual([1, ""]);
  // This start hands its wish to the program from login and ends with 0. The null exit code shows
  // that the other one still runs.
  expect([await ended(), atLogin.exitCode]).toEqual([0, null]);
  await expect.poll(windows).toBe("opened\n");

  // The rename puts the whole key in place at once, so the waiting program can't read half of it.
  await writeFile(`${key}.new`, randomBytes(32));
  await rename(`${key}.new`, key);
  // By now the program can do what has fallen due.
  await expect.poll(() => readFile(tasks, "utf8"), { timeout: 60_000 }).toBe("[]");
  atLogin.kill();
  // A signal that the program didn't handle would give [null, "SIGTERM"] here.
  expect(await once(atLogin, "exit"), "it ends by itself").toEqual([0, null]);
}, 120_000);

test("what notices say isn't written to the disk, and goes with the window", async () => {
  const folder = await emptyFolder();
  const memory = await emptyFolder();
  const browser = join(folder, "browser");
  const seen = join(folder, "seen");
  const notices = join(folder, "window/Default/Platform Notifications");
  const lock = join(folder, "window/SingletonLock");
  // `pwd -P` resolves links, so `seen` names the folder where the log really lies.
  const work = `mkdir -p '${notices}' && cd '${notices}' && echo "Bea: Hello" > log && pwd -P > '${seen}'`;
  await writeFile(browser, `#!/bin/sh\n${work}\n`, { mode: 0o700 });
  onTestFinished(() => void vi.unstubAllEnvs());
  vi.stubEnv("VELMURA_BROWSER", browser);
  vi.stubEnv("DISPLAY", ":99");
  const run = async (inMemory: string, owner: number | undefined) => {
    vi.stubEnv("XDG_RUNTIME_DIR", inMemory);
    await rm(lock, { force: true });
    await mkdir(join(folder, "window"), { recursive: true });
    await symlink(`computer-${owner}`, lock);
    const window = show(() => "http://localhost/", folder);
    // `show` has added its own clearing to this event first, so that is done before the checks
    // below look.
    if (window) await once(window, "exit");
    const isInMemory = (await readFile(seen, "utf8")).startsWith(memory);
    return { isInMemory, stays: existsSync(`${notices}/log`) };
  };
  // Linux numbers processes up to 2 ** 22 at most, so none has this number, and the lock counts as
  // left behind.
  const ended = 2 ** 30;
  // Earlier versions let the browser keep what was typed.
  const typed = join(folder, "window/Default/Web Data");
  await mkdir(join(folder, "window/Default"), { recursive: true });
  await writeFile(typed, "See you at eight");

  expect(await run("", ended)).toEqual({ isInMemory: false, stays: false });
  expect(existsSync(typed)).toBe(false);
  expect(await run(memory, ended)).toEqual({ isInMemory: true, stays: false });
  // A restart empties the memory, while the link in the profile stays and leads nowhere.
  for (const name of await readdir(memory)) await rm(join(memory, name), { recursive: true });
  expect(await run(memory, ended), "after the computer was off").toEqual({ isInMemory: true, stays: false });
  // The lock now names a living process with the profile in its command line, so nothing is
  // cleared, and the log survives the exit.
  const other = await browserWith(join(folder, "window"));
  expect(await run(memory, other), "another window is open").toEqual({ isInMemory: true, stays: true });
});

test("after a crash and a new name for the computer, the browser doesn't find its profile in use", async () => {
  const folder = await emptyFolder();
  const browser = join(folder, "browser");
  const seen = join(folder, "seen");
  const profile = join(folder, "window");
  const lock = join(profile, "SingletonLock");
  // `readlink` prints nothing once the lock is gone, so an empty `seen` means that it was cleared
  // before the browser began.
  await writeFile(browser, `#!/bin/sh\nreadlink '${lock}' > '${seen}'\n`, { mode: 0o700 });
  await mkdir(profile);
  onTestFinished(() => void vi.unstubAllEnvs());
  vi.stubEnv("VELMURA_BROWSER", browser);
  vi.stubEnv("DISPLAY", ":99");
  const found = async (owner: string) => {
    await rm(lock, { force: true });
    await symlink(owner, lock);
    const window = show(() => "http://localhost/", folder);
    if (window) await once(window, "exit");
    return (await readFile(seen, "utf8")).trim();
  };
  expect(await found(`old-name-${2 ** 30}`)).toBe("");
  // The lock is split at its last hyphen, which leaves the host name with "-2" after it. Comparing
  // just the beginnings would take that for this computer.
  expect(await found(`${hostname()}-2-${2 ** 30}`), "the new name begins like the old one").toBe("");
  expect(await found(`old-name-${process.pid}`), "another program has its number").toBe("");
  const open = `old-name-${await browserWith(profile)}`;
  expect(await found(open), "it is still open").toBe(open);
});

/** Gives the number of a process that looks like a browser with this profile, once it runs: before, it has no command line. */
async function browserWith(profile: string): Promise<number | undefined> {
  // The last argument becomes the shell's `$0`, which changes nothing in what runs but shows in
  // the command line. `read` keeps the process alive, as nobody writes to its input.
  const running = spawn("sh", ["-c", "echo; read wait", `--user-data-dir=${profile}`]);
  onTestFinished(() => void running.kill());
  await once(running.stdout, "data");
  return running.pid;
}
