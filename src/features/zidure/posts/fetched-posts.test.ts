/*
 * Runs whole phones against a test relay and checks which public posts each one holds after
 * fetching, reviewing, deleting, following and reading. Most steps go through the same calls as
 * the app, which give undefined on success and a text to show on failure. Where the relay has to
 * fail, answer late or hold thousands of posts, the tests set its answers, hold its requests or
 * write to its store. The order of the awaited steps matters, because what a phone knows depends
 * on what it has fetched by then.
 */
import { expect, test } from "vitest";
import { hours, minutes } from "#test/clock.ts";
import type { Phone } from "#test/phone.ts";
import { profileOf, publicPhones } from "#test/zidure/public-phones.ts";

test("what waits for review is kept over a restart, and its author hears of the decision and has the words", async () => {
  const [a, b, c] = await publicPhones("ana", "", "");
  const { id } = profileOf(a);
  const ana = a.app.zidure;
  expect(await ana.moderation.setReviewMode(id, "all")).toBeUndefined();
  await ana.posting.postPublic(id, "Ask me", { form: "clip" });
  const [card] = (await b.app.zidure.feeds.wavesFeed("clip")).cards;
  if (!card) throw new Error("there is no post");
  expect(await b.app.zidure.follows.attuneForWave(card)).toBeUndefined();
  // A function, because the same reply is sent again after the mute, where it has to be refused.
  const reply = () => b.app.zidure.posting.postPublic(id, "Why?", { parent: card.post.id });
  expect(await reply()).toBeUndefined();
  expect(b.app.zidure.posting.afterPostNote).toBe("Sent — waiting for the Conductor to review it.");

  b.screen.allowed = true;
  await b.restart();
  const ben = b.app.zidure;
  await ben.refreshes.refreshHome();
  const shown = () => ben.posts.of(id).map(({ body, status }) => [body, status]);
  expect(shown()).toContainEqual(["Why?", "pending"]);
  // Fetching the echo's posts must not drop the waiting reply. Others don't get to see it: the
  // third phone reads the same thread and finds one post, the question.
  await ben.posts.refreshOnePublic(id);
  expect(shown()).toContainEqual(["Why?", "pending"]);
  expect(await c.app.zidure.posts.readPublicThread(id)).toBeUndefined();
  expect(c.app.zidure.posts.of(id)).toHaveLength(1);

  expect(await ben.pending.loadPendingPublic(id)).toContain("Only the Conductor");
  expect(await ana.pending.loadPendingPublic(id)).toBeUndefined();
  const [waiting] = ana.pending.reviewQueue.get(id) ?? [];
  // The decisions run one after another. Refusing a second time gives no error, so a repeated
  // request does no harm, while approving after the refusal is turned down and leaves the first
  // decision standing.
  const decide = (approve: boolean) => ana.moderation.reviewPublic(id, waiting?.id ?? "", approve);
  expect([await decide(false), await decide(true), await decide(false)]).toEqual([
    undefined,
    "Somebody else has decided on this post already.",
    undefined,
  ]);
  expect(ana.pending.reviewQueue.get(id)).toEqual([]);
  await ben.refreshes.refreshHome();
  await b.clock.settle();
  expect(b.screen.texts).toEqual(["@ana: Your reply was not approved by the Conductor"]);
  // The echo has no entry left among the pending ones, and the single post that remains is the
  // question itself.
  expect([ben.pending.pendingPublic.size, ben.posts.of(id).length]).toEqual([0, 1]);
  // In public, they would tell whose mark it was.
  expect(ben.drafts.all).toEqual([]);
  expect(ben.front.unposted.of(`reply/${card.post.id}`)).toMatchObject({ words: "Why?", asVoice: false });

  // The mute names the mark under which the waiting reply was written. The same reply from the
  // same phone is then turned down, which shows that the mute reaches its author by that mark.
  expect(await ana.moderation.moderatePublic(id, "mute", { target: waiting?.pn ?? "" })).toBeUndefined();
  expect(await reply()).toBe("The Conductor has muted you here.");
  expect(await ben.moderation.moderatePublic(id, "close")).toContain("Only the Conductor or a moderator");
});

// Differs from the test above in three ways: the post is made with flash, the reply is written as
// the voice, and the refusal arrives with loadPublicPosts instead of a refresh of the home. The
// words must then lie under "vazad/" and the post's id, not under "reply/", and still say that
// they were meant as the voice.
test("the words of a refused reply to a Vazad are back where that is answered", async () => {
  const [a, b] = await publicPhones("ana", "ben");
  const { id } = profileOf(a);
  const [ana, ben] = [a.app.zidure, b.app.zidure];
  expect(await ana.moderation.setReviewMode(id, "all")).toBeUndefined();
  expect(await ana.posting.postPublic(id, "By the sea", { flash: true })).toBeUndefined();
  expect(await ben.posts.readPublicThread(id)).toBeUndefined();
  const parent = ben.posts.of(id)[0]?.id ?? "";
  expect(await ben.posting.postPublic(id, "Which one?", { parent, asVoice: true })).toBeUndefined();
  expect(await ana.pending.loadPendingPublic(id)).toBeUndefined();
  const [waiting] = ana.pending.reviewQueue.get(id) ?? [];
  expect(await ana.moderation.reviewPublic(id, waiting?.id ?? "", false)).toBeUndefined();
  expect(await ben.posts.loadPublicPosts(id)).toBeUndefined();
  expect(ben.front.unposted.of(`vazad/${parent}`)).toMatchObject({ words: "Which one?", asVoice: true });
});

test("a reply that was let in and that its author then deleted doesn't come back as a refused one", async () => {
  const [a, b] = await publicPhones("ana", "");
  const { id } = profileOf(a);
  const [ana, ben] = [a.app.zidure, b.app.zidure];
  const reply = await waitingReply(a, b, { asVoice: false });
  b.screen.allowed = true;
  expect(await ana.moderation.reviewPublic(id, reply.id, true)).toBeUndefined();
  // No refresh is asked for between the approval and this deletion, so the reply in hand is still
  // the one from the pending list. Its absence from the echo afterwards must not be read as a
  // refusal: no notice appears and no words come back.
  expect(await ben.moderation.removeOwnPublic(id, reply)).toBeUndefined();
  await b.clock.settle();
  expect([ben.pending.pendingPublic.size, b.screen.texts]).toEqual([0, []]);
  expect(ben.front.unposted.of(`reply/${reply.parent}`).words).toBe("");
});

test("a refused reply keeps its @handle when that has moved to new words meanwhile", async () => {
  const pin = "246813";
  const [a, b] = await publicPhones("ana", "ben");
  const { id } = profileOf(a);
  const [ana, ben] = [a.app.zidure, b.app.zidure];
  expect(await b.app.accountPin.setVelmuraPin(pin)).toBeUndefined();
  const reply = await waitingReply(a, b, { asVoice: true });
  // The reply waits while the clock moves by 73, 24.1 and 73 hours, 170.1 in all and so more than
  // seven days, with the request for new words after the first 73. The decision comes when the
  // handle has already moved.
  await b.clock.jump(hours(73));
  await b.app.devices.refreshDevices();
  const { newWords } = b.app;
  expect(await newWords.requestRotation(newWords.newWordsForRotation(), pin)).toBeUndefined();
  await b.clock.jump(hours(24.1));
  await b.clock.skip(minutes(3));
  await b.clock.jump(hours(73));
  await b.clock.skip(minutes(3));
  expect(await ben.profile.loadMyVoice({ force: true })).toMatchObject({ handle: "ben" });
  // The present keys no longer count the reply's mark as the voice's. That the returned words
  // still say asVoice can therefore not be worked out from those keys, which is the point of this
  // test.
  expect(ben.keys.isVoices(reply.pn)).toBe(false);
  expect(await ana.moderation.reviewPublic(id, reply.id, false)).toBeUndefined();
  expect(await ben.posts.loadPublicPosts(id)).toBeUndefined();
  const words = ben.front.unposted.of(`reply/${reply.parent}`);
  expect(words).toMatchObject({ words: "Why?", asVoice: true });
});

/** What the second one has answered in the profile of the first one, who looks at each reply before others see it. */
async function waitingReply(a: Phone, b: Phone, { asVoice }: { asVoice: boolean }) {
  const { id } = profileOf(a);
  const [ana, ben] = [a.app.zidure, b.app.zidure];
  expect(await ana.moderation.setReviewMode(id, "all")).toBeUndefined();
  expect(await ana.posting.postPublic(id, "Ask me", { form: "clip" })).toBeUndefined();
  expect(await ben.follows.attunePublic(profileOf(a))).toBeUndefined();
  expect(await ben.posts.loadPublicPosts(id)).toBeUndefined();
  const parent = ben.posts.of(id)[0]?.id;
  expect(await ben.posting.postPublic(id, "Why?", { parent, asVoice })).toBeUndefined();
  return ben.pending.pendingPublic.get(id)?.[0] ?? expect.fail("it doesn't wait");
}

test("what was deleted doesn't come back with the late answer to an earlier refresh", async () => {
  const [a] = await publicPhones("ana");
  const { id } = profileOf(a);
  const { moderation, posting, posts } = a.app.zidure;
  expect(await posting.postPublic(id, "A slip", { form: "clip" })).toBeUndefined();
  const slip = posts.of(id)[0] ?? expect.fail("there is no post");
  // The refresh is under way before the deletion and gets its answer after it. That answer is set
  // once the deletion is done and serves a single request, so the held refresh receives the old
  // list, in which the post isn't marked as removed. The refresh still succeeds, and the mark has
  // to survive it.
  const answered = await overtaken(a, id);
  expect(await moderation.removeOwnPublic(id, slip)).toBeUndefined();
  const { body, created, pn } = slip;
  const old = { posts: [{ id: slip.id, body, created, pn }] };
  a.relay.test.answer(`/api/echo/${id}/posts`, 200, old, { times: 1 });
  expect(await answered()).toBe(true);
  expect(posts.of(id)).toMatchObject([{ removed: true }]);
});

test("a visit keeps what others still read, finds newer posts, and follows nobody", async () => {
  const [a, b] = await publicPhones("ana", "");
  const { id } = profileOf(a);
  const { follows, posts } = b.app.zidure;
  await a.app.zidure.posting.postPublic(id, "First", { form: "clip" });
  // Each read counts as one reader, and loadPublicPosts adds none. After two reads, the first
  // endPublicRead leaves the post in memory, and the second one takes away the posts and the echo.
  expect(await posts.readPublicThread(id)).toBeUndefined();
  expect(await posts.readPublicThread(id)).toBeUndefined();
  posts.endPublicRead(id);
  expect([posts.of(id).length, follows.attuned.size]).toEqual([1, 0]);
  expect(await posts.loadPublicPosts(id)).toBeUndefined();
  expect(follows.attuned.size).toBe(0);
  posts.endPublicRead(id);
  expect([posts.of(id).length, posts.publicEchoOf(id)]).toEqual([0, undefined]);

  const voice = profileOf(a);
  expect(await follows.attunePublic(voice)).toBeUndefined();
  await a.app.zidure.posting.postPublic(id, "Second", { form: "clip" });
  const postId = a.app.zidure.posts.of(id).at(-1)?.id ?? "";
  expect(await posts.readPublicThread(id, { postId })).toBeUndefined();
  expect(posts.find(id, postId)?.body).toBe("Second");

  // Whoever unfollows while the echo is being fetched stays out, and may read on.
  const loading = posts.loadPublicPosts(id);
  await follows.fadePublic(id);
  await loading;
  expect([follows.attuned.size, posts.of(id).length]).toEqual([0, 2]);
  posts.endPublicRead(id);
  expect(posts.of(id)).toEqual([]);
  await b.clock.settle();
  expect(await b.app.zidure.followLists.followCounts(id)).toMatchObject({ followers: 0 });
});

test("whoever fetches a reply, its reader is told of it, also when the service has lost their profile for a moment", async () => {
  const [a, b] = await publicPhones("ana", "ben");
  const { id } = profileOf(a);
  const { activity, posting, posts, refreshes } = a.app.zidure;
  a.screen.allowed = true;
  await posting.postPublic(id, "Hello", { form: "clip" });
  const parent = posts.of(id)[0]?.id;
  expect(await b.app.zidure.follows.attunePublic(profileOf(a))).toBeUndefined();
  expect(await b.app.zidure.posting.postPublic(id, "Hi", { parent })).toBeUndefined();
  expect(await posts.fetchPublicPosts(id)).toBeUndefined();
  await refreshes.refreshHome();
  await a.clock.settle();
  expect(a.screen.texts).toEqual([expect.stringMatching(/^@ana: .{4} replied to your post$/)]);

  // A single 404 must not be taken for the end of the echo. The first load reports it, the next
  // one succeeds, and the reply is still listed among the answers to the user.
  a.relay.test.answer(`GET /api/echo/${id}`, 404, {}, { times: 1 });
  expect(await posts.loadPublicPosts(id)).toBe("This is no longer available.");
  expect(await posts.loadPublicPosts(id)).toBeUndefined();
  expect(activity.repliesToMe()).toMatchObject([{ reply: { body: "Hi" } }]);

  // Nor does whoever has one of its threads open lose it by that.
  const ben = b.app.zidure;
  expect(await ben.posts.readPublicThread(id, { postId: parent ?? "" })).toBeUndefined();
  a.relay.test.answer(`GET /api/echo/${id}`, 404, {}, { times: 1 });
  expect(await ben.posts.fetchPublicPosts(id)).toBe("This is no longer available.");
  expect(await ben.posts.fetchPublicPosts(id)).toBeUndefined();
  expect([ben.follows.attuned.has(id), ben.posts.of(id).length]).toEqual([true, 2]);
});

test("deleting an old reply follows nobody again", async () => {
  const [a, b] = await publicPhones("ana", "");
  const { follows, moderation, posting, posts } = b.app.zidure;
  const home = profileOf(a);
  await a.app.zidure.posting.postPublic(home.id, "Hello", { form: "clip" });
  await follows.attunePublic(home);
  await posting.postPublic(home.id, "Hi", { parent: posts.of(home.id)[0]?.id });
  const reply = posts.of(home.id).at(-1) ?? expect.fail("there is no reply");
  await follows.fadePublic(home.id);
  expect(await posts.readPublicThread(home.id, { postId: reply.id })).toBeUndefined();
  expect(await moderation.removeOwnPublic(home.id, reply)).toBeUndefined();
  expect(posts.find(home.id, reply.id)?.removed).toBe(true);
  posts.endPublicRead(home.id);
  // Time passes before the check, so that a follow made with some delay would have happened by
  // then. The reach is read from the relay's own store, not just from what the phone believes.
  await b.clock.skip(minutes(10));
  expect([follows.attuned.size, a.relay.zidure.shelf.echo(home.id)?.reach]).toEqual([0, 0]);
});

test("of a long thread only the latest is kept in memory, until somebody opens it", async () => {
  const [a, b] = await publicPhones("ana", "");
  const { id } = profileOf(a);
  const { follows, keys, posts } = b.app.zidure;
  expect(await follows.attunePublic(profileOf(a))).toBeUndefined();
  // p0 to p500 are 501 posts of their own, and p501 to p999 are 499 replies to p500. With "mine"
  // and "answer" before them, the relay lists 1002.
  const thread = Array.from({ length: 1000 }, (_, at) => ({
    id: `p${at}`,
    parent: at > 500 ? "p500" : null,
  }));
  // Bears the user's own key in this echo. It and its answer are the oldest in the list and are
  // kept all the same, beside the latest 100 posts, p401 to p500, and the latest 100 replies, p900
  // to p999.
  const mine = { id: "mine", pn: keys.in(id)?.pub ?? "" };
  const path = `/api/echo/${id}/posts`;
  a.relay.test.answer(path, 200, { posts: [mine, { id: "answer", parent: "mine" }, ...thread] });
  expect(await posts.refreshOnePublic(id)).toBe(true);
  expect(posts.of(id).map((post) => post.id)).toEqual([
    "mine",
    "answer",
    ...thread.slice(401, 501).map((post) => post.id),
    ...thread.slice(-100).map((post) => post.id),
  ]);
  // Also when an earlier question is answered last.
  const answered = await overtaken(b, id);
  await posts.refreshOnePublic(id);
  await answered();
  expect(await posts.readPublicThread(id)).toBeUndefined();
  expect(posts.of(id)).toHaveLength(1002);
  // A list that isn't one makes the refresh fail, and what was held before stays as it was.
  a.relay.test.answer(path, 200, { posts: "odd" });
  expect([await posts.refreshOnePublic(id), posts.of(id).length]).toEqual([false, 1002]);
  // A relay that calls everything news isn't asked for the rest for ever.
  posts.forget(id);
  a.relay.test.answer(path, 200, { posts: thread, since: 1 });
  expect(await posts.refreshOnePublic(id)).toBe(true);
});

test("of a long profile only what has changed is fetched, until somebody opens it, and the answers to the user are never missing", async () => {
  const [a, b, c] = await publicPhones("ana", "", "");
  const home = profileOf(a);
  const ana = a.app.zidure;
  const cem = c.app.zidure;
  const post = (body: string, parent?: string) =>
    ana.posting.postPublic(home.id, body, { form: "clip", parent });
  await post("First");
  const first = ana.posts.of(home.id)[0] ?? expect.fail("there is no post");
  for (const { app } of [b, c]) expect(await app.zidure.follows.attunePublic(home)).toBeUndefined();
  await cem.posting.postPublic(home.id, "Mine", { parent: first.id });
  const { id: mine } = cem.posts.of(home.id).at(-1) ?? expect.fail("there is no reply");
  await post("Answer", mine);
  await post("New");
  // The relay now has First, Mine, Answer, New and 200 copies of New, 204 in all. Answer lies
  // behind 201 newer posts and so outside the latest 100, yet the phone whose user it answers has
  // to list it.
  multiply(a, "New", 200);
  for (const phone of [b, c]) {
    await phone.restart();
    expect(await phone.app.zidure.refreshes.refreshHome()).toBeUndefined();
  }
  expect(c.app.zidure.activity.repliesToMe()).toMatchObject([{ reply: { body: "Answer" } }]);
  const { posts } = b.app.zidure;
  expect(posts.of(home.id)).toHaveLength(100);

  const { body, id } = posts.of(home.id).at(-1) ?? expect.fail("there is nothing");
  // So many in an hour are more than anybody may post.
  await a.clock.jump(minutes(61));
  expect(await post("Latest")).toBeUndefined();
  // Opens the whole thread on the third phone, because the post to like is looked up among the
  // posts that it holds.
  expect(await c.app.zidure.posts.readPublicThread(home.id)).toBeUndefined();
  await c.app.zidure.likes.amplifyPublic(
    home.id,
    c.app.zidure.posts.find(home.id, id) ?? expect.fail("it's gone"),
  );
  // One refresh has to bring both kinds of change: a like on a post that was already held, and a
  // new post. The number held stays at 100, so the new one takes the place of an older one.
  expect(await posts.refreshOnePublic(home.id)).toBe(true);
  expect(posts.of(home.id)).toHaveLength(100);
  expect(posts.of(home.id).slice(-2)).toMatchObject([{ id, body, amp: 1 }, { body: "Latest" }]);
  expect(await posts.readPublicThread(home.id)).toBeUndefined();
  expect(posts.of(home.id)).toHaveLength(205);
});

test("a link leads to an old post and its replies, though thousands have come since", async () => {
  const [a, b] = await publicPhones("ana", "");
  const { id } = profileOf(a);
  const { posting, posts } = a.app.zidure;
  for (const text of ["Older", "Old"]) await posting.postPublic(id, text, { form: "clip" });
  const [older = "", postId = ""] = posts.of(id).map(({ id }) => id);
  await posting.postPublic(id, "Reply", { parent: postId });
  await posting.postPublic(id, "New", { form: "clip" });
  // With these copies there are 5004 posts. Old and its reply are still found by the link,
  // directly before the latest ones, while Older isn't held until a link asks for it too.
  multiply(a, "New", 5000);
  const there = b.app.zidure.posts;
  const first = () => there.of(id).slice(0, 3);
  expect(await there.readPublicThread(id, { postId })).toBeUndefined();
  expect(first().map(({ body }) => body)).toEqual(["Old", "Reply", "New"]);
  // It stays there below another one.
  expect(await there.readPublicThread(id, { postId: older })).toBeUndefined();
  // Ends one of the two reads. The other is still open, so the following load must leave both
  // linked posts and the reply in place.
  there.endPublicRead(id);
  expect(await there.loadPublicPosts(id)).toBeUndefined();
  expect(first().map(({ body }) => body)).toEqual(["Older", "Old", "Reply"]);
});

test("a follow that fails is none, and says why", async () => {
  const [a, b] = await publicPhones("ana", "");
  const voice = profileOf(a);
  const { follows } = b.app.zidure;
  // The failures hit different steps: fetching the echo, an echo that comes back with another id,
  // fetching its posts, and signing the follow. The second counts as no usable answer, though its
  // status is 200.
  const cases = [
    [`/api/echo/${voice.id}`, 404, {}, "This is no longer available."],
    [`/api/echo/${voice.id}`, 200, { id: "other", handle: "ana" }, "Could not reach the relay — try again."],
    [`/api/echo/${voice.id}/posts`, 500, { error: "odd" }, "Could not follow (odd)."],
    ["/api/echo_attune/sign", 429, {}, "Today's follow allowance is used up — try again tomorrow."],
  ] as const;
  for (const [path, status, body, text] of cases) {
    a.relay.test.answer(path, status, body, { times: 1 });
    // The failing answer is given once, yet both calls must report it. A second call during a
    // follow therefore has to share the attempt that is running, as one of its own would get past
    // the failure.
    const both = [follows.attunePublic(voice), follows.attunePublic(voice)];
    expect(await Promise.all(both)).toEqual([text, text]);
    expect(follows.attuned.size).toBe(0);
  }
  expect(await b.app.zidure.followLists.followCounts(voice.id)).toMatchObject({ followers: 0 });
  expect(await follows.attunePublic(voice)).toBeUndefined();
});

test("a profile can be deleted from a device that has only just got the account", async () => {
  const [a, b] = await publicPhones("ana", "");
  const tablet = await a.another();
  const { access, profile } = tablet.app.zidure;
  await access.acceptEchoConsent();
  // The first deletion fails because the echo can't be fetched, and the second has to work on the
  // same tablet without further steps. The phone then needs a forced load to notice that its
  // profile is gone.
  a.relay.test.answer(`/api/echo/${profileOf(a).id}`, 500, {}, { times: 1 });
  expect(await profile.deleteMyEchoesProfile()).toBe("Could not reach the relay — try again.");
  expect(await profile.deleteMyEchoesProfile()).toBeUndefined();
  expect(await b.app.zidure.profile.voiceByHandle("ana")).toMatchObject({
    error: "This profile is not available.",
  });
  await a.app.zidure.profile.loadMyVoice({ force: true });
  expect(a.app.zidure.profile.myVoice).toBeUndefined();
});

/** As many more posts like the one with these words. */
function multiply({ relay }: Phone, body: string, count: number): void {
  // The column names are read from the table, so that a copy takes over each value but n and id.
  // The ids are the numbers from 1 to count, as the limit covers the first row too. Use it once
  // per relay, with words that a single post has, or ids come up twice.
  const { store } = relay.zidure;
  const columns = store
    .all<{ name: string }>("SELECT name FROM pragma_table_info('posts') WHERE name NOT IN ('n', 'id')")
    .map(({ name }) => name);
  store.run(
    `INSERT INTO posts (id, ${columns}) WITH RECURSIVE count (i) AS (VALUES (1) UNION ALL SELECT i + 1 FROM count LIMIT ?)
      SELECT i, ${columns} FROM posts, count WHERE body = ?`,
    count,
    body,
  );
}

/** Begins a refresh whose answer waits, while what is asked later passes. Gives a function that lets it come. */
async function overtaken(
  { app, relay: { test: relay } }: Phone,
  echo: string,
): Promise<() => Promise<boolean>> {
  const path = `/api/echo/${echo}/posts`;
  // Forgets earlier requests, so that the poll below waits for the one that starts here. That
  // request must have reached the relay before the second hold, which is released at once and lets
  // later requests pass. The first stays held until the returned function is called, so a test has
  // to call it to get the result.
  relay.asked.delete(path);
  const release = relay.holdRequests(path);
  const late = app.zidure.posts.refreshOnePublic(echo);
  await expect.poll(() => relay.asked.has(path)).toBe(true);
  relay.holdRequests(path)();
  return () => {
    release();
    return late;
  };
}
