import { execFile } from "node:child_process";
import { once } from "node:events";
import { createWriteStream } from "node:fs";
import { get } from "node:http";
import { pipeline } from "node:stream/promises";
import { setTimeout as sleep } from "node:timers/promises";
import { promisify } from "node:util";
import { Worker } from "node:worker_threads";
import type { Browser } from "playwright-core";

/** The yardstick for moving a large file: nothing but HTTP over loopback, from disk to disk. */
export async function serveBare(
  file: string,
): Promise<{ copyTo(path: string): Promise<void>; stop(): Promise<unknown> }> {
  const server = new Worker(`(${bareServer})(require, ${JSON.stringify(file)})`, { eval: true });
  const [port] = await once(server, "message");
  return {
    async copyTo(path) {
      const [answer] = await once(get(`http://127.0.0.1:${port}`), "response");
      await pipeline(answer, createWriteStream(path));
    },
    stop: () => server.terminate(),
  };
}

function bareServer(load: NodeJS.Require, file: string): void {
  const http = load("node:http");
  const fs = load("node:fs");
  const { parentPort } = load("node:worker_threads");
  const server = http.createServer((_: unknown, response: unknown) =>
    fs.createReadStream(file).pipe(response),
  );
  server.listen(0, "127.0.0.1", () => parentPort.postMessage(server.address().port));
}

/** The ids of the processes in which the browser runs pages. */
export async function pagesOf(browser: Browser): Promise<number[]> {
  const { processInfo } = await (await browser.newBrowserCDPSession()).send("SystemInfo.getProcessInfo");
  return processInfo.filter(({ type }) => type === "renderer").map(({ id }) => id);
}

export async function timed(work: () => Promise<unknown>): Promise<number> {
  const started = performance.now();
  await work();
  return performance.now() - started;
}

/** By how many megabytes each group of processes has grown at its largest. */
export async function growthDuring(work: () => Promise<unknown>, groups: unknown[][]): Promise<number[]> {
  const before = await Promise.all(groups.map(megabytesOf));
  let most = before;
  let done = false;
  const working = work().finally(() => {
    done = true;
  });
  while (!done) {
    // Starting a process holds up this one, which may take part in the work.
    await sleep(100);
    const now = await Promise.all(groups.map(megabytesOf));
    most = most.map((value, index) => Math.max(value, now[index] ?? 0));
  }
  await working;
  return most.map((value, index) => Math.round(value - (before[index] ?? 0)));
}

async function megabytesOf(processes: unknown[]): Promise<number> {
  if (processes.length === 1 && processes[0] === process.pid) return process.memoryUsage.rss() / 2 ** 20;
  const { stdout } = await promisify(execFile)("ps", ["-o", "rss=", "-p", processes.join()]);
  return stdout.split("\n").reduce((sum, kilobytes) => sum + Number(kilobytes), 0) / 1024;
}
