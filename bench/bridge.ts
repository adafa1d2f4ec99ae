import type { Browser } from "playwright-core";
import type { Platform } from "#platform/platform.ts";
import { Velmura } from "#test/velmura.ts";
import { report } from "./report.ts";

export async function benchBridge(relay: string, browser: Browser, machine: Platform): Promise<void> {
  const velmura = await Velmura.start(relay, browser);
  const page = await velmura.open();
  await page.waitForFunction(() => window.velmura);
  const inNode = await medianCall(machine);
  const inPage = await page.evaluate<number>(`(${medianCall})(window.velmura.platform)`);
  report("a call to the history, from the page against Node.js", ["page", inPage], ["Node.js", inNode]);
  await velmura.stop();
}

/** The median of many calls to the history, one after the other. It also runs inside the page. */
async function medianCall(platform: Platform): Promise<number> {
  const store = platform.messageStore("bench");
  await store.open("key", Date.now());
  await store.saveSession("peer|1", "{}");
  const batch = 20;
  const times: number[] = [];
  for (let round = 0; round < 200; round++) {
    const started = performance.now();
    // A page's clock is too coarse for a single call.
    for (let call = 0; call < batch; call++) await store.loadSession("peer|1");
    times.push((performance.now() - started) / batch);
  }
  return times.sort((a, b) => a - b)[100] ?? 0;
}
