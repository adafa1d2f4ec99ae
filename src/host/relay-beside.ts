import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { Worker } from "node:worker_threads";
import { programFolder } from "../platform/node/thread.ts";

/**
 * Sees to it that there is a relay on this computer. Each program brings one in a thread of its own; the first
 * has the port, and the others stand by to take it over.
 */
export async function startRelay(url: string): Promise<Worker> {
  const { port } = new URL(url);
  const relay = new Worker(join(programFolder, "dist/node/relay.js"), {
    argv: ["--stand-by", "--port", port],
  });
  const failed = new Promise<never>((_, reject) => relay.once("error", reject));
  await Promise.race([answers(url), failed]);
  return relay;
}

async function answers(url: string): Promise<void> {
  for (let tries = 0; tries < 50; tries++) {
    const answer = await fetch(`${url}/api/health`).catch(() => undefined);
    if (answer?.ok) return;
    await sleep(100);
  }
  throw new Error(`no relay answers at ${url}; another program may have its port`);
}
