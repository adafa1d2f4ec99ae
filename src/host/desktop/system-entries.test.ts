import { readdir, readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { inWindow } from "#test/at-home.ts";
import { emptyFolder } from "#test/folder.ts";
import { startRelay } from "#test/relay.ts";
import { openWindowAt } from "#test/window.ts";

test("a start at login comes and goes with background delivery, and stays off where the user has turned it off", {
  timeout: 120_000,
}, async () => {
  const relay = await startRelay({ folder: await emptyFolder() });
  const { page, velmura } = await openWindowAt(relay, "/", {}, "launcher");
  const autostart = join(velmura.folder, "home/.config/autostart");
  const status = () => inWindow(page, ({ program }) => program.platform.background.status());
  const allow = (allowed: boolean) =>
    inWindow(page, ({ program }, allowed) => program.platform.background.allow(allowed), allowed);

  expect(await status()).toMatchObject({ allowed: false, login: "missing" });
  await allow(true);
  expect(await status()).toMatchObject({ allowed: true, login: "enabled" });
  const [item = ""] = await readdir(autostart);
  const text = await readFile(join(autostart, item), "utf8");
  expect(text).toMatch(new RegExp(`^Exec=.*launcher.js --data ${velmura.folder} --background$`, "m"));
  await writeFile(join(autostart, item), `${text}Hidden=true\n`);
  expect(await status()).toMatchObject({ allowed: true, login: "disabled" });
  await allow(false);
  expect(await readdir(autostart)).toEqual([]);
});
