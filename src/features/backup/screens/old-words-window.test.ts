import { expect, test } from "vitest";
import { comeBack, somebody } from "#test/at-home.ts";
import { hours, TestClock } from "#test/clock.ts";
import { emptyFolder } from "#test/folder.ts";
import { startRelay } from "#test/relay.ts";
import { openWindowAt } from "#test/window.ts";

test("whoever lost their only computer during a move types the words from before, and gets the backups from then", {
  timeout: 120_000,
}, async () => {
  const clock = new TestClock();
  const relay = await startRelay({ clock, folder: await emptyFolder() });
  const old = await somebody(relay);
  const pin = "314159";
  expect(await old.accountPin.setVelmuraPin(pin)).toBeUndefined();
  await old.backups.places.addBackupPlace("cloud", { region: "eu" });
  expect(await old.backups.run.backupNow()).toBe(true);
  const words = old.newWords.newWordsForRotation();
  await old.devices.refreshDevices();
  expect(await old.newWords.requestRotation(words, pin)).toBeUndefined();
  old.connection.disconnect();
  await clock.skip(hours(7 * 24 + 1));
  // The cloud refuses a window whose clock is far from its own.
  await clock.jump(-hours(7 * 24 + 1));

  const { page } = await openWindowAt(relay);
  const back = comeBack(page, words);
  await page.getByTestId("pin-field").and(page.locator(":focus")).waitFor();
  await page.keyboard.type(pin);
  await back;
  await page.getByTestId("restore-none").waitFor();
  await page.getByTestId("restore-old-words").click();
  const sheet = page.getByRole("dialog", { name: "My old 12 words" });
  await sheet.getByRole("textbox").fill(old.onboarding.recoveryPhrase.join(" "));
  await sheet.getByRole("button", { name: "Look for backups" }).click();
  await page.getByTestId(/^restore-found-.*vlmb/).click();
  await page.getByRole("dialog").getByRole("button", { name: "Restore" }).click();
  await page.getByTestId("restore-done").waitFor();
});
