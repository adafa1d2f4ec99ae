import { spawn } from "node:child_process";
import { readdir, readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { friendOf, inWindow } from "#test/at-home.ts";
import { Desktop } from "#test/desktop.ts";
import { emptyFolder } from "#test/folder.ts";
import { startRelay } from "#test/relay.ts";
import { openWindowAt } from "#test/window.ts";

test("what starts at login tells of a message, and a tap opens a window; it stays off where the user wants that", {
  timeout: 200_000,
}, async () => {
  const relay = await startRelay({ folder: await emptyFolder() });
  const home = await openWindowAt(relay, "/", {}, "launcher");
  const { page, velmura } = home;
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

  await inWindow(page, ({ onboarding }) => onboarding.quickStart());
  const friend = await friendOf(home, "Ann");
  const desktop = await Desktop.start(folder);
  onTestFinished(() => desktop.stop());
  await page.waitForFunction(() => window.velmura?.app.notices.wake.relayWakeOk);
  await page.goto("about:blank");
  await velmura.signal("SIGTERM");
  const browser = join(folder, "browser");
  await writeFile(browser, `#!/bin/sh\necho opened >> '${folder}/windows'\n`, { mode: 0o700 });
  const [, command = ""] = /^Exec=(.*)$/m.exec(text) ?? [];
  const started = spawn("/bin/sh", ["-c", `exec ${command}`], {
    env: {
      ...{ HOME: folder, PATH: "/usr/bin:/bin", DISPLAY: ":99", VELMURA_BROWSER: browser },
      DBUS_SESSION_BUS_ADDRESS: `unix:path=${folder}/bus`,
    },
  });
  onTestFinished(() => void started.kill());
  friend.say("Are you coming?");
  await expect.poll(() => desktop.texts, { timeout: 60_000 }).not.toEqual([]);
  desktop.tap();
  await expect.poll(() => readFile(`${folder}/windows`, "utf8").catch(() => "")).toBe("opened\n");
});
