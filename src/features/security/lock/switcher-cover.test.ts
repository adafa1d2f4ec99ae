import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { inWindow } from "#test/at-home.ts";
import { reaches, twoWindows } from "#test/calls/call-windows.ts";
import { setInFront } from "#test/window.ts";

/** Has this window come to the front by a click there. Both happen in the page, since the cover fades sooner than a busy test clicks. */
function bringBack(page: Page, x: number, y: number): Promise<void> {
  return page.evaluate(
    async ([x, y]) => {
      document.hasFocus = () => true;
      window.dispatchEvent(new Event("focus"));
      // What follows from the focus is drawn first.
      await new Promise((drawn) => setTimeout(drawn));
      const hit = document.elementFromPoint(x, y);
      hit?.dispatchEvent(new MouseEvent("click", { bubbles: true, cancelable: true }));
    },
    [x, y] as const,
  );
}

/** The layer that is seen at this place of the window. */
const seenAt = (page: Page, x: number, y: number) =>
  page.evaluate(
    ([x, y]) =>
      document
        .elementFromPoint(x, y)
        ?.closest("[data-testid=switcher-cover], [data-layer]")
        ?.outerHTML.slice(0, 200),
    [x, y] as const,
  );

test("behind another window, the chats are covered and a call isn't", { timeout: 120_000 }, async () => {
  const { ada, bea } = await twoWindows({ width: 900, height: 720 });
  const { page } = ada;
  const middle = () => seenAt(page, 450, 360);
  const top = () => seenAt(page, 450, 20);
  await setInFront(page, false);
  expect(await middle()).toContain('data-layer="main"');
  await inWindow(page, ({ settings }) => settings.set("switcherPrivacy", true));
  await expect.poll(middle).toContain("switcher-cover");

  // The click that brings the window back must not press what lies below.
  const { x, y } = (await page.getByTestId("rail-tab-1").boundingBox()) ?? { x: 0, y: 0 };
  await bringBack(page, x + 5, y + 5);
  await page.getByTestId("switcher-cover").waitFor({ state: "detached" });
  expect(await inWindow(page, ({ home }) => home.tab)).toBe(0);

  await inWindow(bea.page, ({ calls }, peer) => calls.engine.startCall(peer, false), ada.account);
  await setInFront(page, false);
  await expect.poll(middle).toContain('data-layer="call"');
  await page.getByTestId("call-screen").getByRole("button", { name: "Accept" }).click();
  await reaches(page, "active");
  expect(await middle()).toContain('data-layer="call"');
  await inWindow(page, ({ calls }) => calls.screen.setCallMinimized(true));
  await expect.poll(middle).toContain("switcher-cover");
  expect(await top()).toContain('data-layer="main"');
});
