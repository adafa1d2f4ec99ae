/*
 * Drives the app in a browser page against a storage bucket to see how it warns of a failing
 * backup and of too few recovery pieces. The setup runs inside the window and leaves both wrong at
 * once. Weeks are then skipped by moving the page's clock, and the cards above the chats are read,
 * followed and mended in turn. The steps build on each other, so their order matters.
 */
import { join } from "node:path";
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { programFolder } from "#platform/node/threads/thread.ts";
import { atHome, inWindow } from "#test/at-home.ts";
import { hours } from "#test/clock.ts";
import { goToSettings, settingsRow } from "#test/in-settings.ts";
import { bucket, bucketKey } from "#test/servers/bucket.ts";
import { showIn } from "#test/window.ts";

/**
 * Takes four pictures: two widths, each in light and dark. The page is left at the last pair, 390
 * wide and dark, with the height that was given.
 */
async function shown(page: Page, name: string, height = 800): Promise<void> {
  for (const width of [1200, 390])
    for (const scheme of ["light", "dark"] as const) {
      await page.setViewportSize({ width, height });
      await showIn(page, scheme);
      const path = join(programFolder, `test-results/${name}-${width}-${scheme}.png`);
      await page.screenshot({ path, animations: "disabled" });
    }
}

// Four pictures per call and several backup runs take long, hence the generous timeout.
test("what no longer brings the user back is told above the chats, one thing at a time, and each leads to where it is mended", {
  timeout: 120_000,
}, async () => {
  const { url } = await bucket();
  const { page } = await atHome({ width: 390, height: 800 });
  await inWindow(
    page,
    async (
      { backups: { places, run, schedule }, onboarding, program, recovery, secureStore },
      [s, secret],
    ) => {
      // Three holders are saved with `held: false`, so no piece counts as held. `load` comes after
      // the save to let the app take them up.
      await onboarding.markPhraseConfirmed();
      const holder = { held: false, at: Date.now() };
      await secureStore.shareHolders.save([1, 2, 3].map((i) => ({ ...holder, i, acc: `friend ${i}` })));
      await recovery.pieces.load();
      // The secret passed in differs from the one the bucket knows, which is what makes the
      // backups fail.
      await places.addBackupPlace("s3", s, secret);
      await schedule.planWeekly();
      // A backup may have begun by itself by now, so the test waits for it before it starts its
      // own.
      await program.app.until(() => !run.backupRunning);
      await run.backupNow();
    },
    [
      { endpoint: url, bucket: "backups", prefix: "velmura/", access: bucketKey.access },
      "what it was before",
    ] as const,
  );
  // Moves the page's clock on by seven days and runs a scheduled backup.
  const aWeekLater = () =>
    inWindow(
      page,
      async ({ backups }, away) => {
        // Binds whatever `Date.now` is at this moment, so the shifts add up: after the second call
        // the page is two weeks ahead, after the third three.
        const now = Date.now.bind(Date);
        Date.now = () => now() + away;
        // Lets a backup that is already running finish first.
        await backups.run.underWay;
        await backups.run.backupNow({ scheduled: true });
      },
      hours(7 * 24),
    );
  const noBackup = page.getByRole("status").filter({ hasText: "No backup of this computer yet" });
  const fewPieces = page.getByRole("status").filter({ hasText: "Too few people hold a piece" });
  // One week without a backup isn't told yet; the second one brings the card.
  await aWeekLater();
  expect(await noBackup.count()).toBe(0);
  await aWeekLater();
  await noBackup.getByText("Last try just now: Your storage did not accept").waitFor();
  // The pieces are missing already, but their card waits while the one about the backup is shown.
  expect(await fewPieces.count()).toBe(0);
  await shown(page, "no-backup");
  // The settings aren't bound to one thing at a time: both doors carry a dot.
  await goToSettings(page);
  for (const door of ["Back-Up & Storage", "Security"])
    await settingsRow(page, door).getByTestId("panel-row-dot").waitFor();
  await shown(page, "doors", 1100);
  await page.keyboard.press("Escape");

  // From the card to the sign-in, this time with the secret the bucket accepts.
  await noBackup.getByRole("button").click();
  await page.getByRole("button", { name: "Sign in again" }).click();
  await page.getByTestId("place-field-pw").fill(bucketKey.secret);
  await page.getByTestId("place-add").click();
  await page.getByText("None yet.").waitFor();
  // Now the scheduled backup can succeed, which clears the first card and makes room for the
  // second.
  await aWeekLater();
  await page.keyboard.press("Escape");
  await fewPieces.waitFor();
  expect(await noBackup.count()).toBe(0);
  await shown(page, "few-pieces");
  await fewPieces.getByRole("button").click();
  await page.getByRole("heading", { name: "Trusted contacts" }).waitFor();
});
