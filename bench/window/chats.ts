/*
 * Compares three scenes in one window, which differ in the number of chats and the rate of
 * changes. For each scene the page is filled with made-up chats, then the work done over 60 frames
 * is measured, then the keys typed into the search, and only then does the staging end. Results
 * gather per scene over five rounds and are reported as medians.
 */
import type { Browser } from "playwright-core";
import type { Program } from "#app/program.ts";
import { Velmura } from "#test/velmura.ts";
import { timeKeys } from "../keys.ts";
import { median, report } from "../report.ts";
import { newcomerWindow } from "./newcomer-window.ts";

const rounds = 5;
const typed = "friend 12";

type Scene = [chats: number, changesPerSecond: number];

/**
 * Typing into the search above 5,000 chats while 200 messages a second arrive in them, against the same above 50 in which
 * nothing happens; and what the arriving costs for each frame, against the same in 50. At most 2 times is fine.
 */
export async function benchChats(relay: string, browser: Browser): Promise<void> {
  const velmura = await Velmura.start(relay, browser);
  const page = await newcomerWindow(velmura);
  const field = page.getByRole("searchbox", { name: "Search anything" });
  await field.click();
  const devTools = await page.context().newCDPSession(page);
  // With threadTicks, durations count the thread's CPU time instead of time on the clock, so
  // waiting for a frame adds nothing. TaskDuration is a running total in seconds, hence the factor
  // of 1000 below and the difference of two readings.
  await devTools.send("Performance.enable", { timeDomain: "threadTicks" });
  const worked = async () => {
    const { metrics } = await devTools.send("Performance.getMetrics");
    return 1000 * (metrics.find(({ name }) => name === "TaskDuration")?.value ?? 0);
  };

  const scenes: Scene[] = [
    [5000, 200],
    [50, 200],
    [50, 0],
  ];
  const taken = scenes.map((scene) => ({ scene, keys: [] as number[], frames: [] as number[] }));
  for (let round = 0; round < rounds; round++) {
    for (const { scene, keys, frames } of taken) {
      const staged = await page.evaluateHandle(stage, scene);
      const before = await worked();
      await page.evaluate(async () => {
        for (let frame = 0; frame < 60; frame++) await new Promise(requestAnimationFrame);
      });
      frames.push(((await worked()) - before) / 60);
      const timing = await page.evaluateHandle(timeKeys);
      await page.keyboard.type(typed, { delay: 80 });
      // Nine characters and nine Backspaces give 18 keys a round and leave the field empty for the
      // next scene.
      for (const _ of typed) await page.keyboard.press("Backspace", { delay: 80 });
      keys.push(...(await timing.evaluate((end) => end())));
      // Without this the timer would go on changing chats that the next scene has replaced, and
      // add to its work.
      await staged.evaluate((end) => end());
    }
  }
  const [many, few, calm] = taken.map(({ keys, frames }) => ({ key: median(keys), frame: median(frames) }));
  if (!many || !few || !calm) return;
  report("a key in the search, until it is drawn", ["5,000 busy chats", many.key], ["50 at rest", calm.key]);
  report("a frame under 200 changes a second", ["5,000 chats", many.frame], ["50", few.frame]);
  await velmura.stop();
}

/** Runs in the page. Gives what ends it. */
function stage([count, changesPerSecond]: Scene): () => void {
  const { app } = window.velmura as Program;
  const [like] = app.conversations.all;
  const [letter] = like?.messages ?? [];
  if (!like || !letter) throw new Error("there is no chat to go by");
  const chats = Array.from({ length: count }, (_, n) => ({
    ...like,
    contact: { id: `c${n}`, nickname: `Friend ${n}`, handle: "", online: false, accountId: `a${n}` },
    messages: Array.from({ length: 20 }, (_, m) => ({ ...letter, id: `m${m}`, text: "See you at eight?" })),
  }));
  app.conversations.replaceAll([like, ...chats]);
  app.changed();

  const started = performance.now();
  let made = 0;
  const arriving = setInterval(() => {
    // Catches up with the clock when the timer fires late: at 200 a second, 10 are due 50 ms after
    // the start. At a rate of 0 the condition never holds.
    for (; made < ((performance.now() - started) * changesPerSecond) / 1000; made++) {
      // 7919 shares no factor with 5000 or 50, so each chat gets one message before any gets a
      // second: of 50, first 0, then 19, 38 and 7.
      const chat = chats[(made * 7919) % count] ?? like;
      chat.messages.push({ ...letter, id: `n${made}`, text: `Number ${made}`, ts: Date.now() });
      chat.unread++;
      app.changed(chat);
    }
  }, 5);
  return () => clearInterval(arriving);
}
