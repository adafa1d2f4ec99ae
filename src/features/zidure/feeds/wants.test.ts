/*
 * Plays out blocking, muting, answering and reposting between simulated phones, and checks what a
 * user then sees or is told of. Each test asks for phones of its own and names the app state
 * behind them after their users. Mostly one phone posts, the simulated clock moves on and another
 * phone refreshes before anything is read from it. Expectations on what a call returns also guard
 * the setup, as undefined stands for a post or a follow that went through.
 */
import { expect, test } from "vitest";
import { minutes } from "#test/clock.ts";
import { communityOf, granted, letIn } from "#test/zidure/communities.ts";
import { profileOf, publicPhones } from "#test/zidure/public-phones.ts";
import { isOfCommunity } from "./feed-item.ts";

test("whoever is blocked is silent everywhere, and there again once they are unblocked", async () => {
  const [a, b] = await publicPhones("ana", "ben");
  const ana = a.app.zidure;
  const ben = b.app.zidure;
  const home = profileOf(a).id;
  // Otherwise the empty list of texts expected below could come from notices that weren't allowed,
  // and not from the block.
  a.screen.allowed = true;
  expect(await ana.posting.postPublic(home, "Hello")).toBeUndefined();
  await ana.refreshes.refreshAttunedPublic({ force: true });
  // Clears the bell before Ben does anything, so the dot checked later would have to come from his
  // answer.
  ana.activity.markBellSeen();
  const key = profileOf(b).conductor;
  await ana.inbox.blockEchoKey(key, "@ben");

  expect(await ben.follows.attunePublic(profileOf(a))).toBeUndefined();
  // Ben finds the post among those on his own phone, which is why he follows Ana first. Its id
  // makes the next post an answer to her.
  const [hello] = ben.posts.of(home);
  expect(await ben.posting.postPublic(home, "Hi @ana", { parent: hello?.id, asVoice: true })).toBeUndefined();
  await a.clock.skip(minutes(2));
  await ana.refreshes.refreshAttunedPublic({ force: true });
  await a.clock.settle();
  expect([a.screen.texts, ana.activity.bellDot, ana.activity.echoActivity]).toEqual([[], false, 0]);
  expect(ana.activity.hasEchoActivity).toBe(false);
  expect([ana.activity.repliesToMe(), ana.inbox.voiceMentions]).toEqual([[], []]);

  // No refresh follows, so the answer and the mention have to come from what Ana's phone already
  // took in while Ben was blocked.
  await ana.inbox.unblockEchoSender(key);
  expect(ana.activity.repliesToMe()).toMatchObject([{ reply: { body: "Hi @ana" } }]);
  expect(ana.inbox.voiceMentions).toHaveLength(1);
  expect([ana.activity.hasEchoActivity, ana.activity.echoActivity]).toEqual([true, 1]);
});

test("of somebody whose post was only liked and answered, no more is news than what answers the user", async () => {
  const [a, b] = await publicPhones("ana", "ben");
  const ana = a.app.zidure;
  const ben = b.app.zidure;
  const { id: home } = profileOf(b);
  expect(await ben.posting.postPublic(home, "Hello", { form: "clip" })).toBeUndefined();
  const [card] = (await ana.feeds.wavesFeed("clip")).cards;
  expect(card && (await ana.likes.amplifyWave(card))).toBeUndefined();
  expect(await ana.posting.postPublic(home, "Hi", { parent: card?.post.id })).toBeUndefined();
  // Gives the activity flag and the count after two minutes and a forced refresh: [false, 0] means
  // no news, [true, 1] a single piece of it.
  const news = async () => {
    await a.clock.skip(minutes(2));
    await ana.refreshes.refreshAttunedPublic({ force: true });
    return [ana.activity.hasEchoActivity, ana.activity.echoActivity];
  };
  // One round runs while Ana listens for new posts, and its result isn't looked at. What counts is
  // what comes after she has stopped.
  const stop = ana.posts.followNew(() => {});
  await news();
  stop();

  expect(await ben.posting.postPublic(home, "Next", { form: "clip" })).toBeUndefined();
  expect(await news()).toEqual([false, 0]);
  // Ben's phone has to fetch Ana's "Hi" before he can find it and answer it. His "Next" answered
  // nobody and left her at [false, 0], while this answer brings [true, 1].
  await ben.refreshes.refreshAttunedPublic({ force: true });
  const answer = ben.posts.of(home).find(({ body }) => body === "Hi");
  expect(await ben.posting.postPublic(home, "Who is it?", { parent: answer?.id })).toBeUndefined();
  expect(await news()).toEqual([true, 1]);
});

test("a post and its repost are one in the feed, and the post stays there when the repost is taken back", async () => {
  const [a, b, c] = await publicPhones("ana", "ben", "");
  const { feeds, reposts } = b.app.zidure;
  const { follows, home } = c.app.zidure;
  expect(await a.app.zidure.posting.postPublic(profileOf(a).id, "Hello", { form: "clip" })).toBeUndefined();
  const [card] = (await feeds.wavesFeed("clip")).cards;
  expect(card && (await reposts.resoundPublic(card))).toBeUndefined();
  // The third phone follows both the author and the one who reposted, so "Hello" could reach it in
  // two ways, yet only one row is expected.
  for (const phone of [a, b]) expect(await follows.attunePublic(profileOf(phone))).toBeUndefined();
  await home.feed("clip").reload();
  expect(home.feed("clip").rows.filter((row) => !isOfCommunity(row))).toHaveLength(1);

  const own = b.app.zidure.home.feed("clip");
  await own.reload();
  const [repost] = own.rows;
  // Tells the type checker too that the row is a public one, which taking back a repost needs.
  if (!repost || isOfCommunity(repost)) return expect.fail("it isn't there");
  expect(await reposts.takeBackResound(repost)).toBeUndefined();
  // Read without another reload: the row has to change in place from the repost to the plain post,
  // with its count back at 0.
  expect(own.rows).toMatchObject([{ post: { body: "Hello", resounds: 0 } }]);
});

test("whoever is blocked is silent under each of their @handles, whoever takes the old one is heard, and unblocking brings all back", async () => {
  const [a, b, c] = await publicPhones("ana", "ben", "");
  const ana = a.app.zidure;
  const ben = b.app.zidure;
  const other = c.app.zidure;
  const home = profileOf(a).id;
  granted(await ana.posting.postPublic(home, "Look", { form: "clip" }));
  const community = await communityOf(a, [b]);
  const [card] = (await ben.feeds.wavesFeed("clip")).cards;
  // Says the same in two places, under Ana's post and in the community, since each is filtered on
  // its own way to her.
  const answer = async (text: string) => {
    granted(await ben.posting.postPublic(home, text, { parent: card?.post.id, asVoice: true }));
    granted(await ben.communities.posting.postToCommunity(community, text, { asVoice: true }));
    await a.clock.skip(minutes(1));
  };
  const heard = async () => {
    await ana.refreshes.refreshHome();
    granted(await ana.communities.reading.refreshCommunity(community, { anew: true }));
    await a.clock.settle();
    const posts = ana.communities.memberships.mine.get(community)?.posts ?? [];
    return [
      ana.activity.repliesToMe().map(({ reply }) => reply.body),
      posts.filter((post) => ana.wants(post)).map(({ asHandle, text }) => `${asHandle}: ${text}`),
    ];
  };
  const { conductor, id } = profileOf(b);
  ana.v4.toggleMuteHandle(id);
  await ana.inbox.blockEchoKey(conductor, "@ben");
  granted(await ben.profile.deleteMyEchoesProfile());
  granted(await ben.profile.createVoice("bennie", "Bennie", "", "paw:0"));
  await answer("It's me");
  expect(await heard()).toEqual([[], []]);

  granted(await other.profile.createVoice("ben", "Another Ben", "", "paw:0"));
  const { link = "" } = await ana.communities.invites.newInvite(community);
  await letIn(a, c, link);
  granted(await other.communities.posting.postToCommunity(community, "I'm new", { asVoice: true }));
  expect(await heard()).toEqual([[], ["ben: I'm new"]]);
  await ana.inbox.unblockEchoSender(conductor);
  // The order of the community's posts doesn't matter here, only that both are among them.
  expect(await heard()).toEqual([["It's me"], expect.arrayContaining(["bennie: It's me", "ben: I'm new"])]);
  ana.v4.toggleMuteHandle(id);
  expect(await heard()).toEqual([[], ["ben: I'm new"]]);
});
