/*
 * Drives real pages to check that blocking somebody takes their posts out of what is shown,
 * without touching what others wrote. Each test first makes its posts through the app objects,
 * then opens the page, and blocks from inside the window with inWindow. The first covers a
 * community's thread and list, the second the profile of somebody who has quoted and reposted the
 * blocked person.
 */
import { expect, test, vi } from "vitest";
import { inWindow, somebody } from "#test/at-home.ts";
import { gone } from "#test/window.ts";
import { communityOf, granted } from "#test/zidure/communities.ts";
import { atZidure, publicSideOf } from "#test/zidure/zidure-window.ts";

// Three minutes for each test, since Vitest's default of five seconds is short for whole windows
// and several waits.
vi.setConfig({ testTimeout: 180_000 });

// One person writes all four posts, two of them with asVoice. Blocking the key of their profile
// must hit just those two, and the others must stay.
test("whoever is blocked vanishes from a community and its threads at once, and the post that is being read stays", async () => {
  const { friend, page } = await atZidure({ size: { width: 1280, height: 800 } });
  const { memberships, posting } = friend.app.zidure.communities;
  const id = await communityOf(friend, [], { hidden: false, handle: "gardeners" });
  // Finds the new post by its words to get its id, so each text has to be different.
  const post = async (text: string, how: Parameters<typeof posting.postToCommunity>[2]) => {
    granted(await posting.postToCommunity(id, text, how));
    return memberships.mine.get(id)?.posts.find((one) => one.text === text)?.id;
  };
  const parent = await post("Ripe tomatoes", { asVoice: true });
  await post("Mine are riper", { asVoice: true, parent });
  await post("And green ones", { parent });
  await post("Who has seeds?", {});

  await page.getByTestId("v4-rail-5").click();
  await page.getByTestId("v4-side-discover").getByText(":::gardeners").click();
  await page.getByTestId("v4-community-page").getByTestId(`v4-ccomment-${parent}`).click();
  const thread = page.getByTestId("v4-thread-page");
  await thread.getByText("Mine are riper").waitFor();
  // The handle has to be on the page before the block, so that the test starts from posts whose
  // author is already shown.
  await thread.getByText("@bea").first().waitFor();
  const key = friend.app.zidure.profile.myVoice?.conductor ?? "";
  await inWindow(page, ({ zidure }, key) => zidure.inbox.blockEchoKey(key, "@bea"), key);
  // The disappearance is awaited first. The other way round, the posts that stay would be found
  // even before the block had any effect.
  await gone(thread.getByText("Mine are riper"));
  for (const left of ["Ripe tomatoes", "And green ones"]) await thread.getByText(left).waitFor();
  await page.getByTestId("v4-thread-back").click();
  const list = page.getByTestId("v4-community-page");
  // A list that hasn't been drawn yet has no tomatoes either, so a post that stays is awaited
  // before the missing one counts.
  await list.getByText("Who has seeds?").waitFor();
  await gone(list.getByText("Ripe tomatoes"));
});

test("whoever is blocked stands on nobody else's profile, reposted or quoted", async () => {
  const { friend, page, relay } = await atZidure();
  const other = await somebody(relay);
  await publicSideOf(other, "dan");
  const { follows, posting, posts, profile, reposts } = friend.app.zidure;
  const bea = profile.myVoiceId ?? "";
  const dan = other.zidure.profile.myVoice ?? expect.fail("no profile");
  granted(await other.zidure.posting.postPublic(dan.id, "Rubbish", { form: "clip" }));
  granted(await follows.attunePublic(dan));
  // Read from the friend's own posts after attunePublic. Both the quote and the repost below need
  // it, so the test fails here if there is none.
  const [post = expect.fail("no post")] = posts.of(dan.id);
  const ref = { kind: "quote", echo: dan.id, id: post.id } as const;
  granted(await posting.postPublic(bea, "What does he mean?", { form: "clip", ref }));
  granted(await reposts.resoundPublic({ echo: dan, post }));
  await inWindow(page, async ({ zidure }) => {
    const { voice } = await zidure.profile.voiceByHandle("dan");
    if (voice) await zidure.inbox.blockVoice(voice);
    await zidure.home.feed("clip").reload();
  });

  await page
    .getByTestId(/^v4-author-/)
    .first()
    .click();
  const visited = page.getByTestId("v4-visitor");
  // The quoting post itself stays, with a notice in place of the quoted one, whereas the repost
  // leaves its tab empty.
  await visited.getByText("This post is no longer available.").waitFor();
  await visited.getByText("Reposts").click();
  await visited.getByText("Nothing here yet").waitFor();
});
