import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { chromium } from "playwright-core";
import { build } from "#build";
import { openEventLog } from "#platform/node/event-log.ts";
import { NodePlatform } from "#platform/node/node-platform.ts";
import type { Platform } from "#platform/platform.ts";
import { Relay } from "#relay/relay.ts";
import { chromiumOptions, Velmura } from "#test/velmura.ts";
import { benchChats } from "./chats.ts";
import { benchConversation } from "./conversation.ts";
import { benchHistory } from "./history.ts";
import { benchIncoming } from "./incoming.ts";
import { benchMedia } from "./media.ts";
import { benchRelay } from "./relay.ts";
import { report } from "./report.ts";
import { benchSession } from "./session.ts";
import { benchStart } from "./start.ts";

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

await benchSession();
await benchRelay();

const folder = await mkdtemp(join(tmpdir(), "velmura-bench-"));
const machine = await NodePlatform.open({ folder, eventLog: await openEventLog(folder, build) });
await benchHistory(machine);
await benchMedia(machine);

const relay = await Relay.start({ port: 0, folder: join(folder, "relay") });
const browser = await chromium.launch(chromiumOptions());
const velmura = await Velmura.start(relay.url, browser);
const page = await velmura.open();
await page.waitForFunction(() => window.velmura);

const inNode = await medianCall(machine);
const inPage = await page.evaluate(`(${medianCall})(window.velmura.platform)`);
report(
  "a call to the history, from the page against Node.js",
  ["page", inPage as number],
  ["Node.js", inNode],
);

await velmura.stop();
await benchIncoming(relay.url, browser, machine);
await benchStart(relay.url, browser);
await benchChats(relay.url, browser);
await benchConversation(relay.url, browser, machine);
await browser.close();
await relay.stop();
await machine.stop();
await rm(folder, { recursive: true });
