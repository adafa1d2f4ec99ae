/*
 * Drives the public side in a real page and checks that tabs keep their state and that quick
 * clicks don't open things twice. Actions go through the page as a user would do them, while
 * inWindow reads or changes the app state behind it. The steps within a test build on each other:
 * a scroll position or an open thread from one step is what a later one checks.
 */
import { expect, test, vi } from "vitest";
import { inWindow } from "#test/at-home.ts";
import { atZidure } from "#test/zidure/zidure-window.ts";

vi.setConfig({ testTimeout: 180_000 });

test("each tab keeps its pages and its place, in a wide window and in a narrow one, and the lock takes them all", async () => {
  const { page, friend } = await atZidure({ size: { width: 1300, height: 700 } });
  const { posting, posts, profile } = friend.app.zidure;
  const bea = profile.myVoice?.id ?? "";
  // Twelve clips make the feed long enough to scroll by 500 in a window 700 high. postPublic gives
  // undefined when it has worked, so a refusal fails here and not later at a missing text.
  for (let n = 1; n <= 12; n++)
    expect(await posting.postPublic(bea, `Tide ${n}`, { form: "clip" })).toBeUndefined();
  const feed = page.getByTestId("v4-desk-tab-0").locator("[data-scrolls]").first();
  const place = () => feed.evaluate(({ scrollTop }) => scrollTop);
  await page.getByTestId("v4-refresh").first().click();
  await page.getByText("Tide 12").waitFor();

  // The wheel turns beside the column, and scrolls it.
  await page.mouse.move(1250, 400);
  await page.mouse.wheel(0, 500);
  await expect.poll(place).toBe(500);
  // If the clip weren't found, the id below would end in "undefined" and the click would wait
  // until it times out.
  const [read] = posts.of(bea).filter(({ body }) => body === "Tide 6");
  await page.getByTestId(`v4-comment-${read?.id}`).click();
  const thread = page.getByTestId("thread-page-title");
  await thread.waitFor();

  await page.getByTestId("v4-rail-2").click();
  await page.getByTestId("v4-search").fill("driftwood");
  await page.getByTestId("v4-rail-0").click();
  await thread.waitFor();
  // At 400 wide the phone layout takes over from the desk. The thread has to be there in both, so
  // the change of layout may not drop the pages of a tab.
  await page.setViewportSize({ width: 400, height: 700 });
  await page.getByTestId("v4-phone").waitFor();
  await thread.waitFor();
  await page.screenshot({ path: "test-results/zidure-phone.png" });
  await page.setViewportSize({ width: 1300, height: 700 });
  await page.getByTestId("v4-desk").waitFor();
  await page.screenshot({ path: "test-results/zidure-desk.png" });

  // Escape closes what lies in this tab, and nothing in another.
  await page.getByTestId("v4-rail-1").click();
  await page.keyboard.press("Escape");
  await page.getByTestId("v4-rail-0").click();
  await thread.waitFor();
  await page.keyboard.press("Escape");
  await thread.waitFor({ state: "detached" });
  // The feed is still where the wheel left it, after a thread, two other tabs and two changes of
  // size. The search text typed in tab 2 has outlived the same steps.
  await expect.poll(place).toBe(500);
  expect(await inWindow(page, ({ zidure }) => zidure.search.query)).toBe("driftwood");

  // The tab that the user is in leads back to its beginning.
  await page.getByTestId(`v4-comment-${read?.id}`).click();
  await thread.waitFor();
  await page.getByTestId("v4-rail-0").click();
  await thread.waitFor({ state: "detached" });
  await expect.poll(place).toBe(0);

  // A thread is opened again so that the lock has a page to take away.
  await page.getByTestId(`v4-comment-${posts.of(bea).at(-1)?.id}`).click();
  await thread.waitFor();
  await inWindow(page, async ({ appLock }) => {
    await appLock.setAppPin("482917");
    await appLock.setAppLockEnabled(true);
    await appLock.lockNow();
  });
  await thread.waitFor({ state: "detached" });
  await expect.poll(() => page.locator("body").innerText()).not.toContain("Tide");
  // The screen alone could merely be covered, so the state is asked as well: the search text and
  // the rows of the feed must be gone from it.
  const kept = await inWindow(page, ({ zidure }) => [
    zidure.search.query,
    zidure.home.feed("clip").rows.length,
  ]);
  expect(kept).toEqual(["", 0]);
});

test("a large zoom leaves a post that is being written in a community before the user, and Clips once it is closed", async () => {
  const { page } = await atZidure({ handle: "ana", size: { width: 1366, height: 768 } });
  const look = {
    title: "Sea people",
    blurb: "",
    rules: "",
    adult: false,
    handle: "sea_people",
    hidden: true,
  };
  // The look is handed over as an argument, because a function that runs in the page can't see the
  // variables of the test.
  await inWindow(
    page,
    async ({ zidure }, look) => {
      await zidure.communities.settings.createCommunity({ ...look, topics: ["nature"], prices: {} });
    },
    look,
  );
  await page.getByTestId("v4-rail-5").click();
  await page.getByText("Sea people").click();
  await page.getByRole("button", { name: "New post" }).click();
  const title = page.getByRole("textbox").first();
  await title.fill("Half a thought");
  // This is the first window at a zoom of about 300%: 1366 / 3 is about 455, and 768 / 3 is 256.
  // That is narrow enough for the phone layout.
  await page.setViewportSize({ width: 455, height: 256 });
  await page.getByTestId("v4-phone").waitFor();
  await expect.poll(() => title.inputValue()).toBe("Half a thought");
  await inWindow(page, ({ pages }) => void pages.closeAll());
  // The entry must also carry aria-current, so it isn't enough that tab 0 exists: it has to be the
  // open one, though the post was begun from tab 5.
  await page.getByTestId("v4-tab-0").and(page.locator("[aria-current]")).waitFor();
});

test("of two quick clicks, the second opens nothing once more", async () => {
  const { friend, page } = await atZidure({ handle: "ana", size: { width: 1400, height: 900 } });
  const { posting, profile } = friend.app.zidure;
  expect(await posting.postPublic(profile.myVoiceId ?? "", "# The harbour", { form: "chapter" })).toBe(
    undefined,
  );
  // Counts the pages that are open, since a second thread on top of the first would look the same
  // on the screen.
  const opened = () => inWindow(page, ({ pages }) => pages.depth);
  await page.getByTestId("v4-rail-1").click();
  await page.getByRole("button", { name: "The harbour" }).dblclick();
  await page.getByTestId("thread-page-title").waitFor();
  expect(await opened()).toBe(1);
  await page.getByTestId("v4-rail-4").click();
  await page.getByTestId("v4-card-delete").dblclick();
  await page.getByRole("button", { name: "Delete", exact: true }).waitFor();
  expect(await opened()).toBe(1);
});
