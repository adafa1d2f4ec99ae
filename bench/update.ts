/*
 * Puts a file of random bytes where the relay offers downloads, then lets the page's update
 * service and a plain copy from a bare server fetch the same bytes in turns. One extra run of the
 * first comes before the rounds, to see what it costs in memory. The medians of seven rounds are
 * reported, and program, server and relay are stopped even if a round throws.
 */
import { createHash, randomBytes } from "node:crypto";
import { once } from "node:events";
import { createReadStream } from "node:fs";
import { mkdir, rm, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import type { Browser } from "playwright-core";
import { startRelayProgram } from "#test/relay-program.ts";
import { Velmura } from "#test/velmura.ts";
import { growthDuring, pagesOf, serveBare, timed } from "./history/transfers.ts";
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
  const server = await serveBare(file);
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
    // The copy is read back from disk for its digest, so this side pays for fetching and checking
    // too. Removing the old copy stays outside the timed part.
    const bare = async () => {
      const copy = join(folder, "copy");
      await rm(copy, { force: true });
      return timed(async () => {
        await server.copyTo(copy);
        await digestOf(copy);
      });
    };

    // The time of this run isn't kept. The three lists fix the order of the results: grown[0] is
    // the browser's, grown[1] the host's, grown[2] the relay's.
    const grown = await growthDuring(ours, [await pagesOf(browser), [velmura.pid], [relay.pid]]);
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
    await server.stop();
    relay.kill();
    // kill() only sends the signal, so the end is awaited here. The listener is added in the same
    // turn, before the event can come.
    await once(relay, "exit");
  }
}

async function digestOf(file: string): Promise<string> {
  const digest = createHash("sha256");
  // Goes piece by piece, so the 200 MB are never held as one buffer.
  for await (const piece of createReadStream(file)) digest.update(piece);
  return digest.digest("hex");
}
