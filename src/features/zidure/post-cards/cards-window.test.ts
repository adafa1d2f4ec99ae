/*
 * Checks post cards in a browser window, with content that comes from other app instances. The
 * first test goes from a card's pictures to the full view and on to the thread. The second posts a
 * long text full of markup and watches what the window shows and requests. The third follows one
 * answer, written by a stranger below somebody else's post, through reposting, sharing, forwarding
 * and filing. In each, the post is made in code first and then looked for on the page by its id or
 * its words.
 */
import { expect, test, vi } from "vitest";
import { EchoPost } from "#records/zidure/public-post.ts";
import { inWindow, somebody } from "#test/at-home.ts";
import { sample } from "#test/samples.ts";
import { atZidure, publicSideOf } from "#test/zidure/zidure-window.ts";

vi.setConfig({ testTimeout: 120_000 });

test("a post's pictures fill the window, turn by keys and lead to its thread", async () => {
  const { friend, page } = await atZidure();
  const { posting, posts, profile, uploads } = friend.app.zidure;
  const home = profile.myVoice?.id ?? "";
  const pictures = [sample("photo.jpg"), sample("blink.gif")];
  const media: string[] = [];
  for (const picture of pictures) {
    const uploaded = await uploads.uploadPublicMedia(home, picture);
    // expect.fail throws, so a failed upload ends the test here and nothing but ids gets into the
    // list.
    media.push("id" in uploaded ? uploaded.id : expect.fail(uploaded.err));
  }
  await posting.postPublic(home, "Two pictures", { form: "clip", media });
  const post = posts.of(home)[0]?.id ?? "";
  // The post was made on the friend's side, so the window has to fetch it.
  await page.getByRole("button", { name: "Refresh" }).first().click();
  const card = page.getByTestId(`v4p-${home}-${post}`);
  await card.getByRole("button", { name: "Next" }).click();
  await card.getByTestId("media-count").getByText("2/2").waitFor();
  // The test ids count from 0, the counter from 1: picture 1 is the one shown as 2/2. The full
  // view has to open at that picture, not at the first.
  await card.getByTestId("media-picture-1").click();
  const counter = page.getByTestId("pager-counter");
  await counter.getByText("2/2").waitFor();
  await page.keyboard.press("ArrowLeft");
  await counter.getByText("1/2").waitFor();
  await page.getByTestId("v4-picture-0").locator("img").waitFor();
  await page.getByTestId("v4-bubble-reply").click();
  await page.getByTestId("thread-page-title").getByText("0 replies").waitFor();
  // Going to the thread also has to close the full view, not leave it lying over the page.
  await counter.waitFor({ state: "detached" });
});

test("what a stranger puts into a Chapter runs nothing, loads nothing and stops nothing", async () => {
  const { friend, page } = await atZidure();
  const { posting, posts, profile } = friend.app.zidure;
  const home = profile.myVoice?.id ?? "";
  const asked: string[] = [];
  // Listening begins before the text is posted, so a request made while it is first drawn is
  // caught too.
  page.on("request", (request) => asked.push(request.url()));
  // Blank lines make each piece a block of its own. The long run of spaces and the 3000 nested
  // quotes are there to wear out a parser; the rest tries to run a script or load a picture.
  const hostile = [
    "# Beginning",
    `# a${" ".repeat(2000)}b`,
    `${"> ".repeat(3000)}deep`,
    "<script>document.title = 'evil'</script><img src=x onerror=\"document.title = 'evil'\">",
    "[press](javascript:document.title='evil')",
    "![picture](https://evil.example/seen.png)",
  ].join("\n\n");
  // One letter with that many accents took minutes to draw.
  const pile = `a${"\u0301".repeat(150_000)}`;
  expect(await posting.postPublic(home, pile, { form: "chapter" })).toBeUndefined();
  // The filler is more than enough, so the cut falls into it and the pieces above stay whole. With
  // the last heading the text has at most 19,997 letters.
  const text = `${hostile}\n\n${"word ".repeat(4000)}`.slice(0, 19_990).trim();
  expect(await posting.postPublic(home, `${text}\n\n# End`, { form: "chapter" })).toBeUndefined();
  // Found by its beginning, because the pile of accents was posted to the same place.
  const post = posts.of(home).find(({ body }) => body.startsWith(hostile))?.id ?? "";
  await page.getByTestId("v4-tab-1").click();
  await page.getByTestId(`v4-comment-${post}`).click();
  const thread = page.getByTestId("thread-chapter");
  // The tag can be read as text, so it was not taken for HTML.
  await thread.getByText("<script>").waitFor();
  await thread.getByRole("link", { name: "press" }).click();
  await page.getByText("Only web links (http/https) can be opened.").waitFor();
  // The picture is replaced by a link made of its description and its host. A click leads to a
  // page that names the host first.
  await thread.getByRole("link", { name: "picture · evil.example" }).click();
  await page.getByTestId("leaving-host").getByText("evil.example").waitFor();
  expect(await page.title()).not.toBe("evil");
  // Checked at the end, so that requests caused by the two clicks would count as well.
  expect(asked.filter((url) => url.includes("evil"))).toEqual([]);
});

test("what a stranger has answered in a profile is nowhere its owner's, whoever reposts it, files it or passes it on", async () => {
  const { friend, page, relay } = await atZidure({ handle: "ana" });
  const bea = friend.app.zidure.profile.myVoice ?? expect.fail("there is no profile");
  const eve = await somebody(relay);
  const stranger = await somebody(relay);
  await publicSideOf(eve, "eve");
  // Eve gets a handle and the stranger none. What the stranger writes can therefore only be shown
  // under the letters of their mark.
  await publicSideOf(stranger);
  expect(await friend.app.zidure.posting.postPublic(bea.id, "High tide", { form: "clip" })).toBeUndefined();
  const parent = friend.app.zidure.posts.of(bea.id)[0]?.id;
  const boats = "I sell stolen boats";
  // The answer lies in bea's profile, though the stranger wrote it. A view that took the name from
  // the profile instead of the post would put these words into bea's mouth.
  expect(await stranger.zidure.posting.postPublic(bea.id, boats, { parent })).toBeUndefined();
  const post =
    stranger.zidure.posts.of(bea.id).find(({ body }) => body === boats) ?? expect.fail("it isn't there");
  const letters = EchoPost.tag(post).slice(0, 4);
  expect(await eve.zidure.reposts.resoundPublic({ echo: bea, post })).toBeUndefined();

  // Run in ana's window: following eve is what brings the repost into ana's feed.
  const follow = async ({ zidure }: typeof eve, handle: string) => {
    const { voice } = await zidure.profile.voiceByHandle(handle);
    return voice && (await zidure.follows.attunePublic(voice));
  };
  expect(await inWindow(page, follow, "eve")).toBeUndefined();
  await page.getByRole("button", { name: "Refresh" }).first().click();
  const listed = page.getByRole("article").filter({ hasText: boats });
  await listed.getByText("eve reposted").waitFor();
  // Exactly the letters: neither bea, whose profile it is in, nor eve, who reposted it.
  expect(await page.getByTestId(`v4-author-${post.id}`).innerText()).toBe(letters);

  const share = async (where: string) => {
    await page.getByTestId(`v4-share-${post.id}`).click();
    await page.getByTestId(`share-post-${where}`).click();
  };
  const copied = () => page.evaluate(() => navigator.clipboard.readText());
  await share("out");
  await page.getByText("Copied", { exact: true }).waitFor();
  // No website has its page yet.
  expect(await copied()).toBe(`${boats}\n\nA post on Velmura`);
  await share("chat");
  await page.getByTestId("forward-select-all").click();
  await page.getByRole("button", { name: /^Send to/ }).click();
  // A function, so that each poll looks at the latest message again until the forwarded one has
  // arrived.
  const card = () => friend.chat.messages.at(-1)?.linkPreview;
  await expect.poll(card).toMatchObject({ title: "A post on Velmura", description: boats });

  await listed.getByRole("button", { name: "Reruv" }).click();
  await page.getByTestId("v4-focus-new").click();
  await page.getByTestId("v4-focus-name").fill("Boats");
  await page.getByTestId("v4-focus-create").click();
  await page.keyboard.press("Escape");
  await page.getByTestId("v4-tab-4").click();
  await page.getByRole("button", { name: "Reruv" }).click();
  await page.getByText("Boats", { exact: true }).click();
  await page.getByTestId("v4-focus-detail-menu").click();
  await page.getByTestId("v4-focus-menu-share").click();
  // The clipboard still holds the text copied earlier until the new one is written, hence the
  // poll. In the shared collection, too, the letters stand before the words.
  await expect.poll(copied).toContain(`· ${letters}: ${boats}\n`);
});
