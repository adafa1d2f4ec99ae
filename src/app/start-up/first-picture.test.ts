/*
 * Looks at the launch picture in a browser while the page is kept from going on. Requests are held
 * by routes that wait for a promise, and resolving it lets the start continue. One test compares
 * whole screenshots from before and after the scripts run, the other the computed colours over
 * several reloads.
 */
import { expect, test } from "vitest";
import { atHome, inWindow } from "#test/at-home.ts";
import { launched } from "#test/window.ts";

test("the picture before any script is the launch picture, in the user's colours", {
  timeout: 120_000,
}, async () => {
  const { page } = await atHome({ width: 400, height: 700 });
  await inWindow(page, async ({ appearance, settings }) => {
    await settings.set("themeMode", "dark");
    await appearance.setTheme("forest");
  });
  let goOn = () => {};
  const hold = async (files: string | RegExp) => {
    // Each call replaces `goOn`, so the release of an earlier hold has to be kept elsewhere before
    // the next one is set up.
    const held = new Promise<void>((resolve) => (goOn = resolve));
    await page.route(files, async (route) => {
      await held;
      await route.continue();
    });
  };
  const seen = async () => {
    // A picture taken before the fonts are there could differ in its letters alone.
    await page.evaluate(() => document.fonts.ready);
    return (await page.screenshot()).toString("base64");
  };
  await hold(/assets\/index-.*\.js/);
  // Waits only for the response to begin, since the load event can't come while a script is held.
  await page.reload({ waitUntil: "commit" });
  await page.locator(".launch-name").waitFor();
  const before = await seen();
  const runs = goOn;
  await hold("**/lease");
  runs();
  // React has drawn it anew once the comment is gone.
  await page.waitForFunction(() => document.getElementById("root")?.firstChild?.nodeName === "MAIN");
  expect(await seen()).toBe(before);
  goOn();
  await launched(page);
});

test("the launch picture is light or dark as the system is by now, and has nothing of the public side", {
  timeout: 120_000,
}, async () => {
  const { page } = await atHome();
  await page.emulateMedia({ colorScheme: "light" });
  await inWindow(page, ({ appearance }) => appearance.setTheme("forest"));
  /** `meanwhile` happens while the window is closed. */
  const nextPicture = async (meanwhile = async () => {}) => {
    let goOn = () => {};
    const held = new Promise<void>((resolve) => (goOn = resolve));
    // `meanwhile` runs before this script is delivered, so a change of the system's colours is in
    // place when it runs.
    await page.route("**/last-look.js", (route) => meanwhile().then(() => route.continue()));
    await page.route(/assets\/index-.*\.js/, (route) => held.then(() => route.continue()));
    await page.reload({ waitUntil: "commit" });
    const colours = await page.locator(".launch").evaluate((picture) => {
      const { backgroundColor, color } = getComputedStyle(picture);
      return [backgroundColor, color, getComputedStyle(picture).getPropertyValue("--brand")];
    });
    goOn();
    await launched(page);
    // Otherwise the routes of this round would also catch the requests of the next.
    await page.unrouteAll();
    return colours;
  };
  const forest = await nextPicture();
  await inWindow(page, ({ home }) => home.show(2));
  expect(await nextPicture()).toEqual(forest);
  const [dark] = await nextPicture(() => page.emulateMedia({ colorScheme: "dark" }));
  expect(dark).toBe("rgb(0, 0, 0)");
});
