/*
 * Takes a narrow window into a hashtag's feed by two ways: a link in a post, followed from the
 * keyboard, and the search field. One voice writes the posts through a friend's app while the
 * window shows them. The steps build on each other in one page: the follow made on the first visit
 * proves on the second that both ways lead to the same feed, and the post added before the next
 * page is fetched puts the paging to the test.
 */
import { expect, test, vi } from "vitest";
import { accessibilityFaults } from "#test/accessibility.ts";
import { inWindow } from "#test/at-home.ts";
import { gone } from "#test/window.ts";
import { advertised, openAds } from "#test/zidure/ads.ts";
import { atZidure } from "#test/zidure/zidure-window.ts";

vi.setConfig({ testTimeout: 180_000 });

const soon = { timeout: 30_000 };

test("a hashtag in a post and in the search lead to one feed, whose pages show each post once while others post", async () => {
  const { friend, page, relay } = await atZidure({ size: { width: 390, height: 800 } });
  const { posting, posts, profile } = friend.app.zidure;
  const bea = profile.myVoice?.id ?? "";
  const post = (text: string) => posting.postPublic(bea, text, { form: "clip" });
  for (let n = 1; n <= 52; n++) expect(await post(`Cup ${n} #Café_1`)).toBeUndefined();
  const shared = `https://${friend.app.program.build.hosts.web}/p?h=bea`;
  await post(
    `[She](${shared}), @bea, knows #Café_1, not about [this](velmura-freq:%) or [that](velmura-post:../x)`,
  );
  await openAds(relay, "bea", 0);
  await advertised(relay, bea, posts.of(bea)[0]?.id ?? "");
  relay.zidure.store.run("UPDATE broadcasts SET kind = 'tag', ctx = 'café_1'");

  await page.getByRole("button", { name: "Refresh" }).first().click();
  const card = page.getByTestId(/^v4p-/).filter({ hasText: "not about" });
  await card.getByRole("link", { name: "this" }).click();
  await card.getByRole("link", { name: "that" }).click();
  await page.getByText("Only web links (http/https) can be opened.").waitFor();
  await card.getByRole("link", { name: "#Café_1" }).focus();
  await page.keyboard.press("Enter");
  const feed = page.getByTestId("frequency-list");
  await feed.getByText("Cup 52 ").waitFor();
  await page.getByTestId("broadcast-bread").waitFor();
  expect(await accessibilityFaults(page, "main")).toEqual([]);
  await page.getByTestId("frequency-attune").click();
  await page.getByRole("button", { name: "Followed on this device" }).waitFor();
  await page.keyboard.press("Escape");
  for (const name of ["@bea", "She"]) {
    await card.getByRole("link", { name }).click();
    await page.getByTestId("v4-visitor-handle").getByText("@bea").waitFor();
    await page.keyboard.press("Escape");
    await gone(page.getByTestId("v4-visitor-handle"));
  }

  await page.getByTestId("v4-tab-2").click();
  // The start fits the address of a post but the rest names none, so the text is neither opened
  // nor searched for as words.
  await page.getByTestId("v4-search").fill("velmura-post:../x");
  await page.keyboard.press("Enter");
  expect(await inWindow(page, ({ zidure }) => zidure.search.active)).toBe(false);
  await page.getByTestId("v4-search").fill("#");
  await page.keyboard.press("Enter");
  await page.getByText("That is not a hashtag.").waitFor();
  // Typed quicker than the window draws, and mended in the middle.
  await page.getByTestId("v4-search").fill("");
  // The caret must stay where it is put: these keys make ~CAFÉ_1, while a jump to the end after
  // the C would give ~CFÉ_1A.
  await page.keyboard.type("~FÉ_1");
  await page.keyboard.press("Home");
  await page.keyboard.press("ArrowRight");
  await page.keyboard.type("CA");
  await page.keyboard.press("Enter");
  await page.getByRole("button", { name: "Followed on this device" }).waitFor();
  await feed.getByText("Cup 52 ").waitFor();
  // Pages counted from the top would shift by one here and show the last post of the first page
  // again.
  await post("A late cup #café_1");
  const more = page.getByTestId("frequency-more");
  await more.click();
  await gone(more);
  // Only what is in sight is drawn, so the rows are read on the way up.
  const rows = new Map<string, string>();
  const cups = () => new Set(Array.from(rows.values(), (text) => /Cup \d+/.exec(text)?.[0]));
  // The wheel turns what lies under the pointer, so that has to be over the list.
  await page.mouse.move(200, 500);
  await expect
    .poll(async () => {
      const drawn = await feed
        .locator("li")
        .evaluateAll((items) => items.map((item) => [item.dataset.index ?? "", item.textContent] as const));
      for (const [row, text] of drawn) rows.set(row, text);
      await page.mouse.wheel(0, -1200);
      return cups().size;
    }, soon)
    .toBe(53);
  // The 53 above are Cup 1 to Cup 52 and one undefined for the rows without a number. A cup shown
  // twice would leave that count alone but take a row of its own, making 55 here.
  expect(rows.size).toBe(54);

  await inWindow(page, ({ zidure }, bea) => zidure.v4.toggleMuteHandle(bea), bea);
  await page.getByTestId("frequency-empty").waitFor();
});
