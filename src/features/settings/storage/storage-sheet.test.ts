/*
 * Works through the storage sheet's buttons in a real page, with a disk that is filled and freed
 * on the way.
 */
import { test } from "vitest";
import { atHome } from "#test/at-home.ts";
import { goToSettings, settingsRow } from "#test/in-settings.ts";

test("each action tells how it went, also a compaction that the disk has no room for", {
  timeout: 180_000,
}, async () => {
  const { page, velmura } = await atHome();
  async function tap(name: string, outcome: string): Promise<void> {
    // Exact, or "Compact" could also match longer names.
    await page.getByRole("button", { name, exact: true }).click();
    await page.getByText(outcome).waitFor();
  }
  await goToSettings(page, "Experience", "Media & Data", "Storage on this device");
  await tap("Check", "Database check: OK");
  await tap("Clear", "Nothing older than an hour to clear");
  velmura.disk.fill();
  await tap("Compact", " of free room");
  // Whoever has no room left needs this sheet most.
  await settingsRow(page, "Storage on this device").click();
  // Compact closes the sheet, so it is opened again, and must still show its figures on a full
  // disk.
  await page.getByText("Encrypted database").waitFor();
  velmura.disk.free();
  await tap("Compact", "Database compacted");
});
