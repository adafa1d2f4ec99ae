import type { Browser, Page } from "playwright-core";
import type { Program } from "#app/program.ts";
import { median, report } from "./report.ts";
import { Person } from "./start.ts";

const rounds = 7;

/**
 * The quiet switch without an alert must not tell by its time how much is hidden: at most 1.5 times is fine. And a tap, which
 * is checked against the pattern, must take a small part of a frame.
 */
export async function benchQuiet(relay: string, browser: Browser): Promise<void> {
  async function open(messages: number, chats: number) {
    const { velmura } = await Person.join(relay, browser, { messages, chats });
    await velmura.startHost();
    const page = await velmura.open();
    await page.waitForFunction(() => window.velmura?.app.launch.phase === "gone");
    return { velmura, page, times: [] as number[] };
  }
  const years = await open(1_000_000, 1000);
  const fresh = await open(100, 10);
  for (let round = 0; round < rounds; round++) {
    for (const { page, times } of [years, fresh]) times.push(await timeSwitch(page));
  }
  report("the quiet switch", ["1,000,000 messages", median(years.times)], ["100", median(fresh.times)]);
  const taps = await years.page.evaluate(timeTaps);
  report("watching taps", ["the slowest of 200", Math.max(...taps)], ["a frame", 1000 / 60]);
  await Promise.all([years.velmura.stop(), fresh.velmura.stop()]);
}

/** Goes there, until it is drawn, and back. */
async function timeSwitch(page: Page): Promise<number> {
  await page.waitForFunction(
    () => window.velmura?.app.storeBoot.storeSettled && window.velmura.app.connection.channelJoined,
  );
  return page.evaluate(async () => {
    const program = window.velmura as Program;
    const started = performance.now();
    await program.app.quiet.switchDuress();
    await new Promise(requestAnimationFrame);
    const ms = performance.now() - started;
    await program.app.quiet.switchDuress();
    return ms;
  });
}

/** Runs in the page. */
async function timeTaps(): Promise<number[]> {
  const { quiet } = (window.velmura as Program).app;
  const times: number[] = [];
  for (let tap = 0; tap < 200; tap++) {
    await new Promise(requestAnimationFrame);
    const started = performance.now();
    await quiet.duressTouch(tap % 4, tap % 7);
    times.push(performance.now() - started);
  }
  return times;
}
