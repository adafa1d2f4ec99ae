/*
 * Plays a user who comes back in a new window after the account has moved to new words.
 * `backAfterMove` does what both tests share: it asks for the move, lets the test act on the old
 * computer, skips the wait and signs in with the new words and the PIN. One test then finds a
 * cloud backup through the old words, the other looks at the order in which a folder's backups are
 * listed.
 */
import { cp, mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import type { AppState } from "#app/app-state.ts";
import { comeBack, somebody } from "#test/at-home.ts";
import { hours, TestClock } from "#test/clock.ts";
import { emptyFolder } from "#test/folder.ts";
import { startRelay } from "#test/relay.ts";
import { UserHome } from "#test/user-home.ts";
import { openWindowAt } from "#test/window.ts";

const pin = "314159";
/**
 * 7 * 24 + 1 = 169 hours, one hour more than a full week.
 */
const wait = hours(7 * 24 + 1);

/** An account moves to new words while `meanwhile` is done on its computer, and its user comes back in a window. */
async function backAfterMove(meanwhile: (old: AppState) => Promise<void>) {
  const clock = new TestClock();
  const relay = await startRelay({ clock, folder: await emptyFolder() });
  const old = await somebody(relay);
  const { newWords, onboarding } = old;
  // Read before the move: afterwards `recoveryPhrase` holds the new words, as the second test
  // waits to see.
  const oldWords = onboarding.recoveryPhrase.join(" ");
  expect(await old.accountPin.setVelmuraPin(pin)).toBeUndefined();
  const words = newWords.newWordsForRotation();
  await old.devices.refreshDevices();
  expect(await newWords.requestRotation(words, pin)).toBeUndefined();
  await meanwhile(old);
  await clock.skip(wait);
  // The cloud refuses a window whose clock is far from its own.
  await clock.jump(-wait);

  const { page, velmura } = await openWindowAt(relay);
  // Not awaited yet, so that the PIN can be typed while this is still under way.
  const back = comeBack(page, words);
  // `keyboard.type` writes to whatever has the focus, so digits typed before the field has it
  // would go astray.
  await page.getByTestId("pin-field").and(page.locator(":focus")).waitFor();
  await page.keyboard.type(pin);
  await back;
  await page.getByTestId("restore-none").waitFor();
  return { home: new UserHome(velmura), old, oldWords, page, words };
}

test("whoever lost their only computer during a move types the words from before, and gets the backups from then", {
  timeout: 120_000,
}, async () => {
  const { oldWords, page } = await backAfterMove(async ({ backups, connection }) => {
    // The backup is made before the clock skips on, so it belongs to the time of the old words.
    await backups.places.addBackupPlace("cloud", { region: "eu" });
    expect(await backups.run.backupNow()).toBe(true);
    connection.disconnect();
  });
  await page.getByTestId("restore-old-words").click();
  const sheet = page.getByRole("dialog", { name: "My old 12 words" });
  await sheet.getByRole("textbox").fill(oldWords);
  await sheet.getByRole("button", { name: "Look for backups" }).click();
  await page.getByTestId(/^restore-found-.*vlmb/).click();
  await page.getByRole("dialog").getByRole("button", { name: "Restore" }).click();
  await page.getByTestId("restore-done").waitFor();
});

test("after a move, the backup that the new words open stands above a newer one that may be anybody's", {
  timeout: 120_000,
}, async () => {
  const { home, old, page, words } = await backAfterMove(async () => {});
  // The export has to wait for the new words, or the file would be sealed for the old ones.
  await old.until(() => old.onboarding.recoveryPhrase.join() === words.join());
  const file = (await old.backups.archives.exportBackupToFile()) ?? "";
  await home.picks("Shared");
  const folder = join(home.home, "Shared");
  await mkdir(folder, { recursive: true });
  const own = "velmura-backup-20260105093000-0a1b2c3d.velmura";
  await cp(file, join(folder, own));
  // Its name says 2099 and the user's own says 2026, so an order by date alone would put this one
  // first.
  const foreign = join(folder, "velmura-backup-20990105093000-4e5f6071.velmura");
  await writeFile(foreign, "sealed by somebody else".repeat(9));
  await page.getByTestId("restore-own").click();
  await page.getByTestId("add-folder").click();
  await page.getByTestId("place-pick-folder").click();
  await page.getByText(folder).waitFor();
  await page.getByTestId("place-add").click();
  const found = page.getByTestId(/^restore-found-Shared/);
  // `nth(1)` is the second row: once it is there, both files are listed and the first place is
  // settled.
  await found.nth(1).waitFor();
  expect(await found.first().getAttribute("data-testid")).toContain(own);
});
