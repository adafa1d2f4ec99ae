/*
 * Measures the public side in a real browser window: how quickly a Like shows, and what scrolling
 * and watching Flashes leave in memory. The benchmarks go through inFeed, which builds on atRelay:
 * that starts a relay and a window of its own, inFeed writes profiles and posts into the relay's
 * store, and follow then brings the page's new account to them. Only when the feed is complete and
 * drawn does the measuring start. Functions passed to page.evaluate run in the page and see none
 * of the constants here. Some of the helpers serve other benchmarks as well.
 */
import { writeFileSync } from "node:fs";
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Browser, Page } from "playwright-core";
import type { Program } from "#app/program.ts";
import { Relay } from "#relay/relay.ts";
import { Velmura } from "#test/velmura.ts";
import { median, report } from "../report.ts";

/**
 * watchFlashes can't see this number and waits for 20 authors of its own accord, so the two have
 * to change together.
 */
const profiles = 20;
const flashesOfEach = 10;

/**
 * A Like in a feed of 2,000 posts against one of 20, where at most 1.5 times is fine; and what scrolling past 500 pictures
 * leaves in memory, where at most 100 MB are.
 */
export async function benchPublicWindow(browser: Browser): Promise<void> {
  const times: number[][] = [];
  for (const posts of [2000, 20])
    times.push(await inFeed(browser, { posts }, (page) => page.evaluate(like, posts)));
  // In the order of the sizes above, the large feed first.
  const [many = [], few = []] = times;
  report("a Like, until it is drawn", ["2,000 posts", median(many)], ["20", median(few)]);

  await inFeed(browser, { posts: 500, pictures: true }, async (page, bytes) => {
    // Taken once the feed is drawn, so that only what scrolling adds is counted.
    const before = await bytesOf(page);
    const shown = await page.evaluate(scrollToEnd);
    const kept = (await bytesOf(page)) - before;
    const each = (bytes / 1000).toFixed(0);
    const left = (kept / 2 ** 20).toFixed(0);
    console.log(`scrolling past 500 pictures, of which ${shown} of ${each} kB were shown, leaves ${left} MB`);
  });
}

/** What watching 200 Flashes leaves in memory beside the cache of pictures, against 10. At most 30 MB more are fine. */
export async function benchPublicFlashes(browser: Browser): Promise<void> {
  await inFeed(browser, { posts: profiles, flashes: true }, async (page, bytes) => {
    // The first author's ten Flashes come before the first measurement, so what the viewer needs
    // just once isn't taken for growth.
    await page.evaluate(watchFlashes, [0, 1] as const);
    const before = await bytesOf(page);
    await page.evaluate(watchFlashes, [1, profiles] as const);
    // The files of the other 190 Flashes, which are allowed to stay. At 300 kB each, 57 MB are
    // taken off before the rest is judged.
    const cached = bytes * flashesOfEach * (profiles - 1);
    const left = (((await bytesOf(page)) - before - cached) / 2 ** 20).toFixed(1);
    const each = (bytes / 1000).toFixed(0);
    console.log(
      `after ${profiles * flashesOfEach} Flashes of ${each} kB, ${left} MB more than after ${flashesOfEach}`,
    );
  });
}

/** Opens a window on a feed with so many posts, by people whom its user follows. */
async function inFeed<Result>(
  browser: Browser,
  { posts, flashes = false, pictures = false }: { posts: number; flashes?: boolean; pictures?: boolean },
  /** Is given the size of a picture as well. */
  measure: (page: Page, bytes: number) => Promise<Result>,
): Promise<Result> {
  return atRelay(browser, async (page, relay) => {
    // Drawn in the page, which has a canvas, and brought over as base64, since evaluate gives back
    // plain values.
    const picture =
      pictures || flashes ? Buffer.from(await page.evaluate(grainyPicture), "base64") : undefined;
    // The relay must be filled before follow runs, which looks up each profile there. For Flashes
    // the posts themselves get no picture.
    fill(relay, posts, pictures ? picture : undefined);
    if (flashes && picture) fillFlashes(relay, picture);
    await page.evaluate(
      follow,
      Array.from({ length: profiles }, (_, n) => idOf(n)),
    );
    // All posts are by followed profiles, so the feed has to reach exactly this number. Flashes
    // don't count among its rows.
    await page.waitForFunction(
      (posts) => (window.velmura as Program).app.zidure.home.feed("clip").rows.length === posts,
      posts,
    );
    await page.locator("[data-testid^=v4p-]").first().waitFor();
    return measure(page, picture?.length ?? 0);
  });
}

/** Opens a wide window whose relay is its own, so that it can be filled. */
export async function atRelay<Result>(
  browser: Browser,
  measure: (page: Page, relay: Relay) => Promise<Result>,
): Promise<Result> {
  const folder = await mkdtemp(join(tmpdir(), "velmura-public-"));
  const relay = await Relay.start({ port: 0, folder, limits: { callsPerMinute: 1e9 } });
  const velmura = await Velmura.start(relay.url, browser);
  try {
    const page = await velmura.open();
    await page.setViewportSize({ width: 1200, height: 800 });
    // The app's data has to be ready before a measurement may use it.
    await page.waitForFunction(() => window.velmura?.app.storeBoot.dataReady);
    // The await is needed: without it, the finally would stop the window and the relay while the
    // measurement is still running.
    return await measure(page, relay);
  } finally {
    await velmura.stop();
    await relay.stop();
    await rm(folder, { recursive: true });
  }
}

function fill(relay: Relay, posts: number, picture: Buffer | undefined): void {
  const { store } = relay.zidure;
  const now = Date.now();
  store.whole(() => {
    for (let n = 0; n < profiles; n++)
      store.run(
        `INSERT INTO echoes (id, kind, handle, title, blurb, conductor, created)
          VALUES (?, 'voice', ?, ?, '', ?, 0)`,
        idOf(n),
        `user${n}`,
        `User ${n}`,
        `key${n}`,
      );
    // Post 45 belongs to profile 5 and is 45 seconds old, so post 0 is the newest.
    for (let n = 0; n < posts; n++) {
      const echo = idOf(n % profiles);
      const key = `key${n % profiles}`;
      const media = picture ? `img${n}` : "";
      store.run(
        `INSERT INTO posts (echo, id, pn, sig, body, title, kind, form, media, tags, at, og, created, status)
          VALUES (?, ?, ?, '', ?, '', 'post', 'clip', ?, '', '', '', ?, 'live')`,
        echo,
        `post${n}`,
        key,
        `Some **words** of post ${n}, with a #tag`,
        media,
        now - n * 1000,
      );
      // Media refer to a post by its row number. The database is new and these are its first
      // posts, so post 0 has number 1.
      if (picture) addMedia(relay, { id: media, echo, key, post: n + 1 }, "image/jpeg", picture);
    }
  });
}

function fillFlashes(relay: Relay, picture: Buffer): void {
  const { store } = relay.zidure;
  const now = Date.now();
  store.whole(() => {
    // The 200 go round the 20 profiles, which gives each of them ten: profile 3 gets flash3,
    // flash23 and so on up to flash183.
    for (let n = 0; n < profiles * flashesOfEach; n++) {
      const echo = idOf(n % profiles);
      const key = `key${n % profiles}`;
      const media = `flash${n}`;
      // The posts of the feed were written before, so the row number can't be worked out from n
      // and is taken from the insert.
      const { lastId: post } = store.run(
        `INSERT INTO posts (echo, id, pn, sig, body, title, kind, form, media, tags, at, og, created, status, expires)
          VALUES (?, ?, ?, '', '', '', 'flash', 'clip', ?, '', '', '', ?, 'live', ?)`,
        echo,
        media,
        key,
        media,
        now - n * 1000,
        now + 80_000_000,
      );
      addMedia(relay, { id: media, echo, key, post }, "image/jpeg", picture);
    }
  });
}

/** Each is another file to whoever fetches it, though all may look the same. */
export function addMedia(
  { zidure: { files, store } }: Relay,
  { echo, id, key, post }: { id: string; echo: string; key: string; post: number },
  type: string,
  bytes: Uint8Array,
): void {
  // The id is the file's name too, so it must be unique in the relay. Writing is synchronous
  // because the callers do this inside store.whole, whose callback doesn't wait for anything.
  writeFileSync(join(files.folder, id), bytes);
  store.run(
    `INSERT INTO media (id, echo, pn, type, ms, made_at, post, file, size)
        VALUES (@id, @echo, @pn, @type, 0, @made_at, @post, @file, @size)`,
    {
      id,
      echo,
      pn: key,
      type,
      made_at: Date.now(),
      post,
      file: id,
      size: bytes.length,
    },
  );
}

function idOf(profile: number): string {
  // Profile 7 becomes echo-00000000007. watchFlashes builds the same ids within the page, so both
  // have to keep to one form.
  return `echo-${String(profile).padStart(11, "0")}`;
}

/** Runs in the page. Brings a new account to the public side, and has it follow these. */
export async function follow(ids: readonly string[]): Promise<void> {
  const { app } = window.velmura as Program;
  const { access, follows, front, v4 } = app.zidure;
  app.accountPin.deferPinSetup();
  await app.onboarding.quickStart();
  await app.onboarding.markTourSeen();
  // The calls below go to the relay, so they wait for the connection and for the public side to be
  // open.
  await app.until(() => app.connection.channelJoined && access.echoOpen);
  await access.acceptEchoConsent();
  for (const id of ids) {
    const echo = await access.echoApi.show(id);
    // attunePublic gives back a reason if it refuses, and that ends the run. An id for which show
    // finds nothing is passed over.
    const refusal = echo && (await follows.attunePublic(echo));
    if (refusal) throw new Error(refusal);
  }
  v4.finishOnboarding("private", []);
  front.loaderEnded();
  app.home.show(2);
}

/** Runs in the page. */
async function grainyPicture(): Promise<string> {
  const canvas = new OffscreenCanvas(1000, 750);
  const pixels = new ImageData(1000, 750);
  // Every fourth byte is the opacity. The rest climb to 187 over the three million bytes, with up
  // to 40 of noise, and so stay below 255. The noise gives the JPEG a size like a real photo's.
  for (let at = 0; at < pixels.data.length; at++)
    pixels.data[at] = at % 4 === 3 ? 255 : at / 16_000 + Math.random() * 40;
  canvas.getContext("2d")?.putImageData(pixels, 0, 0);
  const jpeg = await canvas.convertToBlob({ type: "image/jpeg", quality: 0.8 });
  const bytes = new Uint8Array(await jpeg.arrayBuffer());
  // btoa takes a string with one character per byte. They are converted one by one, as so many
  // arguments in a single call would be too much for the engine.
  return btoa(Array.from(bytes, (byte) => String.fromCharCode(byte)).join(""));
}

/** Runs in the page. Likes and unlikes the first post. */
async function like(): Promise<number[]> {
  const times: number[] = [];
  const frame = () => new Promise(requestAnimationFrame);
  const button = document.querySelector<HTMLElement>("[data-testid^=v4-like-]");
  if (!button) throw new Error("there is nothing to like");
  for (let round = 0; round < 41; round++) {
    // The random part spreads the clicks over different moments between two frames, instead of
    // always hitting the same one.
    await new Promise((done) => setTimeout(done, 100 + Math.random() * 16));
    const started = performance.now();
    const before = button.ariaPressed;
    button.click();
    // The button's own state tells when the click has taken effect. As it flips each time, likes
    // and unlikes alternate over the 41 rounds.
    while (button.ariaPressed === before) {
      if (performance.now() - started > 10_000) throw new Error("the Like didn't show");
      await frame();
    }
    times.push(performance.now() - started);
  }
  return times;
}

/** Runs in the page. Gives how many posts had their picture by the time they were in sight. */
async function scrollToEnd(): Promise<number> {
  const shown = new Set<string | undefined>();
  const scroller = document.querySelector("[data-testid^=v4p-]")?.closest("[data-scrolls]");
  if (!scroller) throw new Error("there is no feed");
  // The height is read anew at each step, as it may change while scrolling. The 2 pixels allow for
  // a scroll position that isn't a whole number and never quite reaches the end.
  while (scroller.scrollTop + scroller.clientHeight < scroller.scrollHeight - 2) {
    scroller.scrollBy(0, 700);
    await new Promise((done) => setTimeout(done, 150));
    // A post stays in sight over several steps, but the set counts it once, by its test id.
    for (const picture of document.querySelectorAll("[data-testid=media-strip] img"))
      shown.add(picture.closest<HTMLElement>("[data-testid^=v4p-]")?.dataset.testid);
  }
  return shown.size;
}

/** Runs in the page. Turns to the next as soon as a picture is drawn. */
async function watchFlashes([first, end]: readonly [number, number]): Promise<void> {
  const { app } = window.velmura as Program;
  const until = async (isSo: () => boolean) => {
    // Looks before it waits, so a condition that holds already costs no frame. After ten seconds
    // it gives up, which keeps a stuck viewer from hanging the run.
    for (const began = performance.now(); !isSo(); await new Promise(requestAnimationFrame))
      if (performance.now() - began > 10_000) throw new Error("no Vazad was shown");
  };
  const shown = () =>
    document.querySelector<HTMLImageElement>("[data-testid=v4-flash-viewer] [data-testid=v4-flash-page] img");
  await until(() => app.zidure.flashes.authors.length === 20);
  for (let n = first; n < end; n++) {
    const voice = `echo-${String(n).padStart(11, "0")}`;
    // Read before the viewer opens, so that the number of key presses is settled.
    const { length } = app.zidure.flashes.of(voice);
    let last: string | undefined;
    const row = document.querySelector("[data-testid=v4-flashes-row] ul");
    row?.scrollTo(row.scrollWidth, 0);
    // The author's button may not be there at once, so it is waited for after the row has been
    // scrolled to its end.
    await until(() => document.querySelector(`[data-testid=v4-flash-${voice}]`) !== null);
    document.querySelector<HTMLElement>(`[data-testid=v4-flash-${voice}]`)?.click();
    for (let at = 0; at < length; at++) {
      // The picture must have loaded and be another than the last. Otherwise one picture could be
      // counted twice, and the keys would run ahead of what is shown.
      await until(() => Boolean(shown()?.naturalWidth) && shown()?.src !== last);
      last = shown()?.src;
      window.dispatchEvent(new KeyboardEvent("keydown", { key: "ArrowRight" }));
    }
    // The key after the last picture has to close the viewer, or the next author's button would be
    // clicked beneath it.
    await until(() => !document.querySelector("[data-testid=v4-flash-viewer]"));
  }
}

export async function bytesOf(page: Page): Promise<number> {
  const devTools = await page.context().newCDPSession(page);
  // Garbage goes first, so that the difference between two calls shows what is still held and not
  // what merely hasn't been cleared yet.
  await devTools.send("HeapProfiler.collectGarbage");
  const heap = (await devTools.send("Runtime.getHeapUsage")) as {
    usedSize: number;
    backingStorageSize?: number;
  };
  await devTools.detach();
  // Array buffers lie outside the heap's used size and are added. A browser that doesn't report
  // them counts as having none.
  return heap.usedSize + (heap.backingStorageSize ?? 0);
}
