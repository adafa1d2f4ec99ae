/*
 * Runs the app on several test phones that share one relay, and checks what its users see and what
 * the relay ends up holding. The relay can be told to withhold a reply or to answer with an error,
 * and the clock and restarts are under the tests' control, so lost answers, retries and quick taps
 * can be played through in a fixed order. Results are read from the acting phone and often from a
 * second one, since a phone may show what never arrived. Two tables check plain functions for
 * milestones and card images without any phone.
 */
import { expect, test } from "vitest";
import { hours, seconds } from "#test/clock.ts";
import type { Phone } from "#test/phone.ts";
import { lost } from "#test/zidure/communities.ts";
import { profileOf, publicPhones } from "#test/zidure/public-phones.ts";
import { milestoneOf } from "../activity/milestones.ts";
import { postCardImage, profileCardImage } from "./share-cards.ts";

/** Waits until a request whose answer is lost has given up. */
async function givenUp<Result>({ clock }: Phone, request: Promise<Result>): Promise<Result> {
  // The request is already under way when it is passed in. Awaiting it before the clock moves
  // would leave its timeout with nothing to end it.
  await clock.skip(seconds(30));
  return request;
}

test("after an answer is lost, trying again makes no second post and spends no second ticket", async () => {
  const [a, b] = await publicPhones("ana", "");
  const { id } = profileOf(a);
  const ana = a.app.zidure;
  const ben = b.app.zidure;
  // No draft is named, so the post's id comes from the earlier tries, looked up by a hash of the
  // echo, the key and the content. Each call with these words therefore counts as the same post
  // until one succeeds.
  const post = () => ana.posting.postPublic(id, "Once", { form: "clip" });
  a.relay.test.withholdReply(`/api/echo/${id}/posts`);
  expect(await givenUp(a, post())).toBe("Could not reach the relay — try again.");
  // A refusal must not end the earlier try: only a result that comes back from the relay makes
  // #send forget the id. After this 429 the next call still goes out under the id of the lost one.
  a.relay.test.answer(`/api/echo/${id}/posts`, 429, { error: "rate_limited" }, { times: 1 });
  expect(await post()).toBe("Slow down — try again in a little while.");
  await ana.posts.refreshOnePublic(id);
  expect(await post()).toBeUndefined();
  expect(ana.posts.of(id)).toHaveLength(1);
  // Ben's feed tells what the relay really holds. Ana's own list could hide a second post, or show
  // one that never arrived.
  const [once, ...more] = (await ben.feeds.wavesFeed("clip")).cards;
  expect([once?.post.body, more]).toEqual(["Once", []]);
  // The same words once more are a post of their own.
  expect(await post()).toBeUndefined();
  expect((await ben.feeds.wavesFeed("clip")).cards).toHaveLength(2);
  // One that had arrived, was seen and was removed doesn't stand for the next.
  const again = () => ana.posting.postPublic(id, "Again", { form: "clip" });
  a.relay.test.withholdReply(`/api/echo/${id}/posts`);
  await givenUp(a, again());
  await ana.posts.refreshOnePublic(id);
  const arrived = ana.posts.of(id).at(-1);
  expect(arrived && (await ana.moderation.removeOwnPublic(id, arrived))).toBeUndefined();
  // This try repeats the id of the post that was removed, and so gets back one that is gone. #send
  // then sends once more, and as the id has been forgotten by then, the second call gets a new
  // one.
  expect(await again()).toBeUndefined();
  const [other] = (await ben.feeds.wavesFeed("clip")).cards;
  expect(other?.post.body).toBe("Again");

  const amplify = (card = once) => b.app.zidure.hype.amplify(id, card?.post.id ?? "");
  a.relay.test.withholdReply("/api/echo_hype/sign");
  expect(await givenUp(b, amplify())).toEqual({ error: "Could not reach the relay — try again." });
  // The restart drops what was only in memory, so the next call has to go on from what the phone
  // has stored. The first loss hits the signing of a ticket, the next one its spending.
  await b.restart();
  a.relay.test.withholdReply(`/api/echo/${id}/posts/${once?.post.id}/hype`);
  expect(await givenUp(b, amplify())).toEqual({ error: "Could not reach the relay — try again." });
  expect(await amplify(other)).toEqual({ count: 1 });
  // The lost amplification is settled here and still counts once: the first call gives 1 and not
  // 2, and the one beside it is refused.
  expect(await Promise.all([amplify(), amplify()])).toEqual([
    { count: 1 },
    { error: "You amplified this post already." },
  ]);
  await b.restart();
  // Two posts were amplified, over five calls. One amplification leaves 2, as the test with the
  // wrong date shows, so two leave 1.
  expect(b.app.zidure.hype.hypeLeft).toBe(1);
});

test("a reply whose answer was lost goes out once, also when it is sent again after a restart", async () => {
  const [a, b] = await publicPhones("ana", "ben");
  const { id } = profileOf(a);
  expect(await a.app.zidure.posting.postPublic(id, "Who is in?", { form: "clip" })).toBeUndefined();
  const thread = async () => {
    const { posts } = b.app.zidure;
    await posts.readPublicThread(id);
    return posts.of(id);
  };
  const [asked] = await thread();
  const reply = () => b.app.zidure.posting.postPublic(id, "Me", { parent: asked?.id });
  expect(await lost(b, `/api/echo/${id}/posts`, reply)).toBe("Could not reach the relay — try again.");
  // Without a draft, the id of the lost reply has to outlast the restart. With a new id the thread
  // would show "Me" twice.
  await b.restart();
  expect(await reply()).toBeUndefined();
  expect((await thread()).map(({ body }) => body)).toEqual(["Who is in?", "Me"]);
});

test("with a date that is days off, the user follows, posts and amplifies as ever", async () => {
  const [a, b] = await publicPhones("ana", "ben");
  const home = profileOf(a);
  await a.app.zidure.posting.postPublic(home.id, "Look", { form: "clip" });
  const post = a.app.zidure.posts.of(home.id)[0]?.id ?? "";
  // 8 × 24 hours puts the phone eight days ahead. Statements that are signed for a day must then
  // go by the relay's time, as loadPendingPublic does with its day.
  b.clockLead = hours(8 * 24);
  await b.restart();
  const { follows, hype, posting, profile } = b.app.zidure;
  expect(await follows.attunePublic(home)).toBeUndefined();
  expect(await posting.postPublic(profileOf(b).id, "Hello", { form: "clip" })).toBeUndefined();
  expect(await profile.updateVoice(true)).toBeUndefined();
  expect(await hype.amplify(home.id, post)).toEqual({ count: 1 });
  b.clockLead = 0;
  await b.restart();
  // Back on the right date, the amplification made under the wrong one still counts as spent.
  expect(b.app.zidure.hype.hypeLeft).toBe(2);
});

test("a like shows while its author is being followed, and a second tap takes it back", async () => {
  const [a, b] = await publicPhones("ana", "");
  const { id } = profileOf(a);
  const { feeds, follows, likes } = b.app.zidure;
  for (const text of ["Liked", "Not liked"])
    await a.app.zidure.posting.postPublic(id, text, { form: "clip" });
  const { cards } = await feeds.wavesFeed("clip");
  const [liked, not] = ["Liked", "Not liked"].map((text) => cards.find(({ post }) => post.body === text));
  if (!liked || !not) throw new Error("there are no posts");
  // The taps are started without being awaited, so that the next check sees the state in between:
  // the like shows already, while the author isn't followed yet.
  const taps = [liked, not, not].map((card) => likes.amplifyWave(card));
  expect([follows.attuned.has(id), likes.showsLike(id, liked.post.id)]).toEqual([false, true]);
  expect(await Promise.all(taps)).toEqual([undefined, undefined, undefined]);
  // One tap leaves a count of 1. Two taps on the other post cancel out, and leave 0 and not -1.
  const shown = [liked, not].map(({ post }) => [likes.showsLike(id, post.id), post.liked, post.amp]);
  expect(shown).toEqual([
    [true, true, 1],
    [false, false, 0],
  ]);
});

test("likes and reposts show at once, and end as the service has them", async () => {
  const [a, b] = await publicPhones("ana", "ben");
  const { id } = profileOf(a);
  const ana = a.app.zidure;
  const ben = b.app.zidure;
  await ana.posting.postPublic(id, "Look", { form: "clip" });
  const [card] = (await ben.feeds.wavesFeed("clip")).cards;
  if (!card) throw new Error("there is no post");
  expect(await ben.likes.amplifyWave(card)).toBeUndefined();
  expect([card.post.amp, card.post.liked, ben.follows.attuned.has(id)]).toEqual([1, true, true]);

  // A refresh replaces the object that the taps were made on, and the last tap counts.
  const shown = ben.posts.of(id)[0] ?? card.post;
  // The post is liked at this point, so three taps go off, on, off. The check right after them
  // runs before any answer has come.
  const taps = [1, 2, 3].map(() => ben.likes.amplifyPublic(id, shown));
  expect(ben.likes.likedByMe(id, shown.id)).toBe(false);
  await Promise.all([...taps, ben.posts.refreshOnePublic(id)]);
  // The first refresh may have asked before the last tap arrived.
  await ben.posts.refreshOnePublic(id);
  expect(ben.posts.of(id)).toMatchObject([{ amp: 0, liked: false }]);

  // The like shows at once, and the failed request has to undo it, so the count ends at 0 again.
  a.relay.test.answer(`/api/echo/${id}/posts/${shown.id}/amplify`, 500, {}, { times: 1 });
  await ben.likes.amplifyPublic(id, shown);
  expect(ben.posts.of(id)).toMatchObject([{ amp: 0, liked: false }]);

  // A second tap takes back what has arrived without an answer.
  const author = ana.as(id, { voice: true }) ?? expect.fail("there is no profile");
  const tapped = async (path: string, tap: () => Promise<void>) => {
    a.relay.test.withholdReply(`/api/echo/${id}/posts/${shown.id}/${path}`);
    const first = tap();
    // Lets the first request leave before the second tap. Otherwise the two might cancel out on
    // the phone, and nothing that the relay has taken would need to be undone.
    await b.clock.settle();
    await givenUp(b, Promise.all([first, tap()]));
  };
  await tapped("amplify", () => ben.likes.amplifyPublic(id, shown));
  await tapped("dislike", () => ben.v4.toggleDislike(id, shown.id));
  await ben.posts.refreshOnePublic(id);
  expect(ben.posts.of(id)).toMatchObject([{ amp: 0, liked: false }]);
  expect(await ana.v4.myDislikes(id, shown.id, author)).toBe(0);

  expect(await ben.reposts.resoundPublic(card)).toBeUndefined();
  // The card from the feed and the post in the list are separate objects, and both have to show
  // the new count.
  expect([card.post.resounds, ben.posts.of(id)[0]?.resounds]).toEqual([1, 1]);
  expect(await ben.reposts.resoundPublic(card)).toBe("You have already reposted this.");
  await ana.refreshes.refreshAttunedPublic({ force: true });
  expect(ana.activity.repostsOfMine()).toMatchObject([{ count: 1, unread: true }]);
  ana.activity.markRepostsSeen();
  expect(ana.activity.repostsOfMine()).toMatchObject([{ unread: false }]);
  expect(await ben.reposts.takeBackResound(card)).toBeUndefined();
  expect([card.post.resounds, ben.reposts.myResoundOf(shown.id)]).toEqual([0, undefined]);

  // The two dislikes before cancelled out, so this one alone makes the count of 1 that the author
  // is told below.
  await ben.v4.toggleDislike(id, shown.id);
  expect(await ben.v4.report(id, shown.id, "spam", " Look at it ")).toBeUndefined();
  expect(await ana.v4.myPostCounts(id, shown.id, author)).toEqual({ dislikes: 1, reports: 1 });

  // Once the post is gone, only the repost itself still names it.
  expect(await ben.reposts.resoundPublic(card)).toBeUndefined();
  expect(await ana.moderation.moderatePublic(id, "remove", { target: shown.id })).toBeUndefined();
  // The repost is a post on Ben's own profile. That has to be loaded, and the card is built from
  // the repost itself, as the original can't be looked up any more.
  const home = profileOf(b);
  await ben.posts.loadPublicPosts(home.id);
  const repost = ben.reposts.myResoundOf(shown.id) ?? expect.fail("it isn't there");
  expect(await ben.reposts.takeBackResound({ echo: home, post: repost })).toBeUndefined();
  expect(ben.reposts.myResoundOf(shown.id)).toBeUndefined();
});

test("a shared link shows what it leads to, and leaves nothing open", async () => {
  const [a, b] = await publicPhones("ana", "");
  const { id } = profileOf(a);
  const { cards, posts } = b.app.zidure;
  const host = b.app.program.build.hosts.web;
  await a.app.zidure.posting.postPublic(id, "x".repeat(221), { form: "clip" });
  const [post] = a.app.zidure.posts.of(id);
  const link = `https://${host}/p?e=${id}&p=${post?.id}`;
  const card = await cards.cardBehind(link);
  // 221 characters are one too many: 219 of them and the ellipsis make 220.
  expect(card).toMatchObject({ url: link, title: "@ana on Velmura", description: `${"x".repeat(219)}…` });
  expect(await cards.cardBehind(`https://${host}/p?h=ana`)).toMatchObject({
    title: "ana",
    description: "@ana",
  });
  // There is no await here: for a foreign host the method gives undefined itself, and not a
  // promise of it.
  expect(cards.cardBehind("https://elsewhere.example/p?h=ana")).toBeUndefined();
  // Nobody puts words into her mouth by answering there.
  await b.app.zidure.posting.postPublic(id, "I sell stolen boats", { parent: post?.id });
  const answer = b.app.zidure.posts.of(id).find(({ parent }) => parent);
  expect(await a.app.zidure.cards.cardBehind(`https://${host}/p?e=${id}&p=${answer?.id}`)).toMatchObject({
    title: "A post on Velmura",
  });

  expect(post && (await a.app.zidure.moderation.removeOwnPublic(id, post))).toBeUndefined();
  expect(await cards.cardBehind(link)).toBeUndefined();
  expect([posts.publicPosts.size, b.app.zidure.follows.attuned.size]).toEqual([0, 0]);
});

test("what is too long or belongs nowhere isn't sent", async () => {
  const [a] = await publicPhones("ana");
  const { id } = profileOf(a);
  const { posting } = a.app.zidure;
  const ref = { kind: "quote", echo: id, id: "p" } as const;
  // Each of these returns before #send. The blank text is no error: trimmed, it is empty and has
  // no media, so postPublic gives undefined without posting, which the count of 1 at the end
  // confirms.
  const refusals = [
    await posting.postPublic(id, "x", { title: "t".repeat(121) }),
    await posting.postPublic(id, "x".repeat(20_001)),
    await posting.postPublic(id, "👩‍👩‍👧".repeat(501), { form: "clip" }),
    await posting.postPublic(id, "x", { parent: "p", ref }),
    await posting.postPublic(id, "  "),
  ];
  expect(refusals).toEqual([
    "The title is too long — 120 characters at most.",
    "Too long — 20,000 characters at most.",
    "This is longer than this kind of post holds. Shorten it and try again.",
    "A reply cannot carry another post.",
    undefined,
  ]);
  // The emoji is made of several code points but counts as one character, so 500 of them just fit
  // into a clip and 501 don't.
  expect(await posting.postPublic(id, "👩‍👩‍👧".repeat(500), { form: "clip" })).toBeUndefined();
  expect(a.app.zidure.posts.of(id)).toHaveLength(1);
});

// The highest step that has been reached is told, not the exact number: 999 gives 500, and 2345
// gives 2000. Below 10 there is none.
test.each([
  [9, undefined],
  [10, 10],
  [999, 500],
  [2345, 2000],
])("%i likes are told as %s", (likes, told) => {
  expect(milestoneOf(likes)).toBe(told);
});

test.each([
  [
    { width: 300, height: 900 },
    { width: 300, height: 375 },
    { x: 0, y: 262.5, width: 300, height: 375 },
  ],
  [
    { width: 1000, height: 500 },
    { width: 480, height: 240 },
    { x: 0, y: 0, width: 1000, height: 500 },
  ],
])("the card of a post shows the middle of what is too tall", (source, size, part) => {
  // A width of 300 allows a height of 300 × 5 / 4 = 375, and the cut starts at (900 - 375) / 2 =
  // 262.5. The wide picture is kept whole and scaled to 480 across, while the narrow one isn't
  // enlarged.
  expect(postCardImage(source)[0]).toEqual({ part, size, quality: 78 });
  // A profile's card is a square of the shorter side, cut from the middle: (1200 - 800) / 2 = 200.
  expect(profileCardImage({ width: 1200, height: 800 })[0]?.part).toEqual({
    x: 200,
    y: 0,
    width: 800,
    height: 800,
  });
});

test("a profile shows what its owner has answered elsewhere, and nothing from under their mark", async () => {
  const [a, b] = await publicPhones("ana", "bea");
  const { posting, posts, profile } = a.app.zidure;
  const bea = b.app.zidure;
  const { id } = profileOf(a);
  expect(await posting.postPublic(id, "High tide", { form: "clip" })).toBeUndefined();
  const parent = posts.of(id)[0]?.id;
  expect(await bea.follows.attunePublic(profileOf(a))).toBeUndefined();
  expect(await bea.posting.postPublic(id, "Boots", { parent, asVoice: true })).toBeUndefined();
  expect(await bea.posting.postPublic(id, "Nameless", { parent })).toBeUndefined();
  const { cards } = await profile.voiceByHandle("bea");
  expect(cards.map(({ post }) => post.body)).toEqual(["Boots"]);
});

test("what was reposted on another device can be taken back on this one", async () => {
  const [a, b] = await publicPhones("ana", "ben");
  const ana = a.app.zidure;
  expect(await ana.posting.postPublic(profileOf(a).id, "High tide")).toBeUndefined();
  const [post] = ana.posts.of(profileOf(a).id);
  const card = { echo: profileOf(a), post: post ?? expect.fail("there is no post") };
  const tablet = await b.another();
  await tablet.app.zidure.access.acceptEchoConsent();
  // The tablet loads the profile before the repost is made, so it knows nothing of it when it
  // tries the same.
  await tablet.app.zidure.profile.loadMyVoice();
  expect(await b.app.zidure.reposts.resoundPublic(card)).toBeUndefined();
  const { reposts } = tablet.app.zidure;
  expect(await reposts.resoundPublic(card)).toBe("You have already reposted this.");
  // After the refusal the tablet has to know the repost that is already there, or it would have
  // nothing to take back.
  expect(reposts.myResoundOf(card.post.id)).toBeDefined();
});
