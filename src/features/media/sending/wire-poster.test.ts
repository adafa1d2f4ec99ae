import { expect, test, vi } from "vitest";
import type { Pictures } from "#platform/platform.ts";
import type { Picture } from "#records/media/picture.ts";
import { readPictureHeader } from "#records/media/picture-header.ts";
import { holdTimers, inChat, inWindow } from "#test/at-home.ts";
import { jpegHeader } from "#test/pictures.ts";
import { sample } from "#test/samples.ts";
import { wirePosterFrom } from "./wire-poster.ts";

test("a video's poster travels in its message, unless the video may be seen once", {
  timeout: 120_000,
}, async () => {
  const { friend, page } = await inChat();
  await holdTimers(page, 10_000);
  await inWindow(
    page,
    async ({ conversations, media, program, storage }, [id, clip]) => {
      for (const viewOnce of [false, true]) {
        const chat = conversations.byId(id);
        const path = await storage.newScratchFile("clip.mp4");
        await program.platform.files.write(path, new Uint8Array(clip));
        if (chat) await media.sending.sendVideo(chat, path, { viewOnce });
      }
    },
    [friend.chatId, [...sample("upright.mp4")]] as const,
  );
  // The friend has no window, and so can't have made one.
  const postersOf = async (once: boolean) => {
    const video = friend.chat.messages.find(({ mediaPath, viewOnce }) => mediaPath && viewOnce === once);
    // The array tells two cases apart while polling: no such video yet gives undefined, which
    // keeps `waitUntil` waiting, and a video without a poster gives `[undefined]`, which ends the
    // wait.
    return video && [await friend.app.media.posters.posterOf(video)];
  };
  const poster = await vi.waitUntil(async () => (await postersOf(false))?.[0], 30_000);
  expect(readPictureHeader(poster)).toMatchObject({ type: "image/jpeg", width: 180, height: 320 });
  expect(await vi.waitUntil(() => postersOf(true), 30_000)).toEqual([undefined]);
});

test("a poster gets smaller until it fits, and one that never does is left out", async () => {
  const tried: number[] = [];
  // The byte count grows with the longest side alone and ignores the quality, so a second try at
  // the same width comes out just as large.
  const browser = (bytesPerPixel: number): Pictures => ({
    cropped: () => Promise.reject(new Error("not needed")),
    painted: () => Promise.reject(new Error("not needed")),
    fromHeic: () => Promise.reject(new Error("not needed")),
    frames: async () => [],
    gif: async () => undefined,
    thumbnail: () => Promise.reject(new Error("not needed")),
    async scaled(_, { longest }) {
      tried.push(longest);
      return { bytes: new Uint8Array(longest * bytesPerPixel), width: longest / 2, height: longest };
    },
  });
  const upright = jpegHeader(1000, 2000) as Picture;
  // The picture is twice as high as wide, so width 320 asks for a longest side of 640. At 50 bytes
  // each that is 32,000 bytes, refused twice; width 240 gives 480 and 24,000 bytes, which fit and
  // become 32,000 characters of base64.
  expect(await wirePosterFrom(browser(50), upright)).toHaveLength(32_000);
  expect(tried).toEqual([640, 640, 480]);
  // The last step, width 160, still makes 320 × 100 = 32,000 bytes, the size that was refused
  // above.
  expect(await wirePosterFrom(browser(100), upright)).toBeUndefined();
});
