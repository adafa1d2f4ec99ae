/*
 * Drives the profile and Varo sheets in a real page, with a second app as the friend and a relay
 * whose store the test can write to. The long test goes from a chat link to an author's sheet,
 * then to a Varo whose age and conductor are written straight into that store. The table at the
 * end checks ageOf on its own, without a page.
 */
import { expect, test, vi } from "vitest";
import { accessibilityFaults } from "#test/accessibility.ts";
import { inChat, inWindow } from "#test/at-home.ts";
import { gone } from "#test/window.ts";
import { granted } from "#test/zidure/communities.ts";
import { publicSideOf } from "#test/zidure/zidure-window.ts";
import { ageOf } from "./varo-facts.ts";

vi.setConfig({ testTimeout: 240_000 });

test("from a chat, a post leads to its author, and a Varo says what it is and lets whoever runs it change that", async () => {
  const { friend, page, relay } = await inChat({ width: 390, height: 800 });
  await publicSideOf(friend.app, "bea");
  const { posting, posts, profile } = friend.app.zidure;
  // The friend's public voice is also the Varo posted in here, so one id serves the link and the
  // author's button.
  const home = profile.myVoice?.id ?? "";
  // Has to come before the link is built, since the link takes its post id from the friend's first
  // post.
  granted(await posting.postPublic(home, "High tide at six", { form: "clip" }));
  // The consent is given in the page's own app, apart from the friend's, before the link is opened
  // there.
  await inWindow(page, ({ zidure }) => zidure.access.acceptEchoConsent());
  const link = `https://${friend.app.program.build.hosts.web}/p?e=${home}&p=${posts.of(home)[0]?.id}`;
  friend.say(link);
  await page.getByRole("link").last().click();
  await page.getByTestId(`voice-author-${home}`).click();
  const sheet = page.getByTestId("voice-profile");
  await sheet.getByText("High tide at six").waitFor();
  expect(await accessibilityFaults(page, "[data-testid=voice-profile]")).toEqual([]);
  await sheet.getByTestId("voice-follow").click();
  await sheet.getByTestId("voice-following").waitFor();
  await sheet.getByTestId("voice-view-pictures").click();
  await sheet.getByTestId("picture-grid-empty").waitFor();
  // Unfollowing asks first, so the Follow button returns only after the confirmation below.
  await sheet.getByTestId("voice-unfollow").click();
  await page.getByText(/^Unfollow .+\?$/).waitFor();
  await page.getByRole("button", { name: "Unfollow", exact: true }).last().click();
  await sheet.getByTestId("voice-follow").waitFor();
  await page.keyboard.press("Escape");
  await gone(sheet);

  const id = "echo-of-an-older-kind1";
  // The page's own key for this id. Stored as the conductor, it makes the user the one who runs
  // the Varo, and so the topics can be changed further down.
  const mark = await inWindow(page, ({ zidure }, id) => zidure.keys.in(id)?.pub ?? "", id);
  // Writing the row directly allows a start 400 days back, which the sheet should tell as "1 y
  // ago".
  relay.zidure.store.run(
    `INSERT INTO echoes (id, kind, handle, title, blurb, conductor, created)
      VALUES (?, 'echo', 'tides', 'Tides', 'When the sea comes', ?, ?)`,
    id,
    mark,
    Date.now() - 400 * 86_400_000,
  );
  // The page must know the Varo before its sheet can show it, so it is followed first. A refusal
  // is thrown, which stops the test at the cause instead of at a later wait.
  await inWindow(
    page,
    async ({ pages, zidure }, id) => {
      const echo = await zidure.access.echoApi.show(id);
      const refusal = echo && (await zidure.follows.attunePublic(echo));
      if (refusal) throw new Error(refusal);
      const here = {
        app: window.velmura?.app,
        layer: pages.stack.at(-1)?.layer ?? "main",
      };
      // Not awaited, so the callback ends without waiting on the sheet, and the steps below can
      // use it.
      void zidure.ways.showEcho(here as never, { echo: id });
    },
    id,
  );
  const varo = page.getByTestId("varo-sheet");
  await varo.getByText("1 y ago").waitFor();
  expect(await accessibilityFaults(page, "[data-testid=varo-sheet]")).toEqual([]);
  await varo.getByTestId("varo-topics").click();
  await page.getByTestId("varo-topic-nature").click();
  await page.getByTestId("varo-topics-save").click();
  await page.getByText("Topics set").waitFor();
  await varo.getByText("Universe, Animals & Nature").waitFor();
  await varo.getByTestId("echo-my-mark").click();
  await page.getByTestId("pn-mark").click();
  await page.getByTestId("pack-search").fill("sea");
  await page.getByTestId("pack-anchor").click();
  await page.getByText("Mark set").waitFor();
});

const hour = 3_600_000;
// The expected values follow from rounding down: 59 days hold one whole month of 30 days, and 23
// hours stay below a day. The negative row is a moment still to come, which must not be told as a
// negative age.
test.each([
  [400 * 24 * hour, ["{0} y ago", 1]],
  [59 * 24 * hour, ["{0} mo ago", 1]],
  [23 * hour, ["{0} h ago", 23]],
  [-hour, "just now"],
])("%i ms ago is told", (ago, told) => expect(ageOf(1e12 - ago, 1e12)).toEqual(told));
