import type { Browser } from "playwright-core";
import { Velmura } from "../test/velmura.ts";
import { writeHistory } from "./history.ts";
import { median, report } from "./report.ts";

const rounds = 7;

/**
 * From the start of the program until the chats can be used, after years of writing and in a new account. At most 1.5
 * times is fine.
 */
export async function benchStart(relay: string, browser: Browser): Promise<void> {
  const years = await withAccount(relay, browser, { messages: 1_000_000, chats: 1000 });
  const fresh = await withAccount(relay, browser);
  const [times, freshTimes]: [number[], number[]] = [[], []];
  for (let round = 0; round < rounds; round++) {
    times.push(await timeOfStart(years));
    freshTimes.push(await timeOfStart(fresh));
  }
  report(
    "starting, until the chats can be used",
    ["1,000,000 messages", median(times)],
    ["none", median(freshTimes)],
  );
  await Promise.all([years.stop(), fresh.stop()]);
}

async function withAccount(
  relay: string,
  browser: Browser,
  history?: { messages: number; chats: number },
): Promise<Velmura> {
  const velmura = await Velmura.start(relay, browser);
  const page = await velmura.open();
  await page.waitForFunction(() => window.velmura?.app.storeBoot.dataReady);
  const [folder = "", key = ""] = await page.evaluate(async () => {
    const { app, platform } = window.velmura ?? {};
    await app?.onboarding.quickStart();
    return [platform?.files.support, await app?.storeBoot.dbKeyFor()];
  });
  await page.context().close();
  await velmura.signal("SIGTERM");
  if (history) writeHistory({ folder, key, slot: "", ...history });
  return velmura;
}

async function timeOfStart(velmura: Velmura): Promise<number> {
  const started = performance.now();
  await velmura.startHost();
  const page = await velmura.open();
  await page.waitForFunction(() => window.velmura?.app.storeBoot.dataReady);
  const time = performance.now() - started;
  await page.context().close();
  await velmura.signal("SIGTERM");
  return time;
}
