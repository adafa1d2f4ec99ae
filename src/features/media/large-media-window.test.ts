/*
 * Runs the app in a real browser window against a friend's app and a relay, with files large
 * enough to show what small ones hide. The first test measures the gaps between drawn frames while
 * a film travels both ways, then looks at the question before leaving the page and at sealing
 * large bytes. The second stops an upload halfway, reloads the page and lets the upload finish.
 * Both hold requests at the relay to keep a transfer in a known state while they look at it.
 */
import type { Page } from "playwright-core";
import { expect, test, vi } from "vitest";
import { atHome, friendOf, inWindow } from "#test/at-home.ts";
import { emptyFolder } from "#test/folder.ts";
import { startRelay } from "#test/relay.ts";
import { clipOfSize } from "#test/samples.ts";
import { launched } from "#test/window.ts";

/** The longest time for which the window drew nothing while this went on, in milliseconds. */
async function longestFrame(page: Page, work: () => Promise<unknown>): Promise<number> {
  await page.evaluate(() => {
    // A frame that comes late leaves a gap: drawn at 100, 116 and 416 ms, the longest is 300.
    const frames = { last: performance.now(), longest: 0 };
    const look = (now: number) => {
      frames.longest = Math.max(frames.longest, now - frames.last);
      frames.last = now;
      requestAnimationFrame(look);
    };
    requestAnimationFrame(look);
    // Kept on the window for the second `evaluate` to read. Each call puts a new object here, so
    // an earlier measurement doesn't count in a later one.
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
    // Read before sending. If the poster were written before the count was read, the wait below
    // would never see it grow.
    const posters = await inWindow(page, ({ media }) => media.posters.written);
    const path = await app.storage.newScratchFile("film.mp4");
    await app.program.platform.files.write(path, clipOfSize(size));
    await app.media.sending.sendVideo(chat, path);
    await inWindow(page, (app, posters) => app.until(() => app.media.posters.written > posters), posters);
  };
  const isSentBack = async (size: number) => {
    // The function runs in the page and can't see the variables around it, so the chat's id and
    // the size are handed over as arguments.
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
    // True as soon as one film has come back. The later call with 1 MB therefore returns at once,
    // though its own upload is being held.
    const isHere = () => chat.messages.some(({ mediaPath, mine }) => !mine && mediaPath !== undefined);
    await vi.waitUntil(isHere, { timeout: 60_000 });
  };
  const usual = await longestFrame(page, () => arrives(1_000_000));
  const longest = await longestFrame(page, async () => {
    await arrives(45_000_000);
    await isSentBack(45_000_000);
  });
  // Measured against the small film, as machines differ: 100 ms there allows 500 here, and 200 ms
  // allows 600.
  expect(longest).toBeLessThan(Math.max(500, 3 * usual));

  const asks = () =>
    inWindow(page, ({ media: { handovers } }) => {
      // `dispatchEvent` returns false when a listener prevented the default, which is how a page
      // asks the user to stay.
      const asksToStay = async () => !dispatchEvent(new Event("beforeunload", { cancelable: true }));
      // The first question is put before `during` begins, so the handover of the second can't
      // change its answer.
      return Promise.all([asksToStay(), handovers.during(asksToStay)]);
    });
  expect(await asks()).toEqual([false, true]);
  const release = home.relay.test.holdRequests("/api/blobs");
  await isSentBack(1_000_000);
  await expect.poll(asks).toEqual([true, true]);
  release();
  await expect.poll(asks).toEqual([false, true]);

  // Just the first request for the worker fails, so the first `seal` rejects and the calls after
  // it can start another.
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
    // Seals the same array once more: equal digests also show that the first sealing left its
    // bytes unchanged.
    const again = await storage.sealAndWrite("media", "again.enc", bytes);
    const isSame = (await program.platform.jobs.digestFile({ path: again.path, key: again.key })) === sum;
    return { hasFailed, isSame, isWhole: read?.every((byte, index) => byte === bytes[index]) };
  });
  expect(seen).toEqual({ hasFailed: true, isSame: true, isWhole: true });
});

test("a film that is half sent shows itself, has the browser ask before a reload, and goes on from there", {
  timeout: 120_000,
}, async () => {
  const relay = await startRelay({ folder: await emptyFolder() });
  relay.test.limits.oneRequestBytes = 5_000_000;
  const home = await atHome(undefined, relay);
  const { page } = home;
  const { chat, chatId } = await friendOf(home);
  await page.getByTestId(`chat-${chatId}`).click();
  const partAsked = async (part: number) => {
    const found = () => [...relay.test.asked].find((path) => path.endsWith(`/parts/${part}`));
    await vi.waitUntil(found, { timeout: 60_000, interval: 1 });
    return found() ?? "";
  };
  // Waits for part 1 to learn the upload's path, then holds the same path with a 3 at its end. It
  // starts before the film is picked, so that the hold is there before part 3 is asked for. It
  // resolves to the function that lets the request go.
  const stopped = partAsked(1).then((path) => relay.test.holdRequests(path.replace(/1$/, "3")));
  const chooser = page.waitForEvent("filechooser");
  await page.getByTestId("attach-Media").click();
  await page.getByTestId("pick-from-device").click();
  const buffer = Buffer.from(clipOfSize(14_000_000));
  await (await chooser).setFiles({ name: "clip.mp4", mimeType: "video/mp4", buffer });
  await partAsked(3);
  const tile = page.getByTestId(/^media-/);
  await tile.getByText("59%").waitFor();
  await tile.locator("img").waitFor();

  // The reload can't go on until the dialog is answered, so the listener must be there first and
  // answer it by itself.
  const asked = page.waitForEvent("dialog").then(async (dialog) => {
    await dialog.accept();
    return dialog.type();
  });
  await page.reload();
  expect(await asked).toBe("beforeunload");
  await launched(page);
  await inWindow(page, ({ accountPin }) => accountPin.deferPinSetup());
  await page.getByTestId(`chat-${chatId}`).click();
  // Part 3 is still held, so this progress was kept across the reload and not made up since.
  await tile.getByText("59%").waitFor();
  (await stopped)();
  await vi.waitUntil(() => chat.messages.some(({ mediaPath }) => mediaPath), { timeout: 60_000 });
});
