/*
 * Drives a real page in a browser and checks that what others post comes up on pages already open.
 * A second user, the friend, acts through app objects outside the page, while `inWindow` runs code
 * against the state inside it. The relay can hold requests back or answer them with an error,
 * which gives the tests control over when a fetch ends and how. `hurry` has to run before the page
 * under test is opened, since a running timer keeps the delay it began with.
 */
import type { Page } from "playwright-core";
import { expect, test, vi } from "vitest";
import { atHome, inWindow } from "#test/at-home.ts";
import { gone, setInFront } from "#test/window.ts";
import { communityOf, granted } from "#test/zidure/communities.ts";
import { atZidure, toPublicSide } from "#test/zidure/zidure-window.ts";

// Three minutes for each test, since they wait in real time, some steps for whole seconds.
vi.setConfig({ testTimeout: 180_000 });

/** From now on, what would happen after half a minute happens after half a second. */
function hurry(page: Page): Promise<void> {
  // Only a delay of exactly 30,000 ms, as long as the pause in `useFresh`, becomes 500. Each other
  // delay passes unchanged.
  return inWindow(page, ({ clock }) => {
    // The former method is kept, bound to its clock: called bare it would lose its `this`, and
    // calling `clock.after` in the replacement would recurse without end.
    const after = clock.after.bind(clock);
    clock.after = (ms, run) => after(ms === 30_000 ? 500 : ms, run);
  });
}

test("whoever answers a post types at once, sees their reply, and then those of others as they come", async () => {
  const { friend, page, relay } = await atZidure({ handle: "ana", size: { width: 390, height: 800 } });
  const { posting, posts, profile } = friend.app.zidure;
  const home = profile.myVoice?.id ?? "";
  const text = Array.from({ length: 60 }, (_, at) => `Paragraph ${at} is about the sea.`).join("\n\n");
  granted(await posting.postPublic(home, text, { title: "The sea", form: "chapter" }));
  const post = posts.of(home)[0]?.id ?? "";
  // Gives the id of the new reply, taking the last post of the home to be the one just written.
  const answer = async (text: string, parent = post) => {
    granted(await posting.postPublic(home, text, { parent }));
    return posts.of(home).at(-1)?.id ?? "";
  };
  const first = await answer("The first");
  await hurry(page);
  await page.getByTestId("v4-tab-1").click();

  // The service takes its time.
  const path = `/api/echo/${home}/posts`;
  // Until `release` is called, the thread has no answer from the service, so the focus and the
  // typing below are tested while it is still loading.
  const release = relay.test.holdRequests(path);
  await page.getByTestId(`v4-comment-${post}`).click();
  const field = page.getByTestId("thread-field");
  await expect.poll(() => field.evaluate((one) => one === document.activeElement)).toBe(true);
  await page.keyboard.type("So is mine");
  await page.keyboard.press("Enter");
  release();
  const title = page.getByTestId("thread-page-title");
  await title.getByText("1 reply").waitFor();
  // The first Enter came before the thread was there. The one reply counted is the friend's, and
  // the text still stands in the field, so nothing was sent or lost. The second Enter sends it,
  // which makes two.
  expect(await field.inputValue()).toBe("So is mine");
  await page.keyboard.press("Enter");
  await title.getByText("2 replies").waitFor();
  const list = page.getByTestId("thread-page-list");
  const mine = list.getByText("So is mine");
  // Without a box this is NaN, which fails both comparisons below, so a reply that isn't drawn
  // can't pass as one in sight.
  const placeOf = async () => (await mine.boundingBox())?.y ?? Number.NaN;
  const foot = (await field.boundingBox())?.y ?? 0;
  await expect.poll(placeOf).toBeLessThan(foot);
  expect(await placeOf()).toBeGreaterThan(0);

  // What comes further up moves nothing.
  for (let at = 0; at < 12; at++) await answer(`Later ${at}`);
  // Two replies from before and the twelve later ones.
  await title.getByText("14 replies").waitFor();
  // With the user's own reply at the upper edge, anything put in above it would push it down
  // unless the list makes up for it.
  await mine.evaluate((one) => one.closest("li")?.scrollIntoView({ block: "start" }));
  const before = await placeOf();
  await answer("To the first", first);
  await title.getByText("15 replies").waitFor();
  // With 0 digits, less than half a pixel of difference is allowed.
  await expect.poll(placeOf).toBeCloseTo(before, 0);

  // Behind another window nobody asks, and nobody is told that the line was gone.
  await setInFront(page, false);
  await answer("Unseen");
  // Forgets earlier requests and then watches for two seconds, four times the shortened pause, so
  // a page that still asks regularly would be noticed.
  const isAskedFor = async () => {
    relay.test.asked.delete(path);
    await page.waitForTimeout(2000);
    return relay.test.asked.has(path);
  };
  // The home refreshes what the user follows once, a while after it was opened.
  await expect.poll(isAskedFor).toBe(false);
  // Only the first request after the return fails. The next one brings the sixteenth reply, and by
  // then a message about the failure would have had its chance to appear.
  relay.test.answer(`GET ${path}`, 502, {}, { times: 1 });
  await setInFront(page, true);
  await expect.poll(() => relay.test.asked.has(path)).toBe(true);
  await title.getByText("16 replies").waitFor();
  expect(await page.getByText("Could not").count()).toBe(0);

  await page.keyboard.press("Escape");
  // Opened by its text and not by its comment button, the thread must leave the field without
  // focus.
  await page.getByTestId(`v4p-${home}-${post}`).getByText("Paragraph 0").click();
  await field.waitFor();
  expect(await field.evaluate((one) => one === document.activeElement)).toBe(false);

  // The lock comes while the service is being asked.
  const late = relay.test.holdRequests(path);
  // Forgetting the earlier requests makes sure that the one awaited next was made after the hold
  // began, and so is still open when the lock comes.
  relay.test.asked.delete(path);
  await expect.poll(() => relay.test.asked.has(path)).toBe(true);
  const told = await inWindow(page, async ({ appLock, clock, snacks }) => {
    await appLock.setAppPin("482917");
    await appLock.setAppLockEnabled(true);
    await appLock.lockNow();
    // Leaves a second for a message to appear. `told` stays undefined if none is shown.
    await clock.sleep(1000);
    return snacks.shown?.message;
  });
  late();
  expect(told).toBeUndefined();
});

test("the tabs of a wide window show what has come, and what the user has written", async () => {
  const { friend, page } = await atZidure({ handle: "ana", size: { width: 1280, height: 800 } });
  const bea = friend.app.zidure;
  const own = await inWindow(page, async ({ zidure: { posting, posts, profile } }) => {
    const home = profile.myVoice?.id ?? "";
    await posting.postPublic(home, "A post of mine", { form: "clip" });
    return { home, id: posts.of(home)[0]?.id ?? "" };
  });
  const answer = (text: string) => bea.posting.postPublic(own.home, text, { parent: own.id });
  await page.getByTestId("v4-rail-3").click();
  await page.getByText("Nothing new").waitFor();
  // Nobody is told outside the window of what stands in it.
  granted(await answer("The first"));
  // `hurry` isn't in force yet, so the test asks for the refresh itself and doesn't wait out the
  // half minute.
  await inWindow(page, ({ zidure }) => zidure.refreshes.refreshHome());
  await page.getByText("The first").waitFor();
  const told = await page.evaluate(() => Array.from(window.shownNotices.values(), ({ title }) => title));
  expect(told).not.toContain("@ana");
  await hurry(page);
  granted(await answer("An answer"));
  // The timer that was begun before still has its half minute.
  await page.getByTestId("v4-rail-0").click();
  await page.getByTestId("v4-rail-3").click();
  await page.getByText("An answer").waitFor();
  // Nobody leaves the page before this answer, so it has to turn up while the page stays open.
  granted(await answer("And another"));
  await page.getByText("And another").waitFor();

  const flash = await inWindow(
    page,
    async ({ zidure: { flashes, posting, posts } }, home) => {
      await posting.postPublic(home, "At the sea", { flash: true });
      await flashes.reloadFlashes();
      // The home holds several posts by now, so the flash is found by its text.
      return posts.of(home).find(({ body }) => body === "At the sea")?.id ?? "";
    },
    own.home,
  );
  await page.getByTestId("v4-rail-0").click();
  await page.getByTestId("v4-flash-mine").click();
  await page.getByTestId("v4-flash-flashbacks").click();
  await page.getByTestId(`v4-flashback-${flash}`).click();
  await page.getByTestId("v4-flash-tab-replies").click();
  await page.getByText("No replies yet").waitFor();
  granted(await bea.posting.postPublic(own.home, "Which one?", { parent: flash }));
  await page.getByText("Which one?").waitFor();
  // Closes one by one what the clicks on the flash, the flashbacks and the single flashback have
  // opened.
  for (let pages = 0; pages < 3; pages++) await page.keyboard.press("Escape");

  await page.getByTestId("v4-rail-2").click();
  const search = page.getByTestId("v4-search");
  await expect.poll(() => search.evaluate((one) => one === document.activeElement)).toBe(true);

  const { invites, posting, reading, staff } = bea.communities;
  const id = await communityOf(friend);
  await inWindow(
    page,
    async ({ zidure: { communities } }, invite = "") => {
      const { info } = await communities.joining.byInvite(invite);
      // Without `info` nobody joins, and the test fails only later, when the community's posts
      // don't appear.
      if (info) await communities.joining.join(info, { invite });
    },
    invites.linkOf(id),
  );
  // The friend's side is fetched anew before its requests are read. The loop then approves each of
  // them, and does nothing if there are none.
  granted(await reading.refreshCommunity(id, { anew: true }));
  for (const { box, member } of staff.requestsOf(id)) granted(await staff.decide(id, member, "approve", box));
  const post = async (text: string, options = {}) =>
    granted(await posting.postToCommunity(id, text, options));
  await post("Low tide");
  await page.getByTestId("v4-rail-5").click();
  await page.getByText("Low tide").waitFor();
  await page.getByTestId("v4-rail-1").click();
  await page.getByTestId("v4-shelf-read-none").waitFor();
  // Written while another tab is in front, so the post must be there on the way back.
  await post("High tide");
  await page.getByTestId("v4-rail-5").click();
  await page.getByText("High tide").waitFor();
  // The last post in the friend's list is "High tide", whose id names the comment button in the
  // window.
  const parent = bea.communities.memberships.mine.get(id)?.posts.at(-1)?.id ?? "";
  await page.getByTestId(`v4-ccomment-${parent}`).click();
  await page.getByText("No comments yet").waitFor();
  await post("Springs", { parent });
  await page.getByText("Springs").waitFor();

  await page.getByTestId("v4-rail-1").click();
  await page.getByTestId("v4-rail-create").click();
  await page.getByTestId("v4-post-body").fill("A Chapter of mine");
  await page.getByTestId("v4-post-send").click();
  const shelf = page.getByTestId("v4-shelf-read");
  await shelf.getByText("A Chapter of mine").waitFor();
  // Removes the chapter through the app's state, not by a click, so the shelf has to follow the
  // change by itself.
  await inWindow(
    page,
    async ({ zidure: { moderation, posts } }, home) => {
      const chapter = posts.of(home).find(({ body }) => body === "A Chapter of mine");
      if (chapter) await moderation.removeOwnPublic(home, chapter);
    },
    own.home,
  );
  await gone(shelf.getByText("A Chapter of mine"));
});

test("as long as nobody can tell whether the user has a profile, nobody says that nothing is new there", async () => {
  const { page, relay } = await atHome({ width: 390, height: 800 });
  const id = await inWindow(page, ({ zidure }) => zidure.keys.voice?.id);
  // Set before the public side is opened, so that the profile can't be loaded beforehand.
  relay.test.answer(`/api/echo/${id}`, 502);
  await toPublicSide(page);
  await inWindow(page, ({ home, zidure }) => {
    home.show(2);
    zidure.front.select(3);
  });
  // The title that `Waiting` shows once it is no longer busy, in place of "Nothing new".
  await page.getByText("Could not load").waitFor();
});
