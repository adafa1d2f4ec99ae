/*
 * Sets up a feed of known size and measures one thing in it: how long a Like takes to show, or how
 * much the heap grows by scrolling. Both go through one helper, which starts a relay and a window,
 * writes profiles and posts straight into the relay's store, has the page follow the profiles,
 * waits until the feed holds all posts, and then runs the measurement it was given. Functions
 * passed to the page's evaluate run in the browser, so they see nothing of this module and get
 * what they need as arguments.
 */
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Browser, Page } from "playwright-core";
import type { Program } from "#app/program.ts";
import { Relay } from "#relay/relay.ts";
import { Velmura } from "#test/velmura.ts";
import { median, report } from "./report.ts";

const profiles = 20;

/**
 * A Like in a feed of 2,000 posts against one of 20, where at most 1.5 times is fine; and what scrolling past 500 pictures
 * leaves in memory, where at most 100 MB are.
 */
export async function benchPublicWindow(browser: Browser): Promise<void> {
  const times: number[][] = [];
  for (const posts of [2000, 20])
    times.push(await inFeed(browser, { posts }, (page) => page.evaluate(like, posts)));
  const [many = [], few = []] = times;
  report("a Like, until it is drawn", ["2,000 posts", median(many)], ["20", median(few)]);

  await inFeed(browser, { posts: 500, pictures: true }, async (page, bytes) => {
    const before = await bytesOf(page);
    const shown = await page.evaluate(scrollToEnd);
    const kept = (await bytesOf(page)) - before;
    const [each, left] = [(bytes / 1000).toFixed(0), (kept / 2 ** 20).toFixed(0)];
    console.log(`scrolling past 500 pictures, of which ${shown} of ${each} kB were shown, leaves ${left} MB`);
  });
}

/** Opens a window on a feed with so many posts, by people whom its user follows. */
async function inFeed<Result>(
  browser: Browser,
  { posts, pictures = false }: { posts: number; pictures?: boolean },
  /** Is given the size of a picture as well. */
  measure: (page: Page, bytes: number) => Promise<Result>,
): Promise<Result> {
  // Each call has a folder and relay of its own, so the posts of one measurement never count in
  // the next.
  const folder = await mkdtemp(join(tmpdir(), "velmura-public-"));
  // Port 0 lets the system pick a free one. The high limit is there because the page makes many
  // calls in a short time while it follows the profiles.
  const relay = await Relay.start({ port: 0, folder, limits: { callsPerMinute: 1e9 } });
  const velmura = await Velmura.start(relay.url, browser);
  try {
    const page = await velmura.open();
    await page.setViewportSize({ width: 1200, height: 800 });
    await page.waitForFunction(() => window.velmura?.app.storeBoot.dataReady);
    // The picture is drawn in the page, which has a canvas, and comes back as base64 because raw
    // bytes don't pass through evaluate as they are.
    const picture = pictures ? Buffer.from(await page.evaluate(grainyPicture), "base64") : undefined;
    // The profiles must be in the store before the page looks them up to follow them.
    fill(relay, posts, picture);
    await page.evaluate(follow, profiles);
    // The count must match exactly, so a missing post ends in a timeout and not in a figure for a
    // shorter feed.
    await page.waitForFunction(
      (posts) => (window.velmura as Program).app.zidure.home.feed("clip").rows.length === posts,
      posts,
    );
    await page.locator("[data-testid^=v4p-]").first().waitFor();
    // Without the await, the cleanup below would stop the window while it is still being measured.
    return await measure(page, picture?.length ?? 0);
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
        ...[idOf(n), `user${n}`, `User ${n}`, `key${n}`],
      );
    for (let n = 0; n < posts; n++) {
      // Posts go round the profiles: with 20 of them, post 23 belongs to profile 3 and carries
      // key3, the same key that its echo has as conductor. Post 0 is the newest and each further
      // one is a second older.
      const [echo, key, media] = [idOf(n % profiles), `key${n % profiles}`, picture ? `img${n}` : ""];
      store.run(
        `INSERT INTO posts (echo, id, pn, sig, body, title, kind, form, media, tags, at, og, created, status)
          VALUES (?, ?, ?, '', ?, '', 'post', 'clip', ?, '', '', '', ?, 'live')`,
        ...[echo, `post${n}`, key, `Some **words** of post ${n}, with a #tag`, media, now - n * 1000],
      );
      if (!picture) continue;
      // Each is another file to whoever fetches it, though all look the same.
      store.run(
        "INSERT INTO media (id, echo, pn, type, ms, made_at, post, bytes) VALUES (?, ?, ?, 'image/jpeg', 0, ?, ?, ?)",
        ...[media, echo, key, now, n + 1, picture],
      );
    }
  });
}

/**
 * Pads to 11 digits, so 7 gives echo-00000000007. The page builds the same id by itself when it
 * follows, so both must change together.
 */
function idOf(profile: number): string {
  return `echo-${String(profile).padStart(11, "0")}`;
}

/** Runs in the page. */
async function follow(profiles: number): Promise<void> {
  const { app } = window.velmura as Program;
  const { access, follows, front, v4 } = app.zidure;
  app.accountPin.deferPinSetup();
  await app.onboarding.quickStart();
  await app.onboarding.markTourSeen();
  await app.until(() => app.connection.channelJoined && access.echoOpen);
  await access.acceptEchoConsent();
  for (let n = 0; n < profiles; n++) {
    const echo = await access.echoApi.show(`echo-${String(n).padStart(11, "0")}`);
    // A refusal comes back as a value; throwing it makes the evaluate fail in the benchmark too.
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
  // Every fourth byte is alpha and stays opaque. The others rise from 0 to about 187 over the
  // 3,000,000 bytes, plus up to 40 of noise, so none passes 255. The noise keeps the JPEG from
  // shrinking to almost nothing.
  for (let at = 0; at < pixels.data.length; at++)
    pixels.data[at] = at % 4 === 3 ? 255 : at / 16_000 + Math.random() * 40;
  canvas.getContext("2d")?.putImageData(pixels, 0, 0);
  const jpeg = await canvas.convertToBlob({ type: "image/jpeg", quality: 0.8 });
  const bytes = new Uint8Array(await jpeg.arrayBuffer());
  return btoa(Array.from(bytes, (byte) => String.fromCharCode(byte)).join(""));
}

/** Runs in the page. Likes and unlikes the first post. */
async function like(): Promise<number[]> {
  const times: number[] = [];
  const frame = () => new Promise(requestAnimationFrame);
  const button = document.querySelector<HTMLElement>("[data-testid^=v4-like-]");
  if (!button) throw new Error("there is nothing to like");
  for (let round = 0; round < 41; round++) {
    // The random part is about one frame at 60 Hz, so clicks fall at different moments within a
    // frame.
    await new Promise((done) => setTimeout(done, 100 + Math.random() * 16));
    // The state is read before the click, so the same loop works for a Like and for taking it
    // back. The button must stay the same element throughout.
    const [started, before] = [performance.now(), button.ariaPressed];
    button.click();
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
  // The height is read anew each time, as the feed may grow. The 2 pixels allow for fractional
  // scroll positions.
  while (scroller.scrollTop + scroller.clientHeight < scroller.scrollHeight - 2) {
    scroller.scrollBy(0, 700);
    await new Promise((done) => setTimeout(done, 150));
    for (const picture of document.querySelectorAll("[data-testid=media-strip] img"))
      shown.add(picture.closest<HTMLElement>("[data-testid^=v4p-]")?.dataset.testid);
  }
  return shown.size;
}

async function bytesOf(page: Page): Promise<number> {
  const devTools = await page.context().newCDPSession(page);
  // Garbage is collected first, so that only what is still held counts.
  await devTools.send("HeapProfiler.collectGarbage");
  const heap = (await devTools.send("Runtime.getHeapUsage")) as {
    usedSize: number;
    backingStorageSize?: number;
  };
  await devTools.detach();
  return heap.usedSize + (heap.backingStorageSize ?? 0);
}
