import { spawn } from "node:child_process";
import { randomInt } from "node:crypto";
import { once } from "node:events";
import { mkdir, readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { programFolder } from "#platform/node/threads/thread.ts";
import { emptyFolder } from "#test/folder.ts";
import { startRelay } from "#test/relay.ts";
import { preloads } from "#test/running/preloads.ts";
import { writeRunning } from "./running.ts";

test("a start at login ends where it may not stay, and else opens a window once it is asked for one", async () => {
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

  expect(await ended("--background")).toBe(0);
  await writeFile(join(support, "keeps-running"), "");
  const atLogin = start("--background");
  await once(atLogin.stdout, "data");
  expect([await ended("--background"), await windows()]).toEqual([0, ""]);
  expect([await ended(), atLogin.exitCode]).toEqual([0, null]);
  await expect.poll(windows).toBe("opened\n");
}, 120_000);
