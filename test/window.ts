import { join } from "node:path";
import type { Locator, Page } from "playwright-core";
import { expect, onTestFinished } from "vitest";
import type { Build } from "#build";
import { programFolder } from "#platform/node/threads/thread.ts";
import { testBrowser } from "./browser.ts";
import { emptyFolder } from "./folder.ts";
import { startRelay } from "./relay.ts";
import type { TestRelay } from "./relay-switches.ts";
import { type Entry, Velmura } from "./velmura.ts";

/**
 * A started Velmura with its first window open. The last picture stays in test-results. For the kit, name the files
 * that the test needs, as in "/kit?only=dialogs": with all exhibits, every step in the page is several times slower.
 */
export async function openWindow(
  path = "/",
  build: Partial<Build> = {},
): Promise<{ velmura: Velmura; page: Page; relay: TestRelay }> {
  return openWindowAt(await startRelay({ folder: await emptyFolder() }), path, build);
}

/** Opens a window for somebody else, whose computer has the same relay. */
export async function openWindowAt(relay: TestRelay, path = "/", build: Partial<Build> = {}, entry?: Entry) {
  const opened = await startWindow(relay, path, build, entry);
  if (path === "/") await launched(opened.page);
  return opened;
}

/** A window that may still show its launch picture. */
export async function startWindow(relay: TestRelay, path = "/", build: Partial<Build> = {}, entry?: Entry) {
  const velmura = await Velmura.start(relay.url, testBrowser(), build, entry);
  onTestFinished(() => velmura.stop());
  const page = await velmura.open(velmura.address.replace("/#", `${path}#`));
  const name = expect.getState().currentTestName?.replace(/\W+/g, "-");
  onTestFinished(async () => {
    await page.screenshot({ path: join(programFolder, `test-results/${name}.png`) });
  });
  return { velmura, page, relay };
}

/**
 * Until the chats are there and the launch picture has made way for the first screen, which it also does when they take
 * long. It is tapped, as by a user who is in a hurry.
 */
export async function launched(page: Page): Promise<void> {
  await comes(page, () => {
    const app = window.velmura?.app;
    app?.launch.tap();
    return app?.launch.phase === "gone" && app.storeBoot.dataReady;
  });
  await page.getByTestId("launch").waitFor({ state: "detached" });
}

/** Until this is true in the page. A busy machine takes its time to start a window; how long is up to the test. */
export async function comes(page: Page, isThere: () => unknown): Promise<void> {
  await page.waitForFunction(isThere, undefined, { timeout: 0 });
}

/** Until nothing matches any more. Unlike `waitFor`, it doesn't fail while several match, as when one sheet follows another. */
export function gone(all: Locator): Promise<void> {
  return all.first().waitFor({ state: "detached" });
}

/** Presses a key, and waits until another press no longer counts as the second half of this one. */
export async function pressSingly(page: Page, key: string): Promise<void> {
  await page.keyboard.press(key);
  await page.waitForTimeout(600);
}

/** Whether the whole of it is in the window, and nothing lies over its middle. */
export function isInSight(one: Locator): Promise<boolean> {
  return one.evaluate((element) => {
    const { bottom, left, right, top } = element.getBoundingClientRect();
    const there = document.elementFromPoint((left + right) / 2, (top + bottom) / 2);
    return left >= 0 && right <= innerWidth && top >= 0 && bottom <= innerHeight && element.contains(there);
  });
}

/** Has another window come to the front, or this one again. */
export function setInFront(page: Page, inFront: boolean): Promise<void> {
  return page.evaluate((inFront) => {
    document.hasFocus = () => inFront;
    window.dispatchEvent(new Event(inFront ? "focus" : "blur"));
  }, inFront);
}

/** Sets the computer to light or dark, and waits until the window has followed. */
export async function showIn(page: Page, colorScheme: "light" | "dark"): Promise<void> {
  await page.emulateMedia({ colorScheme });
  await page.waitForFunction((wanted) => document.documentElement.style.colorScheme === wanted, colorScheme);
}
