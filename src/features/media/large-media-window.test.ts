import type { Page } from "playwright-core";
import { expect, test, vi } from "vitest";
import { atHome, friendOf, inWindow } from "#test/at-home.ts";
import { clipOfSize } from "#test/samples.ts";

/** The longest time for which the window drew nothing while this went on, in milliseconds. */
async function longestFrame(page: Page, work: () => Promise<unknown>): Promise<number> {
  await page.evaluate(() => {
    const frames = { last: performance.now(), longest: 0 };
    const look = (now: number) => {
      frames.longest = Math.max(frames.longest, now - frames.last);
      frames.last = now;
      requestAnimationFrame(look);
    };
    requestAnimationFrame(look);
    Object.assign(window, { frames });
  });
  await work();
  return page.evaluate(() => (window as unknown as { frames: { longest: number } }).frames.longest);
}

test("a video of 45 MB comes and goes without holding the window up, and large bytes in memory come through whole", {
  timeout: 120_000,
}, async () => {
  const home = await atHome();
  const { page } = home;
  const { app, chat, chatId } = await friendOf(home);

  const arrives = async (size: number) => {
    const posters = await inWindow(page, ({ media }) => media.posters.written);
    const path = await app.storage.newScratchFile("film.mp4");
    await app.program.platform.files.write(path, clipOfSize(size));
    await app.media.sending.sendVideo(chat, path);
    await inWindow(page, (app, posters) => app.until(() => app.media.posters.written > posters), posters);
  };
  const isSentBack = async (size: number) => {
    await inWindow(
      page,
      async ({ conversations, media }, [id, size]) => {
        const to = conversations.byId(id);
        const film = to?.messages.find(({ mediaSize }) => mediaSize === size);
        const copy = film && (await media.files.mediaTmpPlain(film));
        if (to && copy) await media.sending.sendVideo(to, copy);
      },
      [chatId, size] as const,
    );
    const isHere = () => chat.messages.some(({ mediaPath, mine }) => !mine && mediaPath !== undefined);
    await vi.waitUntil(isHere, { timeout: 60_000 });
  };
  const usual = await longestFrame(page, () => arrives(1_000_000));
  const longest = await longestFrame(page, async () => {
    await arrives(45_000_000);
    await isSentBack(45_000_000);
  });
  expect(longest).toBeLessThan(Math.max(500, 3 * usual));

  const asks = () =>
    inWindow(page, ({ media: { handovers } }) => {
      const asksToStay = async () => !dispatchEvent(new Event("beforeunload", { cancelable: true }));
      return Promise.all([asksToStay(), handovers.during(asksToStay)]);
    });
  expect(await asks()).toEqual([false, true]);
  const release = home.relay.test.holdRequests("/api/blobs");
  await isSentBack(1_000_000);
  await expect.poll(asks).toEqual([true, true]);
  release();
  await expect.poll(asks).toEqual([false, true]);

  await page.context().route(/seal-worker/, (route) => route.abort(), { times: 1 });
  const seen = await inWindow(page, async ({ program, storage }) => {
    const bytes = new Uint8Array(3_000_000).map((_, index) => index * 31);
    // A worker that didn't start is replaced.
    const hasFailed = await program.platform.seals.seal(bytes).then(
      () => false,
      () => true,
    );
    const { key, path } = await storage.sealAndWrite("media", "large.enc", bytes);
    const read = await storage.readSealed(path, key);
    const sum = await program.platform.jobs.digestFile({ path, key });
    const again = await storage.sealAndWrite("media", "again.enc", bytes);
    const isSame = (await program.platform.jobs.digestFile({ path: again.path, key: again.key })) === sum;
    return { hasFailed, isSame, isWhole: read?.every((byte, index) => byte === bytes[index]) };
  });
  expect(seen).toEqual({ hasFailed: true, isSame: true, isWhole: true });
});
