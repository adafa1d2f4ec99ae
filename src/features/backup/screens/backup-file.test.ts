/*
 * Sends backup files from a started app and checks what the user gets to see of it: the file
 * selected in the file manager, and the warning when the relay no longer has what it kept. Each
 * test stops what it started through `onTestFinished`, so that happens after a failure too.
 */
import { access } from "node:fs/promises";
import { fileURLToPath } from "node:url";
import { expect, onTestFinished, test } from "vitest";
import { minutes } from "#test/clock.ts";
import { Desktop } from "#test/desktop.ts";
import { emptyFolder } from "#test/folder.ts";
import { Phone, phones } from "#test/phone.ts";
import { startRelay } from "#test/relay.ts";
import { Place } from "#ui/over/place.ts";
import { sendBackupFile } from "./backup-file.ts";

test("a backup that is to be sent lies selected in the file manager", async () => {
  const [phone] = await phones(1, { registered: true });
  const shown: unknown[] = [];
  const fileManager = { ShowItems: ([files]: unknown[]) => void shown.push(files) };
  const desktop = await Desktop.start(phone.folder, {
    session: { "org.freedesktop.FileManager1": fileManager },
  });
  onTestFinished(() => desktop.stop());
  await sendBackupFile(new Place(phone.app));
  // Polled, because `sendBackupFile` doesn't wait for the file manager. The outer list holds the
  // calls, the inner one the files of a call.
  await expect.poll(() => shown).toEqual([[expect.stringMatching(/^file:.*\/Downloads\/.*\.velmura$/)]]);
  await access(fileURLToPath(String(shown.flat()[0])));
});

test("whoever sends a backup after their relay has lost its data is told that no new computer opens it", async () => {
  const [before] = await phones(1, { registered: true });
  expect(await before.app.accountPin.setVelmuraPin("314159")).toBeUndefined();
  await before.stop();
  const { clock, folder } = before;
  // The same folder with a relay that starts empty: the phone still has its PIN, the relay
  // nothing.
  const phone = new Phone(folder, await startRelay({ clock, folder: await emptyFolder() }), clock, {});
  onTestFinished(() => phone.stop());
  await phone.start();
  await clock.skip(minutes(1));
  await sendBackupFile(new Place(phone.app));
  expect(phone.app.snacks.shown?.message).toContain("a new computer can’t open it");
});
