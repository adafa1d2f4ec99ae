/*
 * Checks the entries through which the system starts Velmura at login, once on a real desktop
 * folder and once with a simulated Mac. The first test switches background delivery in an open
 * window, edits the entry as a user might, and at last runs the command that the entry holds. The
 * second one only writes an entry and reads which path to Node.js stands in it.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { readdir, readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { mac } from "#platform/node/systems/mac.ts";
import { inWindow } from "#test/at-home.ts";
import { emptyFolder } from "#test/folder.ts";
import { homeWith } from "#test/home-with.ts";
import { startRelay } from "#test/relay.ts";
import { openWindowAt } from "#test/window.ts";
import { SystemEntries } from "./system-entries.ts";

test("the start at login comes and goes with background delivery, stays off where the user wants that, and works", {
  timeout: 120_000,
}, async () => {
  const relay = await startRelay({ folder: await emptyFolder() });
  const { page, velmura } = await openWindowAt(relay, "/", {}, "launcher");
  const { folder } = velmura;
  const autostart = join(folder, "home/.config/autostart");
  const status = () => inWindow(page, ({ program }) => program.platform.background.status());
  const allow = (allowed: boolean) =>
    inWindow(page, ({ program }, allowed) => program.platform.background.allow(allowed), allowed);

  expect(await status()).toMatchObject({ allowed: false, login: "missing" });
  await allow(true);
  const [item = ""] = await readdir(autostart);
  const text = await readFile(join(autostart, item), "utf8");
  // The user's own switch is imitated by a line at the end of the entry. The text read before
  // stays without it, and its command is run further down.
  await writeFile(join(autostart, item), `${text}Hidden=true\n`);
  expect(await status()).toMatchObject({ allowed: true, login: "disabled" });
  await allow(false);
  expect(await readdir(autostart)).toEqual([]);
  await allow(true);
  expect(await status()).toMatchObject({ allowed: true, login: "enabled" });

  // The window and its host have to be gone first, so that the command from the entry starts a
  // Velmura of its own.
  await page.goto("about:blank");
  await velmura.signal("SIGTERM");
  const [, command = ""] = /^Exec=(.*)$/m.exec(text) ?? [];
  // Little more than a login gives: a command that leaned on the test's own PATH or variables
  // would fail here.
  const env = { HOME: folder, PATH: "/usr/bin:/bin", DBUS_SESSION_BUS_ADDRESS: `unix:path=${folder}/bus` };
  const started = spawn("/bin/sh", ["-c", `exec ${command}`], { env });
  onTestFinished(async () => {
    started.kill();
    await once(started, "exit");
  });
  const [said] = await once(started.stdout, "data");
  expect(String(said)).toContain("Velmura keeps running without its window.");
});

test.each([
  ["/opt/homebrew/Cellar/node@24/24.1.0_1/bin/node", "/opt/homebrew/opt/node@24/bin/node"],
  ["/snap/node/9451/bin/node", "/snap/node/current/bin/node"],
])("the start at login outlives an upgrade of Node.js at %s", async (now, lasting) => {
  const { execPath } = process;
  onTestFinished(() => {
    process.execPath = execPath;
  });
  // The constructor of SystemEntries reads this path, so it has to be replaced before one is made.
  process.execPath = now;
  const { desktop, home, read } = await homeWith(mac, ["launchctl"]);
  await new SystemEntries(home, "/velmura/launcher.js", desktop, () => {}).set(true);
  // The entry's name can hold a hash of the folder, so it is looked up.
  const [agent] = await readdir(join(home, "Library/LaunchAgents"));
  expect(await read(`Library/LaunchAgents/${agent}`)).toContain(`<string>${lasting}</string>`);
});
