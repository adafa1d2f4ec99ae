import type { Browser } from "playwright-core";
import type { Program } from "#app/program.ts";
import { b64u, utf8 } from "#crypto/primitives/encoding.ts";
import { sha256 } from "#crypto/primitives/primitives.ts";
import type { Relay } from "#relay/relay.ts";
import { clipOfSize, sample } from "#test/samples.ts";
import { plantPublicVaro } from "#test/zidure/older-varo.ts";
import type { Place } from "#ui/over/place.ts";
import { median, report } from "../report.ts";
import { addMedia, atRelay, bytesOf, follow } from "./public-window.ts";

declare global {
  interface Window {
    /** How many bytes the object URLs of the page hold. */
    clipsHeld?: number;
  }
}

const clips = 30;
const clipBytes = 5_000_000;

/** Opening a Varo of 5,000 posts that have been fetched, against one of 50, where at most twice the time is fine. */
export async function benchPublicVaro(browser: Browser): Promise<void> {
  const times: number[][] = [];
  for (const posts of [5000, 50])
    await atRelay(browser, async (page, relay) => {
      const id = plantPublicVaro(relay);
      fill(relay, posts, id);
      await page.evaluate(follow, [id]);
      times.push(await page.evaluate(open, id));
    });
  const [many = [], few = []] = times;
  report("opening a public Varo", ["5,000 posts", median(many)], ["50", median(few)]);
}

/** What 30 clips, watched one after the other, leave in the page. At most two of them more than after the first are fine. */
export async function benchPublicClips(browser: Browser): Promise<void> {
  await atRelay(browser, async (page, relay) => {
    const id = fillClips(relay);
    await page.evaluate(follow, [id]);
    await page.evaluate(countClips);
    await page.evaluate(openProfile);
    await page.getByTestId("voice-view-pictures").click();
    await page.getByTestId("picture-grid").getByRole("button").first().click();
    const held = async () => (await bytesOf(page)) + (await page.evaluate(() => window.clipsHeld ?? 0));
    const watch = async (at: number) => {
      await page.getByTestId("pager-counter").getByText(`${at} / ${clips}`, { exact: true }).waitFor();
      await page.waitForFunction(() =>
        [...document.querySelectorAll("video")].some((one) => one.currentTime > 0.2),
      );
    };
    await watch(1);
    const before = await held();
    for (let at = 2; at <= clips; at++) {
      await page.keyboard.press("ArrowDown");
      await watch(at);
    }
    const more = (((await held()) - before) / clipBytes).toFixed(1);
    console.log(
      `after ${clips} clips of ${clipBytes / 1e6} MB, the page holds ${more} clips more than after the first`,
    );
  });
}

function fillClips(relay: Relay): string {
  const { store } = relay.zidure;
  const id = "echo-00000000001";
  const now = Date.now();
  const clip = clipOfSize(clipBytes);
  const poster = sample("photo.jpg");
  store.whole(() => {
    store.run(
      `INSERT INTO echoes (id, kind, handle, title, blurb, conductor, created)
        VALUES (?, 'voice', 'filmer', 'Filmer', '', 'key', 0)`,
      id,
    );
    for (let n = 1; n <= clips; n++) {
      store.run(
        `INSERT INTO posts (echo, id, pn, sig, body, title, kind, form, media, tags, at, og, created, status)
          VALUES (?, ?, 'key', '', 'A clip', '', 'post', 'clip', ?, '', '', '', ?, 'live')`,
        id,
        `post${n}`,
        `vid${n}`,
        now - n * 1000,
      );
      const of = { echo: id, key: "key", post: n };
      addMedia(relay, { ...of, id: `vid${n}` }, "video/mp4", clip);
      addMedia(relay, { ...of, id: `vid${n}p` }, "image/jpeg", poster);
    }
  });
  return id;
}

/** Runs in the page. What an object URL holds is in no figure of the page's memory. */
function countClips(): void {
  const sizes = new Map<string, number>();
  const { createObjectURL, revokeObjectURL } = URL;
  const count = () => {
    window.clipsHeld = [...sizes.values()].reduce((sum, size) => sum + size, 0);
  };
  URL.createObjectURL = (file: Blob) => {
    const address = createObjectURL.call(URL, file);
    sizes.set(address, file.size);
    count();
    return address;
  };
  URL.revokeObjectURL = (address) => {
    revokeObjectURL.call(URL, address);
    sizes.delete(address);
    count();
  };
}

/** Runs in the page. Opens it as from a chat. */
function openProfile(): void {
  const { app } = window.velmura as Program;
  const here = {
    app,
    layer: "main",
    inSheet: false,
    isPublic: false,
    closed: false,
    gone: false,
  } as Place;
  void app.zidure.ways.showProfile(here, "filmer");
}

/** Of ten posts, nine answer the one before. */
function fill({ zidure: { store } }: Relay, posts: number, id: string): void {
  const now = Date.now();
  store.whole(() => {
    for (let n = 0; n < posts; n++)
      store.run(
        `INSERT INTO posts (echo, id, parent, pn, sig, body, title, kind, form, media, tags, at, og, created, status)
          VALUES (?, ?, ?, ?, '', ?, '', 'post', 'clip', '', '', '', '', ?, 'live')`,
        id,
        `post${n}`,
        n % 10 === 0 ? null : `post${n - 1}`,
        b64u(sha256(utf8(`key ${n}`))),
        `Some **words** of post ${n}`,
        now - (posts - n) * 1000,
      );
  });
}

/** Runs in the page. Opens it again and again, with all of its posts at hand. */
async function open(id: string): Promise<number[]> {
  const { navigation, pages, zidure } = (window.velmura as Program).app;
  const frame = () => new Promise(requestAnimationFrame);
  const times: number[] = [];
  zidure.posts.viewingEcho = id;
  await zidure.posts.loadPublicPosts(id);
  // The page fetches them again, which takes as long as they are many.
  zidure.posts.loadPublicPosts = async () => undefined;
  for (let round = 0; round < 11; round++) {
    pages.closeAll();
    await new Promise((done) => setTimeout(done, 300));
    const started = performance.now();
    navigation.openEcho(id);
    while (!document.querySelector("[data-testid^=echo-post-]")) await frame();
    times.push(performance.now() - started);
  }
  return times.slice(1);
}
