/*
 * Times how long a public Varo takes to show its first post when it has many posts and when it has
 * few. Each size gets a relay and a browser host of its own. The posts are written straight into
 * the relay's database, then the page makes an account, follows the Varo and loads them, and only
 * after that are the openings timed.
 */
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Browser } from "playwright-core";
import type { Program } from "#app/program.ts";
import { b64u, utf8 } from "#crypto/primitives/encoding.ts";
import { sha256 } from "#crypto/primitives/primitives.ts";
import { Relay } from "#relay/relay.ts";
import { plantPublicVaro } from "#test/older-varo.ts";
import { Velmura } from "#test/velmura.ts";
import { median, report } from "./report.ts";

/** Opening a Varo of 5,000 posts that have been fetched, against one of 50, where at most twice the time is fine. */
export async function benchPublicVaro(browser: Browser): Promise<void> {
  const times: number[][] = [];
  for (const posts of [5000, 50]) {
    const folder = await mkdtemp(join(tmpdir(), "velmura-varo-"));
    const relay = await Relay.start({ port: 0, folder, limits: { callsPerMinute: 1e9 } });
    const velmura = await Velmura.start(relay.url, browser);
    try {
      const page = await velmura.open();
      await page.setViewportSize({ width: 1200, height: 800 });
      await page.waitForFunction(() => window.velmura?.app.storeBoot.dataReady);
      const id = plantPublicVaro(relay);
      fill(relay, posts, id);
      await page.evaluate(follow, id);
      times.push(await page.evaluate(open, id));
    } finally {
      await velmura.stop();
      await relay.stop();
      await rm(folder, { recursive: true });
    }
  }
  // In the order of the loop above, so the 5,000 come first.
  const [many = [], few = []] = times;
  report("opening a public Varo", ["5,000 posts", median(many)], ["50", median(few)]);
}

/** Of ten posts, nine answer the one before. */
function fill({ zidure: { store } }: Relay, posts: number, id: string): void {
  // Post n is dated posts - n seconds back: of 5,000, post0 is 5,000 seconds old and post4999 one
  // second, so an answer is always newer than what it answers.
  const now = Date.now();
  store.whole(() => {
    // post10 has no parent, post11 answers post10, and so on up to post19, which answers post18.
    // That makes 500 chains of ten for 5,000 posts and 5 for 50, so the depth is the same in both
    // runs.
    for (let n = 0; n < posts; n++)
      store.run(
        `INSERT INTO posts (echo, id, parent, pn, sig, body, title, kind, form, media, tags, at, og, created, status)
          VALUES (?, ?, ?, ?, '', ?, '', 'post', 'clip', '', '', '', '', ?, 'live')`,
        ...[id, `post${n}`, n % 10 === 0 ? null : `post${n - 1}`, b64u(sha256(utf8(`key ${n}`)))],
        ...[`Some **words** of post ${n}`, now - (posts - n) * 1000],
      );
  });
}

/** Runs in the page. */
async function follow(id: string): Promise<void> {
  const { app } = window.velmura as Program;
  const { access, follows, front, v4 } = app.zidure;
  app.accountPin.deferPinSetup();
  await app.onboarding.quickStart();
  await app.onboarding.markTourSeen();
  // Consent and following need the relay, so both wait until the channel is joined and access is
  // open.
  await app.until(() => app.connection.channelJoined && access.echoOpen);
  await access.acceptEchoConsent();
  const echo = await access.echoApi.show(id);
  const refusal = echo && (await follows.attunePublic(echo));
  if (refusal) throw new Error(refusal);
  v4.finishOnboarding("private", []);
  front.loaderEnded();
  app.home.show(2);
}

/** Runs in the page. Opens it again and again, with all of its posts at hand. */
async function open(id: string): Promise<number[]> {
  const { navigation, pages, zidure } = (window.velmura as Program).app;
  const frame = () => new Promise(requestAnimationFrame);
  const times: number[] = [];
  zidure.posts.viewingEcho = id;
  // Awaited before the loader is replaced below, since the openings show what this one call has
  // brought in.
  await zidure.posts.loadPublicPosts(id);
  // The page fetches them again, which takes as long as they are many.
  zidure.posts.loadPublicPosts = async () => undefined;
  for (let round = 0; round < 11; round++) {
    pages.closeLayer("main");
    // The old posts have to be gone from the document by the next round, or the search for one
    // would succeed at once and the time would be near zero.
    await new Promise((done) => setTimeout(done, 300));
    const started = performance.now();
    navigation.openEcho(id);
    // Looks once a frame and stops at the first post found, so the time is until something can be
    // read, not until all posts are drawn.
    while (!document.querySelector("[data-testid^=echo-post-]")) await frame();
    times.push(performance.now() - started);
  }
  // The first opening also pays for what later ones find ready, so ten of the eleven times are
  // kept.
  return times.slice(1);
}
