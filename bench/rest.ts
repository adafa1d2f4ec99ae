/*
 * Alternates between reduced and normal motion in one window and compares the processor time that
 * the browser's processes use in each. The medians of both are subtracted, which leaves the cost
 * of the motion alone.
 */
import { setTimeout as sleep } from "node:timers/promises";
import type { Browser } from "playwright-core";
import type { Program } from "#app/program.ts";
import { Velmura } from "#test/velmura.ts";
import { newcomerAtHome } from "./newcomer.ts";
import { median } from "./report.ts";

const rounds = 3;
const seconds = 6;

/** The processor time of the whole browser while the dust drifts behind the chats, less that while it stands. At most 3 % is fine. */
export async function benchRest(relay: string, browser: Browser): Promise<void> {
  const velmura = await Velmura.start(relay, browser);
  const page = await newcomerAtHome(velmura);
  await page.setViewportSize({ width: 1280, height: 800 });
  // The dust stands still in a build for tests.
  await page.evaluate(() => Object.assign((window.velmura as Program).build, { testing: false }));

  const devTools = await browser.newBrowserCDPSession();
  const worked = async () => {
    // The times are running totals in seconds, so only the difference of two readings means
    // anything.
    const { processInfo } = await devTools.send("SystemInfo.getProcessInfo");
    return processInfo.reduce((sum, { cpuTime }) => sum + cpuTime, 0);
  };
  const percentOfCore = async (reducedMotion: "reduce" | "no-preference") => {
    await page.emulateMedia({ reducedMotion });
    // Gives the switch of motion time to settle before the first reading.
    await sleep(2000);
    const before = await worked();
    await sleep(seconds * 1000);
    // With 0.3 seconds of work in 6, this gives 5. Several busy processes together can pass 100.
    return (100 * ((await worked()) - before)) / seconds;
  };

  const [still, drifting]: [number[], number[]] = [[], []];
  for (let round = 0; round < rounds; round++) {
    still.push(await percentOfCore("reduce"));
    drifting.push(await percentOfCore("no-preference"));
  }
  const moved = median(drifting);
  const stood = median(still);
  const show = (percent: number) => `${percent.toFixed(1)} %`;
  console.log(
    `the dust at rest: ${show(moved - stood)} of a core (drifting ${show(moved)}, still ${show(stood)})`,
  );
  await velmura.stop();
}
