/*
 * Times how long the notifications take to open when a post has many answers and when it has few,
 * and counts the nodes of their list that unrelated changes touch. Every size gets a relay, a
 * browser host and a folder of its own, so nothing carries over between runs. The post has to
 * exist before the answers are written into the relay's database, since they name it as their
 * parent, and the page fetches them before anything is timed. Functions given to evaluate are sent
 * to the page as source, so they can use their arguments and the page's globals, but nothing from
 * this module.
 */
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Browser, Page } from "playwright-core";
import type { Program } from "#app/program.ts";
import { b64u, utf8 } from "#crypto/primitives/encoding.ts";
import { sha256 } from "#crypto/primitives/primitives.ts";
import { Relay } from "#relay/relay.ts";
import { Velmura } from "#test/velmura.ts";
import { median, report } from "./report.ts";

/**
 * Opening the notifications with 2,000 entries against 20, where at most twice the time is fine; and how many rows a change
 * draws that has nothing to do with them, where none should be.
 */
export async function benchNotifications(browser: Browser): Promise<void> {
  const times: number[][] = [];
  let drawn = 0;
  for (const entries of [2000, 20]) {
    const folder = await mkdtemp(join(tmpdir(), "velmura-notifications-"));
    const relay = await Relay.start({ port: 0, folder, limits: { callsPerMinute: 1e9 } });
    const velmura = await Velmura.start(relay.url, browser);
    try {
      const page = await velmura.open();
      await page.setViewportSize({ width: 1200, height: 800 });
      await page.waitForFunction(() => window.velmura?.app.storeBoot.dataReady);
      const { home, post } = await page.evaluate(beginPost);
      fill(relay, entries, home, post);
      await page.evaluate(fetchAnswers);
      times.push(await opened(page));
      // The worse of the two sizes counts, so a single redrawn row in either run shows up in the
      // result.
      drawn = Math.max(drawn, await page.evaluate(changeOthers));
    } finally {
      // The folder goes last, since the relay keeps its data there until it has stopped.
      await velmura.stop();
      await relay.stop();
      await rm(folder, { recursive: true });
    }
  }
  const [many = [], few = []] = times;
  report("opening the notifications", ["2,000 entries", median(many)], ["20", median(few)]);
  console.log(`50 other changes drew ${drawn} of their rows`);
}

/**
 * The first 21 openings only warm the page up and their times are dropped. Once an entry of today
 * shows, a second series is measured with the entries in place.
 */
async function opened(page: Page): Promise<number[]> {
  await page.evaluate(open);
  await page.getByTestId("notif-when-today").waitFor();
  return page.evaluate(open);
}

/** Others have answered the user's post so often. */
function fill({ zidure: { store } }: Relay, answers: number, home: string, post: string): void {
  const now = Date.now();
  store.whole(() => {
    // With 2,000 answers the newest is answer0 and answer1999 is 1,999 ms older, so no two share a
    // time. Hashing n gives each answer its own pn, the same in every run.
    for (let n = 0; n < answers; n++)
      store.run(
        `INSERT INTO posts (echo, id, parent, pn, sig, body, title, kind, form, media, tags, at, og, created, status)
          VALUES (?, ?, ?, ?, '', ?, '', 'post', 'clip', '', '', '', '', ?, 'live')`,
        home,
        `answer${n}`,
        post,
        b64u(sha256(utf8(`key ${n}`))),
        `Answer ${n}`,
        now - n,
      );
  });
}

/** Runs in the page. Makes a profile with one post. */
async function beginPost(): Promise<{ home: string; post: string }> {
  const { app } = window.velmura as Program;
  const { access, posting, posts, profile } = app.zidure;
  app.accountPin.deferPinSetup();
  await app.onboarding.quickStart();
  await app.onboarding.markTourSeen();
  await app.until(() => app.connection.channelJoined && access.echoOpen);
  await access.acceptEchoConsent();
  const refusal = await profile.createVoice("bench", "Bench", "", "paw:0");
  const home = profile.myVoice?.id ?? "";
  // The post is tried only if making the profile gave no refusal, so the first problem is the one
  // thrown.
  const problem = refusal ?? (await posting.postPublic(home, "Look", { form: "clip" }));
  if (problem) throw new Error(problem);
  return { home, post: posts.of(home)[0]?.id ?? "" };
}

/** Runs in the page. */
async function fetchAnswers(): Promise<void> {
  const { home, zidure } = (window.velmura as Program).app;
  await zidure.refreshes.refreshAttunedPublic({ force: true });
  zidure.v4.finishOnboarding("public", []);
  zidure.front.loaderEnded();
  home.show(2);
}

/** Runs in the page. Comes from another tab again and again. */
async function open(): Promise<number[]> {
  const { front } = (window.velmura as Program).app.zidure;
  const frame = () => new Promise(requestAnimationFrame);
  const times: number[] = [];
  for (let round = 0; round < 21; round++) {
    front.select(0);
    // Leaving the tab gets 150 ms to settle before the clock starts, so that it isn't counted as
    // part of opening.
    await new Promise((done) => setTimeout(done, 150));
    const started = performance.now();
    front.select(3);
    // The first frame draws the tab, and the second what its list has become by then.
    await frame();
    // A callback runs before its own frame is drawn, so a third wait is needed for the drawing of
    // the second frame to fall within the time.
    await frame();
    await frame();
    times.push(performance.now() - started);
  }
  return times;
}

/** Runs in the page. */
async function changeOthers(): Promise<number> {
  const { app } = window.velmura as Program;
  const list = document.querySelector("[data-testid=notif-list]");
  if (!list) throw new Error("there is no list");
  // Drawing left over from opening the list would otherwise be counted as caused by the changes.
  await new Promise((done) => setTimeout(done, 500));
  // A set, so a node that changes fifty times counts once. Text nodes and elements inside a row
  // count on their own.
  const rows = new Set<Node>();
  const watch = new MutationObserver((changes) => {
    for (const { target } of changes) rows.add(target);
  });
  watch.observe(list, { subtree: true, childList: true, attributes: true, characterData: true });
  for (let n = 0; n < 50; n++) {
    // Alternating true and false makes each value differ from the one before, since setting the
    // same again might draw nothing.
    app.zidure.v4.setPostDefaults({ saves: n % 2 === 0 });
    await new Promise((done) => setTimeout(done, 20));
  }
  watch.disconnect();
  return rows.size;
}
