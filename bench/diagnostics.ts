import type { Browser } from "playwright-core";
import type { Program } from "#app/program.ts";
import { Velmura } from "#test/velmura.ts";
import { newcomerAtHome } from "./newcomer.ts";
import { median, report } from "./report.ts";

const rounds = 15;

/** From the tap until the first events are drawn, with a full log and with a short one. At most 1.5 times is fine. */
export async function benchDiagnostics(relay: string, browser: Browser): Promise<void> {
  const velmura = await Velmura.start(relay, browser);
  const page = await newcomerAtHome(velmura);
  await page.evaluate(() => window.velmura?.app.settings.set("testingTools", true));
  const button = page.getByRole("button", { name: "Diagnostics" });
  const open = async (events: number) => {
    await page.evaluate(fillLog, events);
    const ms = await button.evaluate(timeOpening);
    await page.keyboard.press("Escape");
    await page.getByText("Diagnostics", { exact: true }).waitFor({ state: "detached" });
    return ms;
  };

  // The first opening also loads the screen's code.
  await open(30);
  const [full, short]: [number[], number[]] = [[], []];
  for (let round = 0; round < rounds; round++) {
    full.push(await open(3000));
    short.push(await open(30));
  }
  report("opening Diagnostics", ["3,000 events", median(full)], ["30", median(short)]);
  await velmura.stop();
}

/** Runs in the page. */
async function fillLog(events: number): Promise<void> {
  const { eventLog, log } = (window.velmura as Program).platform;
  await eventLog.clear();
  for (let n = 0; n < events; n++) log("msg", "sent", { to: "7f3a9c", n, why: "some words ".repeat(n % 12) });
  await eventLog.flush();
}

/** Runs in the page. */
async function timeOpening(button: HTMLElement): Promise<number> {
  await new Promise(requestAnimationFrame);
  const started = performance.now();
  button.click();
  while (!document.querySelector("[aria-label=Events] li")) await new Promise(requestAnimationFrame);
  // This frame is painted before the next task runs.
  await new Promise((resolve) => setTimeout(resolve));
  return performance.now() - started;
}
