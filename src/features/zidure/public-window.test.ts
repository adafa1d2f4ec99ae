import { expect, test, vi } from "vitest";
import { VelmuraPostLink } from "#records/zidure/post-link.ts";
import { inChat, inWindow, somebody } from "#test/at-home.ts";
import { sample } from "#test/samples.ts";
import { communityOf, granted } from "#test/zidure/communities.ts";
import { publicSideOf, toPublicSide } from "#test/zidure/zidure-window.ts";

// Each test runs through two apps and a window, which needs far more than the default of Vitest.
vi.setConfig({ testTimeout: 120_000 });

const soon = { timeout: 30_000 };

test("a post's link in a chat brings its card, and the Zidure tab shows that something new is there", async () => {
  const { friend, page } = await inChat({ width: 1200, height: 700 });
  await publicSideOf(friend.app, "bea");
  const { posting, posts, profile, uploads } = friend.app.zidure;
  const voice = profile.myVoice;
  if (!voice) throw new Error("there is no profile");
  const photo = await uploads.uploadPublicMedia(voice.id, sample("photo.jpg"));
  // An upload answers with either an id or an error, and the error becomes the message of the
  // failed test.
  const media = "id" in photo ? [photo.id] : expect.fail(photo.err);
  expect(await posting.postPublic(voice.id, "The sea today", { media })).toBeUndefined();
  const [post] = posts.of(voice.id);

  await toPublicSide(page);
  const { hosts } = friend.app.program.build;
  const link = { echoId: voice.id, postId: post?.id ?? "", video: false, community: false };
  await page.getByRole("textbox", { name: "Message" }).fill(VelmuraPostLink.toWebUri(link, hosts.web));
  await page.keyboard.press("Enter");
  // Looks at the message as the friend received it, so the card must have travelled with it and
  // not only be drawn in the sender's window.
  const card = () => friend.chat.messages.at(-1)?.linkPreview;
  await expect.poll(card, soon).toMatchObject({ title: "@bea on Velmura", description: "The sea today" });
  // An empty or missing picture would fail here; the exact bytes don't matter.
  expect(card()?.image?.length).toBeGreaterThan(100);
  const sharedCard = page.getByRole("button", { name: "@bea on Velmura. Open in Zidure" });
  await sharedCard.waitFor();
  // The card stands for the link.
  expect(await page.getByTestId("message-list").getByRole("link").count()).toBe(0);
  await sharedCard.click();
  await page.getByTestId("thread-page-title").getByText("@bea · 0 replies").waitFor();
  await page.getByTestId("thread-page-list").getByText("The sea today").waitFor();
  await page.getByTestId("thread-page-back").click();

  // Looks the echo up first, because following needs the whole record and not just its id.
  const follow = ({ zidure }: typeof friend.app, id: string) =>
    zidure.access.echoApi.show(id).then((echo) => echo && zidure.follows.attunePublic(echo));
  await inWindow(page, follow, voice.id);
  // The post was there before the user followed, yet it counts as new in the tab.
  const dot = page.getByTestId("tab-dot-2");
  await dot.waitFor();
  await inWindow(page, ({ home }) => home.show(2));
  const inFeed = page.getByTestId(`v4p-${voice.id}-${post?.id}`);
  await inFeed.waitFor();
  // Waits for the feed to be hidden before it looks for the dot, since only then can a later dot
  // stem from something new.
  await inWindow(page, ({ home }) => home.show(0));
  await inFeed.waitFor({ state: "hidden" });
  await dot.waitFor({ state: "detached" });
  await posting.postPublic(voice.id, "And now the moon");
  // Without a forced refresh the second post would show up whenever the app next looks by itself.
  await inWindow(page, ({ zidure }) => zidure.refreshes.refreshAttunedPublic({ force: true }));
  await dot.waitFor();
});

test("whoever hasn't been to Zidure agrees to it before a link leads there, to a post or to a community", async () => {
  const { friend, page } = await inChat({ width: 400, height: 800 });
  await publicSideOf(friend.app, "bea");
  const { cards, communities, posting, posts, profile } = friend.app.zidure;
  const bea = profile.myVoice ?? expect.fail("there is no profile");
  granted(await posting.postPublic(bea.id, "The sea today", { form: "clip" }));
  const [post = expect.fail("there is no post")] = posts.of(bea.id);
  // The sender prepares the card here and attaches it to the message, so this test doesn't depend
  // on the window finding it.
  const linkPreview = await cards.postCard({ echo: bea, post });
  await friend.app.outgoing.sendMessage(friend.chat, linkPreview.url, { linkPreview });
  const { link = "" } = await communities.invites.newInvite(await communityOf(friend));

  const shared = page.getByRole("button", { name: "@bea on Velmura. Open in Zidure" });
  await shared.click();
  await page.getByText("Before you tune in").waitFor();
  // Declining leads to a notice instead of the post, and the card can be clicked again.
  await page.keyboard.press("Escape");
  await page.getByText("Agree to how Zidure works first").waitFor();
  await shared.click();
  await page.getByTestId("v4-consent-terms").getByRole("checkbox").check();
  await page.getByTestId("v4-consent-adult").getByRole("checkbox").check();
  // Consent goes on to the post that was asked for, without another click.
  await page.getByTestId("v4-consent-agree").click();
  await page.getByTestId("thread-page-list").getByText("The sea today").waitFor();
  await page.getByTestId("thread-page-back").click();

  friend.say(`Come in: velmura-community:${link}`);
  // Consent was given above, so the community opens without being asked about again.
  await page.getByRole("link", { name: "velmura-community:" }).click();
  await page.getByText("Sea people").first().waitFor();
  await page.keyboard.press("Escape");

  // With the same key, what she has next has the same id.
  granted(await profile.deleteMyEchoesProfile());
  granted(await profile.createVoice("someone_else", "Nobody knows me", "", "paw:0"));
  // The card still names the old post. The id of the echo leads to the new profile, but that post
  // went with the old one, so the user must hear that it is gone.
  await shared.click();
  await page.getByText("This is no longer available.").waitFor();
});

test("the address of a deleted profile leads to nobody who has taken its @handle since, from a chat or a post", async () => {
  const { friend, page, relay } = await inChat({ width: 400, height: 800 });
  await publicSideOf(friend.app, "bea");
  const { hosts } = friend.app.program.build;
  const text = `Read https://${hosts.web}/p?h=bea`;
  const id = await toPublicSide(page, "ana");
  const post = async ({ zidure }: typeof friend.app, [id = "", text = ""]: string[]) =>
    zidure.posting.postPublic(id, text, { form: "clip" });
  granted(await inWindow(page, post, [id, text]));
  friend.say(text);
  granted(await friend.app.zidure.profile.deleteMyEchoesProfile());
  await publicSideOf(await somebody(relay), "bea");
  // Moves the new profile further on in time, so that it is clearly younger than the post and the
  // message that carry the address.
  relay.zidure.store.run("UPDATE echoes SET created = created + 7200000 WHERE handle = 'bea'");

  const link = page.getByRole("link", { name: "h=bea" });
  await link.click();
  await page.getByText("This profile is not available.").waitFor();
  await page.keyboard.press("Escape");
  await inWindow(page, ({ home }) => home.show(2));
  // The id of the post isn't known here, so any post of the feed matches, and the link within it
  // picks the right one.
  await page.getByTestId(/^v4p-/).getByRole("link", { name: "h=bea" }).click();
  await page.getByText("This profile is not available.").waitFor();
});
