/*
 * Drives a real browser page to check that a locked account never shows a heading of the home
 * screen. A script put in before each load records all headings and can swallow one kind of call
 * to the host. The test first learns the headings of an open home, then turns the lock on and
 * compares every later start with them.
 */
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { launched, openWindow } from "#test/window.ts";

declare global {
  interface Window {
    /** All headings that were ever drawn since the page was loaded. */
    headings: Set<string>;
  }
}

/** Loads the page anew and lets the host never answer this call. Nobody waits in earnest: its timers run faster. */
async function reloadWithout(page: Page, call: string): Promise<void> {
  // Session storage outlives the reload, so `stage` finds the name of the call in the new page.
  await page.evaluate((call) => sessionStorage.setItem("unanswered", call), call);
  await page.reload();
}

function stage(): void {
  window.headings = new Set();
  // An observer also catches a heading that is drawn for a moment only, which a look at the
  // finished page would miss.
  new MutationObserver(() => {
    for (const { textContent } of document.querySelectorAll("h1")) window.headings.add(textContent);
  }).observe(document, { subtree: true, childList: true, characterData: true });

  const unanswered = sessionStorage.getItem("unanswered");
  // Holds for one load only: the next reload gets its answers again.
  sessionStorage.removeItem("unanswered");
  if (!unanswered) return;
  const { send } = WebSocket.prototype;
  WebSocket.prototype.send = function (data) {
    // The message is dropped without an error, so the caller waits as it would for a host that
    // hangs.
    if (!new TextDecoder().decode(data as Uint8Array).includes(unanswered)) send.call(this, data);
  };
  const { postMessage } = Worker.prototype;
  Worker.prototype.postMessage = function (order: { ms?: number }) {
    // A wait of 4000 ms becomes 80. Orders without `ms` pass unchanged.
    postMessage.call(this, order.ms ? { ...order, ms: order.ms / 50 } : order);
  };
}

test("a locked account is never seen open, also when it can't be read", { timeout: 120_000 }, async () => {
  const { page } = await openWindow();
  await page.addInitScript(stage);
  await page.evaluate(async () => {
    const { appLock, onboarding } = window.velmura?.app ?? {};
    await onboarding?.quickStart();
    await appLock?.setAppPin("314159");
  });
  const seen = () => page.evaluate(() => [...window.headings]);
  // The script runs only in pages loaded after it was added, so `headings` doesn't exist before
  // this reload.
  await page.reload();
  await launched(page);
  const home = await seen();
  // With an empty list, the comparisons below would pass whatever was drawn.
  expect(home).not.toEqual([]);
  const seenOfHome = async () => (await seen()).filter((heading) => home.includes(heading));

  await page.evaluate(() => window.velmura?.app.appLock.setAppLockEnabled(true));
  for (const call of ["readAll", "makeFolder"]) {
    await reloadWithout(page, call);
    await page.getByRole("button", { name: "Try again" }).waitFor();
    expect(await seenOfHome()).toEqual([]);
  }
  await page.reload();
  await page.getByText("Velmura is locked").waitFor();
  expect(await seenOfHome()).toEqual([]);
});
