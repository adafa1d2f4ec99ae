/*
 * Checks what ends up in a feed, from the merging of lists to whole phones that post, fetch, lock
 * and restart. The first two tests give hand-made cards straight to mergePublic and rowsOf. The
 * others run the app against a test relay, which can be cut off, told to refuse or made to hold
 * requests, and under a test clock. There the seen marks decide what a reload drops, so the order
 * of marking, reloading and locking is what each of those tests is about.
 */
import { expect, test } from "vitest";
import type { V4Form } from "#records/zidure/form-limits.ts";
import { PublicEcho } from "#records/zidure/public-echo.ts";
import { EchoPost, type WaveCard } from "#records/zidure/public-post.ts";
import { seconds } from "#test/clock.ts";
import { communityOf } from "#test/zidure/communities.ts";
import { profileOf, publicPhones } from "#test/zidure/public-phones.ts";
import { titleOf } from "../chapters/shelves.ts";
import { feedKey, isOfCommunity } from "./feed-item.ts";
import { mergePublic, rowsOf } from "./feed-rows.ts";
import { isMuted } from "./wants.ts";

test("lists take turns, and a post that is in several has the first place that it gets", () => {
  const cards = (...names: string[]) => names.map((name) => card(name));
  const merged = (...lists: WaveCard[][]) => mergePublic(...lists).map(({ post }) => post.id);
  // One card is taken from each list per round. The second list is used up after two rounds, so
  // the third gives only a3 and c3.
  expect(merged(cards("a1", "a2", "a3"), cards("b1", "b2"), cards("c1", "c2", "c3"))).toEqual([
    "a1",
    "b1",
    "c1",
    "a2",
    "b2",
    "c2",
    "a3",
    "c3",
  ]);
  // In the second round x comes up in both lists. The first list's turn places it, the second's is
  // skipped, and b follows in the third round.
  expect(merged(cards("a", "x", "b"), cards("y", "x"), [])).toEqual(["a", "y", "x", "b"]);
  expect(merged([], [])).toEqual([]);
});

test("a feed shows neither what the user doesn't want to read nor the other form, also where it was reposted", () => {
  const repost = (name: string, of: WaveCard, echo = "ana") => {
    // The ref only names the carried post; its content and its echo travel in ref_post, which is
    // what lets a filter judge a repost by what it carries.
    const ref = { kind: "resound", echo: of.echo.id, id: of.post.id };
    return card(name, {
      echo,
      ref,
      ref_post: { ...EchoPost.toJson(of.post), echo: PublicEcho.toJson(of.echo) },
    });
  };
  const long = card("long", { form: "chapter" });
  // Apart from the two long ones no card names a form, and "plain" still counts as a clip. "of
  // long" names none either, yet is listed under chapters, since the carried post decides.
  const cards = [
    card("boring", { echo: "dull" }),
    card("plain"),
    card("muted", { echo: "loud" }),
    repost("of muted", card("theirs", { echo: "loud" })),
    card("disliked"),
    repost("of disliked", card("disliked")),
    card("for a day", { kind: "flash" }),
    card("gone", { removed: true }),
    long,
    repost("of long", long),
  ];
  // Dislike takes a post out, also from within a repost, while an echo in notInteresting only
  // loses its place: "boring" comes first in the input and last among the clips.
  const taste = {
    notInteresting: new Set(["dull"]),
    isDisliked: (_: string, post: string) => post === "disliked",
  };
  // Muting is applied here, before rowsOf, which is given no set of muted echoes.
  const wanted = cards.filter((card) => !isMuted(card, new Set(["loud"])));
  const shown = (form: V4Form) => rowsOf(wanted, form, taste).map(({ post }) => post.id);
  expect(shown("clip")).toEqual(["plain", "boring"]);
  expect(shown("chapter")).toEqual(["long", "of long"]);
});

test("what was seen goes with the next refresh, and nothing goes when nobody answers", async () => {
  const [ana, ben] = await publicPhones("ana", "");
  const home = profileOf(ana).id;
  for (const text of ["one", "two", "three"])
    expect(await ana.app.zidure.posting.postPublic(home, text, { form: "clip" })).toBeUndefined();
  const feed = () => ben.app.zidure.home.feed("clip");
  const cards = () => feed().rows.flatMap((item) => (isOfCommunity(item) ? [] : item));
  const shown = () => cards().map(({ post }) => post.body);
  // The reload is begun but not awaited before the clock moves, because waits that hang on the
  // test clock can't end until it is skipped.
  const reload = async () => {
    const reloading = feed().reload();
    await ben.clock.skip(seconds(11));
    return reloading;
  };

  ben.wire.cut();
  // Nobody is followed, so that the answer "nothing new" would come without a question.
  expect(await reload()).toBe(false);
  // An unanswered reload counts as failed only while there are no rows, as here. Further down the
  // same cut leaves failed false, because two posts are still shown.
  expect(feed()).toMatchObject({ failed: true, loading: false, rows: [] });

  ben.wire.mend();
  await ben.clock.skip(seconds(30));
  expect(await reload()).toBe(true);
  expect(shown().sort()).toEqual(["one", "three", "two"]);
  const seen = cards().find(({ post }) => post.body === "two") ?? expect.fail("it isn't there");
  ben.app.zidure.v4.markSeen(seen.echo.id, seen.post.id);
  // Marking alone removes nothing. The rows don't look at seen marks; the next answered reload
  // does.
  expect(shown()).toContain("two");
  // The others answer.
  ben.relay.test.answer("/api/echo/feed", 503, {}, { times: 1 });
  // One refused request doesn't make the reload fail. "two" was seen before this reload began, so
  // it isn't among what is still being read and is dropped.
  expect(await reload()).toBe(true);
  expect(shown().sort()).toEqual(["one", "three"]);
  const before = feed().rows;
  ben.wire.cut();
  expect(await reload()).toBe(false);
  expect(feed()).toMatchObject({ failed: false });
  // Compares identity, not content: the getter hands out the same array until an item in it
  // changes, which spares the views a redraw.
  expect(feed().rows).toBe(before);

  ben.wire.mend();
  await ben.clock.skip(seconds(30));
  await reload();
  expect(shown().sort()).toEqual(["one", "three"]);
  // The feed's own list doesn't outlive a restart, so "two" can stay away afterwards only if the
  // seen mark was kept.
  await ben.restart();
  await reload();
  expect(shown().sort()).toEqual(["one", "three"]);
  expect(new Set(feed().rows.map(feedKey)).size).toBe(2);
});

test("a community's post that was reposted stands in the feed once, and with its words on the shelf", async () => {
  const [a, b] = await publicPhones("ana", "");
  const id = await communityOf(a, [], { hidden: false });
  const { memberships, posting, reading, reposts } = a.app.zidure.communities;
  await posting.postToCommunity(id, "The tide is out", { form: "chapter" });
  await reading.refreshCommunity(id);
  const community = memberships.mine.get(id) ?? expect.fail("there is no community");
  for (const post of community.posts) expect(await reposts.resoundCommunity(community, post)).toBeUndefined();
  const { follows, home, shelf } = b.app.zidure;
  await follows.attunePublic(profileOf(a));
  const feed = a.app.zidure.home.feed("chapter");
  // All three reloads are under way before the clock is skipped, so that one skip serves them
  // together.
  const loaded = Promise.all([home.feed("chapter").reload(), shelf.reload(), feed.reload()]);
  await b.clock.skip(seconds(11));
  await loaded;
  // The author's phone knows both the community's post and its repost, and still has one row for
  // them.
  expect([home.feed("chapter").rows, feed.rows].map(({ length }) => length)).toEqual([1, 1]);
  expect(shelf.shelves.read.map(({ card }) => titleOf(card))).toEqual(["The tide is out"]);
  for (const post of community.posts) expect(await reposts.takeBackCommunityResound(post)).toBeUndefined();
  // No reload comes between. Where the row was the user's own repost, the getter puts the
  // community's post in its place, so the words stay in sight.
  expect(feed.rows.map(titleOf)).toEqual(["The tide is out"]);
});

test("what the user posts while the feed is being fetched stays before their eyes", async () => {
  const [ana] = await publicPhones("ana");
  const { home, posting, posts, v4 } = ana.app.zidure;
  const { id } = profileOf(ana);
  // Holding the answer back opens the gap in which the user posts. The reload notes what has been
  // seen as soon as it is called, when this feed is still empty.
  const release = ana.relay.test.holdRequests("/api/echo/feed");
  const reloading = home.feed("clip").reload();
  expect(await posting.postPublic(id, "Just now", { form: "clip" })).toBeUndefined();
  home.posted();
  // Seen only after the reload began, so the post counts as still being read when the answer is
  // taken. Marked before it and already in the feed, it would be dropped.
  v4.markSeen(id, posts.of(id)[0]?.id ?? "");
  release();
  expect(await reloading).toBe(true);
  expect(home.feed("clip").rows).toMatchObject([{ post: { body: "Just now" } }]);
});

test("what the user was reading is there again after the lock, and goes with the next refresh", async () => {
  const [ana] = await publicPhones("ana");
  const { appLock, zidure } = ana.app;
  const { id } = profileOf(ana);
  expect(await zidure.posting.postPublic(id, "The sea", { form: "clip" })).toBeUndefined();
  const feed = () => zidure.home.feed("clip");
  await feed().reload();
  zidure.v4.markSeen(id, zidure.posts.of(id)[0]?.id ?? "");
  await appLock.setAppPin("482917");
  await appLock.setAppLockEnabled(true);
  // The second lock finds a feed that has not been fetched since the first. The keys must pass
  // from one emptied feed to the next, or the post would be lost here.
  for (let time = 0; time < 2; time++) {
    await appLock.lockNow();
    expect(feed().rows).toEqual([]);
    expect(await appLock.tryUnlockWithPin("482917")).toBe(true);
    await ana.clock.settle();
  }
  // The first answer spares the seen post because its key was kept over the lock, and then forgets
  // those keys. The second reload finds it in the list, seen, and drops it.
  await feed().reload();
  expect(feed().rows).toMatchObject([{ post: { body: "The sea" } }]);
  await feed().reload();
  expect(feed().rows).toEqual([]);
});

/**
 * Makes a card whose id is also its body, so that tests can tell posts apart by one word. Other
 * fields given, such as form, removed or ref, go into the post's JSON and win over these defaults.
 */
function card(id: string, { echo = "ana", ...post }: Record<string, unknown> = {}): WaveCard {
  const json = { id: echo, handle: echo, kind: "voice", conductor: "" };
  return { post: EchoPost.fromJson({ id, body: id, ...post }), echo: PublicEcho.fromJson(json) };
}
