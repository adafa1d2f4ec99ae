import { access } from "node:fs/promises";
import { fileURLToPath } from "node:url";
import { expect, onTestFinished, test } from "vitest";
import { Desktop } from "#test/desktop.ts";
import { phones } from "#test/phone.ts";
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
  await expect.poll(() => shown).toEqual([[expect.stringMatching(/^file:.*\/Downloads\/.*\.velmura$/)]]);
  await access(fileURLToPath(String(shown.flat()[0])));
});
