/*
 * Plays received videos in a page, one uploaded whole and one in parts, and follows them from the
 * download to the lock. The large one loses its file midway, so the same message is first read
 * from the disk and then streamed.
 */
import { expect, test } from "vitest";
import { atHome, friendOf, holdTimers, inWindow } from "#test/at-home.ts";
import { uploaded, uploadedInParts } from "#test/media.ts";
import { clipOfSize, sample } from "#test/samples.ts";

test("received videos play and get posters in a window, and the lock ends the stream", {
  timeout: 120_000,
}, async () => {
  const home = await atHome();
  const { page } = home;
  const { app, chat, chatId } = await friendOf(home);
  await holdTimers(page, 10_000);
  // Without a count of holders, so that the relay keeps them.
  const blobs = [
    await uploaded({ app }, sample("clip.mp4")),
    await uploadedInParts({ app }, clipOfSize(3_000_000)),
  ];
  for (const blob of blobs)
    await app.outgoing.sealFanOut(chat.contact.accountId ?? "", { media: { kind: "video", ...blob } });

  const seen = await inWindow(
    page,
    async (app, id) => {
      const { downloads, files, posters, stream } = app.media;
      const chat = app.conversations.byId(id);
      // Posters are made from the files on disk, so both downloads must have ended first.
      await app.until(() => chat?.messages.filter((one) => downloads.stateOf(one) === "local").length === 2);
      const [small, large] = chat?.messages ?? [];
      if (!small || !large) throw new Error("no videos");
      // This joins a try that is already noted for the path, or queues one. It accounts for one
      // poster at most, so the count of 2 waits for the other video's as well.
      await posters.ensureVideoPoster(large);
      await app.until(() => posters.written === 2);
      const hasPosters = [!!(await posters.posterOf(small)), !!(await posters.posterOf(large))];

      // From here on every chunk has to come from the relay, through the page.
      await app.program.platform.files.remove(large.mediaPath ?? "");
      // A look at the disk notes the path as missing. Until then `isLocal` would still count the
      // file as there.
      await files.hasFile(large);
      const address = (await stream.mediaPlayable(large)) ?? "";
      // The seek to 2.5 seconds ends only once the video has data for that position, so `onseeked`
      // proves more than a loaded header would.
      const video = Object.assign(document.createElement("video"), { src: address, currentTime: 2.5 });
      await new Promise((resolve, reject) => Object.assign(video, { onseeked: resolve, onerror: reject }));
      const played = [video.videoWidth, video.currentTime];

      await app.appLock.setAppPin("739184");
      await app.appLock.setAppLockEnabled(true);
      // Asked before the lock, the address answers 200. The 404 afterwards can therefore be put
      // down to the lock and not to an address that never worked.
      const before = await fetch(address, { method: "HEAD" });
      await app.appLock.lockNow();
      return { hasPosters, played, statuses: [before.status, (await fetch(address)).status] };
    },
    chatId,
  );
  expect(seen).toEqual({ hasPosters: [true, true], played: [320, 2.5], statuses: [200, 404] });
});
