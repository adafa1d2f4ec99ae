import { join } from "node:path";
import { chromium, type Page } from "playwright-core";
import { expect, inject, onTestFinished } from "vitest";
import type { Build } from "#build";
import { programFolder } from "#platform/node/thread.ts";
import type { TestRelay } from "#relay/relay.ts";
import { emptyFolder } from "./folder.ts";
import { startRelay } from "./relay.ts";
import { Velmura } from "./velmura.ts";

/** A started Velmura with its first window open, or all its elements at "/kit". The last picture stays in test-results. */
export async function openWindow(
  path = "/",
  build: Partial<Build> = {},
): Promise<{ velmura: Velmura; page: Page; relay: TestRelay }> {
  return openWindowAt(await startRelay({ folder: await emptyFolder() }), path, build);
}

/** The same for somebody else, whose computer has the same relay. */
export async function openWindowAt(relay: TestRelay, path = "/", build: Partial<Build> = {}) {
  const address = inject("browser");
  if (!address)
    throw new Error("Window tests need Chrome or Chromium: install one, or name it in VELMURA_BROWSER.");
  const browser = await chromium.connect(address);
  onTestFinished(() => browser.close());
  const velmura = await Velmura.start(relay.url, browser, build);
  onTestFinished(() => velmura.stop());
  const page = await velmura.open(velmura.address.replace("/#", `${path}#`));
  if (path === "/") await launched(page);
  const name = expect.getState().currentTestName?.replace(/\W+/g, "-");
  onTestFinished(async () => {
    await page.screenshot({ path: join(programFolder, `test-results/${name}.png`) });
  });
  return { velmura, page, relay };
}

/** Until the launch picture has made way for the first screen. */
export async function launched(page: Page): Promise<void> {
  await page.waitForFunction(() => window.velmura?.app.launch.phase === "gone");
  await page.getByTestId("launch").waitFor({ state: "detached" });
}
