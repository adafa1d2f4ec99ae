import { type Browser, chromium, type Page } from "playwright-core";
import { onTestFinished } from "vitest";
import { chromiumOptions } from "./velmura.ts";

// Each worker has its own. With one for all, every click of all tests would go through a single process. It is started
// here, so that no test's time passes meanwhile.
const options = chromiumOptions();
const browser = options.executablePath ? await chromium.launch(options) : undefined;

/** Whoever opens something in it closes that with the test. */
export function testBrowser(): Browser {
  if (!browser)
    throw new Error("Window tests need Chrome or Chromium: install one, or name it in VELMURA_BROWSER.");
  return browser;
}

/** A page for this test, without Velmura. */
export async function emptyPage(): Promise<Page> {
  const page = await testBrowser().newPage();
  onTestFinished(() => page.close());
  return page;
}
