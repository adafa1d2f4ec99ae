/*
 * Opens a post from the clips feed and turns through the full pages by keys and wheel, against the
 * order that the feed had at the start. On the way it checks that resizing keeps the page, that
 * quick keys each count, that Enter acts only on the page in front, and that a hidden feed ignores
 * the arrow keys.
 */
import { expect, test, vi } from "vitest";
import { accessibilityFaults } from "#test/accessibility.ts";
import { inWindow } from "#test/at-home.ts";
import { gone } from "#test/window.ts";
import { atZidure } from "#test/zidure/zidure-window.ts";

vi.setConfig({ testTimeout: 180_000 });

test("a tapped post fills the page, and the others of the feed follow it, also after a long one", async () => {
  const { friend, page } = await atZidure();
  const { posting, profile } = friend.app.zidure;
  const words = ["One", "Two", "line\n\n".repeat(30), "Four"];
  for (const text of words)
    expect(await posting.postPublic(profile.myVoiceId ?? "", text, { form: "clip" })).toBeUndefined();
  // Only once: the next load would leave out what the user has read by then.
  const order = await inWindow(page, async ({ zidure }) => {
    const feed = zidure.home.feed("clip");
    await feed.reload();
    // Four letters tell all of them apart: the long one becomes "line".
    return feed.rows.map((item) => ("post" in item ? item.post.body.slice(0, 4) : ""));
  });
  expect(order).toHaveLength(words.length);
  await page
    .getByText(order[1] ?? "", { exact: true })
    .first()
    .click();
  const pages = page.getByTestId("v4-clips-full-pages");
  const inFront = () =>
    pages.evaluate(({ children, clientHeight, scrollTop }) => {
      // Whole only when a page rests exactly in place: at a height of 700, 1400 gives page 2,
      // while 1050 gives 1.5 and so undefined, and the poll tries again.
      const at = scrollTop / clientHeight;
      return Number.isInteger(at) ? children[at]?.textContent : undefined;
    });
  await expect.poll(inFront).toContain(order[1]);
  // The long one, which comes second, is scrolled to its end first.
  const pressUntil = (key: string, words = "") =>
    expect
      .poll(async () => {
        // No key is pressed while a page is still moving, so that none is turned too far.
        const now = await inFront();
        if (now && !now.includes(words)) await page.keyboard.press(key);
        return now;
      })
      .toContain(words);
  await pressUntil("ArrowDown", order[2]);
  await page.setViewportSize({ width: 390, height: 700 });
  await expect.poll(inFront).toContain(order[2]);
  expect(await accessibilityFaults(page)).toEqual([]);
  await pressUntil("ArrowDown", order[3]);
  // The second key comes while the first page is still on its way.
  for (let time = 0; time < 2; time++) await page.keyboard.press("ArrowUp");
  await expect.poll(inFront).toContain(order[1]);
  await pressUntil("ArrowUp", order[0]);

  // What was pressed on one page isn't pressed again on the next.
  const like = pages.getByTestId(/^v4-like-/).first();
  await like.focus();
  await page.keyboard.press("Enter");
  // The Enter after this turn must not take back the like of the page before, which is checked
  // further down.
  await pressUntil("ArrowDown", order[1]);
  await page.keyboard.press("Enter");
  const next = pages.getByTestId(/^v4-like-/).nth(1);
  // The focus is on the second page when the wheel brings back the first, so the next Enter must
  // not like the post that has gone.
  await next.focus();
  await pages.hover();
  await page.mouse.wheel(0, -100);
  await expect.poll(inFront).toContain(order[0]);
  await page.keyboard.press("Enter");
  expect(await like.getAttribute("aria-pressed")).toBe("true");
  await inWindow(page, ({ home }) => home.show(0));
  await pages.waitFor({ state: "hidden" });
  await page.keyboard.press("ArrowDown");
  await inWindow(page, ({ home }) => home.show(2));
  await expect.poll(inFront).toContain(order[0]);
  expect(await next.getAttribute("aria-pressed")).not.toBe("true");
  await page.getByTestId("v4-full-back").first().click();
  await gone(pages);
});
