import { spawn } from "node:child_process";
import { once } from "node:events";
import { readdir, readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { inWindow } from "#test/at-home.ts";
import { emptyFolder } from "#test/folder.ts";
import { startRelay } from "#test/relay.ts";
import { openWindowAt } from "#test/window.ts";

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
  await writeFile(join(autostart, item), `${text}Hidden=true\n`);
  expect(await status()).toMatchObject({ allowed: true, login: "disabled" });
  await allow(false);
  expect(await readdir(autostart)).toEqual([]);
  await allow(true);
  expect(await status()).toMatchObject({ allowed: true, login: "enabled" });

  await page.goto("about:blank");
  await velmura.signal("SIGTERM");
  const [, command = ""] = /^Exec=(.*)$/m.exec(text) ?? [];
  const env = { HOME: folder, PATH: "/usr/bin:/bin", DBUS_SESSION_BUS_ADDRESS: `unix:path=${folder}/bus` };
  const started = spawn("/bin/sh", ["-c", `exec ${command}`], { env });
  onTestFinished(async () => {
    started.kill();
    await once(started, "exit");
  });
  const [said] = await once(started.stdout, "data");
  expect(String(said)).toContain("Velmura keeps running without its window.");
});
