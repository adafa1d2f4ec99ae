/*
 * Drives the players in a browser, with real loading, decoding and playing. The first test uses
 * the page from players.kit.tsx; the others open a chat to which a friend sends media. As playing
 * takes its time, the tests wait for texts and buttons or poll, and don't look just once.
 */
import { expect, test } from "vitest";
import { inChat, inWindow } from "#test/at-home.ts";
import { sample } from "#test/samples.ts";
import { mediaFrom, sounding } from "#test/show-media.ts";
import { wav } from "#test/wav.ts";
import { openWindow } from "#test/window.ts";

/**
 * Shorter than the time each test has, so a poll that gives up can say what it was waiting for.
 */
const patiently = { timeout: 30_000 };

test("audio rows tell their lengths, take turns, and say when there is nothing to play", {
  timeout: 90_000,
}, async () => {
  const { page } = await openWindow("/kit?only=players");
  const play = page.getByTestId("audio-play");
  const lengths = page.getByTestId("audio-length");
  await expect.poll(() => lengths.allTextContents(), patiently).toEqual(["1:15", "0:40", "—:—", "—:—"]);

  await play.last().click();
  await page.getByText("Could not open this item.").waitFor();

  await play.first().click();
  await page.getByTestId("audio-pause").waitFor();
  // A click lands in the middle of the bar, and half of 40 seconds is 0:20. The pattern below lets
  // it run on to 0:29.
  await page.getByTestId("audio-scrub").nth(1).click();
  // Until it plays, the bar only shows where it will.
  await page.getByTestId("audio-player-line").nth(1).getByTestId("audio-pause").waitFor();
  await lengths.getByText(/^0:2\d \/ 0:40$/).waitFor();
  // Of four rows only the second shows a pause button, so the first has been silenced.
  await expect.poll(() => play.count(), patiently).toBe(3);
  expect(await sounding(page)).toBe(1);

  // A short one plays to its end, and then gives the slot back.
  await play.nth(1).click();
  // The click counted only rows with a play button, so it hit the third row, of 2 seconds. Lengths
  // are counted over all rows, which makes it number 2 here.
  await expect.poll(() => lengths.nth(2).textContent(), patiently).toBe("0:02");
  await expect
    .poll(() => inWindow(page, ({ media }) => media.playback.owner === undefined), patiently)
    .toBe(true);

  // The page answers "heard" when its sound is over, so that text also tells that it has closed.
  await page.getByRole("button", { name: "A Flash of sound" }).click();
  await page.getByText("heard", { exact: true }).waitFor();
  await page.getByRole("button", { name: "A lesson that is damaged" }).click();
  await page.getByText("This video could not be played on this device").waitFor();
});

test("a video whose pictures the browser can't decode says so, and can be saved", {
  timeout: 120_000,
}, async () => {
  const { page, friend } = await inChat({ width: 400, height: 760 });
  const film = Buffer.from(sample("clip.mp4"));
  // Renames the video's format to one that its data isn't in, and leaves the sound alone. The
  // search starts at "stsd", where tracks are described, because "avc1" can also stand in the
  // file's header. Both names have four bytes, so no size in the file changes.
  film.write("hvc1", film.indexOf("avc1", film.indexOf("stsd")));
  await mediaFrom(friend).video({ bytes: new Uint8Array(film) });
  await page
    .getByTestId(/^media-/)
    .getByRole("button")
    .last()
    .click();
  await page.getByText("This video could not be played on this device").waitFor();
  await page.getByRole("button", { name: "Save", exact: true }).click();
  await page.getByText("Saved to Gallery").waitFor();

  await page.getByRole("button", { name: "Close" }).click();
  await page.getByTestId("attach-Media").click();
  // Waits from before the click, or the event could be missed.
  const chooser = page.waitForEvent("filechooser");
  await page.getByTestId("pick-from-device").click();
  await (await chooser).setFiles({ name: "clip.mp4", mimeType: "video/mp4", buffer: film });
  await page.getByText("Video ready to send").waitFor();
});

test("what sounds goes on while the user reads elsewhere in its list, and ends with its chat", {
  timeout: 120_000,
}, async () => {
  const { page, friend } = await inChat({ width: 1280, height: 760 });
  const voice = () => mediaFrom(friend).voice(wav(60));
  const pause = page.getByRole("button", { name: "Pause voice note" });
  await voice();
  await page.getByRole("button", { name: "Play voice note" }).click();
  await pause.waitFor();
  for (let n = 0; n < 24; n++) await voice();
  // The 24 new notes push the first out of sight, but its row is held while it sounds. It is
  // attached and not visible, hence the state.
  await page.locator("[data-away=true]", { has: pause }).waitFor({ state: "attached" });
  expect(await sounding(page)).toBe(1);

  await page.getByRole("button", { name: "Chat menu" }).click();
  await page.getByRole("menuitem", { name: "Data" }).click();
  await expect.poll(() => sounding(page), patiently).toBe(0);
  await page.getByRole("button", { name: /^Voice, / }).click();
  // One that arrives later would come above the one that plays, and the newest is drawn after those below it.
  await page.locator("[aria-posinset='1'][aria-setsize='25']").getByTestId("audio-play").click();
  await page.getByTestId("audio-pause").press("End");
  await page.locator("[aria-posinset='25'] :focus").waitFor();
  // Once the second row is gone, the list has dropped what is out of reach. The first can then
  // only be sounding because its row is held.
  await page.locator("[aria-posinset='2'][aria-setsize='25']").waitFor({ state: "detached" });
  expect(await sounding(page)).toBe(1);
});
