import { execFile } from "node:child_process";
import { createHash, randomBytes } from "node:crypto";
import { once } from "node:events";
import { createReadStream, createWriteStream } from "node:fs";
import { mkdir, rm, writeFile } from "node:fs/promises";
import { get } from "node:http";
import { dirname, join } from "node:path";
import { pipeline } from "node:stream/promises";
import { promisify } from "node:util";
import { Worker } from "node:worker_threads";
import type { Browser } from "playwright-core";
import { startRelayProgram } from "#test/relay-program.ts";
import { Velmura } from "#test/velmura.ts";
import { median, report } from "./report.ts";

const size = 200_000_000;

/**
 * A window downloads a large package from the relay and checks it. At most 1.5 times the plainest program that does as
 * much is fine, and neither page, host nor relay may grow by 100 MB.
 */
export async function benchUpdate(browser: Browser, folder: string): Promise<void> {
  const file = join(folder, "published/downloads/large.apk");
  await mkdir(dirname(file), { recursive: true });
  await writeFile(file, randomBytes(size), { flush: true });
  const { url, relay } = await startRelayProgram(folder);
  const server = new Worker(`(${bareServer})(require, ${JSON.stringify(file)})`, { eval: true });
  const [port] = await once(server, "message");
  const velmura = await Velmura.start(url, browser);
  try {
    const page = await velmura.open();
    await page.waitForFunction(() => window.velmura?.app.launch.phase === "gone");
    const leg = { build: 1, url: `${url}/downloads/large.apk`, sha256: await digestOf(file) };
    const ours = async () => {
      await rm(join(velmura.folder, "support/updates"), { recursive: true, force: true });
      return timed(() =>
        page.evaluate((leg) => window.velmura?.updates.service.downloadVerified(leg, () => {}), leg),
      );
    };
    const bare = async () => {
      const copy = join(folder, "copy");
      await rm(copy, { force: true });
      return timed(async () => {
        const [answer] = await once(get(`http://127.0.0.1:${port}`), "response");
        await pipeline(answer, createWriteStream(copy));
        await digestOf(copy);
      });
    };

    const { processInfo } = await (await browser.newBrowserCDPSession()).send("SystemInfo.getProcessInfo");
    const pages = processInfo.filter(({ type }) => type === "renderer").map(({ id }) => id);
    const grown = await growthDuring(ours, [pages, [velmura.pid], [relay.pid]]);
    const [times, bareTimes]: [number[], number[]] = [[], []];
    for (let round = 0; round < 7; round++) {
      times.push(await ours());
      bareTimes.push(await bare());
    }
    report("200 MB, downloaded and checked", ["Velmura", median(times)], ["bare", median(bareTimes)]);
    console.log(
      `  meanwhile the page grew by ${grown[0]} MB, the host by ${grown[1]}, the relay by ${grown[2]}`,
    );
  } finally {
    await velmura.stop();
    await server.terminate();
    relay.kill();
    await once(relay, "exit");
  }
}

function bareServer(load: NodeJS.Require, file: string): void {
  const [http, fs, { parentPort }] = [load("node:http"), load("node:fs"), load("node:worker_threads")];
  const server = http.createServer((_: unknown, response: unknown) =>
    fs.createReadStream(file).pipe(response),
  );
  server.listen(0, "127.0.0.1", () => parentPort.postMessage(server.address().port));
}

async function digestOf(file: string): Promise<string> {
  const digest = createHash("sha256");
  for await (const piece of createReadStream(file)) digest.update(piece);
  return digest.digest("hex");
}

async function timed(work: () => Promise<unknown>): Promise<number> {
  const started = performance.now();
  await work();
  return performance.now() - started;
}

/** By how many megabytes each group of processes has grown at its largest. */
async function growthDuring(work: () => Promise<unknown>, groups: unknown[][]): Promise<number[]> {
  const before = await Promise.all(groups.map(megabytesOf));
  let most = before;
  let done = false;
  const working = work().finally(() => {
    done = true;
  });
  while (!done) {
    const now = await Promise.all(groups.map(megabytesOf));
    most = most.map((value, index) => Math.max(value, now[index] ?? 0));
  }
  await working;
  return most.map((value, index) => Math.round(value - (before[index] ?? 0)));
}

async function megabytesOf(processes: unknown[]): Promise<number> {
  const { stdout } = await promisify(execFile)("ps", ["-o", "rss=", "-p", processes.join()]);
  return stdout.split("\n").reduce((sum, kilobytes) => sum + Number(kilobytes), 0) / 1024;
}
