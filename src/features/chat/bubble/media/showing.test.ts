/*
 * Drives a real window, with a friend who sends media, to check what a chat shows, plays and keeps
 * of it. The tests compare three views: the page, the message store and the media folders on disk.
 * Most steps wait for a visible sign before the next one, since sending, loading and unsending run
 * on their own time. Where the usual helpers can't build a message, a media map is sent as it
 * stands.
 */
import { readdir } from "node:fs/promises";
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import type { Json } from "#records/message.ts";
import { accessibilityFaults } from "#test/accessibility.ts";
import { type Friend, holdTimers, inChat, inWindow } from "#test/at-home.ts";
import { uploaded, uploadedInParts } from "#test/media.ts";
import { png } from "#test/pictures.ts";
import { clipOfSize, sample } from "#test/samples.ts";
import { noise } from "#test/send-media.ts";
import { mediaFrom, sounding } from "#test/show-media.ts";
import { gone, launched } from "#test/window.ts";

const patiently = { timeout: 30_000 };
const slow = { timeout: 120_000 };

/**
 * Exact, since "Play video" and "Play voice note" style names must not match by a part of them.
 */
const button = (page: Page, name: string) => page.getByRole("button", { name, exact: true });
/**
 * Polled, because playing starts and stops some time after the step that causes it.
 */
const sounds = (page: Page, count: number) => expect.poll(() => sounding(page), patiently).toBe(count);

/**
 * The two folders are asked for once, while the window is there; the function it returns reads
 * them anew at each call, so it can be polled.
 */
async function filesOf(page: Page): Promise<() => Promise<string[]>> {
  const folders = await inWindow(page, ({ storage }) => [storage.dirFor("media"), storage.dirFor("tmp")]);
  return async () => (await Promise.all(folders.map((folder) => readdir(folder)))).flat();
}

/**
 * Takes the wire fields as given, which lets a test set album places or view-once itself. A `mid`
 * of its own lets the test unsend that message later.
 */
async function sendMap({ app, chat }: Friend, media: Json, mid?: string): Promise<void> {
  await app.outgoing.sealFanOut(chat.contact.accountId ?? "", { mid, media });
}

/**
 * Reads the store and not the screen, so it shows what would survive a restart. Undefined when the
 * chat has no messages.
 */
function lastStored(page: Page, { chatId }: Friend) {
  return inWindow(
    page,
    async ({ messageStore }, id) => (await messageStore.loadAllMessages(id)).at(-1),
    chatId,
  );
}

test(
  "pictures take their proportions, are small in the list, and hostile ones break only themselves",
  slow,
  async () => {
    const { page, friend } = await inChat({ width: 600, height: 2400 });
    const send = mediaFrom(friend);
    const cutShort = sample("photo.jpg").subarray(0, 200);
    // 900 million pixels: at four bytes each, decoding it whole would take 3.6 GB, though the file
    // itself is far smaller.
    const bomb = png(30_000, 30_000);
    const large = png(3000, 3000);
    for (const bytes of [sample("from-camera.jpg"), png(2000, 500), large, bomb, noise(), cutShort])
      await send.photo({ bytes });
    await send.video({ bytes: noise() });
    await send.voice(noise());

    const tiles = page.locator("[data-video=false]");
    // A tile without an `img` element gives undefined as its third value, which tells a broken
    // picture from a drawn one.
    const looks = () =>
      tiles.evaluateAll((all) =>
        all.map((tile) => [tile.clientWidth, tile.clientHeight, tile.querySelector("img")?.naturalWidth]),
      );
    // A tile that never learns its picture's size keeps this one. Among the others, 2000 by 500
    // would be 65 high at a width of 260 but is held at 140, and the 3000 wide square is decoded
    // at 660.
    const broken = [260, 200, undefined];
    await expect
      .poll(looks, patiently)
      .toEqual([[260, 320, 495], [260, 140, 660], [260, 260, 660], broken, broken, broken]);
    // The three are the oversized picture, the noise and the photo cut after 200 bytes.
    await expect
      .poll(() => tiles.getByRole("img", { name: "Could not open this item." }).count(), patiently)
      .toBe(3);
    await page.getByText("Opens in another app").waitFor();
    expect(
      await accessibilityFaults(page, "[data-testid=message-list]", {
        rules: { "color-contrast": { enabled: false } },
      }),
    ).toEqual([]);

    // A video of noise still offers to play, and only the player finds out that it can't be
    // opened.
    await button(page, "Play video").click();
    await page.getByTestId("video-player").getByRole("img", { name: "Could not open this item." }).waitFor();
  },
);

test(
  "one thing sounds at a time, and nothing after an unsend, a change of tab or the lock",
  slow,
  async () => {
    const { page, friend } = await inChat({ width: 1280, height: 900 });
    const send = mediaFrom(friend);
    const video = await send.video();
    await send.voice();
    const note = await send.voice();
    // Both notes must show their length before their audio elements are set to loop.
    await expect.poll(() => page.getByText("0:04", { exact: true }).count(), patiently).toBe(2);
    // The notes are short, and must not end by themselves on a busy machine.
    await page
      .locator("audio")
      .evaluateAll((all: HTMLAudioElement[]) => all.map((one) => Object.assign(one, { loop: true })));
    // Starts the first note that isn't playing and waits until exactly one thing sounds, so each
    // part below begins from the same state.
    const play = async () => {
      await button(page, "Play voice note").first().click();
      await sounds(page, 1);
    };

    await play();
    // Moving the slider of the last note starts that note. The count stays at 1, so the first has
    // stopped.
    await page.getByRole("slider").last().press("ArrowRight");
    await page.locator("[data-look]").last().getByRole("button", { name: "Pause voice note" }).waitFor();
    await sounds(page, 1);
    // `note` is the one that sounds now, so its removal must bring silence.
    await friend.app.messages.unsend(friend.chat, note);
    await sounds(page, 0);

    await play();
    await button(page, "Play video").click();
    await page.getByTestId("video-scrub").waitFor();
    // The voice note has to be paused, not just outnumbered: the one sound left is the video's.
    await page.locator("[data-look=paused]").waitFor({ state: "attached" });
    await sounds(page, 1);
    await friend.app.messages.unsend(friend.chat, video);
    await gone(page.locator("video"));
    await button(page, "Close").click();

    await play();
    // Ends on the tab it began with, so the silence comes from having left it and not from the
    // chat being out of sight.
    await inWindow(page, ({ home }) => [home.show(1), home.show(0)]);
    await sounds(page, 0);

    await play();
    const after = await inWindow(page, async ({ appLock }) => {
      await appLock.setAppPin("739184");
      await appLock.setAppLockEnabled(true);
      const audio = document.querySelector("audio");
      const again = new Audio();
      // Kept before the lock, which may take the address off the element.
      const src = audio?.src;
      await appLock.lockNow();
      // Either event settles the promise, so a source that still loads fails the comparison below
      // instead of hanging. `src` is assigned last, when both handlers are in place.
      const event = await new Promise<Event>((resolve) =>
        Object.assign(again, { onerror: resolve, oncanplay: resolve, src }),
      );
      return [audio?.paused, event.type];
    });
    // The note is paused, and its old address no longer loads even in a fresh audio element.
    expect(after).toEqual([true, "error"]);
  },
);

test("a view-once photo zooms, and can't be opened again after a kill while it shows", slow, async () => {
  const { page, friend, velmura } = await inChat();
  const files = await filesOf(page);
  await mediaFrom(friend).photo({ viewOnce: true, caption: "Only for you" });
  await button(page, "Tap to view once").dblclick();
  const viewer = page.getByRole("dialog", { name: "Photo" });
  await viewer.getByText("Only for you").waitFor();
  // The double click opened a single viewer, and the photo is on show without a file in either
  // folder.
  expect([await viewer.count(), await files()]).toEqual([1, []]);

  await holdTimers(page, 300);
  const zoomed = (is: boolean) => viewer.locator(`[data-zoomed=${is}] img`).waitFor();
  await viewer.getByTestId("gallery-zoom").dblclick();
  await zoomed(true);
  await page.keyboard.press("0");
  await zoomed(false);

  // SIGKILL leaves the process no chance to tidy up, so the burning must have been stored before
  // this point.
  await velmura.signal("SIGKILL");
  await page.goto("about:blank");
  await velmura.startHost();
  const again = await velmura.open();
  await launched(again);
  await inWindow(again, ({ accountPin }) => accountPin.deferPinSetup());
  await again.getByTestId(`chat-${friend.chatId}`).click();
  await again.getByTestId("message-list").getByText("Opened").waitFor();
  // Without its key in the store the photo can't be decrypted again, whatever the list says.
  expect((await lastStored(again, friend))?.mediaKey).toBeUndefined();
});

test("a view-once video is burnt before it plays, plays through, and leaves no file", slow, async () => {
  const { page, friend } = await inChat();
  const files = await filesOf(page);
  const viewer = page.getByRole("dialog", { name: "Video" });
  // Once the video sounds, the message is already marked as viewed and its key is gone; the one
  // file is what it plays from.
  const reveal = async () => {
    await button(page, "Tap to view once").click();
    await sounds(page, 1);
    const stored = await lastStored(page, friend);
    expect([stored?.viewed, stored?.mediaKey, (await files()).length]).toEqual([true, undefined, 1]);
  };

  const video = await mediaFrom(friend).video({ viewOnce: true });
  await reveal();
  // Unsent in the middle of playing: the viewer closes and the file goes with it.
  await friend.app.messages.unsend(friend.chat, video);
  await gone(viewer);
  await expect.poll(files, patiently).toEqual([]);

  // Our own sender never sends one in parts, but another may.
  const media = { kind: "video", vo: true, ...(await uploadedInParts(friend, clipOfSize(3_000_000))) };
  await sendMap(friend, media);
  // A reveal time of one second, shorter than the clip, shows that a video isn't cut off by it.
  await inWindow(page, ({ settings }) => settings.setViewOnceRevealSec(1));
  await page.evaluate(() => {
    // Keeps the furthest time reached, and on the body, because the video element is gone by the
    // time it is read.
    const note = ({ target }: Event) =>
      Object.assign(document.body.dataset, {
        seen: Math.max(Number(document.body.dataset.seen ?? 0), (target as HTMLVideoElement).currentTime),
      });
    // Media events don't bubble, so the document hears them only in the capture phase.
    document.addEventListener("timeupdate", note, true);
  });
  await button(page, "Tap to view once").click();
  await viewer.waitFor();
  await gone(viewer);
  expect(Number(await page.locator("body").getAttribute("data-seen"))).toBeGreaterThan(2);
  await expect.poll(files, patiently).toEqual([]);
});

test("a view-once photo left or unsent while it loads isn't blamed on the connection", slow, async () => {
  const { page, friend, relay } = await inChat();
  const blob = await uploaded(friend, sample("photo.jpg"));
  // With the reply held back, the photo stays loading for as long as the test needs.
  relay.test.withholdReply(`/api/b/${blob.blobId}`);
  await sendMap(friend, { kind: "image", vo: true, ...blob }, "once");
  const blamed = () => page.getByText("Could not load the photo").count();
  await button(page, "Tap to view once").click();
  await page.getByRole("progressbar").waitFor();
  await page.keyboard.press("Escape");
  await gone(page.getByRole("progressbar"));
  // Leaving early didn't use up the one view: the same button is there again.
  await button(page, "Tap to view once").click();
  await page.getByRole("progressbar").waitFor();
  expect(await blamed()).toBe(0);
  await friend.app.controls.queue(friend.chat, { op: "unsend", target: "once" });
  await gone(page.getByRole("progressbar"));
  // A photo sent afterwards gives a wrong complaint time to appear before the count is taken.
  await mediaFrom(friend).photo();
  await button(page, "Open photo").waitFor();
  expect(await blamed()).toBe(0);
});

test(
  "the last tile of an album takes a tap when it is gone, and leads to the videos without a tile",
  slow,
  async () => {
    const { page, friend, relay } = await inChat();
    const member = async (ai: number) => ({
      kind: "video",
      ab: "album",
      ai,
      an: 5,
      ...(await uploaded(friend, sample("clip.mp4"))),
    });
    // Places 3 and 4 of an album of five; the first three are never sent.
    const fourth = await member(3);
    const fifth = await member(4);
    // The 404 answers make the fourth video's download fail, which brings up the button to fetch
    // it.
    relay.test.answer("/api/b", 404, {}, { times: 3 });
    await sendMap(friend, fourth);
    await button(page, "Tap to download").click();
    await sendMap(friend, fifth);
    // The fifth must be stored before the tap, or the pager would have only one item to count.
    await expect.poll(async () => (await lastStored(page, friend))?.albumIdx, patiently).toBe(4);
    await button(page, "Play video").click();
    // The pager opens at the fourth video and counts the fifth as well, though that one has no
    // tile.
    await page.getByTestId("pager-counter").getByText("1/2").waitFor();
  },
);
