/*
 * Plays out what happens in communities while a device is away, outdated or merely open. Phones
 * talk to a test relay whose answers can be replaced or held back and whose store can be changed,
 * and time moves only as the tests skip it. A further device gets its knowledge either by merging
 * a copy of another one's state or by coming in through an invite with the account's words alone.
 * Most steps must be granted, and the tests then compare what each device reads and which standing
 * it has.
 */
import { readdir, readFile } from "node:fs/promises";
import { expect, test, vi } from "vitest";
import { VelmuraIdentity } from "#crypto/identity/identity.ts";
import { b64u, unb64u } from "#crypto/primitives/encoding.ts";
import { communitySeal } from "#crypto/zidure/community-seal.ts";
import { communityStatements } from "#crypto/zidure/community-statements.ts";
import type { Pictures } from "#platform/platform.ts";
import { hours, minutes } from "#test/clock.ts";
import { idOf } from "#test/letters.ts";
import { type Phone, phones } from "#test/phone.ts";
import { png } from "#test/pictures.ts";
import { sample } from "#test/samples.ts";
import { communityOf, granted, letIn, readingOf } from "#test/zidure/communities.ts";
import { profileOf, publicPhones } from "#test/zidure/public-phones.ts";
import { openWallet } from "#test/zidure/velm.ts";
import { partsOf } from "#ui/language/lang.ts";
import { Place } from "#ui/over/place.ts";
import { v4CommunityPostAct } from "./cards/post-menu.ts";
import { CommunityDraft } from "./composer/community-draft.ts";

// Vitest allows five seconds by default, which is little for tests that run several phones through
// hours and days.
vi.setConfig({ testTimeout: 90_000 });

/**
 * Takes the app from the phone at each call, so that after a restart it leads to the app that runs
 * then.
 */
const of = ({ app }: Phone) => app.zidure.communities;

/** A further device of an account, with the public side open. */
async function anotherOf(phone: Phone): Promise<Phone> {
  const device = await phone.another();
  // The further device has to accept this for itself before the tests use its communities.
  await device.app.zidure.access.acceptEchoConsent();
  return device;
}

test("what was written for members alone isn't sent once anybody could read it, until the user says so", async () => {
  const jpeg = sample("from-camera.jpg");
  // Whatever picture is added comes out as this one JPEG. Only the method for scaling is there,
  // hence the cast.
  const pictures = { scaled: async () => ({ bytes: jpeg, width: 2, height: 2 }) } as unknown as Pictures;
  const all = await phones(4, { registered: true, parts: { pictures } });
  for (const { app } of all) await app.zidure.access.acceptEchoConsent();
  const [a, b, c, stranger] = all;
  if (!a || !b || !c || !stranger) return;
  const id = await communityOf(a, [b, c]);
  granted(await of(a).posting.postToCommunity(id, "Among us"));
  for (const one of [b, c]) await readingOf(one, id);
  const [root] = of(c).memberships.mine.get(id)?.posts ?? [];
  // Both drafts are begun while the community is still hidden. That is the state in which their
  // words were meant for members alone.
  const open = ({ app }: Phone, parent?: string) => {
    const draft = new CommunityDraft(new Place(app), { community: id, isLocked: true, parent });
    draft.begin();
    return draft;
  };
  const withPhoto = open(b);
  const reply = open(c, root?.id);
  withPhoto.choose({ title: "Our faces" });
  await withPhoto.media.addPictures([async () => png(4, 3)]);
  reply.write("Nobody else may know");

  // The community opens between the writing and the posting, which is the moment this test is
  // about.
  granted(await of(a).settings.updateSettings(id, { hidden: false }));
  // The first press sends nothing and only warns. The second one, further down, counts as the
  // user's consent.
  expect([await withPhoto.post(), await reply.post()]).toEqual([false, false]);
  const told = "Anyone can read this community now. Press Post again to post it there.";
  for (const { app } of [b, c]) expect(partsOf(app.snacks.shown?.message ?? "")).toEqual([told]);
  expect(await of(stranger).reading.visit(id)).toEqual({});
  const seen = () =>
    of(stranger)
      .memberships.visited.get(id)
      ?.posts.map(({ text, title }) => title ?? text);
  // This also leaves out \"Among us\", which was posted before the community opened and isn't
  // shown to a stranger.
  expect(seen()).toEqual([]);
  // A post that was held back must leave the draft whole, or there would be nothing to press Post
  // for again.
  expect([withPhoto.title, withPhoto.media.isEmpty, reply.text]).toEqual([
    "Our faces",
    false,
    "Nobody else may know",
  ]);
  expect([await withPhoto.post(), await reply.post()]).toEqual([true, true]);
  // A second visit is needed, as the stranger's copy is still that of the first.
  await of(stranger).reading.visit(id);
  expect(seen()).toContain("Our faces");
});

test("whoever resets their name on one device reads and writes on with the others", async () => {
  const [a, b] = await publicPhones("", "");
  const id = await communityOf(a, [b]);
  granted(await of(a).staff.decide(id, of(b).marks.in(id) ?? "", "appoint"));
  await readingOf(b, id);
  // The detour through JSON makes a copy, so what happens to the first device later doesn't reach
  // the backup.
  const backup = JSON.parse(JSON.stringify(b.app.zidure.v4.toJson()));
  const tablet = await anotherOf(b);
  await tablet.app.zidure.v4.merge(backup);
  // The backup is older than these three resets. The tablet has to find out about them by itself,
  // which the r of 3 below shows.
  for (const _ of [1, 2, 3]) granted(await of(b).joining.resetMark(id));
  await of(a).reading.refreshCommunity(id, { anew: true });
  // It writes without having looked.
  granted(await of(tablet).posting.postToCommunity(id, "From the tablet"));
  expect(of(tablet).memberships.mine.get(id)).toMatchObject({ r: 3, role: "co", state: "active" });
  const link = of(a).invites.linkOf(id) ?? "";
  const fresh = await anotherOf(b);
  const { info } = await of(fresh).joining.byInvite(link);
  // This device has merged nothing. It must be recognised as the same member by the words alone,
  // for nobody lets it in here.
  granted(info && (await of(fresh).joining.join(info, { invite: link })));
  expect(await readingOf(fresh, id)).toEqual(["From the tablet"]);
});

test("a new name is new also on a device that missed the last one", async () => {
  const [a, b] = await publicPhones("", "");
  const id = await communityOf(a, [b]);
  const tablet = await anotherOf(b);
  await tablet.app.zidure.v4.merge(JSON.parse(JSON.stringify(b.app.zidure.v4.toJson())));
  // The tablet never hears of the first device's reset and makes one of its own from the older
  // state.
  for (const phone of [b, tablet]) {
    granted(await of(phone).joining.resetMark(id));
    granted(await of(phone).posting.postToCommunity(id, "Who am I?"));
  }
  await readingOf(a, id);
  const names = of(a)
    .memberships.mine.get(id)
    ?.posts.map(({ pn }) => pn);
  // Both devices belong to one account. Had the tablet arrived at the name that the other had
  // already taken, the set would hold one name instead of two.
  expect(new Set(names).size).toBe(2);
});

test("a device that was away reads what was written meanwhile, although another one has taken a new name", async () => {
  const [a, b, c] = await publicPhones("", "", "");
  const id = await communityOf(a, [b, c]);
  const link = of(a).invites.linkOf(id) ?? "";
  const words = ["Monday", "Tuesday"];
  // Each time somebody leaves, the next refresh by the staff brings a new key, so Monday and
  // Tuesday are sealed under different ones. Letting the same person in again allows the second
  // round.
  for (const day of words) {
    granted(await of(c).joining.leave(id));
    await of(a).reading.refreshCommunity(id, { anew: true });
    granted(await of(a).posting.postToCommunity(id, day));
    await letIn(a, c, link);
  }
  // After this the old keys belong to a name that is no longer in use, and the fresh device still
  // has to get at both days.
  granted(await of(b).joining.resetMark(id));
  const fresh = await anotherOf(b);
  const { info } = await of(fresh).joining.byInvite(link);
  granted(info && (await of(fresh).joining.join(info, { invite: link })));
  expect(await readingOf(fresh, id)).toEqual(words);
});

test("the words alone lead back to a community in which somebody was renamed, banned and let in again", async () => {
  const [a, b] = await publicPhones("", "");
  const id = await communityOf(a, [b]);
  const link = of(a).invites.linkOf(id) ?? "";
  granted(await of(b).joining.resetMark(id));
  // Read after the reset, since the staff has to act on the name that is in use now.
  const mark = of(b).marks.in(id) ?? "";
  granted(await of(a).staff.decide(id, mark, "remove"));
  // The device has to learn of the ban before it is lifted, so that it really comes back from
  // having been removed.
  await of(b).reading.refreshCommunity(id);
  granted(await of(a).staff.decide(id, mark, "unban"));
  await letIn(a, b, link);
  const fresh = await anotherOf(b);
  const { info } = await of(fresh).joining.byInvite(link);
  granted(info && (await of(fresh).joining.join(info, { invite: link })));
  expect(of(fresh).memberships.mine.get(id)?.state).toBe("active");
});

test("whoever was banned and asks to come back over a bad line keeps the keys to what they could read", async () => {
  const [a, b] = await publicPhones("", "");
  const id = await communityOf(a, [b]);
  const link = of(a).invites.linkOf(id) ?? "";
  // This is the post that must stay readable through the ban, the failed request and the restart.
  granted(await of(a).posting.postToCommunity(id, "Before"));
  const mark = of(b).marks.in(id) ?? "";
  granted(await of(a).staff.decide(id, mark, "remove"));
  await of(b).reading.refreshCommunity(id);
  await of(a).reading.refreshCommunity(id, { anew: true });
  granted(await of(a).staff.decide(id, mark, "unban"));
  const { info } = await of(b).joining.byInvite(link);
  // Only the first request to join fails. The one made by letIn further down gets through.
  a.relay.test.answer(`POST /api/echo/${id}/join`, 503, {}, { times: 1 });
  expect(info && (await of(b).joining.join(info, { invite: link }))).toMatch("503");
  // The restart shows that the keys were stored, and not merely still in memory.
  await b.restart();
  await b.clock.settle();
  await letIn(a, b, link);
  expect(await readingOf(b, id)).toEqual(["Before"]);
});

test("a tablet that looked in while its owner was out finds them again under a new name", async () => {
  const [a, b] = await publicPhones("", "");
  const id = await communityOf(a, [b]);
  const tablet = await anotherOf(b);
  await tablet.app.zidure.v4.merge(JSON.parse(JSON.stringify(b.app.zidure.v4.toJson())));
  // The order makes the case: the tablet asks while the account is out and is refused, and only
  // then does the account return and take a new name. The tablet's record is thus behind by both.
  granted(await of(b).joining.leave(id));
  expect(await of(tablet).reading.refreshCommunity(id)).toMatch("not a member");
  await letIn(a, b, of(a).invites.linkOf(id) ?? "");
  granted(await of(b).joining.resetMark(id));
  await tablet.clock.skip(minutes(11));
  granted(await of(tablet).reading.refreshCommunity(id));
});

test("a device that missed a new name and then a move to other words still finds the community", async () => {
  const [a, b] = await publicPhones("", "");
  const id = await communityOf(a, [b]);
  // Taken before the new name and the new words, so it knows of neither.
  const backup = JSON.parse(JSON.stringify(b.app.zidure.v4.toJson()));
  granted(await of(b).joining.resetMark(id));
  // The old identity is handed over while it is still the current one. After the next line the app
  // would hold only the new one.
  if (b.app.identity) await b.app.formerKeys.leave(b.app.identity, 1);
  b.app.identity = VelmuraIdentity.generate();
  // Removing the membership and merging the old backup puts this phone in the place of a device
  // that missed both changes.
  of(b).memberships.remove(id);
  await b.app.zidure.v4.merge(backup);
  expect(await of(b).reading.refreshCommunity(id)).toBeUndefined();
  // One reset was missed, hence an r of 1.
  expect(of(b).memberships.mine.get(id)).toMatchObject({ r: 1, state: "active" });
});

test("whoever has moved to other words, leaves and comes again is in on all of their devices", async () => {
  const [a, b] = await publicPhones("", "");
  const id = await communityOf(a, [b]);
  // Later this plays the part of another device, which still knows the community from before the
  // move.
  const backup = JSON.parse(JSON.stringify(b.app.zidure.v4.toJson()));
  if (b.app.identity) await b.app.formerKeys.leave(b.app.identity, 1);
  b.app.identity = VelmuraIdentity.generate();
  // With this refresh the membership goes over to the new words, so that the leaving and the
  // return happen under them.
  expect(await of(b).reading.refreshCommunity(id)).toBeUndefined();
  granted(await of(b).joining.leave(id));
  await letIn(a, b, of(a).invites.linkOf(id) ?? "");
  expect(of(b).memberships.mine.get(id)?.state).toBe("active");
  of(b).memberships.remove(id);
  await b.app.zidure.v4.merge(backup);
  // The old record has to lead to the membership that was made after the return, although it was
  // written before the move.
  expect(await of(b).reading.refreshCommunity(id)).toBeUndefined();
});

test("whoever has the words that an account has left is nobody in its communities any more", async () => {
  const [a, b] = await publicPhones("", "");
  const id = await communityOf(a, [b]);
  granted(await of(b).posting.postToCommunity(id, "Before"));
  // Kept aside as what somebody with only the old words would have. The request below is made with
  // these keys.
  const known = of(b).marks.keysOf(id);
  if (!known || !b.app.identity) throw new Error("no identity");
  await b.clock.skip(minutes(6));
  await b.app.appLock.close();
  await b.app.appLock.unlock();
  await b.app.formerKeys.leave(b.app.identity, 1);
  b.app.identity = VelmuraIdentity.generate();
  // Nothing here asks for a refresh. The running app has to move its membership to the new words
  // by itself in these minutes.
  await b.clock.skip(minutes(6));
  const text = communityStatements.readMessage;
  const readAsBefore = of(b).requests.get({ community: id, to: "sealed", keys: known, as: "member", text });
  // The code matters: the relay must refuse because these keys belong to no member, not because
  // the request failed in some other way.
  await expect(readAsBefore).rejects.toMatchObject({ code: "not_member" });

  // From here on it is the account with the new words that acts. It still has to read its old
  // post, know it as its own, see its counts and be able to remove it.
  expect(await readingOf(b, id)).toEqual(["Before"]);
  const [post] = of(b).memberships.mine.get(id)?.posts ?? [];
  expect(post && of(b).marks.isMine(id, post.pn)).toBe(true);
  expect(post && (await of(b).posting.countsOfMyCommunityPost(post))).toEqual({ dislikes: 0, reports: 0 });
  granted(post && (await of(b).posting.removeCommunityPost(post)));
});

test("a device that has yet to get the keys of new words keeps the communities in which another has left the old ones", async () => {
  const [a, b] = await publicPhones("", "");
  const id = await communityOf(a, [b]);
  const tablet = await anotherOf(b);
  await tablet.app.zidure.v4.merge(JSON.parse(JSON.stringify(b.app.zidure.v4.toJson())));
  const { accountPin, devices, newWords } = b.app;
  expect(await accountPin.setVelmuraPin("246813")).toBeUndefined();
  // The new words are asked for only after the PIN has been in place for 73 hours.
  await b.clock.jump(hours(73));
  await devices.refreshDevices();
  expect(await newWords.requestRotation(newWords.newWordsForRotation(), "246813")).toBeUndefined();
  // Holds back what the relay has for this account, so that the tablet doesn't learn of the new
  // words until the release.
  const release = b.relay.test.hold(idOf(b));
  await b.clock.jump(hours(24.1));
  await b.clock.skip(minutes(15));
  // The other device has already taken the membership along, so the relay refuses the tablet's old
  // keys. This refusal must not make the tablet drop the community.
  expect(await of(tablet).reading.refreshCommunity(id)).toMatch("not a member");
  await release();
  await b.clock.skip(minutes(2));
  // First it is made sure that the keys have arrived, since the refresh below depends on them.
  expect(tablet.app.newWords.keysOutdated).toBe(false);
  expect(await of(tablet).reading.refreshAll()).toBe(true);
  expect(of(tablet).memberships.mine.get(id)).toMatchObject({ r: 1, state: "active" });
});

test("a relay that makes a key of its own, invents posts and strips signatures can't speak for a member", async () => {
  const [a, b] = await publicPhones("", "");
  const id = await communityOf(a, [b]);
  const { communities, store } = a.relay.zidure;
  // The relay makes this key itself, and no member has ever issued it.
  const key = communitySeal.newKey();
  const forge = (post: string, sig: string) => {
    // Sealed for exactly this community, post and epoch, so that the post opens properly with the
    // relay's key. What gives it away has to be the signature.
    const { fc, sealed64 } = communitySeal.sealPost(
      key,
      { community: id, post, epoch: 99 },
      { t: "Not Ben" },
    );
    // Written straight into the store under Ben's real mark, past all that the relay would check
    // for a post that is sent in.
    store.run(
      `INSERT INTO posts (echo, id, pn, sig, body, title, kind, form, media, tags, at, og, created, status, epoch, fc, open)
        VALUES (@echo, @id, @pn, @sig, @body, '', 'sealed', 'clip', '', '', '', '', @created, 'live', 99, @fc, 0)`,
      {
        echo: id,
        id: post,
        pn: of(b).marks.in(id) ?? "",
        sig,
        body: sealed64,
        created: a.clock.now(),
        fc: b64u(fc),
      },
    );
  };
  // Every active member gets the made-up key wrapped for their own box, just as a real one would
  // come. Without this the posts would stay closed merely for want of a key.
  for (const member of communities.roster.in(id, "active"))
    communities.roster.wrap(member, 99, b64u(communitySeal.wrap(key, unb64u(member.box))));
  forge("unsigned", "");
  // Also where no signature has ever come.
  expect(await readingOf(a, id)).toEqual(["sealed"]);
  granted(await of(b).posting.postToCommunity(id, "Really Ben"));
  // Only the real post has a signature, so this query finds that of \"Really Ben\".
  const { sig = "" } =
    store.get<{ sig: string }>("SELECT sig FROM posts WHERE echo = ? AND sig != ''", id) ?? {};
  // The signature is truly Ben's, but was made for another post, and so must not count for this
  // one.
  forge("signed for another", sig);
  expect(await readingOf(a, id)).toEqual(["sealed", "Really Ben", "sealed"]);
  // Now the real post loses its signature as well. It was readable a moment ago, and after the
  // restart it has to show as sealed like the other two.
  store.run("UPDATE posts SET sig = ''");
  await a.restart();
  expect(await readingOf(a, id)).toEqual(["sealed", "sealed", "sealed"]);
});

test("a relay can't speak for a member in the search either", async () => {
  const [a, b] = await publicPhones("", "");
  const id = await communityOf(a, [], { hidden: false });
  const key = communitySeal.newKey();
  const { fc, sealed64 } = communitySeal.sealPost(
    key,
    { community: id, post: "forged", epoch: 99 },
    { t: "Not Ana" },
  );
  // The mark is the founder's real one and the seal is sound, but there is no signature at all.
  const forged = { id: "forged", pn: of(a).marks.in(id) ?? "", epoch: 99, sealed: sealed64, fc: b64u(fc) };
  // The answer brings the key along with the post, so the reader could open it. That the post is
  // dropped can't come from a missing key.
  a.relay.test.answer("GET /api/echo/open_feed", 200, {
    communities: [{ id, handle: "sea_people", title: "Sea people", listing: "open", join: "free" }],
    keys: [{ community: id, epoch: 99, key: b64u(key) }],
    items: [{ ...forged, community: id }],
  });
  // In the search such a post is left out altogether, while within a community it stays in its
  // place as sealed.
  expect(await of(b).reading.openFeed("clip", { wide: true })).toEqual({ items: [] });
});

test("the founder of a paid community comes back with the words alone", async () => {
  const [a] = await publicPhones("");
  // Comes before the founding, since the community is given a price by the month.
  await openWallet(a.relay);
  const look = { title: "Paid", blurb: "", rules: "", topics: ["food"], hidden: true, adult: false };
  const { id = "" } = await of(a).settings.createCommunity({
    ...look,
    handle: "cooks",
    prices: { month: 30 },
  });
  const { link = "" } = await of(a).invites.newInvite(id);
  const anew = await anotherOf(a);
  const { info } = await of(anew).joining.byInvite(link);
  // The founder is in at once and as Conductor, without a request that somebody would have to
  // answer.
  expect(info && (await of(anew).joining.comeBack(info))).toMatchObject({ isIn: true });
  expect(of(anew).memberships.mine.get(id)).toMatchObject({ role: "conductor", state: "active" });
});

test("by a link of the second moderator's, the Conductor gets their community back with the words alone, and nobody else does", async () => {
  const [a, b, c] = await publicPhones("ana", "", "");
  const id = await communityOf(a, [b]);
  // Only after this appointment can the second phone make an invite for the community.
  granted(await of(a).staff.decide(id, of(b).marks.in(id) ?? "", "appoint"));
  granted(await of(a).posting.postToCommunity(id, "Among us"));
  await readingOf(b, id);
  const anew = await anotherOf(a);
  const { error, link = "" } = await of(b).invites.newInvite(id);
  granted(error);
  // It has ended the one that the Conductor's page would go on showing.
  expect(await of(a).invites.checkLink(id)).toBeUndefined();
  // Checking the link has made the Conductor's phone forget it, so its page no longer offers one
  // that leads nowhere.
  expect(of(a).invites.linkOf(id)).toBeUndefined();
  // With the Conductor's first phone off, the new device can't owe its return to an approval from
  // there.
  await a.stop();
  // Both go the same way with the same link. The stranger ends up waiting, while the Conductor's
  // new device is recognised and let in.
  for (const phone of [c, anew]) {
    const { info } = await of(phone).joining.byInvite(link);
    granted(info ? await of(phone).joining.join(info, { invite: link }) : "the link leads nowhere");
  }
  expect(of(c).memberships.mine.get(id)).toMatchObject({ role: "member", state: "requested" });
  expect(of(anew).memberships.mine.get(id)).toMatchObject({ role: "conductor", state: "active" });
  expect(await readingOf(anew, id)).toEqual(["Among us"]);
  granted(await of(anew).settings.updateSettings(id, { title: "Ours again" }));
});

test("an invite into what is somebody's profile shows nobody who the user is there", async () => {
  const [a, b] = await publicPhones("ana", "ben");
  const ana = profileOf(a);
  const { follows } = b.app.zidure;
  granted(await follows.attunePublic(ana));
  // The relay answers the invite with a community whose id is that of Ana's public profile.
  // Joining it would show the member's mark where the user is known as a follower.
  const madeUp = { id: ana.id, handle: "friends", title: "Friends", listing: "hidden", join: "free" };
  a.relay.test.answer("GET /api/echo/invite/made-up-invite-0", 200, madeUp);
  const path = `/api/echo/${ana.id}/join`;
  const lured = async () => {
    const { info } = await of(b).joining.byInvite("made-up-invite-0");
    if (info) await of(b).joining.join(info, { invite: "made-up-invite-0" });
    // What counts is whether the request has ever left the phone, not what joining returned.
    return a.relay.test.asked.has(path);
  };
  expect(await lured()).toBe(false);
  // Fading and restarting must not undo the caution: having followed once is enough, and has to be
  // remembered in storage.
  await follows.fadePublic(ana.id);
  await b.restart();
  expect(await lured()).toBe(false);
});

test("whoever has asked to join what is somebody's profile doesn't answer there later under the same mark", async () => {
  const [a, b] = await publicPhones("ana", "ben");
  const ana = profileOf(a);
  const madeUp = { id: ana.id, handle: "friends", title: "Friends", listing: "hidden", join: "free" };
  a.relay.test.answer("GET /api/echo/invite/made-up-invite-0", 200, madeUp);
  // Both deeds get a good answer, so that asking and taking back go through on the phone as for a
  // real community.
  for (const deed of ["join", "leave"])
    a.relay.test.answer(`POST /api/echo/${ana.id}/${deed}`, 200, { state: "requested" });
  const standing = { community: madeUp, me: { state: "requested" } };
  a.relay.test.answer(`GET /api/echo/${ana.id}/sealed`, 200, standing);
  const { info } = await of(b).joining.byInvite("made-up-invite-0");
  const answer = () => b.app.zidure.follows.attunePublic(ana, { named: false });
  const boxes = `/api/echo/${ana.id}/staff_boxes`;
  // Stops the joining halfway, so that the next steps can look at what holds while it is still
  // under way.
  const release = a.relay.test.holdRequests(boxes);
  const joining = info && of(b).joining.join(info, { invite: "made-up-invite-0" });
  await expect.poll(() => a.relay.test.asked.has(boxes)).toBe(true);
  // The profile is already refused before the joining has ended. Otherwise the two could cross,
  // and the user would be there in both roles.
  expect(await answer()).toBe("This is no longer available.");
  release();
  granted(await joining);
  granted(await of(b).joining.withdrawRequest(ana.id));
  await b.restart();
  // Neither taking back the request nor a restart frees the profile again, since the mark has been
  // shown there.
  expect(await answer()).toBe("This is no longer available.");
});

test("in a window that is only open, newcomers are let in and whoever left reads nothing more", async () => {
  const [a, b, c] = await publicPhones("", "", "");
  const id = await communityOf(a, [c]);
  // One code for 30 days. Whoever joins with it needs no approval.
  const { codes } = await of(a).invites.makeCodes(id, 30, 1);
  const [code = ""] = codes;
  const { info } = await of(b).joining.byInvite(code);
  granted(info && (await of(b).joining.join(info, { invite: code })));
  granted(await of(c).joining.leave(id));
  granted(await of(a).posting.postToCommunity(id, "Here"));
  // The post was written before the phone had noticed that somebody left, so it belongs to this
  // epoch.
  const before = of(a).memberships.mine.get(id)?.info.keyEpoch ?? 0;
  // No refresh is called. The open window alone has to notice the leaving and change the key
  // within this minute.
  await a.clock.skip(minutes(1));
  expect(of(a).memberships.mine.get(id)?.posts).toMatchObject([{ text: "Here" }]);
  await of(b).reading.refreshCommunity(id);
  // The newcomer holds the post of the earlier epoch, although the key has moved on by one since
  // then.
  expect(of(b).memberships.mine.get(id)).toMatchObject({ state: "active", posts: [{ epoch: before }] });
  expect(of(a).memberships.mine.get(id)?.info.keyEpoch).toBe(before + 1);
});

test("a window that is only open writes nothing while nothing changes, and asks nothing for somebody who waits to be let in", async () => {
  const [a, b] = await publicPhones("", "");
  const id = await communityOf(a);
  const invite = of(a).invites.linkOf(id) ?? "";
  const { info } = await of(b).joining.byInvite(invite);
  granted(info && (await of(b).joining.join(info, { invite })));
  // Each day has tokens of its own, which are kept.
  await a.clock.jump(hours(24) - (a.clock.now() % hours(24)));
  // These first minutes let the window write what the new day brings. The comparison starts only
  // after them.
  await a.clock.skip(minutes(5));
  const folder = a.app.storage.dirFor("zidure");
  // Reads every file in the folder whole, so that a change of a single byte would show.
  const stored = async () =>
    Promise.all((await readdir(folder)).map(async (name) => b64u(await readFile(`${folder}/${name}`))));
  const before = await stored();
  a.relay.test.asked.clear();
  await a.clock.skip(minutes(5));
  // Shows that the window was at work in those minutes, so that the unchanged files mean
  // something.
  expect(a.relay.test.asked).toContain(`/api/echo/${id}/staff/requests`);
  expect(await stored()).toEqual(before);

  // With the Conductor's phone off, the requests noted from here on are those of the one who
  // waits.
  await a.stop();
  a.relay.test.asked.clear();
  await b.clock.skip(minutes(5));
  expect([...a.relay.test.asked].filter((path) => path.includes(id))).toEqual([]);
});

test("members read on after the relay has gone back to an older copy of its files", async () => {
  const [a, b, c] = await publicPhones("", "", "");
  const id = await communityOf(a, [b, c]);
  granted(await of(c).joining.leave(id));
  // After these readings both phones know the key that followed the leaving. Its epoch is the one
  // that the relay is about to forget.
  for (const one of [a, b]) await readingOf(one, id);
  const epoch = of(a).memberships.mine.get(id)?.info.keyEpoch ?? 0;
  const { store } = a.relay.zidure;
  // If the phones were at epoch 3, the relay would now be at 2 and without the wrapped keys of 3,
  // as in a copy made before the last change.
  store.run("UPDATE communities SET epoch = ? WHERE id = ?", epoch - 1, id);
  store.run("DELETE FROM community_wraps WHERE epoch = ?", epoch);
  await letIn(a, c, of(a).invites.linkOf(id) ?? "");
  // Leaving once more forces another change of key, so the relay moves on from its old count while
  // the members already know a later one.
  granted(await of(c).joining.leave(id));
  await of(a).reading.refreshCommunity(id, { anew: true });
  granted(await of(a).posting.postToCommunity(id, "Still here"));
  expect(await readingOf(b, id)).toEqual(["Still here"]);
});

test("an answer to a request that was taken back says so, and the request is gone", async () => {
  const [a, b] = await publicPhones("", "");
  const id = await communityOf(a);
  const link = of(a).invites.linkOf(id) ?? "";
  const { info } = await of(b).joining.byInvite(link);
  granted(info && (await of(b).joining.join(info, { invite: link })));
  await of(a).reading.refreshCommunity(id);
  // The staff's phone holds the request from before it was taken back, and answers it below
  // without having looked again.
  const [request] = of(a).staff.requestsOf(id);
  granted(await of(b).joining.withdrawRequest(id));
  const { box, member = "" } = request ?? {};
  expect(await of(a).staff.decide(id, member, "approve", box)).toMatch("taken back");
  // The answer that comes too late also clears the request from the list, so it can't be answered
  // a second time.
  expect(of(a).staff.requestsOf(id)).toEqual([]);
  expect(await of(a).staff.decide(id, member, "remove")).toBe("They are not a member any more.");
});

test("whoever takes back a request that was granted meanwhile, and is told so, stays a member", async () => {
  const [a, b] = await publicPhones("", "");
  const id = await communityOf(a);
  const invite = of(a).invites.linkOf(id) ?? "";
  const { info } = await of(b).joining.byInvite(invite);
  granted(info && (await of(b).joining.join(info, { invite })));
  await of(a).reading.refreshCommunity(id);
  // The default is worked out only when the list is empty, and then fails the test with these
  // words.
  const [{ box, member } = expect.fail("nobody asks")] = of(a).staff.requestsOf(id);
  granted(await of(a).staff.decide(id, member, "approve", box));
  granted(await of(a).posting.postToCommunity(id, "Welcome"));
  // The one who asked hasn't heard of the approval yet. The refusal tells them of it, and must not
  // end the membership, as the reading below shows.
  expect(await of(b).joining.withdrawRequest(id)).toBe("The Conductor has already answered your request.");
  expect(await readingOf(b, id)).toEqual(["Welcome"]);
});

test("a full disk is named when somebody founds a community", async () => {
  const [a] = await publicPhones("");
  const look = { title: "T", blurb: "", rules: "", topics: ["food"], hidden: true, adult: false, prices: {} };
  // Filled after the phone is set up, so that the founding is the first thing to meet the full
  // disk.
  a.disk.fill();
  const { error } = await of(a).settings.createCommunity({ ...look, handle: "cooks" });
  expect(error).toBe("The disk is full. Make some room and try again.");
});

/** Two of a community's staff, and another device of the first one. */
async function staffOfTwo() {
  const [a, b] = await publicPhones("", "");
  const id = await communityOf(a, [b], { hidden: false });
  granted(await of(a).staff.decide(id, of(b).marks.in(id) ?? "", "appoint"));
  for (const words of ["One", "Two"]) granted(await of(a).posting.postToCommunity(id, words));
  const laptop = await anotherOf(a);
  // The laptop starts with what the first phone knows at this point. From here on each learns of
  // the other's changes only by way of the relay.
  await laptop.app.zidure.v4.merge(JSON.parse(JSON.stringify(a.app.zidure.v4.toJson())));
  // All three read once, so they start from the same settings. The tests rely on that when one of
  // them falls behind.
  for (const one of [a, b, laptop]) await readingOf(one, id);
  // Looks the membership up at each call, so a test sees the state after its latest refresh.
  const mine = (phone: Phone) => of(phone).memberships.mine.get(id) ?? expect.fail("not a member");
  return { a, b, id, laptop, mine };
}

test("two of the staff each pin a post, and both stay", async () => {
  const { a, b, id, mine } = await staffOfTwo();
  // The first one pins post 0 and the second one post 1, without having read of the first pin.
  // Sending a whole list of pins from there would lose the other's.
  for (const [index, phone] of [a, b].entries()) {
    const post = mine(phone).posts[index] ?? expect.fail("there is no such post");
    await v4CommunityPostAct(new Place(phone.app), mine(phone), post, "pin");
  }
  await readingOf(a, id);
  expect(mine(a).info.pins).toHaveLength(2);
});

test("a new description from a device that knows nothing of it doesn't open an Exclusive community", async () => {
  const { a, b, id, laptop, mine } = await staffOfTwo();
  granted(await of(a).settings.updateSettings(id, { hidden: true, rules: "Be kind" }));
  // The laptop still takes the community for an open one. Its change of the description must carry
  // only that, and leave alone what it doesn't know to have changed.
  granted(await of(laptop).settings.updateSettings(id, { blurb: "Waves" }));
  await readingOf(b, id);
  expect(mine(b).info).toMatchObject({ listing: "hidden", rules: "Be kind", blurb: "Waves" });
});

test("a new title that is saved while another device makes the community Exclusive doesn't open it again", async () => {
  const { a, id, laptop, mine } = await staffOfTwo();
  const path = `/api/echo/${id}/settings`;
  // Holds the requests so that both changes are under way before either is answered.
  const release = a.relay.test.holdRequests(path);
  const closing = of(a).settings.updateSettings(id, { hidden: true });
  await expect.poll(() => a.relay.test.asked.has(path)).toBe(true);
  // Both devices use the same path. Unless it is forgotten here, the next wait would be over at
  // once because of the first request.
  a.relay.test.asked.delete(path);
  const renaming = of(laptop).settings.updateSettings(id, { title: "Waves" });
  await expect.poll(() => a.relay.test.asked.has(path)).toBe(true);
  release();
  // Neither change may be refused. Whichever comes second has to be fitted to the one before it,
  // and the last check wants both in place.
  for (const refusal of await Promise.all([closing, renaming])) granted(refusal);
  await readingOf(a, id);
  expect(mine(a).info).toMatchObject({ listing: "hidden", title: "Waves" });
});
