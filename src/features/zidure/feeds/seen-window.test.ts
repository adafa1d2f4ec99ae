/*
 * Checks in a real window when a post counts as seen, and how new posts reach a user who has read
 * everything. Posts come from a friend's app, while the window's own state is read and changed
 * through inWindow. Both tests depend on which tab is in front, since being drawn is not enough
 * for a post to be seen.
 */
import type { Locator } from "playwright-core";
import { expect, test, vi } from "vitest";
import { inWindow } from "#test/at-home.ts";
import { atZidure } from "#test/zidure/zidure-window.ts";

vi.setConfig({ testTimeout: 180_000 });

test("only posts that were before the user's eyes for a while are gone with the next refresh", async () => {
  const { page, friend } = await atZidure();
  const { posting, profile } = friend.app.zidure;
  await inWindow(page, ({ home }) => home.show(0));
  // Far more than come before the user's eyes at once, so that most must stay unseen.
  for (let n = 1; n <= 30; n++)
    expect(
      await posting.postPublic(profile.myVoice?.id ?? "", `Tide ${n}`, { form: "clip" }),
    ).toBeUndefined();

  // Seen posts keep their rows until the next reload, so they can still be listed here by their
  // text.
  const seen = () =>
    inWindow(page, ({ zidure: { home, v4 } }) =>
      home
        .feed("clip")
        .rows.flatMap((item) =>
          "post" in item && v4.isSeen(item.echo.id, item.post.id) ? item.post.body : [],
        ),
    );
  // They are drawn, but the chats are in front.
  await inWindow(page, ({ zidure }) => zidure.home.feed("clip").reload());
  // Without this wait the check below would pass merely because nothing had been drawn yet.
  await expect.poll(() => page.getByTestId(/^v4p-/).count(), { timeout: 60_000 }).toBeGreaterThan(3);
  await inWindow(page, ({ clock }) => clock.sleep(1500));
  expect(await seen()).toEqual([]);

  await inWindow(page, ({ home }) => home.show(2));
  // The length is checked first because every holds for an empty list, and the wait would end
  // before any post was there.
  await page.waitForFunction(() => {
    const { home, v4 } = window.velmura?.app.zidure ?? {};
    const before = home?.feed("clip").rows.slice(0, 3) ?? [];
    return (
      before.length === 3 && before.every((item) => "post" in item && v4?.isSeen(item.echo.id, item.post.id))
    );
  });
  // Leaves the feed before counting, so that no further post becomes seen between the count and
  // the reload.
  await page.getByTestId("v4-tab-3").click();
  await page.getByTestId("notif-empty").waitFor();
  const gone = await seen();
  expect(gone.length).toBeLessThan(10);
  const left = await inWindow(page, async ({ zidure }) => {
    await zidure.home.feed("clip").reload();
    return zidure.home.feed("clip").rows.flatMap((item) => ("post" in item ? item.post.body : []));
  });
  // Together they must be the thirty posts, each once: with 4 gone, exactly the other 26 are left.
  // Both sides are sorted as text, where "Tide 10" comes before "Tide 2".
  expect([...gone, ...left].sort()).toEqual(Array.from({ length: 30 }, (_, n) => `Tide ${n + 1}`).sort());
});

test("whoever had read everything finds what those whom they follow have posted since, without a refresh", async () => {
  const { page, friend } = await atZidure();
  const { posting, profile } = friend.app.zidure;
  // Posts as the friend, then has the window fetch whom it follows. Forced, because an unforced
  // refresh within a minute of the last does nothing.
  const post = async (text: string, form: "chapter" | "clip" = "clip") => {
    const refusal = await posting.postPublic(profile.myVoice?.id ?? "", text, { form });
    expect(refusal).toBeUndefined();
    // As the timer does.
    await inWindow(page, ({ zidure }) => zidure.refreshes.refreshAttunedPublic({ force: true }));
  };
  // Sets the marks directly instead of waiting for each post to be looked at. The rows stay, as
  // nothing is reloaded.
  const seeAll = () =>
    inWindow(page, ({ zidure: { home, v4 } }) => {
      for (const item of home.feed("clip").rows) if ("post" in item) v4.markSeen(item.echo.id, item.post.id);
    });
  await inWindow(page, async ({ zidure: { follows, profile } }) => {
    const { voice } = await profile.voiceByHandle("bea");
    if (voice) await follows.attunePublic(voice);
  });
  await page.getByText("You're all caught up").waitFor();
  await post("The ducks are back");
  await page.getByText("The ducks are back").waitFor();

  await seeAll();
  await page.getByTestId("v4-tab-3").click();
  await page.getByTestId("notif-empty").waitFor();
  await inWindow(page, ({ home }) => home.show(0));
  await post("And the geese");
  const dot = page.getByTestId("home-tab-2").getByTestId("tab-dot-2");
  // The dot leads to the new post. The older one, though seen, must still stand there, which shows
  // that no reload took place.
  await dot.click();
  await page.getByText("And the geese").waitFor();
  await page.getByText("The ducks are back").waitFor();
  // Goes back to the chats and waits for the dot to vanish, so that the next dot can only come
  // from the next post. The dot is passed in because the wide window has its own in the rail.
  const leave = async (dot: Locator) => {
    await inWindow(page, ({ home }) => home.show(0));
    await dot.waitFor({ state: "detached" });
    // Until the window has drawn that, it takes what comes for seen.
    await inWindow(page, ({ clock }) => clock.sleep(500));
  };
  await leave(dot);

  // Above what the user has yet to read.
  await post("And a swan");
  await dot.click();
  await page.getByText("And a swan").waitFor();
  await leave(dot);

  // There, Chapters stand on shelves.
  await page.setViewportSize({ width: 1280, height: 800 });
  const inRail = page.getByTestId("home-rail").getByTestId("tab-dot-2");
  // The second title comes after the user has left again, so a shelf that already holds something
  // must take in a new chapter too.
  for (const title of ["On geese", "On ducks"]) {
    await post(`# ${title}`, "chapter");
    await inRail.click();
    await page.getByTestId("v4-shelf-read").getByText(title).waitFor();
    await leave(inRail);
  }
});
