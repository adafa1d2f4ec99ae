/*
 * Drives the sheets in a browser page and checks how they close, how large they are and where they
 * lie. The first two tests use the openers of the kit, and the last two open the menu of a message
 * in a chat. Each asks for reduced motion, so that a sheet isn't measured while it is still
 * moving.
 */
import { expect, test } from "vitest";
import { inChat } from "#test/at-home.ts";
import { fingerOn } from "#test/finger.ts";
import { gone, openWindow } from "#test/window.ts";

test("a pull of 56 closes a sheet, but for one that has to be answered", { timeout: 90_000 }, async () => {
  const { page } = await openWindow("/kit?only=over/");
  await page.setViewportSize({ width: 400, height: 640 });
  // A finger finds the sheet where it will be.
  await page.emulateMedia({ reducedMotion: "reduce" });
  const finger = await fingerOn(page);
  const sheet = page.getByRole("dialog");
  const open = async (name: string) => {
    await page
      .getByRole("region", { name: "Sheets", exact: true })
      .getByRole("button", { name, exact: true })
      .click();
    await sheet.waitFor();
  };
  await open("A long sheet");
  // A file has the last word over what it composes.
  const surface = page.getByTestId("floating-sheet");
  expect(await surface.evaluate((sheet) => getComputedStyle(sheet).borderRadius)).toBe("22px");
  // Each of these two pulls goes down by 30, short of 56. They must not add up to 60.
  await finger([200, 300], [200, 330]);
  await finger([200, 300], [200, 330]);
  // This one ends 100 lower, but it sets out sideways, with 100 across against 10 down, so it must
  // not count as a pull.
  await finger([200, 300], [300, 310], [400, 400]);
  // Once it is scrolled, a pull only scrolls it back.
  await sheet.getByText("nobody else").evaluate((text) => {
    // Two parents up from the text is the element that scrolls. If it didn't scroll, the pull of
    // 100 below would close the sheet and the count of 1 would fail.
    const scroller = text.parentElement?.parentElement;
    if (scroller) scroller.scrollTop = 200;
  });
  await finger([200, 300], [200, 400]);
  expect(await sheet.count()).toBe(1);
  await page.keyboard.press("Escape");
  await gone(sheet);

  await open("A long sheet");
  // Again 30 at a time, but without lifting the finger: 60 in one pull is more than 56.
  await finger([200, 300], [200, 330], [200, 360]);
  await gone(sheet);

  await open("A sheet that has to be answered");
  // A pull of 70 and a click beside the sheet would each close an ordinary one.
  await finger([200, 560], [200, 630]);
  await page.mouse.click(20, 200);
  expect(await sheet.count()).toBe(1);
  await sheet.getByRole("button", { name: "Two" }).click();
  await gone(sheet);
});

test("in a wide window, a sheet that is opened from another covers it", { timeout: 90_000 }, async () => {
  const { page } = await openWindow("/kit?only=over/");
  await page.setViewportSize({ width: 1000, height: 600 });
  await page.emulateMedia({ reducedMotion: "reduce" });
  const popups = page.getByTestId("desktop-sheet");
  await page
    .getByRole("region", { name: "Sheets", exact: true })
    .getByRole("button", { name: "A sheet", exact: true })
    .click();
  // Polls, since the size settles only some time after the click or the resize. The height is
  // compared only where it is given.
  const size = (width: number, height?: number) =>
    expect.poll(() => popups.last().boundingBox()).toMatchObject({ width, ...(height && { height }) });
  // Measured each time, since the kit's head above the page may change its height when its font comes.
  const freeHeight = () =>
    popups.last().evaluate((sheet) => {
      // A missing element counts as 0 high. Without the layer around the sheet the difference
      // would be negative, and couldn't pass for 48.
      const heightOf = (element: Element | null) => element?.getBoundingClientRect().height ?? 0;
      return Math.round(heightOf(sheet.closest("[data-over]")) - heightOf(sheet));
    });
  await size(720);
  await popups.getByRole("button", { name: "Another sheet" }).click();
  // The second sheet holds a single line and still leaves only 48 of the height free, so it is
  // stretched to cover the first.
  await expect.poll(freeHeight).toBe(48);
  await size(720);
  await page.setViewportSize({ width: 1000, height: 1000 });
  // With more room it stops at 640 instead of leaving 48 free again.
  await size(720, 640);
});

test("a menu lies whole at the pointer, and is a sheet in a narrow window", {
  timeout: 120_000,
}, async () => {
  const { friend, page } = await inChat({ width: 900, height: 700 });
  await page.emulateMedia({ reducedMotion: "reduce" });
  friend.say("Are you there?");
  const said = page.getByTestId("message-list").getByText("Are you there?");
  await said.waitFor();
  const menu = page.getByRole("dialog", { name: "Message menu" });
  // One point near each corner, 4 away from two edges of a window of 900 by 700.
  for (const [clientX, clientY] of [
    [4, 4],
    [896, 4],
    [4, 696],
    [896, 696],
  ] as const) {
    // The event is made by hand because the message doesn't lie at these points, while the menu
    // has to go by the event's coordinates.
    await said.evaluate(
      (text, at) => text.dispatchEvent(new MouseEvent("contextmenu", { bubbles: true, ...at })),
      { clientX, clientY },
    );
    await menu.waitFor();
    // A missing box becomes all zeros, and fails the next check because an `x` of 0 is less than
    // 8.
    const { x = 0, y = 0, width = 0, height = 0 } = (await menu.boundingBox()) ?? {};
    expect([x, y, 900 - x - width, 700 - y - height].every((free) => free >= 8)).toBe(true);
    // The left or the right edge has to be within 8 of the pointer. With the pointer at 4, a menu
    // that starts at 8 is 4 away.
    expect([clientX - x, x + width - clientX].some((away) => Math.abs(away) <= 8)).toBe(true);
    expect(width).toBeLessThan(400);
    await page.keyboard.press("ArrowDown");
    await menu.locator("button:focus").waitFor();
    await page.keyboard.press("Escape");
    await gone(menu);
  }
  await said.click({ button: "right" });
  await menu.waitFor();
  const text = await said.boundingBox();
  const lies = await menu.boundingBox();
  if (!text || !lies) throw new Error("not in sight");
  // Two boxes are clear of each other once they are apart in one direction, so either of these is
  // enough.
  const isBeside = text.x + text.width <= lies.x || lies.x + lies.width <= text.x;
  const isAboveOrBelow = text.y + text.height <= lies.y || lies.y + lies.height <= text.y;
  expect(isBeside || isAboveOrBelow, "the message can be read").toBe(true);
  await page.setViewportSize({ width: 390, height: 700 });
  // The menu is still open while the window narrows. It leaves the pointer and becomes a sheet 16
  // from the left edge.
  await expect.poll(async () => (await menu.boundingBox())?.x).toBe(16);
});

test("a menu lies beside a long message, as high as the pointer", { timeout: 120_000 }, async () => {
  const { friend, page } = await inChat({ width: 900, height: 700 });
  await page.emulateMedia({ reducedMotion: "reduce" });
  // Repeated 80 times, the sentence makes a message large enough to lie under the click at 600,
  // 540.
  friend.say("There is much to tell. ".repeat(80));
  const said = page.getByTestId("message-list").getByText("There is much to tell.");
  await said.waitFor({ timeout: 30_000 });
  await page.mouse.click(600, 540, { button: "right" });
  const menu = page.getByRole("dialog", { name: "Message menu" });
  await menu.waitFor({ timeout: 30_000 });
  const text = await said.boundingBox();
  const lies = await menu.boundingBox();
  if (!text || !lies) throw new Error("not in sight");
  expect(lies.x + lies.width).toBeLessThan(text.x);
  // The lower edge has to reach below the pointer's height of 540, so the menu can't have moved up
  // above it.
  expect(lies.y + lies.height).toBeGreaterThan(540);
});
