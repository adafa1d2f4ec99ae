/*
 * Checks in a browser where the cursor stands when pages and sheets open, cover one another and
 * close, and what a screen reader is told meanwhile. The steps of a test share one window, so
 * their order matters: what one leaves selected, typed or open is what the next begins with.
 * Waiting for an element that also matches `:focus` serves as the check that the cursor got there.
 * What a reader hears is asked of the browser's accessibility tree through `readerOf`, as the DOM
 * alone wouldn't tell.
 */
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { atHome, friendOf, inWindow } from "#test/at-home.ts";
import { fingerOn } from "#test/finger.ts";
import { goToSettings, settingsRow } from "#test/in-settings.ts";
import { gone, pressSingly } from "#test/window.ts";

test("whoever opens a page writes at once where it asks for words, Enter does what it is for, and keys turn what is read", {
  timeout: 120_000,
}, async () => {
  const home = await atHome({ width: 1366, height: 768 });
  const { page } = home;
  const { keyboard } = page;
  await friendOf(home);
  const begin = async (what: string) => {
    await page.getByTestId("chats-compose-fab").click();
    await page.getByText(what).click();
  };
  // Runs into the timeout unless the element of this name has the focus itself.
  const hasCursor = (name: string) => page.getByLabel(name).and(page.locator(":focus")).waitFor();

  await begin("Add :Handle");
  await page.getByTestId("add-contact-id").and(page.locator(":focus")).waitFor();
  await keyboard.type("nobody");
  for (let count = 1; count <= 2; count++) await pressSingly(page, "Enter");
  await page.getByText("Paste their invite link").last().waitFor();
  await keyboard.press("Escape");

  await begin("Create ::New group");
  await hasCursor("Group name");
  await keyboard.type("Walkers");
  // A click on plain text takes the cursor out of the name field, so "bea" has to find its way
  // into the search instead of lengthening "Walkers".
  await page.getByText("New group", { exact: true }).click();
  await keyboard.type("bea");
  await hasCursor("Search :Handles");
  // A `down` without an `up` before it counts as the repeat of a held key. This is one long press
  // with two repeats, and it may select just one person.
  for (let count = 1; count <= 3; count++) await keyboard.down("Enter");
  await keyboard.up("Enter");
  await page.getByText("1 selected").waitFor();
  await keyboard.type("nobody");
  for (let count = 1; count <= 2; count++) await pressSingly(page, "Enter");
  // Enter finds nobody to tick here, and must neither empty the search nor go on to the chat.
  expect(await page.getByLabel("Search :Handles").inputValue()).toBe("nobody");
  await keyboard.press("Escape");
  await keyboard.press("Enter");
  await page.getByRole("textbox", { name: "Message", exact: true }).and(page.locator(":focus")).waitFor();

  await goToSettings(page);
  // With no field to write in, `focusFirst` gives the focus to what scrolls. Without that,
  // PageDown would turn nothing.
  const read = page.getByRole("main").and(page.locator(":focus"));
  await read.waitFor();
  await keyboard.press("PageDown");
  await expect.poll(() => read.evaluate(({ scrollTop }) => scrollTop)).toBeGreaterThan(0);
  await page.getByTestId("veze-edit").click();
  await hasCursor("Veze");
  await keyboard.type("On the road");
  // The browser begins a new step when something else leaves the page meanwhile.
  for (let count = 1; count <= 3; count++) await keyboard.press("Control+z");
  expect(await page.getByRole("textbox", { name: "Veze" }).inputValue()).toBe("");
  for (let count = 1; count <= 3; count++) await keyboard.press("Control+y");
  await keyboard.press("Enter");
  await gone(page.getByRole("dialog"));
  // Reads the state of the app, since the closed dialog alone doesn't prove that the words were
  // kept.
  expect(await inWindow(page, ({ handles }) => handles.myStatus)).toBe("On the road");

  // Only the middle of this page scrolls.
  for (const title of ["About Velmura", "Terms & EULA"]) await settingsRow(page, title).click();
  const heading = page.getByText("Before we begin");
  await page.locator(":focus", { has: heading }).waitFor();
  await keyboard.press("Space");
  // Above the upper edge of the window `y` is negative, so the heading has been scrolled out of
  // sight.
  await expect.poll(async () => (await heading.boundingBox())?.y).toBeLessThan(0);
});

test("Enter ticks nobody beside the one who was clicked on, and takes no colour in place of half a code", {
  timeout: 120_000,
}, async () => {
  const home = await atHome({ width: 1366, height: 768 });
  const { page } = home;
  // Both names contain "anna", so one search matches the two of them.
  for (const name of ["Anna", "Joanna"]) await friendOf(home, name);
  await page.getByTestId("chats-compose-fab").click();
  await page.getByText("Create ::New group").click();
  const search = page.getByLabel("Search :Handles");
  await search.fill("anna");
  await page.getByRole("main").getByRole("checkbox").last().click();
  await page.keyboard.press("Enter");
  // The emptied search shows that Enter has been dealt with. Counted earlier, "1 selected" could
  // still be the state before it. Ticking the other one as well would make it 2, and unticking the
  // same one 0.
  await expect.poll(() => search.inputValue()).toBe("");
  await page.getByText("1 selected").waitFor();
  // The next name is looked for, and isn't added to the group's.
  await page.getByLabel("Group name").click();
  await page.getByRole("main").getByRole("checkbox").last().click();
  await page.keyboard.type("jo");
  expect(await search.inputValue()).toBe("jo");
  for (const _ of ["search", "page"]) await page.keyboard.press("Escape");

  await goToSettings(page, "Experience", "Appearance", "Custom Themes");
  for (const row of ["theme-menu-chat", "bubble-row-sent", "swatch-Bubble"])
    await page.getByTestId(row).click();
  const code = page.getByTestId("colour-picker-hex");
  await code.and(page.locator(":focus")).waitFor();
  // Five digits of six: Enter must leave the picker open, so that the "5" typed next completes
  // 3A7BD5.
  await page.keyboard.type("3A7BD");
  await page.keyboard.press("Enter");
  await code.pressSequentially("5");
  await page.keyboard.press("Enter");
  await gone(code);
  // Opened anew, the picker shows the colour that was taken, not what was left in the field.
  await page.getByTestId("swatch-Bubble").click();
  await expect.poll(() => code.inputValue()).toBe("3A7BD5");
});

test("what is typed on a page or a sheet stands in its first field, also before its code is there, or after a finger has opened it", {
  timeout: 120_000,
}, async () => {
  const { page } = await atHome({ width: 1366, height: 768 });
  const draw = await fingerOn(page);
  const tap = async (text: string) => {
    // Something invisible has no box, and the tap would then land at 10, 10 in the window.
    const { x = 0, y = 0 } = (await page.getByText(text).boundingBox()) ?? {};
    await draw([x + 10, y + 10]);
  };
  const ways = [
    {
      opener: "chats-compose-fab",
      item: "Create ::New group",
      code: /create-group-screen/,
      field: "Group name",
    },
    { opener: "rail-menu", item: "New Vazad", code: /story-composer/, field: "New Vazad" },
  ];
  for (const { code, field, item, opener } of ways) {
    // Holds back the code of the page until "Wal" is typed. The route has to be set before the tap
    // that requests it.
    const isTyped = Promise.withResolvers<void>();
    await page.route(code, async (route) => {
      await isTyped.promise;
      await route.continue();
    });
    await page.getByTestId(opener).click();
    await tap(item);
    // Now the page is there without its field: `Reach` collects the letters, and inserts them once
    // the view has arrived.
    await page.getByRole("progressbar", { name: "Loading…" }).waitFor();
    await page.keyboard.type("Wal");
    isTyped.resolve();
    // "kers" may follow only when the field has the cursor, or the test wouldn't tell early
    // letters from late ones.
    await page.getByRole("textbox", { name: field }).and(page.locator(":focus")).waitFor();
    await page.keyboard.type("kers");
    await expect.poll(() => page.getByRole("textbox", { name: field }).inputValue()).toBe("Walkers");
    await page.keyboard.press("Escape");
  }
  await page.getByRole("button", { name: "Discard", exact: true }).click();

  await page.getByTestId("chats-compose-fab").click();
  await tap("Create ::New group");
  const name = page.getByRole("textbox", { name: "Group name" });
  await name.waitFor();
  await page.keyboard.type("Rowers");
  // Read without polling: the letters must be in the field as soon as they are typed, though a
  // finger opened the page.
  expect(await name.inputValue()).toBe("Rowers");
});

test("a page that is covered keeps its place before a screen reader, with nothing in it", async () => {
  const { page } = await atHome();
  const hears = await readerOf(page);
  await page.getByTestId("chats-compose-fab").click();
  await page.getByRole("dialog", { name: "New chat" }).waitFor();
  const home = `document.querySelector("[data-testid=home-screen]")`;
  expect(await hears(`${home}.querySelector("h1")`)).toBe(false);
  // `Reach` sets `inert` on the inner element, so its outer one stays in the tree as a place
  // without content.
  expect(await hears(`${home}.closest("[data-reach]")`)).toBe(true);

  // Whatever stays there without its surroundings comes back without them, and a reader that goes on from it gets nowhere.
  const browser = await page.context().newCDPSession(page);
  const { nodes } = await browser.send("Accessibility.getFullAXTree");
  // Nodes that the tree still lists, though they are ignored for being inert.
  const kept = nodes.filter(({ ignoredReasons }) =>
    ignoredReasons?.some(({ name }) => name === "inertElement"),
  );
  const tags = kept.map(async ({ backendDOMNodeId }) => {
    const { node } = await browser.send("DOM.describeNode", { backendNodeId: backendDOMNodeId ?? 0 });
    return node.nodeName;
  });
  expect(await Promise.all(tags)).not.toContain("BUTTON");
});

test("a screen reader that looks for its place around the closed chats doesn't find the PIN of the lock there", async () => {
  const { page } = await atHome();
  const hears = await readerOf(page);
  await inWindow(page, async ({ appLock }) => {
    await appLock.setAppPin("830571");
    await appLock.setAppLockEnabled(true);
    await appLock.lockNow();
  });
  const pin = page.getByTestId("pin-field");
  await pin.waitFor();
  expect(await hears(`document.getElementById("layer-main")`)).toBe(true);
  // In a live place, a reader wouldn't say which letter was deleted.
  expect(await pin.evaluate((field) => field.closest("#layer-main, [aria-live]"))).toBe(null);
});

/** Whether a screen reader is told of what this gives in the page. */
async function readerOf(page: Page): Promise<(element: string) => Promise<boolean>> {
  const reader = await page.context().newCDPSession(page);
  return async (element) => {
    const { result } = await reader.send("Runtime.evaluate", { expression: element });
    const about = { objectId: result.objectId ?? "", fetchRelatives: false };
    const { nodes } = await reader.send("Accessibility.getPartialAXTree", about);
    // Without relatives the first node is the element itself. A missing node counts as not heard.
    return nodes[0]?.ignored === false;
  };
}
