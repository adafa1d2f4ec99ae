/*
 * Drives the search in a real window, with a friend's two communities to be found: an open one
 * with a post, and an exclusive one that takes a code. The same field is given part of a handle, a
 * word from a post, wrong and right codes, and a link. Before that, the test sees a picture
 * through a relay that fails to deliver it.
 */
import { expect, test, vi } from "vitest";
import { inviteCode } from "#crypto/identity/invite-code.ts";
import { inWindow } from "#test/at-home.ts";
import { sample } from "#test/samples.ts";
import { gone } from "#test/window.ts";
import { granted } from "#test/zidure/communities.ts";
import { atZidure } from "#test/zidure/zidure-window.ts";

vi.setConfig({ testTimeout: 180_000 });

test("communities are found by name, by what is posted there, by a code, and by the link of a post", async () => {
  const { friend, page, relay } = await atZidure({ size: { width: 1280, height: 800 } });
  const bea = friend.app.zidure.communities;
  const found = async (handle: string, hidden: boolean) => {
    const look = {
      title: `The ${handle}`,
      blurb: "",
      rules: "",
      adult: false,
      topics: ["nature"],
      prices: {},
    };
    const { error, id = "" } = await bea.settings.createCommunity({ ...look, handle, hidden });
    granted(error);
    return id;
  };
  const open = await found("gardeners", false);
  const exclusive = await found("sea_people", true);
  const media = [{ bytes: sample("photo.jpg"), kind: "image" as const }];
  granted(await bea.posting.postToCommunity(open, "Ripe tomatoes", { media }));
  const [post] = bea.memberships.mine.get(open)?.posts ?? [];
  const { codes } = await bea.invites.makeCodes(exclusive, 30, 1);

  const files = `GET /api/echo/${open}/media`;
  // The media fail from the start, so the sealed picture shows an svg where its img would be.
  relay.test.answer(files, 503);
  await page.getByTestId("v4-rail-5").click();
  await page.getByTestId("v4-side-discover").getByText(":::gardeners").click();
  await page.getByTestId("v4-c-handle").getByText(":::gardeners").waitFor();
  const picture = page.getByTestId("v4-sealed-picture-0");
  await picture.locator("svg").waitFor();
  relay.test.answer(files, 503, {}, { times: 1 });
  // The page is refreshed anew at each try, as one more request is set to fail before the picture
  // can come.
  await expect
    .poll(async () => {
      await page.getByTestId("v4-c-refresh").click();
      return picture.locator("img").count();
    })
    .toBe(1);
  await page.getByTestId("v4-rail-2").click();
  const search = page.getByTestId("v4-search");
  await search.fill(":::garden");
  await page.getByTestId(`v4-community-${open}`).waitFor();
  await search.fill("tomatoes");
  await page.getByTestId(`v4-search-post-${open}-${post?.id}`).getByText("Ripe tomatoes").waitFor();

  const submit = async (text: string) => {
    await search.fill(text);
    await search.press("Enter");
  };
  await submit("AAAA-BBBB-2222");
  await page.getByText("That code is not valid, or has been used.").waitFor();
  // In small letters, since a code has to work however it is typed.
  await submit((codes[0] ?? "").toLowerCase());
  await page.getByText("Your invite code lets you in for 30 days.").waitFor();
  await page.keyboard.press("Escape");
  // It could be three words.
  relay.zidure.store.run(
    "INSERT INTO community_codes (hash, community, days, made) VALUES (?, ?, 7, 0)",
    inviteCode.inviteHex("HXEY-BQRT-DAAD"),
    exclusive,
  );
  // The relay was given only a hash, made from the capitals with dashes. Small letters with spaces
  // have to lead to that same hash.
  await search.fill("hxey bqrt daad");
  // Whoever is impatient opens it once.
  await search.evaluate((field) => {
    // Both presses come in one go, so the second arrives before anything the first one waits for
    // has ended.
    for (let press = 0; press < 2; press++)
      field.dispatchEvent(new KeyboardEvent("keydown", { key: "Enter", bubbles: true }));
  });
  const invited = page.getByText("Your invite code lets you in for 7 days.");
  await invited.waitFor();
  await page.keyboard.press("Escape");
  // A single Escape has to be enough, which shows that two presses opened the notice once.
  await gone(invited);
  // The link has to carry the host of this very build, so it is read from the window.
  const host = await inWindow(page, ({ program }) => program.build.hosts.web);
  await submit(`https://${host}/p?e=${open}&p=${post?.id}`);
  await page.getByTestId("v4-thread-page").getByText("Ripe tomatoes").waitFor();
  // Codes and links were submitted with Enter like a search, but none of them may be kept in the
  // history.
  expect(await inWindow(page, ({ zidure }) => [...zidure.search.history])).toEqual([]);
});
