/*
 * Walks through the long list and the long grid by keyboard alone, in a real page. After each key
 * it waits until the item with the cursor is wholly in sight and has the expected position. Along
 * the way it checks that rows meet without gaps and that only a few items are in the document.
 */
import { expect, test } from "vitest";
import { openWindow } from "#test/window.ts";

test("the keys reach every row and tile, though few are drawn and their heights differ", {
  timeout: 120_000,
}, async () => {
  const { page } = await openWindow("/kit?only=lists/");
  /** What has the cursor, once all of it can be seen. */
  const seen = () =>
    page.evaluate(() => {
      const item = document.activeElement as HTMLElement;
      const [own, around] = [item, item.closest("[data-scrolls]")].map((one) => one?.getBoundingClientRect());
      // A pixel of tolerance at both ends allows for fractions in the layout.
      const whole = own && around && own.top >= around.top - 1 && own.bottom <= around.bottom + 1;
      // Gives a string such as "9999", or something falsy while the item is still partly out of
      // sight, so the poll goes on.
      return whole && item.closest("li")?.ariaPosInSet;
    });
  const press = async (key: string, position: number) => {
    await page.keyboard.press(key);
    await expect.poll(seen, { message: key, timeout: 20_000 }).toBe(String(position));
  };

  const rows = page.getByRole("list", { name: "Rows", exact: true }).getByRole("listitem");
  await rows.first().getByRole("button").focus();
  await press("End", 10_000);
  await press("ArrowUp", 9999);
  // The widest gap or overlap between neighbours. `slice(1)` shifts the indexes by one, so `above`
  // is that of the row before: the second box is compared with `boxes[0]`.
  const gaps = () =>
    rows.evaluateAll((all) => {
      const boxes = all.map((row) => row.getBoundingClientRect());
      return Math.max(...boxes.slice(1).map(({ top }, above) => Math.abs(top - (boxes[above]?.bottom ?? 0))));
    });
  // Polled because rows first stand where estimated heights put them, and move once they are
  // measured.
  await expect.poll(gaps, { timeout: 20_000 }).toBeLessThan(1);
  expect(await rows.count()).toBeLessThan(25);

  const tiles = page.getByRole("list", { name: "Tiles", exact: true }).getByRole("listitem");
  await press("Tab", 1);
  // Tiles at the very top form the first line, so their number is that of the columns. With 4 of
  // them, ArrowDown leads from tile 2 to tile 6.
  const columns = await tiles.evaluateAll((all) => all.filter((tile) => tile.style.top === "0px").length);
  await press("ArrowRight", 2);
  await press("ArrowDown", 2 + columns);
  await press("End", 10_000);
  expect(columns).toBeGreaterThan(1);
  expect(await tiles.count()).toBeLessThan(10 * columns);
});
