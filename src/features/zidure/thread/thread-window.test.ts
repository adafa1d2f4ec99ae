import { expect, test, vi } from "vitest";
import { inWindow } from "#test/at-home.ts";
import { gone } from "#test/window.ts";
import { atZidure } from "#test/zidure/zidure-window.ts";

// The limit for the whole test has to leave room for several polls that may each take up to the
// half minute in `soon`.
vi.setConfig({ testTimeout: 120_000 });

const soon = { timeout: 30_000 };

test("a post of somebody else is liked and answered, and its author sees both", async () => {
  const { friend, page, relay } = await atZidure({ handle: "ana" });
  const bea = friend.app.zidure;
  const home = bea.profile.myVoice?.id ?? "";
  const words = "It is **cold** today #sea";
  expect(await bea.posting.postPublic(home, words, { title: "Look", form: "clip" })).toBeUndefined();
  const post = bea.posts.of(home)[0]?.id ?? "";
  await page.getByRole("button", { name: "Refresh" }).first().click();
  const card = page.getByTestId(`v4p-${home}-${post}`);
  await card.getByText("cold", { exact: true }).waitFor();

  const like = page.getByTestId(`v4-like-${post}`);
  await like.click();
  await expect.poll(() => like.innerText(), soon).toBe("1");

  // The second click comes before the page is drawn that the first one opens.
  await page.getByTestId(`v4-comment-${post}`).dblclick();
  const title = page.getByTestId("thread-page-title");
  await title.getByText("@bea · 0 replies").waitFor();
  // A second page from the double click would bring a second title.
  expect(await title.count()).toBe(1);
  const field = page.getByTestId("thread-field");
  // A full field leaves an input method alone while it composes, and the cursor where the user writes.
  await field.fill("a".repeat(4000));
  // The cursor is put near the start, so that a jump to the end would show.
  await field.evaluate((one) => (one as HTMLTextAreaElement).setSelectionRange(5, 5));
  const method = await page.context().newCDPSession(page);
  const look = () =>
    field.evaluate((one) => [
      (one as HTMLTextAreaElement).value.length,
      (one as HTMLTextAreaElement).selectionStart,
    ]);
  await method.send("Input.imeSetComposition", { text: "ni", selectionStart: 2, selectionEnd: 2 });
  // While composing, the field may go past its limit: 4000 and the two letters make 4002, and the
  // cursor moves from 5 to 7.
  expect(await look()).toEqual([4002, 7]);
  await method.send("Input.insertText", { text: "二" });
  // The finished character would be number 4001. It is taken out where it stood, which leaves 4000
  // and the cursor at 5; cutting the end off instead would leave the cursor at 6.
  expect(await look()).toEqual([4000, 5]);
  await field.fill("Then ");
  await inWindow(page, ({ home }) => home.show(0));
  await title.waitFor({ state: "hidden" });
  await inWindow(page, ({ home }) => home.show(2));
  await title.waitFor();
  // This is typed at the page without a click into the field, so the composer has to move the
  // focus there by itself and go on behind "Then ".
  await page.keyboard.type("stay in!");
  await expect.poll(() => field.inputValue()).toBe("Then stay in!");
  // The second press comes while the first one sends.
  await page.keyboard.press("Enter");
  await page.keyboard.press("Enter");
  await title.getByText("1 reply").waitFor();
  await expect.poll(() => field.inputValue()).toBe("");
  await page.getByTestId("post-as").click();
  await page.getByTestId("post-as-voice").click();
  await page.getByRole("button", { name: "Post as @ana" }).click();
  await field.fill("Or swim");
  await page.getByTestId("thread-send").click();
  await title.getByText("2 replies").waitFor();
  await page.keyboard.press("Escape");
  const comment = page.getByTestId(`v4-comment-${post}`);
  await expect.poll(() => comment.innerText(), soon).toBe("2");

  // One is refused after its page was left, when the user is back there already.
  const path = `/api/echo/${home}/posts`;
  await comment.click();
  // The request hangs until `refuse` is called. That gives time to leave the page and open it
  // again, and to set up the 429 before the request goes on.
  const refuse = relay.test.holdRequests(path);
  await field.fill("Or read");
  await page.getByTestId("thread-send").click();
  await page.keyboard.press("Escape");
  await gone(field);
  await comment.click();
  await field.waitFor();
  relay.test.answer(`POST ${path}`, 429, { error: "rate_limited" }, { times: 1 });
  refuse();
  await page.getByText("Slow down — try again in a little while.").waitFor();
  await expect.poll(() => field.inputValue()).toBe("Or read");

  await bea.posts.loadPublicPosts(home);
  // The lengths of the lists have to match too, so this also shows that the refused "Or read"
  // never arrived and that nothing was sent twice.
  expect(bea.posts.of(home)).toMatchObject([
    { amp: 1 },
    { body: "Then stay in!", parent: post, voice: undefined },
    { body: "Or swim", parent: post, voice: { handle: "ana" } },
  ]);

  // Whoever reads a long post turns its page with the space bar.
  const long = { title: "Weather", form: "chapter" } as const;
  // Sixty paragraphs make the post taller than the window, so that there is something to scroll.
  expect(await bea.posting.postPublic(home, "It may rain.\n\n".repeat(60), long)).toBeUndefined();
  await page.keyboard.press("Escape");
  await page.getByTestId("v4-tab-1").click();
  // A load that had begun before may know nothing of it.
  await inWindow(page, async (app) => {
    const feed = app.zidure.home.feed("chapter");
    await app.until(() => !feed.loading);
    await feed.reload();
  });
  await page.getByText("It may rain.", { exact: true }).first().click();
  await title.waitFor();
  const heading = page.getByTestId("thread-page-list").getByText("Weather", { exact: true });
  const top = async () => (await heading.boundingBox())?.y ?? 0;
  const before = await top();
  await page.keyboard.press("Space");
  // If the space had gone into the field, the poll would give " " instead of true. Only an empty
  // field and a heading that moved up pass.
  await expect.poll(async () => (await field.inputValue()) || (await top()) < before).toBe(true);

  // Words for an @handle that is gone meanwhile don't go out under the mark, however often Enter is pressed.
  await page.getByTestId("post-as").click();
  await page.getByTestId("post-as-voice").click();
  await field.fill("I like rain");
  await inWindow(page, async ({ zidure }) => {
    await zidure.profile.deleteMyEchoesProfile();
    zidure.v4.finishOnboarding("private", []);
    zidure.front.loaderEnded();
  });
  await field.press("Enter");
  await page.keyboard.press("Enter");
  await page.getByTestId("post-as-mark").click();
  await bea.posts.loadPublicPosts(home);
  expect(bea.posts.of(home).filter(({ body }) => body === "I like rain")).toEqual([]);
  // Once the mark was picked by hand, the same words may go out, and the emptied field shows that
  // they did.
  await field.press("Enter");
  await expect.poll(() => field.inputValue()).toBe("");
});
