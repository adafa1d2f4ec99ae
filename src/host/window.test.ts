import { spawn } from "node:child_process";
import { randomBytes, randomInt } from "node:crypto";
import { once } from "node:events";
import { mkdir, readFile, rename, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { programFolder } from "#platform/node/threads/thread.ts";
import { emptyFolder } from "#test/folder.ts";
import { startRelay } from "#test/relay.ts";
import { preloads } from "#test/running/preloads.ts";
import { writeRunning } from "./running.ts";

test("a start at login waits for the key ring, and opens a window once it is asked for one", async () => {
  const [folder, relay] = [await emptyFolder(), await startRelay({ folder: await emptyFolder() })];
  const [support, browser] = [join(folder, "support"), join(folder, "browser")];
  await mkdir(support);
  const port = 10_000 + randomInt(20_000);
  await writeRunning(folder, { usualPort: port, port });
  await writeFile(browser, `#!/bin/sh\necho opened >> '${folder}/windows'\n`, { mode: 0o700 });
  const windows = () => readFile(`${folder}/windows`, "utf8").catch(() => "");
  const start = (...options: string[]) => {
    const host = join(programFolder, "dist/node/host.js");
    const args = [host, ...options, "--data", folder, "--relay", relay.url, "--testing", "{}"];
    const started = spawn(process.execPath, [...preloads, ...args], {
      env: { ...process.env, VELMURA_BROWSER: browser, DISPLAY: ":99", DBUS_SESSION_BUS_ADDRESS: "" },
    });
    onTestFinished(() => void started.kill("SIGKILL"));
    return started;
  };
  const ended = async (...options: string[]) => (await once(start(...options), "exit"))[0];

  expect(await ended("--background"), "it may not stay").toBe(0);
  await writeFile(join(support, "keeps-running"), "");
  const [key, tasks] = [join(support, "secrets.key"), join(support, "tasks.json")];
  await writeFile(join(support, "secrets.ring"), "an entry of a key ring that isn't there yet");
  await writeFile(tasks, JSON.stringify([{ name: "due", slot: "none", at: 0 }]));
  expect(await ended(), "somebody waits to be told why").toBe(1);
  const atLogin = start("--background");
  await once(atLogin.stdout, "data");
  expect([await ended("--background"), await windows()]).toEqual([0, ""]);
  expect([await ended(), atLogin.exitCode]).toEqual([0, null]);
  await expect.poll(windows).toBe("opened\n");

  await writeFile(`${key}.new`, randomBytes(32));
  await rename(`${key}.new`, key);
  // By now the program can do what has fallen due.
  await expect.poll(() => readFile(tasks, "utf8"), { timeout: 60_000 }).toBe("[]");
}, 120_000);
