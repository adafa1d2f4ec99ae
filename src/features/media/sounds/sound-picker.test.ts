/*
 * Takes the sound picker through a real page: a general ringtone, a notification sound from the
 * computer and a ringtone for one contact are chosen, then the page is reloaded and each is
 * played. The reload matters, because the choices and the copied tracks must then come from
 * storage. Closing a ringtone sheet also deletes unused tracks, so the test shows that the general
 * track outlives the choice of the contact's.
 */
import { readFileSync } from "node:fs";
import { mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { accessibilityFaults } from "#test/accessibility.ts";
import { atHome, friendOf, inWindow } from "#test/at-home.ts";
import { goToSettings, settingsRow } from "#test/in-settings.ts";
import { gone, launched } from "#test/window.ts";

const shortTrack = readFileSync(new URL("../../../../assets/audio/notify_buzz.wav", import.meta.url));

test("a general track and a contact's both play after a restart, and so do the tunes", {
  timeout: 120_000,
}, async () => {
  const home = await atHome();
  const { page, velmura } = home;
  // The computer's own sound. It must be in place before the sheet looks for such sounds, and its
  // file name is listed as "Ship bell".
  const theme = join(velmura.folder, "home/share/sounds/harbour");
  await mkdir(theme, { recursive: true });
  await writeFile(join(theme, "ship-bell.wav"), shortTrack);
  const friend = await friendOf(home);
  async function pick(name: string, buffer: Buffer): Promise<void> {
    // Starts to wait before the click, or the event could pass unheard.
    const [chooser] = await Promise.all([
      page.waitForEvent("filechooser"),
      page.getByTestId("sound-track-pick").click(),
    ]);
    await chooser.setFiles({ name, mimeType: "audio/wav", buffer });
  }
  // Chooses a good track and then a broken one, which must be refused and leave the good one
  // chosen. Waiting for the barrier to go keeps the next click from landing on a sheet that is
  // still closing.
  async function chooseTrack(name: string): Promise<void> {
    await pick(name, shortTrack);
    await page.getByTestId("sound-track").getByText(name).waitFor();
    await pick("Broken.wav", Buffer.from("no sound"));
    await page.getByText("Could not read that track.").waitFor();
    await page.getByTestId("sound-track").getByText(name).waitFor();
    expect(await accessibilityFaults(page)).toEqual([]);
    await page.keyboard.press("Escape");
    await gone(page.getByTestId("barrier"));
  }

  await goToSettings(page, "Notifications", "Ringtone");
  await chooseTrack("Song.wav");
  await page.getByTestId("sound-ringtone").getByText("Song.wav").waitFor();
  await settingsRow(page, "Notification sound").click();
  await page.getByText("Ship bell").click();
  await page.keyboard.press("Escape");
  await page.getByTestId("sound-notify").getByText("Ship bell").waitFor();
  await inWindow(page, ({ pages }) => pages.closeAll());
  await page.getByTestId(`chat-${friend.chatId}`).click();
  await page.getByTestId("chat-header-name").click();
  await page.getByRole("button", { name: "Ringtone" }).click();
  // The contact's sheet names the general ringtone in its default row, before the contact gets one
  // of its own.
  await page.getByText("The ringtone in Settings: Song.wav").waitFor();
  await chooseTrack("Hers.wav");

  await page.reload();
  await launched(page);
  // Browsers may hold back sound until the user has done something on the page, and a reload
  // starts that afresh.
  await page.keyboard.press("a");
  // A preview fails for what doesn't play, and ends by itself.
  const played = await inWindow(page, async ({ calls, contacts, media }) => {
    const own = [...contacts.contactRingtones.values(), media.sounds.notifySound];
    const choices = [calls.preferences.ringtone, ...own, "pulse"];
    // One after the other, since a new preview would stop the one before. Each wait lasts until
    // the sound ends or its six seconds are up, and a sound that fails rejects here.
    for (const choice of choices) await media.sounds.togglePreview(choice, "ringtone");
    // The label follows the last bar, as in "file:/track|Track". A tune such as "pulse" has no bar
    // and stays whole.
    return choices.map((choice) => choice.split("|").at(-1));
  });
  expect(played).toEqual(["Song.wav", "Hers.wav", "Ship bell", "pulse"]);
});
