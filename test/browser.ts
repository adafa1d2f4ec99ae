import { type Browser, chromium } from "playwright-core";
import { onTestFinished } from "vitest";
import { chromiumOptions } from "./velmura.ts";

// Each worker has its own. With one for all, every click of all tests would go through a single process. It is started
// here, so that no test's time passes meanwhile.
const options = chromiumOptions();
const browser = options.executablePath ? await chromium.launch(options) : undefined;

/** What the test opens in it closes with the test. */
export function testBrowser(): Browser {
  if (!browser)
    throw new Error("Window tests need Chrome or Chromium: install one, or name it in VELMURA_BROWSER.");
  onTestFinished(async () => {
    for (const context of browser.contexts()) await context.close();
  });
  return browser;
}
