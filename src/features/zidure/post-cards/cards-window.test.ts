import { expect, test, vi } from "vitest";
import { sample } from "#test/samples.ts";
import { atZidure } from "#test/zidure/zidure-window.ts";

vi.setConfig({ testTimeout: 120_000 });

test("a post's pictures fill the window, turn by keys and lead to its thread", async () => {
  const { friend, page } = await atZidure();
  const { posting, posts, profile, uploads } = friend.app.zidure;
  const home = profile.myVoice?.id ?? "";
  const pictures = [sample("photo.jpg"), sample("blink.gif")];
  const media: string[] = [];
  for (const picture of pictures) {
    const uploaded = await uploads.uploadPublicMedia(home, picture);
    media.push("id" in uploaded ? uploaded.id : expect.fail(uploaded.err));
  }
  await posting.postPublic(home, "Two pictures", { form: "clip", media });
  const post = posts.of(home)[0]?.id ?? "";
  await page.getByRole("button", { name: "Refresh" }).first().click();
  const card = page.getByTestId(`v4p-${home}-${post}`);
  await card.getByRole("button", { name: "Next" }).click();
  await card.getByTestId("media-count").getByText("2/2").waitFor();
  await card.getByTestId("media-picture-1").click();
  const counter = page.getByTestId("pager-counter");
  await counter.getByText("2/2").waitFor();
  await page.keyboard.press("ArrowLeft");
  await counter.getByText("1/2").waitFor();
  await page.getByTestId("v4-picture-0").locator("img").waitFor();
  await page.getByTestId("v4-bubble-reply").click();
  await page.getByTestId("thread-page-title").getByText("0 replies").waitFor();
  await counter.waitFor({ state: "detached" });
});

test("what a stranger puts into a Chapter runs nothing, loads nothing and stops nothing", async () => {
  const { friend, page } = await atZidure();
  const { posting, posts, profile } = friend.app.zidure;
  const home = profile.myVoice?.id ?? "";
  const asked: string[] = [];
  page.on("request", (request) => asked.push(request.url()));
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
  const text = `${hostile}\n\n${"word ".repeat(4000)}`.slice(0, 19_990).trim();
  expect(await posting.postPublic(home, `${text}\n\n# End`, { form: "chapter" })).toBeUndefined();
  const post = posts.of(home).find(({ body }) => body.startsWith(hostile))?.id ?? "";
  await page.getByTestId("v4-tab-1").click();
  await page.getByTestId(`v4-comment-${post}`).click();
  const thread = page.getByTestId("thread-chapter");
  await thread.getByText("<script>").waitFor();
  await thread.getByRole("link", { name: "press" }).click();
  await page.getByText("Only web links (http/https) can be opened.").waitFor();
  await thread.getByRole("link", { name: "picture · evil.example" }).click();
  await page.getByTestId("leaving-host").getByText("evil.example").waitFor();
  expect(await page.title()).not.toBe("evil");
  expect(asked.filter((url) => url.includes("evil"))).toEqual([]);
});
