/*
 * Checks the built page in a real window: what its first scripts contain, how it gets over a
 * screen script that fails to load, and how it reacts when its host returns with another build.
 * The last test provokes a fault and follows the logged place back to the source line.
 */
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { programFolder } from "#platform/node/threads/thread.ts";
import { launched, openWindow } from "#test/window.ts";

vi.setConfig({ testTimeout: 120_000 });

const failure = "Something went wrong. Try again.";

test("what the page begins with holds the home, and none of the screens that are loaded on demand", async () => {
  const read = (path: string) => readFile(join(programFolder, "dist/page", path), "utf8");
  // Takes the script names from the built index itself, so only what the page asks for at once is
  // searched, not the chunks that come later.
  const scripts = (await read("index.html")).match(/assets\/[^"]+\.js/g) ?? [];
  const first = (await Promise.all(scripts.map(read))).join();
  const texts = ["Search anything", "Before we begin", "RestoreScreen(", "A local record of app actions"];
  expect(texts.filter((text) => first.includes(text))).toEqual(["Search anything"]);
});

test("a screen that can't be loaded says so, leaves no blank page, and comes with the next try", async () => {
  const { page } = await openWindow();
  const terms = page.getByRole("heading", { name: "Before we begin" });
  const notice = page.getByRole("alert").getByText(failure);
  // Aborts only the first request for that chunk. The next try gets through, which is what lets
  // the same test see both the failure and the recovery.
  const cut = (screen: string) => page.route(`**/${screen}-*.js`, (route) => route.abort(), { times: 1 });

  await cut("eula-screen");
  await page.reload();
  await notice.waitFor();
  await launched(page);
  await page.getByRole("button", { name: "Try again" }).click();
  await terms.waitFor();
  await notice.waitFor({ state: "detached" });

  await cut("legal-screen");
  await page.getByRole("button", { name: "Terms of Use" }).click();
  await notice.waitFor();
  await page.getByRole("button", { name: "Terms of Use" }).click();
  await page.getByRole("heading", { name: "Who may use Velmura" }).waitFor();
});

test("a window whose host comes back as another build loads that build's page", async () => {
  const build = { builtAt: "2026-01-01T00:00:00.000Z" };
  const { page, velmura } = await openWindow("/", build);
  await velmura.signal("SIGKILL");
  build.builtAt = "2026-01-02T00:00:00.000Z";
  // The wait for `load` is set up before the host starts, so a quick reload isn't missed. A
  // timeout of 0 switches off the wait's own limit and leaves the test's 120 seconds.
  await Promise.all([page.waitForEvent("load", { timeout: 0 }), velmura.startHost()]);
  await page.getByRole("heading", { name: "Before we begin" }).waitFor();
});

test("the log names a fault in the minified page by its class and its line in the sources", async () => {
  const { page } = await openWindow();
  const logged = await page.evaluate(async () => {
    const { app, platform } = window.velmura ?? {};
    // Options that are null make our own code throw.
    app?.pages.open(() => String(app.pages.open(undefined as never, {}, null as never)), {});
    const fault = async () => (await platform?.eventLog.events())?.find(({ action }) => action === "react");
    while (!(await fault())) await app?.clock.sleep(50);
    return { name: app?.pages.constructor.name, at: (await fault())?.data?.at as string[] };
  });
  expect(logged.name).toBe("Pages");
  // The toolkit's own places are left out.
  expect(logged.at).toEqual([expect.stringMatching(/^core\/pages\.ts:\d+$/)]);
  const source = await readFile(join(programFolder, "src/core/pages.ts"), "utf8");
  // Logged lines count from 1 and the array from 0: `core/pages.ts:40` would be looked up at index
  // 39.
  expect(source.split("\n")[Number(logged.at[0]?.split(":")[1]) - 1]).toContain('layer = "main"');
});
