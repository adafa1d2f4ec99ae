/*
 * Runs communities end to end on simulated phones that share one relay, with a clock the tests
 * move by hand. Calls that change something usually give undefined when they succeed and a message
 * when they fail, so many steps are checked with toBeUndefined. What a phone knows is read from
 * its memberships after a refresh, a visit or readingOf. The relay is steered through relay.test,
 * which holds requests, withholds replies or gives prepared answers, and its store is changed with
 * SQL where posting by hand would be slow. Steps build on earlier ones within a test, so their
 * order matters.
 */
import { readdir, readFile } from "node:fs/promises";
import { expect, test } from "vitest";
import { VelmuraIdentity } from "#crypto/identity/identity.ts";
import { hours, minutes, seconds } from "#test/clock.ts";
import type { Phone } from "#test/phone.ts";
import { sample } from "#test/samples.ts";
import { communityOf, letIn, lost, readingOf } from "#test/zidure/communities.ts";
import { publicPhones } from "#test/zidure/public-phones.ts";

/**
 * The text a caller gets when the relay's answer doesn't come. It is compared word for word, so it
 * has to change together with the message in the app.
 */
const noAnswer = "Could not reach the relay — try again.";

test("an Exclusive community is founded, joined by its link and read, and the relay knows none of its words", async () => {
  // Ana founds the community, Ben asks to join it, and Cem stays outside with nothing but its id.
  const [a, b, c] = await publicPhones("ana", "ben", "");
  const [ana, ben, cem] = [a, b, c].map(({ app }) => app.zidure.communities);
  // Elements taken out of a mapped array may be undefined for the type checker, and this narrows
  // all three at once.
  if (!ana || !ben || !cem) return;
  const id = await communityOf(a);
  const link = ana.invites.linkOf(id) ?? "";
  const { info } = await ben.joining.byInvite(link);
  expect(info).toMatchObject({ handle: "sea_people", listing: "hidden" });
  // Knowing the id isn't enough while the community is hidden: without the link and an approval, a
  // visit ends in not_open.
  expect(await cem.reading.visit(id)).toMatchObject({ code: "not_open" });
  // The info was matched above, so an undefined here comes from the join itself and means that it
  // succeeded. Success only makes Ben a requester, which is why his state is checked next.
  expect(info && (await ben.joining.join(info, { invite: link, note: "It's me" }))).toBeUndefined();
  expect(ben.memberships.mine.get(id)?.state).toBe("requested");

  // The staff alone learns who asks.
  for (const { wire } of [a, b]) wire.heard = new Map();
  expect(await ana.reading.refreshCommunity(id)).toBeUndefined();
  // Ben's note can be read on Ana's phone only after her refresh, which also raises her private
  // unread count to 1.
  const [request] = ana.staff.requestsOf(id);
  const member = request?.member ?? "";
  expect([request?.note, ana.memberships.privateUnread]).toEqual(["It's me", 1]);
  // The lookup isn't awaited. Its result arrives while the clock settles, and only then can the
  // handle behind the member's mark be expected in known.
  if (request) ana.requesters.lookUp(id, request);
  await a.clock.settle();
  expect(ana.requesters.known(id, member)).toEqual({ handle: "ben", name: "ben" });
  expect(await ana.staff.decide(id, member, "approve", request?.box)).toBeUndefined();

  // The same words are searched for in the relay's files at the end, so they have to be a phrase
  // that wouldn't turn up there for another reason.
  const words = "Only for the sea people";
  const photo = new Uint8Array(5000).fill(7);
  const media = [{ bytes: photo, kind: "image" as const }];
  // The author shows her handle with asVoice, and saves: false is what Ben later reads as nsv:
  // true. Nothing is said about screenshots here, and ns stays false.
  const post = { title: "Tonight", media, asVoice: true, saves: false };
  expect(await ana.posting.postToCommunity(id, words, post)).toBeUndefined();
  expect(await readingOf(b, id)).toEqual([words]);
  await b.clock.settle();
  // Both phones have to ask the relay about the voice, but no such message may also contain the
  // community's id, or the relay could connect the two. The check for a non-empty list comes first
  // because an empty one would satisfy the second check without proving anything.
  const asksWho = "GET /api/echo/voice-of/";
  for (const { wire } of [a, b]) {
    const lines = [...(wire.heard?.values() ?? [])].filter((sent) => sent.includes(asksWho));
    expect(lines).not.toEqual([]);
    expect(lines.filter((sent) => sent.includes(id))).toEqual([]);
  }
  const [read] = ben.memberships.mine.get(id)?.posts ?? [];
  expect(read).toMatchObject({ title: "Tonight", asHandle: "ana", nsv: true, ns: false });
  const [file] = read?.media ?? [];
  // All 5000 bytes have to come back unchanged after the file has been sent and opened by another
  // member.
  expect(file && (await ben.reading.openFile(id, file))).toEqual(photo);
  expect(await ben.posting.postToCommunity(id, "I'm in", { parent: read?.id ?? "" })).toBeUndefined();
  expect(await readingOf(a, id)).toEqual([words, "I'm in"]);

  // Ben's phone starts afresh from what it has stored. Reading both posts again shows that his
  // membership and what he needs to open them have outlived the restart.
  await b.restart();
  expect(await readingOf(b, id)).toEqual([words, "I'm in"]);
  // The folder is read with all its subfolders, so directories are filtered out and each path is
  // put together from the entry's own parent.
  const files = await readdir(a.relay.zidure.folder, { recursive: true, withFileTypes: true });
  const kept = files.filter((one) => one.isFile()).map((one) => readFile(`${one.parentPath}/${one.name}`));
  // Without this, an empty folder would let the search below succeed with nothing searched.
  expect(kept.length).toBeGreaterThan(1);
  for (const one of await Promise.all(kept)) expect(one.includes(words)).toBe(false);
});

test("a ban ends what somebody reads, with one new key although two of the staff refresh at once", async () => {
  const [a, b, c, d] = await publicPhones("", "", "", "");
  const id = await communityOf(a, [b, c]);
  const [ana, ben, cem] = [a, b, c].map(({ app }) => app.zidure.communities);
  if (!ana || !ben || !cem) return;
  // Members are addressed by their mark in this community, not by their account. Cem's is noted
  // while he still belongs to it.
  const banned = cem.marks.in(id) ?? "";
  // Ben joins the staff so that a second phone can also react to the ban. His refresh lets him
  // learn of it before the ban.
  expect(await ana.staff.decide(id, ben.marks.in(id) ?? "", "appoint")).toBeUndefined();
  await ben.reading.refreshCommunity(id);
  // The epoch before the ban is the measure for the end of the test, where exactly one more is
  // expected.
  const before = ana.memberships.mine.get(id)?.info.keyEpoch ?? 0;
  expect(await ana.staff.decide(id, banned, "remove")).toBeUndefined();
  const link = ana.invites.linkOf(id) ?? "";
  // Ana refreshes twice and Ben once at the same moment, while a fourth phone is being let in.
  // This is the race in which several staff phones could each make a new key.
  await Promise.all([
    ...[ana, ana, ben].map(({ reading }) => reading.refreshCommunity(id, { anew: true })),
    letIn(b, d, link),
  ]);
  await a.clock.settle();
  expect(await ana.posting.postToCommunity(id, "Among us")).toBeUndefined();
  // The newcomer who was let in during the change of keys has to read the post too, not only those
  // who were there before.
  for (const one of [a, b, d]) expect(await readingOf(one, id)).toEqual(["Among us"]);
  // Three refreshes ran at once, yet the epoch rises by one: from 1 it would go to 2, not to 4.
  expect(ana.memberships.mine.get(id)?.info.keyEpoch).toBe(before + 1);
  expect(await cem.reading.refreshCommunity(id)).toBe("You were removed from this community.");
  expect(await cem.posting.postToCommunity(id, "Still here?")).toBe("Join the community first.");
  // Being refused by the relay isn't all: the new key itself must never have reached Cem's phone.
  expect(cem.memberships.mine.get(id)?.keys.has(before + 1)).toBe(false);
});

test("strangers read what was posted while a community was open, and only meanwhile", async () => {
  const [a, b] = await publicPhones("ana", "");
  const id = await communityOf(a);
  const ana = a.app.zidure.communities;
  const ben = b.app.zidure.communities;
  // Opens the community with false and closes it again with true, and fails the test at once if
  // the settings aren't accepted.
  const turn = async (hidden: boolean) => {
    expect(await ana.settings.updateSettings(id, { hidden })).toBeUndefined();
  };
  // Posted while the community is still hidden, so it must stay unreadable for strangers even
  // after the community opens.
  expect(await ana.posting.postToCommunity(id, "Before")).toBeUndefined();
  await turn(false);
  expect(await ana.posting.postToCommunity(id, "Open")).toBeUndefined();
  expect(await ben.reading.visit(id)).toEqual({});
  expect(ben.memberships.visited.get(id)?.posts.map(({ text }) => text)).toEqual(["Open"]);
  // An open community's posts also reach people through the feed, and the item says which
  // community it comes from.
  const { items } = await ben.reading.openFeed("clip");
  expect(items).toMatchObject([{ community: { id }, post: { text: "Open" } }]);
  await turn(true);
  expect(await ana.posting.postToCommunity(id, "After")).toBeUndefined();
  expect(await ben.reading.visit(id)).toMatchObject({ code: "not_open" });
  // Ben holds the id of a post he has already read, but closing the community ends this way in as
  // well.
  expect(await ben.reading.communityPost(id, items[0]?.post.id ?? "")).toBeUndefined();
  expect((await ben.reading.openFeed("clip")).items).toEqual([]);
  // For its founder nothing depends on whether the community was open: all three posts are there,
  // oldest first.
  expect(await readingOf(a, id)).toEqual(["Before", "Open", "After"]);
});

test.each([
  { who: "a member", hidden: true },
  { who: "a visitor", hidden: false },
])("$who gets to a post by its link, and by reading on, after many newer ones", async ({ hidden }) => {
  const [a, b] = await publicPhones("", "");
  // In the hidden case Ben is let in as a member. In the open one nobody is, and he reads as a
  // visitor.
  const id = await communityOf(a, hidden ? [b] : [], { hidden });
  const ana = a.app.zidure.communities;
  const ben = b.app.zidure.communities;
  const fill = (from: number, to: number) => fillUp(a, from, to);
  expect(await ana.posting.postToCommunity(id, "First")).toBeUndefined();
  const [first] = ana.memberships.mine.get(id)?.posts ?? [];
  // These are dated 1 to 1100 milliseconds after the first post. The clock then moves on by two
  // seconds so that the reply is newer than all of them.
  fill(1, 1100);
  await a.clock.skip(seconds(2));
  expect(await ana.posting.postToCommunity(id, "Still true", { parent: first?.id ?? "" })).toBeUndefined();

  // Members refresh and visitors visit, and the two report success differently: undefined for the
  // first, an empty object for the second.
  const read = async () => {
    expect(await (hidden ? ben.reading.refreshCommunity(id) : ben.reading.visit(id))).toEqual(
      hidden ? undefined : {},
    );
    const reading = ben.memberships.readingOf(id);
    if (!reading) throw new Error("nothing to read");
    return reading;
  };
  // This object is kept for the rest of the test. Later calls of read ignore what it returns, so
  // the phone has to go on updating the same reading in place.
  const reading = await read();
  // The filled-in posts can't be opened and have no text, so they drop out here and only the two
  // real posts can show up.
  const words = () => reading.posts.flatMap(({ text }) => text ?? []);
  // Counts threads by their id, so replies are left out and a post that was loaded twice would
  // count once.
  const threads = () => new Set(reading.posts.flatMap(({ id, parent }) => (parent ? [] : id))).size;
  // One refresh brings 500 threads. The reply is the newest post of all but stays out of sight
  // while the thread it belongs to hasn't been loaded.
  expect([words(), threads()]).toEqual([[], 500]);
  // The link leads straight to the old post, without the pages in between, and brings its reply
  // along.
  expect((await ben.reading.communityPost(id, first?.id ?? ""))?.post.text).toBe("First");
  expect(words()).toEqual(["First", "Still true"]);
  const counts: number[] = [];
  while (ben.reading.hasOlder(reading)) {
    expect(await ben.reading.readOlder(reading)).toBeUndefined();
    counts.push(threads());
  }
  // In the end there are 1101 threads: the first post and the 1100 filled in after it. Then
  // hasOlder turns false and the loop stops.
  expect(counts).toEqual([1000, 1101]);
  // What comes meanwhile takes nothing away, unless it is so much that there would be a gap.
  fill(1101, 1400);
  await read();
  expect([threads(), words(), ben.reading.hasOlder(reading)]).toEqual([1401, ["First", "Still true"], false]);
  // These are 600 more, but a read brings only 500, so 100 would be missing in the middle. The
  // reading starts over with the newest 500 and offers older ones again. The 300 before fitted
  // into one read and were added to the 1101, which made 1401.
  fill(1401, 2000);
  await read();
  expect([threads(), ben.reading.hasOlder(reading)]).toEqual([500, true]);
});

test("the likes of an old post are no news when its author reads on to it", async () => {
  const [a] = await publicPhones("ana");
  const id = await communityOf(a);
  const { communities, notifications, refreshes } = a.app.zidure;
  expect(await communities.posting.postToCommunity(id, "Long ago")).toBeUndefined();
  // The likes are written straight into the store, before the copies are made, so the copies carry
  // the same number.
  a.relay.zidure.store.run("UPDATE posts SET amp = 3");
  // With 600 newer posts the old one doesn't fit into the first 500, so its likes are met only
  // when reading on.
  fillUp(a, 1, 600);
  expect(await communities.reading.refreshCommunity(id)).toBeUndefined();
  await refreshes.refreshHome();
  await a.clock.settle();
  // Marks what has come so far as seen, so that anything the next step adds would stand out as
  // news.
  notifications.opened();
  const mine = communities.memberships.mine.get(id);
  expect(mine && (await communities.reading.readOlder(mine))).toBeUndefined();
  notifications.opened();
  expect(mine?.posts.flatMap(({ text }) => text ?? [])).toEqual(["Long ago"]);
  // A single entry of the kind update is left. Reading on to the old post has added none for its
  // three likes.
  expect(notifications.entries?.map(({ kind }) => kind)).toEqual(["update"]);
});

test("whoever has read on doesn't keep what is removed, and misses nothing that came while they were away", async () => {
  const [a, b] = await publicPhones("", "");
  const id = await communityOf(a, [b]);
  const { memberships, posting } = a.app.zidure.communities;
  const ben = b.app.zidure.communities;
  for (const words of ["First", "Rude", "Mistaken"])
    expect(await posting.postToCommunity(id, words)).toBeUndefined();
  // Looks the post up by its words on the founder's phone, removes it there and gives its id, so
  // that Ben can be sent to exactly that thread.
  const remove = async (words: string) => {
    const post = memberships.mine.get(id)?.posts.find(({ text }) => text === words);
    expect(post && (await posting.removeCommunityPost(post))).toBeUndefined();
    return post?.id ?? "";
  };
  // Adds 1101 posts, dated from one second after the first. Ben has to read on more than once
  // before he reaches the three real ones.
  fillUp(a, 1000, 2100);
  expect(await ben.reading.refreshCommunity(id, { anew: true })).toBeUndefined();
  const mine = ben.memberships.mine.get(id);
  if (!mine) throw new Error("nothing to read");
  // Reads on until nothing older is offered, then gives the readable words in alphabetical order,
  // so that the order of the posts plays no part.
  const readAll = async () => {
    while (ben.reading.hasOlder(mine)) expect(await ben.reading.readOlder(mine)).toBeUndefined();
    return mine.posts.flatMap(({ text }) => text ?? []).sort();
  };
  expect(await ben.reading.readOlder(mine)).toBeUndefined();
  // The way further back stays open where the last post on this page has gone.
  const last = mine.posts.find(({ created }) => created === mine.since)?.id ?? "";
  a.relay.zidure.store.run("UPDATE posts SET status = 'removed' WHERE id = ?", last);
  expect(await ben.reading.refreshThread(id, last)).toBeUndefined();
  expect(await readAll()).toEqual(["First", "Mistaken", "Rude"]);

  // The removal is an argument, so it is finished before the thread is refreshed. Ben learns of it
  // from that refresh.
  expect(await ben.reading.refreshThread(id, await remove("Rude"))).toBeUndefined();
  expect(await readAll()).toEqual(["First", "Mistaken"]);
  // This time Ben isn't sent to the thread. Beginning again makes him read everything anew, and
  // the removed post must not survive from what he had.
  await remove("Mistaken");
  ben.reading.beginAgain(id);
  expect(await ben.reading.refreshCommunity(id)).toBeUndefined();
  expect(await readAll()).toEqual(["First"]);

  // 601 posts come while Ben is away, more than one refresh brings. The clock moves four seconds
  // so that his own post is newer than the last of them, at 3.6 seconds.
  fillUp(a, 3000, 3600);
  await a.clock.skip(seconds(4));
  expect(await ben.posting.postToCommunity(id, "Back again")).toBeUndefined();
  expect(await ben.reading.refreshCommunity(id)).toBeUndefined();
  // Ben had read to the very end before. The gap that has opened since has to offer older posts
  // again, or he would miss what lies in it.
  expect(ben.reading.hasOlder(mine)).toBe(true);
  expect(await readAll()).toEqual(["Back again", "First"]);
});

test("a thread has all of its replies, also where those of the whole community are too long for one answer", async () => {
  const [a, b] = await publicPhones("", "");
  const id = await communityOf(a, [b]);
  const { memberships, posting } = a.app.zidure.communities;
  const ben = b.app.zidure.communities;
  for (const words of ["One", "Two"]) expect(await posting.postToCommunity(id, words)).toBeUndefined();
  fillUp(a, 1, 24);
  const { store } = a.relay.zidure;
  // Ana hasn't refreshed since the copies were added, so her phone knows just the two real posts,
  // which become the parents of the 24 copies.
  const threads = memberships.mine.get(id)?.posts.map((post) => post.id) ?? [];
  // Odd and even numbers are dealt out to the two threads, 12 replies each. The hex of 149000 zero
  // bytes is 298000 characters, so one thread carries about 3.6 million characters and both
  // together about 7.2 million.
  for (const [at, thread] of threads.entries())
    store.run(
      `UPDATE posts SET parent = ?, body = hex(zeroblob(149000)) WHERE id LIKE 'post %' AND n % 2 = ${at}`,
      thread,
    );
  // The replies were put in by SQL, so the count on each parent is set by hand to match them.
  store.run("UPDATE posts SET reverbs = 12 WHERE parent IS NULL");
  for (const thread of threads) {
    expect(await ben.reading.refreshThread(id, thread)).toBeUndefined();
    const replies = ben.memberships.mine.get(id)?.posts.filter(({ parent }) => parent === thread);
    expect(replies).toHaveLength(12);
  }
});

test("a new post stays in sight when an answer to an earlier question comes late", async () => {
  const [a] = await publicPhones("");
  const id = await communityOf(a);
  const { memberships, posting, reading } = a.app.zidure.communities;
  const path = `/api/echo/${id}/sealed`;
  const release = a.relay.test.holdRequests(path);
  // One prepared answer without posts stands for the state before the new post. Being limited to
  // one time, it leaves later requests to the relay itself.
  a.relay.test.answer(`GET ${path}`, 200, { posts: [] }, { times: 1 });
  // Not awaited, because the request is held. The post below has to be finished while this older
  // question is still open.
  const late = reading.refreshCommunity(id, { anew: true });
  expect(await posting.postToCommunity(id, "I'm here")).toBeUndefined();
  release();
  expect(await late).toBeUndefined();
  expect(memberships.mine.get(id)?.posts.map(({ text }) => text)).toEqual(["I'm here"]);
});

test("a late answer undoes nothing that was changed since it was asked for", async () => {
  const [a] = await publicPhones("");
  const id = await communityOf(a);
  const ana = a.app.zidure.communities;
  expect(await ana.posting.postToCommunity(id, "Never mind")).toBeUndefined();
  const mine = ana.memberships.mine.get(id);
  const [post] = mine?.posts ?? [];
  if (!mine || !post) return;
  const path = `/api/echo/${id}/sealed`;
  const release = a.relay.test.holdRequests(path);
  const { handle, listing, title } = mine.info;
  // Describes the community as it was when asked: the post still there and no picture named. Both
  // are changed before this answer is let through.
  const before = { community: { handle, listing, title, topics: ["nature"] }, posts: [{ id: post.id }] };
  a.relay.test.answer(`GET ${path}`, 200, before, { times: 1 });
  const late = ana.reading.refreshCommunity(id, { anew: true });
  expect(await ana.settings.setCommunityPicture(id, "avatar", sample("photo.jpg"))).toBeUndefined();
  expect(await ana.posting.removeCommunityPost(post)).toBeUndefined();
  release();
  expect(await late).toBeUndefined();
  // The post stays in the list marked as removed, so the older answer that still contains it can't
  // bring it back.
  expect(mine.posts).toMatchObject([{ id: post.id, removed: true }]);
  expect(mine.info.avatar).not.toBe("");
});

test("somebody who takes new marks during a refresh stays a member", async () => {
  const [a, b] = await publicPhones("", "");
  const id = await communityOf(a, [b]);
  const { joining, memberships, reading } = b.app.zidure.communities;
  const path = `/api/echo/${id}/sealed`;
  // Forgets earlier requests to this path. Otherwise the poll below would be satisfied at once,
  // before this refresh had reached the relay.
  a.relay.test.asked.delete(path);
  const release = a.relay.test.holdRequests(path);
  const underOldMark = reading.refreshCommunity(id);
  // The refresh must have left under the old mark before the marks are changed, as that is the
  // case being tested.
  await expect.poll(() => a.relay.test.asked.has(path)).toBe(true);
  // Those that come later don't wait.
  a.relay.test.holdRequests(path)();
  for (const _ of [1, 2]) expect(await joining.resetMark(id)).toBeUndefined();
  release();
  expect(await underOldMark).toBeUndefined();
  // Two resets make r 2. The answer to the question under the old mark must neither end the
  // membership nor set that number back.
  expect(memberships.mine.get(id)).toMatchObject({ state: "active", r: 2 });
});

test("a community stays its founder's when the connection comes back while it is being founded", async () => {
  const [a] = await publicPhones("");
  const { memberships, settings } = a.app.zidure.communities;
  const release = a.relay.test.holdRequests("/api/echo");
  const form = { title: "T", blurb: "", rules: "", topics: ["food"], prices: {}, hidden: true, adult: false };
  const founding = settings.createCommunity({ ...form, handle: "cooks" });
  await a.clock.settle();
  // The phone lists the community under its id while the request to found it is still held at the
  // relay.
  const [id = ""] = memberships.mine.keys();
  // The phone reconnects within the five seconds and refreshes, as the request for sealed shows.
  // The relay can't know the community yet, and that must not make the phone drop it.
  a.relay.test.close(a.app.relayAccountId ?? "");
  await a.clock.skip(seconds(5));
  expect(a.relay.test.asked).toContain(`/api/echo/${id}/sealed`);
  // It arrives after all, and then the answer is lost.
  a.relay.test.withholdReply("/api/echo");
  release();
  // Long enough for the phone to give up waiting. The caller is told of a failure although the
  // community now exists on the relay.
  await a.clock.skip(minutes(1));
  expect(await founding).toEqual({ error: noAnswer });
  a.relay.test.close(a.app.relayAccountId ?? "");
  await a.clock.skip(seconds(5));
  expect(memberships.mine.get(id)).toMatchObject({ role: "conductor", state: "active" });
});

test("an answer that is lost neither founds, joins, renames nor posts twice", async () => {
  const [a, b] = await publicPhones("", "");
  const ana = a.app.zidure.communities;
  const ben = b.app.zidure.communities;
  const form = { title: "T", blurb: "", rules: "", topics: ["food"], prices: {}, hidden: true, adult: false };
  const found = (changes = {}) => ana.settings.createCommunity({ ...form, ...changes, handle: "cooks" });
  const open = { title: "Everybody", hidden: false };
  // The relay founds the community with this first form, but the phone hears nothing of it and
  // reports an error.
  expect(await lost(a, "/api/echo", () => found(open))).toEqual({ error: noAnswer });
  // What the user has changed since holds.
  const { id = "" } = await found();
  // The second attempt uses the same handle and ends with one community, not two, which has the
  // title and listing of the later form.
  expect([...ana.memberships.mine.keys()]).toEqual([id]);
  expect(ana.memberships.mine.get(id)?.info).toMatchObject({ listing: "hidden", title: "T" });

  const { link = "" } = await ana.invites.newInvite(id);
  const { info } = await ben.joining.byInvite(link);
  if (!info) return;
  expect(
    await lost(b, `/api/echo/${id}/join`, () => ben.joining.join(info, { invite: link })),
  ).toBeUndefined();
  expect(ben.memberships.mine.get(id)?.state).toBe("requested");
  const ask = () => ben.joining.join(info, { invite: link });
  // Refreshes first, since requests appear on the founder's phone only then, and answers all that
  // are open in the same way.
  const decide = async (decision: "approve" | "decline") => {
    await ana.reading.refreshCommunity(id, { anew: true });
    for (const { box, member } of ana.staff.requestsOf(id)) await ana.staff.decide(id, member, decision, box);
  };
  await decide("decline");
  // Unlike a lost answer, this request has no effect on the relay. The state has to stay declined
  // instead of claiming that a request is waiting.
  a.relay.test.answer(`/api/echo/${id}/join`, 502, {}, { times: 1 });
  expect(await ask(), "a request that never arrived").toBeDefined();
  expect(ben.memberships.mine.get(id)?.state).toBe("declined");
  expect(await ask()).toBeUndefined();
  await decide("approve");
  await ben.reading.refreshCommunity(id);

  // The phone reports a failure but the relay has changed the mark. The next refresh finds that
  // out, and r is 1 because the change counts once.
  expect(await lost(b, `/api/echo/${id}/remark`, () => ben.joining.resetMark(id))).toBe(noAnswer);
  expect(await ben.reading.refreshCommunity(id)).toBeUndefined();
  expect(ben.memberships.mine.get(id)).toMatchObject({ r: 1, state: "active" });
  // This name would give the same mark, and whoever runs that community would learn whose it is here.
  expect(ben.marks.keysOf(`${id}#1`)).toBeUndefined();

  await ana.reading.refreshCommunity(id);
  // Both attempts name the same draft, which is how the second is recognised as the same post
  // rather than another with equal words.
  const post = () => ben.posting.postToCommunity(id, "Once", { draft: "d1" });
  expect(await lost(b, `/api/echo/${id}/posts`, post)).toBe(noAnswer);
  expect(await post()).toBeUndefined();
  expect(await readingOf(b, id)).toEqual(["Once"]);
});

test("a draft whose answer was lost is the same post a day later, and another one once the first is removed", async () => {
  const [a] = await publicPhones("");
  const id = await communityOf(a);
  const { memberships, posting } = a.app.zidure.communities;
  const post = () => posting.postToCommunity(id, "Good morning", { draft: "d1" });
  expect(await lost(a, `/api/echo/${id}/posts`, post)).toBe(noAnswer);
  await a.clock.jump(hours(24));
  expect(await post()).toBeUndefined();
  expect(await readingOf(a, id)).toHaveLength(1);
  // Once the first post is gone, the same draft may become a new one. Its answer is lost as well,
  // and the repetition still leaves a single post.
  const [first] = memberships.mine.get(id)?.posts ?? [];
  expect(first && (await posting.removeCommunityPost(first))).toBeUndefined();
  expect(await lost(a, `/api/echo/${id}/posts`, post)).toBe(noAnswer);
  expect(await post()).toBeUndefined();
  expect(await readingOf(a, id)).toEqual(["Good morning"]);
  // A service that says so of each post is asked no more in the end.
  a.relay.test.answer(`/api/echo/${id}/posts`, 409, { error: "duplicate" });
  expect(await posting.postToCommunity(id, "Good night")).toBeDefined();
});

test("codes can be given to others although the answer to their making was lost", async () => {
  const [a, b] = await publicPhones("", "");
  const id = await communityOf(a);
  const { invites } = a.app.zidure.communities;
  // Makes two codes that are each good for 30 days.
  const make = () => invites.makeCodes(id, 30, 2);
  expect((await lost(a, `/api/echo/${id}/codes`, make)).codes).toHaveLength(2);
  const { rows } = await invites.listCodes(id);
  // Two rows, not four: the codes the phone handed out are those the relay has kept. Looking each
  // of them up from another phone shows that they lead to this community.
  expect(rows).toHaveLength(2);
  for (const { code = "" } of rows)
    expect((await b.app.zidure.communities.joining.byInvite(code)).info).toMatchObject({ id });
});

test("a code lets one person in, and a community knows its Conductor also after a move to other words", async () => {
  const [a, b, c] = await publicPhones("", "", "");
  const id = await communityOf(a);
  const [ana, ben, cem] = [a, b, c].map(({ app }) => app.zidure.communities);
  if (!ana || !ben || !cem) return;
  // Replaces the founder's identity altogether. Making codes afterwards succeeds only if the
  // community recognises her by something else.
  a.app.identity = VelmuraIdentity.generate();
  const { codes, error } = await ana.invites.makeCodes(id, 30, 1);
  const [code = ""] = codes;
  expect(error).toBeUndefined();
  // The code is typed in small letters here, and is accepted all the same.
  const { info } = await ben.joining.byInvite(code.toLowerCase());
  if (!info) throw new Error("the code leads nowhere");
  // Two people use the only code at the same moment. One join gives undefined and the other a
  // message, whichever of them comes first.
  const joined = await Promise.all([ben, cem].map(({ joining }) => joining.join(info, { invite: code })));
  expect(joined.filter(Boolean)).toHaveLength(1);
  expect(joined).toContain(undefined);

  // The founder's phone goes first. In the next test, where nobody on the staff refreshes, whoever
  // joins by a code is left at paid instead of active.
  expect(await ana.reading.refreshCommunity(id)).toBeUndefined();
  // Either may have won, so the rest of the test follows the result instead of a fixed name.
  const [inside, outside] = joined[0] === undefined ? [ben, cem] : [cem, ben];
  await inside.reading.refreshCommunity(id);
  expect(inside.memberships.mine.get(id)).toMatchObject({ state: "active", plan: "code" });
  expect(outside.memberships.mine.has(id)).toBe(false);
  expect(await ana.invites.listCodes(id)).toMatchObject({ rows: [{ code, state: "used", days: 30 }] });
  await ana.posting.postToCommunity(id, "Welcome");
  await inside.reading.refreshCommunity(id);
  expect(inside.memberships.mine.get(id)?.posts).toMatchObject([{ text: "Welcome" }]);
});

test("whoever is cut off while they join by a code is in, though the code is used", async () => {
  const [a, b] = await publicPhones("", "");
  const id = await communityOf(a);
  const { codes } = await a.app.zidure.communities.invites.makeCodes(id, 30, 1);
  const [invite = ""] = codes;
  const { joining } = b.app.zidure.communities;
  const { info } = await joining.byInvite(invite);
  const path = `/api/echo/${id}/join`;
  a.relay.test.withholdReply(path);
  // Not awaited, since the reply is withheld and the phone is stopped before the join could end.
  if (info) void joining.join(info, { invite });
  // Stopping the phone any sooner could mean that the relay never got the request and the code
  // stayed unused.
  await expect.poll(() => a.relay.test.asked.has(path)).toBe(true);
  await b.kill();
  await b.start();
  await b.clock.settle();
  expect(b.app.zidure.communities.memberships.mine.get(id)).toMatchObject({ state: "paid", plan: "code" });
});

test("whoever is cut off while they found a community has it afterwards, or nothing of it", async () => {
  const [a] = await publicPhones("");
  const path = "/api/echo";
  const form = { title: "T", blurb: "", rules: "", topics: ["food"], prices: {}, hidden: true, adult: false };
  // Starts founding, stops the phone once the relay has been asked, starts it again and gives the
  // communities it then has. The path is forgotten first because a second run would otherwise find
  // the request of the first.
  const cutOff = async () => {
    a.relay.test.asked.delete(path);
    void a.app.zidure.communities.settings.createCommunity({ ...form, handle: "cooks" });
    await expect.poll(() => a.relay.test.asked.has(path)).toBe(true);
    await a.kill();
    await a.start();
    await a.clock.settle();
    return [...a.app.zidure.communities.memberships.mine.values()];
  };
  // The relay turns the request down, so nothing was founded and nothing may be left over on the
  // phone.
  a.relay.test.answer(path, 502, {}, { times: 1 });
  expect(await cutOff()).toEqual([]);
  a.relay.test.withholdReply(path);
  const [mine] = await cutOff();
  expect(mine).toMatchObject({ info: { handle: "cooks" }, role: "conductor", state: "active" });
  // A post can only be sealed with the community's key, so this shows that the key has survived
  // the stop as well.
  expect(await a.app.zidure.communities.posting.postToCommunity(mine?.id ?? "", "Ours")).toBeUndefined();
});

test("a member's report counts, and that of somebody who was banned hides nothing", async () => {
  const [a, b, c] = await publicPhones("", "", "");
  const id = await communityOf(a, [b, c]);
  // A single report that counts is now enough to hide a post, which lets the two reports be told
  // apart.
  a.relay.test.limits.communityReports = 1;
  const [ana, ben, cem] = [a, b, c].map(({ app }) => app.zidure);
  if (!ana || !ben || !cem) return;
  expect(await ana.communities.posting.postToCommunity(id, "Sow now")).toBeUndefined();
  expect(await readingOf(c, id)).toEqual(["Sow now"]);
  // Cem takes the post while he is still a member, to have something to report after he is
  // removed.
  const [post] = cem.communities.memberships.mine.get(id)?.posts ?? [];
  await ana.communities.staff.decide(id, cem.communities.marks.in(id) ?? "", "remove");
  // Cem isn't told that his report has no effect: it is accepted, but the post stays.
  expect(await cem.v4.report(id, post?.id, "abuse", "", post)).toBeUndefined();
  expect(await readingOf(a, id)).toEqual(["Sow now"]);
  expect(await ben.v4.report(id, post?.id, "abuse", "", post)).toBeUndefined();
  expect(await readingOf(a, id)).toEqual([]);
  // Both reports are listed for the staff, including the one that hid nothing.
  expect(await ana.communities.staff.staffList(id, "reports")).toHaveLength(2);
});

/** Posts that came so many milliseconds after the first one, which nobody can read. */
function fillUp({ relay }: Phone, from: number, to: number): void {
  const { store } = relay.zidure;
  // The columns are asked for by name, so the copies stay complete when the table gains another
  // one.
  const columns = store.all<{ name: string }>("SELECT name FROM pragma_table_info('posts')");
  // The id, pn and created get values of their own below, and n is left to the store. Put into the
  // SQL text, this array becomes a list with commas.
  const copied = columns
    .map(({ name }) => name)
    .filter((name) => !["n", "id", "pn", "created"].includes(name));
  // Both ends are included: from 1 to 3 gives the posts 1, 2 and 3, dated 1, 2 and 3 milliseconds
  // after the oldest thread, which is their model. Without any thread nothing is inserted. The ids
  // come from the numbers, so calls within a test use ranges that don't overlap.
  store.run(
    `WITH RECURSIVE many (i) AS (SELECT ${from} UNION ALL SELECT i + 1 FROM many WHERE i < ${to})
      INSERT INTO posts (id, pn, created, ${copied}) SELECT 'post ' || i, '', created + i, ${copied}
        FROM many, (SELECT * FROM posts WHERE parent IS NULL ORDER BY created LIMIT 1)`,
  );
}
