/*
 * Drives the pages of public echoes in a real window, with other users acting beside it through
 * their own app objects and a relay that they share. The first test follows one thread from a
 * reply through removal, review and the queue to the composer. The second follows a visitor from a
 * link in a chat to answering, unfollowing and writing long posts. The steps within a test build
 * on each other: posts, review mode and open pages carry over, so moving one step changes what
 * later ones find.
 */
import { expect, test, vi } from "vitest";
import { accessibilityFaults } from "#test/accessibility.ts";
import { inChat, inWindow, somebody } from "#test/at-home.ts";
import { pastePicture } from "#test/paste-picture.ts";
import { gone } from "#test/window.ts";
import { granted } from "#test/zidure/communities.ts";
import { plantPublicVaro } from "#test/zidure/older-varo.ts";
import { publicSideOf, toPublicSide } from "#test/zidure/zidure-window.ts";

// Far above the default of Vitest, since each test is one long run through several pages and
// users.
vi.setConfig({ testTimeout: 240_000 });

/**
 * For polls that wait on the relay, which may take longer than the short default.
 */
const soon = { timeout: 30_000 };

test("a reply to a shared post raises a notice, which leads its owner to where they remove it and decide who waits", async () => {
  const { friend, page, relay } = await inChat({ width: 390, height: 800 });
  await publicSideOf(friend.app, "bea");
  const bea = friend.app.zidure;
  const home = await toPublicSide(page, "ana");
  const top = await inWindow(
    page,
    async ({ zidure }, home) => {
      await zidure.posting.postPublic(home, "High tide at six", { form: "clip" });
      return zidure.posts.of(home)[0]?.id ?? "";
    },
    home,
  );
  // Bea answers as a visitor: she reads the thread, takes up the echo under her name, posts with
  // the thread as parent and ends the read that she began. `undefined` from the first two calls
  // means that nothing was refused.
  const reply = async (text: string) => {
    expect(await bea.posts.readPublicThread(home, { postId: top })).toBeUndefined();
    expect(await bea.follows.attuneToRead(home, { named: true })).toBeUndefined();
    granted(await bea.posting.postPublic(home, text, { parent: top }));
    bea.posts.endPublicRead(home);
  };
  await reply("Bring boots");
  // Forces the refresh, so the test needn't wait until the app looks for news by itself.
  const notices = () =>
    inWindow(page, ({ zidure }) => zidure.refreshes.refreshAttunedPublic({ force: true }));
  await notices();
  await inWindow(page, ({ navigation }, home) => navigation.openEcho(home), home);

  const card = page.getByTestId(`echo-post-${top}`);
  await card.getByText("Bring boots").waitFor();
  expect(await accessibilityFaults(page, "main")).toEqual([]);
  await card.getByText("High tide at six").click();
  await page.getByTestId("thread-page-title").getByText("1 reply").waitFor();
  // The same words stand in the preview on the echo's page as well, so the last match is the one
  // in the thread that was opened above it.
  await page.getByText("Bring boots").last().click({ button: "right" });
  await page.getByTestId("mod-remove").click();
  await page.getByText("Done").waitFor();
  await page.getByText("Removed", { exact: true }).waitFor();
  await page.getByTestId("thread-page-back").click();

  await page.getByTestId("varo-menu").click();
  await page.getByTestId("varo-review").click();
  await page.getByText("Everyone waits").click();
  await page.getByText("Review set to Everyone waits").waitFor();
  // Both replies come after the review mode was set, so they wait in the queue instead of
  // appearing in the thread.
  await reply("Yes");
  await reply("No");
  const other = await somebody(relay);
  await publicSideOf(other);
  const eve = other.zidure;
  // What a stranger gets from the relay, with a dash for each removed post. The read is ended each
  // time, so the next call fetches the thread anew.
  const seen = async () => {
    expect(await eve.posts.readPublicThread(home, { postId: top })).toBeUndefined();
    const bodies = eve.posts.of(home).map(({ body, removed }) => (removed ? "-" : body));
    eve.posts.endPublicRead(home);
    return bodies;
  };
  // The removed reply keeps its place as a dash, and the two waiting ones are not there at all.
  expect(await seen()).toEqual(["High tide at six", "-"]);
  // The answer is compared in full, because a refusal comes back as the sentence to show and not
  // as an exception.
  expect(await eve.moderation.moderatePublic(home, "remove", { target: top })).toBe(
    "Only the Conductor or a moderator can do that.",
  );

  // The window learns of the two waiting replies through this refresh, and the menu takes the
  // number for its queue entry from `pending`.
  await page.getByTestId("varo-menu").click();
  await page.getByText("Refresh", { exact: true }).last().click();
  await expect
    .poll(() => inWindow(page, ({ zidure }, id) => zidure.follows.attuned.get(id)?.pending, home))
    .toBe(2);
  await page.getByTestId("varo-menu").click();
  await page.getByTestId("varo-queue").click();
  const queue = page.getByTestId("review-queue");
  await queue.getByText("@ana · 2 waiting").waitFor();
  expect(await accessibilityFaults(page, "[data-testid=review-queue]")).toEqual([]);
  // A string in `hasText` matches any part of the text in either case, so each of the two words
  // must single out one article.
  const waiting = (text: string) => queue.locator("article").filter({ hasText: text });
  await waiting("Yes").getByRole("button", { name: "Approve" }).click();
  await queue.getByText("@ana · 1 waiting").waitFor();
  await waiting("No").getByRole("button", { name: "Reject" }).click();
  await queue.getByText("Nothing waiting.").waitFor();
  await page.keyboard.press("Escape");
  await gone(queue);
  // The approved reply has joined the thread, while the rejected one leaves no trace, unlike the
  // removed one before it.
  expect(await seen()).toEqual(["High tide at six", "-", "Yes"]);
  // Bea's own list of waiting posts empties for both outcomes, once she has loaded the posts
  // again.
  await expect
    .poll(async () => {
      await bea.posts.loadPublicPosts(home);
      return bea.pending.pendingPublic.get(home)?.length ?? 0;
    }, soon)
    .toBe(0);

  await pastePicture(page.getByTestId("varo-field"));
  const composer = page.getByTestId("post-composer");
  await composer.getByTestId("v4-post-pictures").locator("img").waitFor();
  // One character too many, even with a picture there, keeps the button disabled.
  await composer.getByTestId("echo-body").fill("a".repeat(501));
  expect(await composer.getByTestId("echo-post").isDisabled()).toBe(true);
  // The next step fills the same composer, so this key must not have thrown it away.
  await page.keyboard.press("Escape");
  await composer.getByTestId("echo-body").fill("Low tide at noon");
  expect(await accessibilityFaults(page, "[data-testid=post-composer]")).toEqual([]);
  await composer.getByTestId("echo-post").click();
  await gone(composer);
  await page.getByText("Low tide at noon").waitFor();

  // It is longer than a Clip may be.
  await page.getByTestId("varo-field").fill("It rises. ".repeat(60));
  await page.getByTestId("varo-send").click();
  // Only posts without a parent count, which leaves out the replies, and `n` puts them in the
  // order of their arrival.
  const forms = () =>
    relay.zidure.store.all<{ form: string }>("SELECT form FROM posts WHERE parent IS NULL ORDER BY n");
  // The opening post and the one with the picture are clips. The last has ten characters sixty
  // times, about 600, and was sent from the plain field, so the longer form was chosen without the
  // user.
  await expect.poll(forms).toEqual([{ form: "clip" }, { form: "clip" }, { form: "chapter" }]);
});

test("from a card in a chat, one answers under either name, and leaves again; what of an older kind is followed takes long posts", async () => {
  const { friend, page, relay } = await inChat({ width: 390, height: 800 });
  await publicSideOf(friend.app, "bea");
  const { posting, posts, profile } = friend.app.zidure;
  const home = profile.myVoiceId ?? "";
  granted(await posting.postPublic(home, "High tide at six", { form: "clip" }));
  // Read before the second post exists. The list runs from old to new, so the quoted post is at 0
  // and the one that quotes it is at 1, which the link below uses.
  const quoted = posts.of(home)[0]?.id ?? "";
  const ref = { kind: "quote", echo: home, id: quoted } as const;
  granted(await posting.postPublic(home, "Bring boots", { form: "clip", ref }));
  await toPublicSide(page, "ana");
  const follows = () => inWindow(page, ({ zidure }, id) => zidure.follows.attuned.has(id), home);
  friend.say(`https://${friend.app.program.build.hosts.web}/p?e=${home}&p=${posts.of(home)[1]?.id}`);
  await page.getByRole("link").last().click();
  // Leads from the quoting post to the quoted one, which has no quote of its own. The quote's card
  // therefore disappears, and comes back when Escape returns to the first thread.
  await page.getByTestId(`quote-${quoted}`).click();
  const title = page.getByTestId("thread-page-title").last();
  await title.getByText("@bea · 0 replies").waitFor();
  await page.getByTestId(`quote-${quoted}`).waitFor({ state: "hidden" });
  await page.keyboard.press("Escape");
  await page.getByTestId(`quote-${quoted}`).waitFor();
  // Reading through a link follows nothing; the first answer does, as the check after it shows.
  expect(await follows()).toBe(false);

  // Waits for the words in the thread itself, so it holds for an answer under review too: its
  // author sees it at once.
  const answer = async (text: string) => {
    await page.getByTestId("thread-field").fill(text);
    await page.keyboard.press("Enter");
    await page.getByTestId("thread-page-list").getByText(text).waitFor();
  };
  await answer("Which ones?");
  expect(await follows()).toBe(true);
  await page.getByTestId("post-as").click();
  await page.getByTestId("post-as-voice").click();
  await page.getByRole("button", { name: "Post as @ana" }).click();
  // Set by the owner between the two answers, so that only the second has to wait.
  expect(await friend.app.zidure.moderation.setReviewMode(home, "all")).toBeUndefined();
  await answer("The green ones");
  await page.getByText("Sent — waiting for the Conductor to review it.").waitFor();
  await page.keyboard.press("Escape");

  const open = (echo: string) => inWindow(page, ({ navigation }, echo) => navigation.openEcho(echo), echo);
  await open(home);
  await page.getByText("Only @bea posts here. Open a post to reply.").waitFor();
  await page.getByTestId("varo-menu").click();
  await page.getByText("Unfollow").click();
  // The first click chose the menu entry, and this one confirms the dialog.
  await page.getByRole("button", { name: "Unfollow" }).click();
  await gone(page.getByTestId("varo-menu"));
  // Opening it again proves that the echo has gone from the device and not just from view.
  await open(home);
  await page.getByText("This is no longer on this device.").waitFor();

  const older = plantPublicVaro(relay);
  await inWindow(
    page,
    async ({ zidure }, id) => {
      const echo = await zidure.access.echoApi.show(id);
      const refusal = echo && (await zidure.follows.attunePublic(echo));
      // Turns a refusal into a failure here, where its words are still known.
      if (refusal) throw new Error(refusal);
    },
    older,
  );
  await open(older);
  await page.getByText("When the sea comes").waitFor();
  await page.getByTestId("varo-field").fill("From the pier");
  await page.getByTestId("varo-write").click();
  const composer = page.getByTestId("post-composer");
  await composer.getByTestId("echo-title").fill("Tides of May");
  // Closing the composer keeps the draft: title and body go back into the field with an empty line
  // between them, and opening it again splits them the same way.
  await page.getByRole("button", { name: "Close" }).click();
  expect(await page.getByTestId("varo-field").inputValue()).toBe("Tides of May\n\nFrom the pier");
  await page.getByTestId("varo-write").click();
  expect(await composer.getByTestId("echo-title").inputValue()).toBe("Tides of May");
  // It is the user's mark that posts there, unless they say otherwise.
  await composer.getByTestId("composer-post-as").click();
  await page.getByTestId("post-as-mark").click();
  expect(await accessibilityFaults(page, "[data-testid=post-composer]")).toEqual([]);
  await composer.getByTestId("echo-post").click();
  await page.getByRole("heading", { name: "Tides of May" }).waitFor();
  // Sending uses the draft up, unlike closing.
  expect(await page.getByTestId("varo-field").inputValue()).toBe("");
  await page.getByRole("heading", { name: "Tides of May" }).click();
  await page.getByTestId("thread-page-title").getByText(":::tides · 0 replies").waitFor();
  await page.getByTestId("thread-page-back").click();

  // Words for an @handle that is gone meanwhile go out under the mark only if the user says so.
  await page.getByTestId("varo-field").fill("Neap tide");
  await page.getByTestId("post-as").click();
  await page.getByTestId("post-as-voice").click();
  await page.getByRole("button", { name: "Post as @ana" }).click();
  // The profile goes while it is still chosen as the author of the words in the field.
  await inWindow(page, async ({ zidure }) => {
    await zidure.profile.deleteMyEchoesProfile();
    zidure.v4.finishOnboarding("private", []);
    zidure.front.loaderEnded();
  });
  await page.getByTestId("varo-write").click();
  await composer.getByTestId("echo-post").click();
  await page.getByText("Create your profile first.").waitFor();
  // The refused words are still in the composer, so only the choice of author changes before they
  // are sent again.
  await composer.getByTestId("composer-post-as").click();
  await page.getByTestId("post-as-mark").click();
  await composer.getByTestId("echo-post").click();
  await page.getByText("Neap tide").waitFor();
});
