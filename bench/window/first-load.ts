import type { Browser, Page } from "playwright-core";
import { Velmura } from "#test/velmura.ts";
import { newcomerAtHome } from "../newcomer.ts";
import { median, report } from "../report.ts";

const rounds = 7;

/** The page's one script, before screens were loaded on demand. */
const bytesAtFirst = 2_200_000;

/**
 * The start must not grow with the features. This measures the time from starting the host until the chats can be used,
 * against that until an empty page of the same host is there, and all that the window has loaded by then. With texts
 * between two people alone, the first ratio was 2.6. Each may grow to 1.3 times what it was then.
 */
export async function benchFirstLoad(relay: string, browser: Browser): Promise<void> {
  const velmura = await Velmura.start(relay, browser);
  const leave = async (page: Page) => {
    await page.context().close();
    await velmura.signal("SIGTERM");
  };
  await leave(await newcomerAtHome(velmura));

  const [chats, empty, bytes]: [number[], number[], number[]] = [[], [], []];
  for (let round = 0; round < rounds; round++) {
    let started = performance.now();
    await velmura.startHost();
    const page = await velmura.open();
    await page.waitForFunction(chatsCanBeUsed);
    chats.push(performance.now() - started);
    bytes.push(await page.evaluate(bytesLoaded));
    await leave(page);

    started = performance.now();
    await velmura.startHost();
    const nothing = await velmura.open(new URL("/nothing", velmura.address).href);
    empty.push(performance.now() - started);
    await leave(nothing);
  }
  report(
    "starting, until the launch picture leaves the chats",
    ["Velmura", median(chats)],
    ["an empty page", median(empty)],
  );
  const loaded = median(bytes);
  const show = (size: number) => `${(size / 1e6).toFixed(2)} MB`;
  console.log(
    `loaded until then: ${(loaded / bytesAtFirst).toFixed(2)} times (${show(loaded)}, at first ${show(bytesAtFirst)})`,
  );
  await velmura.stop();
}

/** Runs in the page. */
function chatsCanBeUsed(): boolean {
  const { app } = window.velmura ?? {};
  if (!app?.storeBoot.dataReady || app.launch.phase === "shown") return false;
  return document.querySelector("[data-testid=chats-list] li") !== null;
}

/** Runs in the page. Scripts, styles, fonts and pictures alike. */
function bytesLoaded(): number {
  const files = performance.getEntriesByType("resource") as PerformanceResourceTiming[];
  return files
    .filter(({ name }) => name.includes("/assets/"))
    .reduce((sum, file) => sum + file.decodedBodySize, 0);
}
