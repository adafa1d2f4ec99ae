import { expect, onTestFinished, test, vi } from "vitest";
import { startedWith, wireToAnotherRelay } from "#test/another-relay.ts";
import { days, hours, minutes, seconds } from "#test/clock.ts";
import { type Phone, phones } from "#test/phone.ts";
import { communityOf, granted, lost, readingOf } from "#test/zidure/communities.ts";
import { profileOf, publicPhones } from "#test/zidure/public-phones.ts";
import { Place } from "#ui/over/place.ts";
import { deleteEchoesAccount } from "./delete-account.ts";

test("whoever deletes their profile and takes the same handle again begins with nothing of the old one", async () => {
  const [a, b] = await publicPhones("ana", "ben");
  const ana = a.app.zidure;
  const ben = b.app.zidure;
  const old = profileOf(a);
  granted(await ana.posting.postPublic(old.id, "Look", { form: "clip" }));
  // Gives the old profile a follower, so that the count of 0 at the end shows that he was dropped
  // and not that there was nobody to count.
  granted(await ben.follows.attunePublic(old));
  const [card] = (await ben.feeds.wavesFeed("clip")).cards;
  // One post that counts twice: it answers Ana's clip and names her handle, hence the two entries
  // "mentions" and "replies" below.
  granted(await ben.posting.postPublic(old.id, "Nice, @ana", { parent: card?.post.id, asVoice: true }));
  await ana.refreshes.refreshHome();
  await a.clock.settle();
  ana.notifications.opened();
  // Proves that there is something to lose. Without it, the empty list after the deletion would
  // also pass if notifications didn't arrive in the first place.
  expect(ana.notifications.entries?.map(({ kind }) => kind).sort()).toEqual(["mentions", "replies"]);

  granted(await ana.profile.deleteMyEchoesProfile());
  // The handle is the same but the title isn't, so the title read through Ben's phone tells which
  // of the two profiles he was given.
  granted(await ana.profile.createVoice("ana", "Ana again", "", "paw:0"));
  await ana.refreshes.refreshHome();
  await a.clock.settle();
  ana.notifications.opened();
  expect(ana.notifications.entries).toEqual([]);
  const { cards, voice } = await ben.profile.voiceByHandle("ana");
  expect([voice?.title, cards]).toEqual(["Ana again", []]);
  expect(await ben.followLists.followCounts(voice?.id ?? "")).toMatchObject({ followers: 0 });
});

test("a new profile follows whom the deleted one did", async () => {
  const [a, b] = await publicPhones("ana", "ben");
  const { followLists, follows, profile, refreshes } = a.app.zidure;
  const ben = profileOf(b);
  granted(await follows.attunePublic(ben));
  await a.clock.settle();
  granted(await profile.deleteMyEchoesProfile());
  granted(await profile.createVoice("anna", "Anna", "", "paw:0"));
  await refreshes.refreshHome();
  await a.clock.settle();
  // One and not two: the deleted profile's follow must not be counted beside that of the new one,
  // although both belong to the same person.
  expect(await followLists.followCounts(ben.id)).toMatchObject({ followers: 1 });
  expect(await followLists.followCounts(profileOf(a).id)).toMatchObject({ following: 1 });
});

test("a followed profile that is gone keeps the user's new @handle from nobody else, and is told of when it is opened", async () => {
  // The empty handle gives a phone without a profile. The third user follows both others in that
  // state and becomes "cleo" only after one of them is gone.
  const [a, b, c] = await publicPhones("ana", "ben", "");
  const { followLists, follows, posts, profile, refreshes } = c.app.zidure;
  const ana = profileOf(a);
  const ben = profileOf(b);
  for (const followed of [ana, ben]) granted(await follows.attunePublic(followed));
  await c.clock.settle();
  granted(await a.app.zidure.profile.deleteMyEchoesProfile());
  granted(await profile.createVoice("cleo", "Cleo", "", "paw:0"));
  // Looks twice, so that the result must also hold after a repeated refresh and not just right
  // after the first one.
  for (let look = 0; look < 2; look++) {
    await refreshes.refreshHome();
    await c.clock.settle();
  }
  const { voices } = await followLists.followList(ben.id, 0, false);
  expect(voices).toMatchObject([{ handle: "cleo" }]);
  expect(await posts.loadPublicPosts(ana.id)).toBe("This is no longer available.");
  // The own profile counts among those followed. The keys come in the order of insertion, so Ben,
  // followed first, stands before it, and Ana's id is gone.
  expect([...follows.attuned.keys()]).toEqual([ben.id, profile.myVoiceId]);
});

test("whoever followed a deleted profile follows no other one of the same person, also after a month without a line", async () => {
  const [a, b, c] = await publicPhones("ana", "ben", "cleo");
  const old = profileOf(a);
  for (const { app } of [b, c]) granted(await app.zidure.follows.attunePublic(old));
  await a.clock.settle();
  granted(await a.app.zidure.profile.deleteMyEchoesProfile());
  // Refreshes before it looks, as a phone learns of the deletion from the relay. It asks for the
  // old id, which also serves as the new profile's id further down.
  const follows = async ({ app, clock }: typeof b) => {
    await app.zidure.refreshes.refreshHome();
    await clock.settle();
    return app.zidure.follows.attuned.has(old.id);
  };
  // Ben's phone looks right after the deletion. The third phone doesn't look until a month later,
  // when the same person already has another profile, so it has to find out from that one.
  expect(await follows(b)).toBe(false);
  await a.clock.jump(days(30));
  granted(await a.app.zidure.profile.createVoice("anna", "Anna", "", "paw:0"));
  // The post goes to the old id and is accepted: the same person's new profile has the same id.
  // The id alone therefore can't tell a follower that the profile was replaced.
  granted(await a.app.zidure.posting.postPublic(old.id, "Who am I?", { form: "clip" }));
  // The entries are evaluated from left to right, so the refresh inside the first is over before
  // the posts are read for the second.
  expect([await follows(c), c.app.zidure.posts.of(old.id)]).toEqual([false, []]);
  expect(await follows(a)).toBe(true);
  // Following anew works at once, so what was dropped is the old follow and not the right to
  // follow this id.
  granted(await c.app.zidure.follows.attunePublic(profileOf(a)));
  expect(await follows(c)).toBe(true);
});

test("what somebody has said under their @handle in communities goes with it, and leads to nobody who takes the name", async () => {
  const [a, b, c] = await publicPhones("ana", "ben", "");
  const id = await communityOf(b, [a], { hidden: false });
  const { posting } = a.app.zidure.communities;
  granted(await posting.postToCommunity(id, "Under my mark"));
  granted(await posting.postToCommunity(id, "Under my name", { asVoice: true }));
  // The first post, the one without the handle, becomes the parent of the answer. It shows below
  // that an answer under the handle goes while what it answers stays.
  const [parent] = a.app.zidure.communities.memberships.mine.get(id)?.posts.map((post) => post.id) ?? [];
  granted(await posting.postToCommunity(id, "An answer", { asVoice: true, parent }));
  expect(await readingOf(b, id)).toEqual(["Under my mark", "Under my name", "An answer"]);
  await b.clock.settle();
  // Kept before the deletion, since the post is gone from the list afterwards. Its handle, profile
  // id and time are what an old link would still carry.
  const seen = b.app.zidure.communities.memberships.mine.get(id)?.posts[1];
  const { profile } = a.app.zidure;
  // The words in communities are taken back before the profile itself goes. If that request fails,
  // the deletion stops with an error and the handle is still there, so that a second attempt can
  // finish both.
  const cut = lost(a, `/api/echo/${id}/mod`, () => profile.deleteMyEchoesProfile());
  expect(await cut).toBe("Could not reach the relay — try again.");
  expect(profile.myVoice?.handle).toBe("ana");
  granted(await profile.deleteMyEchoesProfile());
  expect(await readingOf(b, id)).toEqual(["Under my mark"]);

  granted(await c.app.zidure.profile.createVoice("ana", "Another Ana", "", "paw:0"));
  // Two ways to notice that the name has changed hands: by the profile id that the post carries,
  // and, where just the handle is known, by a time of writing from before the new owner took it.
  const lead = b.app.zidure.profile.voiceByHandle(seen?.asHandle ?? "", { id: seen?.asProfile ?? "" });
  const named = b.app.zidure.profile.voiceByHandle("ana", { writtenAt: seen?.created });
  for (const answer of [await lead, await named])
    expect(answer).toMatchObject({ voice: undefined, error: "This profile is not available." });
});

test("where only one device knows of a community, that one takes back what was said there under a deleted @handle", async () => {
  const [a, b] = await publicPhones("ana", "ben");
  const id = await communityOf(b, [a]);
  granted(await a.app.zidure.communities.posting.postToCommunity(id, "Under my name", { asVoice: true }));
  const tablet = await a.another();
  await tablet.app.zidure.access.acceptEchoConsent();
  // Cut off before the tablet deletes the profile, so the one device that knows of the community
  // hears nothing of it yet. That is why the post is still there right after the deletion.
  a.wire.cut();
  granted(await tablet.app.zidure.profile.deleteMyEchoesProfile());
  expect(await readingOf(b, id)).toEqual(["Under my name"]);
  await a.clock.jump(hours(1));
  // Set up before the wire is mended, so that the first attempt to take the post back meets the
  // 503. One minute later the post is still there; after five more, a further attempt has gone
  // through.
  a.relay.test.answer(`POST /api/echo/${id}/mod`, 503, {}, { times: 1 });
  a.wire.mend();
  await a.clock.skip(minutes(1));
  expect(await readingOf(b, id), "the relay was busy").toEqual(["Under my name"]);
  await a.clock.skip(minutes(5));
  expect(await readingOf(b, id)).toEqual([]);
});

test("a relay that says that an @handle were gone takes nothing of what was said under it", async () => {
  const [a, b] = await publicPhones("ana", "ben");
  const id = await communityOf(b, [a]);
  const { communities, profile, refreshes } = a.app.zidure;
  granted(await communities.posting.postToCommunity(id, "Under my name", { asVoice: true }));
  const { conductor, id: voice } = profileOf(a);
  // The profile can be looked up by its own id and by its conductor. Both have to answer 404, or
  // one of them could still find it.
  for (const path of [voice, `voice-of/${conductor}`])
    a.relay.test.answer(`GET /api/echo/${path}`, 404, { error: "gone" });
  await refreshes.refreshHome();
  await a.clock.settle();
  // The app stops showing the profile, but a 404 isn't a deletion that the user asked for, so the
  // words in the community stay.
  expect([profile.myVoice, await readingOf(b, id)]).toEqual([undefined, ["Under my name"]]);
});

test("a deletion that a kill cuts off is finished with the next start, also on a device that was off until then", async () => {
  const [a, b] = await publicPhones("ana", "ben");
  const tablet = await a.another();
  await tablet.app.zidure.access.acceptEchoConsent();
  await tablet.app.zidure.profile.loadMyVoice();
  const id = await communityOf(b, [tablet]);
  const say = (text: string) =>
    tablet.app.zidure.communities.posting.postToCommunity(id, text, { asVoice: true });
  granted(await say("Under my name"));
  const old = profileOf(a);
  // Puts a mention of the old handle into the inbox, which the restarted phone has to clear as
  // part of finishing the deletion.
  granted(await b.app.zidure.posting.postPublic(profileOf(b).id, "Where is @ana?", { form: "clip" }));
  await a.app.zidure.refreshes.refreshHome();
  await a.clock.settle();
  expect(a.app.zidure.inbox.voiceMentions).toHaveLength(1);

  await tablet.stop();
  // The relay gets the deletion but the phone doesn't hear of it. The promise isn't awaited, since
  // the phone is killed while it is still open.
  a.relay.test.withholdReply(`/api/echo/${old.id}/delete`);
  void a.app.zidure.profile.deleteMyEchoesProfile();
  await a.clock.settle();
  await a.kill();
  await a.clock.jump(days(7));
  await a.start();
  await a.app.zidure.refreshes.refreshHome();
  await a.clock.settle();
  expect(a.app.zidure.inbox.voiceMentions).toEqual([]);
  granted(await a.app.zidure.profile.createVoice("anna", "Anna", "", "paw:0"));

  // Holds the tablet's request to take back the old words, so that the second kill hits it in the
  // middle of that. The hold is released before the next start, which can then finish the work.
  const release = a.relay.test.holdRequests(`/api/echo/${id}/mod`);
  await tablet.start();
  await a.clock.skip(minutes(1));
  await tablet.kill();
  release();
  await tablet.start();
  await tablet.app.zidure.profile.loadMyVoice({ force: true });
  // Said while the old words may still be waiting to be taken back. The clean-up has to tell the
  // two apart, though both come from the same person in the same community.
  granted(await say("Under my new name"));
  await a.clock.skip(minutes(1));
  expect(await readingOf(b, id)).toEqual(["Under my new name"]);
});

test.each(["heard of late", "never done"])(
  "a deletion that was %s takes nothing that was said under the user's name since",
  async (how) => {
    const [a, b] = await publicPhones("ana", "ben");
    const tablet = await a.another();
    const { access, communities, profile } = tablet.app.zidure;
    await access.acceptEchoConsent();
    await profile.loadMyVoice();
    const id = await communityOf(b, [tablet]);
    const { conductor, id: voice } = profileOf(a);
    // Keeps the deletion under way, so that each case can decide how it ends: carried out with the
    // answer stalled, or cut off before the relay has it.
    const goOn = a.relay.test.holdRequests(`/api/echo/${voice}/delete`);
    const deleting = a.app.zidure.profile.deleteMyEchoesProfile();
    await a.clock.settle();
    if (how === "heard of late") {
      const answer = a.wire.stall();
      goOn();
      await a.clock.settle();
      // The relay has deleted the profile but the first phone doesn't know it yet. The tablet sees
      // it gone, makes another and posts, and only then does the late answer arrive, which must
      // not reach that newer post.
      expect(await profile.loadMyVoice({ force: true })).toBeUndefined();
      granted(await profile.createVoice("anna", "Anna", "", "paw:0"));
      await a.clock.skip(seconds(2));
      granted(await communities.posting.postToCommunity(id, "It's me", { asVoice: true }));
      answer();
      granted(await deleting);
    } else {
      a.wire.cut();
      await a.clock.skip(minutes(1));
      expect(await deleting).toBe("Could not reach the relay — try again.");
      // Here the profile still exists, as the deletion failed, and the tablet goes on using it.
      // The 404s that follow look as if the deletion had worked after all, which must not cost the
      // user this post.
      granted(await communities.posting.postToCommunity(id, "It's me", { asVoice: true }));
      // It has lost the profile, or says so.
      for (const path of [voice, `voice-of/${conductor}`])
        a.relay.test.answer(`GET /api/echo/${path}`, 404, { error: "gone" });
      a.wire.mend();
      await a.clock.skip(minutes(5));
      expect(await a.app.zidure.profile.loadMyVoice({ force: true })).toBeUndefined();
    }
    // Leaves time for a belated clean-up to run. Checked at once, the post would still be there
    // even if it were about to be taken back.
    await a.clock.skip(minutes(5));
    expect(await readingOf(b, id)).toEqual(["It's me"]);
  },
);

test("whoever makes their @handle anew at another relay has the followers who come along", async () => {
  const [a, b] = await phones(2, { registered: true, build: { isRelayHere: false } });
  const begin = async ({ app, clock }: Phone, handle: string) => {
    await app.zidure.access.acceptEchoConsent();
    granted(await app.zidure.profile.createVoice(handle, handle, "", "paw:0"));
    await clock.settle();
  };
  await begin(a, "ana");
  await begin(b, "ben");
  const { id } = profileOf(a);
  granted(await b.app.zidure.follows.attunePublic(profileOf(a)));
  await communityOf(b, [a]);
  await b.clock.settle();
  const elsewhere = await wireToAnotherRelay(a);
  const move = async (phone: Phone) => {
    // The phone is stopped before it is started again at the other relay, so the same user isn't
    // running at both.
    await phone.stop();
    const there = await startedWith(elsewhere, phone, 1);
    expect(await there.app.connection.goAlong()).toBeUndefined();
    await there.clock.skip(minutes(1));
    return there;
  };
  const ana = await move(a);
  const ben = await move(b);
  const { followLists, follows, refreshes } = ben.app.zidure;
  await ana.app.zidure.refreshes.refreshHome();
  await ana.clock.skip(minutes(5));
  // Nothing of the profile is taken for granted at the new relay: she creates it there herself.
  // Ben's follow is found again under the id from before the move.
  await begin(ana, "ana");
  for (let look = 0; look < 2; look++) {
    await refreshes.refreshHome();
    await ben.clock.skip(minutes(5));
  }
  expect(follows.attuned.has(id)).toBe(true);
  expect(await followLists.followCounts(id)).toMatchObject({ followers: 1 });
  // Nobody there knows of the community in which she may have used the name.
  granted(await ana.app.zidure.profile.deleteMyEchoesProfile());
});

test("a device that was off meanwhile doesn't take whoever has the name by now for its user", async () => {
  const [a, c] = await publicPhones("ana", "");
  const tablet = await a.another();
  const { access, follows, profile, refreshes } = tablet.app.zidure;
  await access.acceptEchoConsent();
  await refreshes.refreshHome();
  await tablet.clock.settle();
  // expect.fail throws, so from here on the profile is known to exist, for the compiler as well.
  const old = profile.myVoice ?? expect.fail("there is no profile");
  tablet.wire.cut();
  granted(await a.app.zidure.profile.deleteMyEchoesProfile());
  granted(await c.app.zidure.profile.createVoice("ana", "Another Ana", "", "paw:0"));
  await a.clock.skip(minutes(5));
  tablet.wire.mend();
  await a.clock.skip(minutes(5));
  for (let look = 0; look < 2; look++) {
    await refreshes.refreshHome();
    await tablet.clock.settle();
  }
  expect([profile.myVoice, follows.attuned.has(old.id)]).toEqual([undefined, false]);
  const { voice } = await profile.voiceByHandle("ana");
  // The handle is the same as the user's old one, yet the profile isn't theirs: ownership must not
  // be judged by the name.
  expect([voice?.title, voice && profile.isOwnVoice(voice)]).toEqual(["Another Ana", false]);
});

test("nobody loses whom they follow, nor their profile, to a relay that has lost its data for a while", async () => {
  const [a, b] = await publicPhones("ana", "ben");
  const { follows, front, posts, profile, refreshes } = a.app.zidure;
  const ben = profileOf(b);
  granted(await b.app.zidure.posting.postPublic(ben.id, "Hello", { form: "clip" }));
  granted(await follows.attunePublic(ben));
  front.start();
  await a.clock.settle();
  const { shelf } = a.relay.zidure;
  // The relay's lookups find nothing while its rows stay where they are, so restoring the two
  // methods brings the data back. This local name hides the imported helper of the same name.
  const lost = [vi.spyOn(shelf, "echo"), vi.spyOn(shelf, "voiceOf")];
  for (const row of lost) row.mockReturnValue(undefined);
  expect(await refreshes.refreshHome()).toBeUndefined();
  await a.clock.settle();
  expect([profile.myVoice, posts.of(ben.id)]).toEqual([undefined, []]);

  for (const row of lost) row.mockRestore();
  await a.clock.skip(hours(1));
  await refreshes.refreshHome();
  expect(profile.myVoice?.handle).toBe("ana");
  expect(posts.of(ben.id)).toMatchObject([{ body: "Hello" }]);
  // The follow still counts at the relay, so the phone hasn't withdrawn it while the profiles
  // seemed to be gone.
  expect(await a.app.zidure.followLists.followCounts(ben.id)).toMatchObject({ followers: 1 });
});

test("an answer from before the profile was made doesn't take it away", async () => {
  const [{ app, clock, relay }] = await publicPhones("");
  const { keys, profile } = app.zidure;
  // The keys exist before the profile does, so both paths under which it will be looked up are
  // known in advance.
  const byId = `/api/echo/${keys.voice?.id}`;
  const byKey = `/api/echo/voice-of/${keys.voice?.pub}`;
  const release = relay.test.holdRequests(byId);
  for (const path of [byId, byKey]) relay.test.answer(`GET ${path}`, 404, {}, { times: 1 });
  // Not awaited: the look has to begin before the profile is made and be answered after. Its 404
  // was true when asked and is outdated when it arrives.
  const looked = profile.loadMyVoice({ force: true });
  granted(await profile.createVoice("ana", "Ana", "", "paw:0"));
  release();
  await looked;
  await clock.settle();
  expect(profile.myVoice?.handle).toBe("ana");
});

test("an @handle whose making was never answered is the user's, changed when its change wasn't, and gone when its deletion wasn't", async () => {
  const [a] = await publicPhones("");
  const { profile } = a.app.zidure;
  a.relay.test.withholdReply("/api/echo");
  const making = profile.createVoice("ana", "Ana", "", "paw:0");
  // Long enough for the phone to stop waiting for the reply and find out what became of its
  // request. The same wait serves the deletion below.
  await a.clock.skip(seconds(30));
  expect([await making, profile.myVoice?.handle]).toEqual([undefined, "ana"]);
  const open = () => profile.updateVoice(true);
  expect([await lost(a, `/api/echo/${profile.myVoiceId}/profile`, open), profile.myVoice?.dm]).toEqual([
    undefined,
    true,
  ]);
  a.relay.test.withholdReply(`/api/echo/${profile.myVoiceId}/delete`);
  const deleting = profile.deleteMyEchoesProfile();
  await a.clock.skip(seconds(30));
  expect([await deleting, profile.myVoice]).toEqual([undefined, undefined]);
});

test("no @handle is deleted of which the question said nothing", async () => {
  vi.stubGlobal("document", {});
  // Registered at once, so the global is put back even if an expectation fails, and later tests
  // don't see it.
  onTestFinished(() => void vi.unstubAllGlobals());
  const [a] = await publicPhones("ana");
  const tablet = await a.another();
  const { pages, zidure } = tablet.app;
  await zidure.access.acceptEchoConsent();
  /** The handle that the question names, as soon as there is another one than the last. */
  const asked = async (last?: number) => {
    // Without an earlier id any page will do. With one, it waits until a page with another id is
    // there, so the question just answered isn't read a second time.
    await tablet.app.until(() => pages.stack.some(({ id }) => id !== last));
    // Takes the first slot from the page's props as JSON: from "slots":["ana"] it gets ana.
    return JSON.stringify(pages.stack.at(-1)?.props).match(/"slots":\["(\w+)"/)?.[1];
  };
  const deleting = deleteEchoesAccount(new Place(tablet.app));
  expect(await asked()).toBe("ana");
  granted(await a.app.zidure.profile.deleteMyEchoesProfile());
  granted(await a.app.zidure.profile.createVoice("anna", "Anna", "", "paw:0"));
  const first = pages.stack.at(-1);
  // The yes was given for "ana", but meanwhile the profile has become "anna". It must not count
  // for that one, so a second question has to follow, which is then declined.
  first?.close(true);
  expect(await asked(first?.id)).toBe("anna");
  pages.stack.at(-1)?.close(false);
  await deleting;
  expect((await zidure.profile.voiceByHandle("anna")).voice?.handle).toBe("anna");
});

test("'Delete' is done also when the user goes on at once, and finishes what a lost answer has left", async () => {
  vi.stubGlobal("document", {});
  onTestFinished(() => void vi.unstubAllGlobals());
  const [{ app, clock, relay, wire }] = await publicPhones("ana");
  const { holdings, posting, profile } = app.zidure;
  const id = profile.myVoiceId ?? "";
  const deleteAndLeave = async () => {
    const here = new Place(app);
    const deleting = deleteEchoesAccount(here);
    await app.until(() => app.pages.stack.length > 0);
    // Held before the question is answered, so that the user leaves while the deletion still waits
    // for the relay. Closing the place must not break it off.
    const answer = relay.test.holdRequests(`/api/echo/${id}`);
    app.pages.stack.at(-1)?.close(true);
    await clock.settle();
    here.closed = true;
    answer();
    await deleting;
  };
  await deleteAndLeave();
  expect((await profile.voiceByHandle("ana")).voice).toBeUndefined();

  granted(await profile.createVoice("anna", "Anna", "", "paw:0"));
  granted(await posting.postPublic(id, "By the sea", { flash: true }));
  relay.test.withholdReply(`/api/echo/${id}/delete`);
  const lost = profile.deleteMyEchoesProfile();
  await clock.settle();
  // The reply is withheld first and the wire cut after, so the phone can neither hear the outcome
  // nor ask for it. It reports an error and keeps the flashback.
  wire.cut();
  await clock.skip(seconds(60));
  expect([await lost, holdings.flashbacks.value.length]).toEqual([
    "Could not reach the relay — try again.",
    1,
  ]);
  wire.mend();
  await clock.skip(minutes(2));
  // The same action once more, now with a connection, has to clear both the profile and the
  // flashback that the unanswered attempt left behind.
  await deleteAndLeave();
  expect([profile.myVoice, holdings.flashbacks.value]).toEqual([undefined, []]);
});

test("words for an @handle that was deleted on another device don't go out without a name", async () => {
  const [a, b] = await publicPhones("ana", "ben");
  const ben = profileOf(b);
  granted(await b.app.zidure.posting.postPublic(ben.id, "Hello", { form: "clip" }));
  // Two devices that both still have the old profile at hand, one for each outcome: the words are
  // refused, or they can't be taken back.
  const others = [await a.another(), await a.another()].map(({ app }) => app.zidure);
  for (const { access, follows, refreshes } of others) {
    await access.acceptEchoConsent();
    await refreshes.refreshHome();
    granted(await follows.attunePublic(ben));
  }
  granted(await a.app.zidure.profile.deleteMyEchoesProfile());
  const answer = async ({ posting, posts }: (typeof others)[number]) =>
    posting.postPublic(ben.id, "It's ana", { parent: posts.of(ben.id)[0]?.id, asVoice: true });
  const [tablet, laptop] = others as [(typeof others)[0], (typeof others)[0]];
  expect(await answer(tablet)).toBe("Create your profile first.");
  const bodies = async ({ posts }: (typeof others)[number]) => {
    await posts.loadPublicPosts(ben.id);
    // A post without a body adds nothing to the list, as flatMap drops the empty array.
    return posts.of(ben.id).flatMap(({ body }) => body || []);
  };
  // Read through Ben's phone, to show that the refused answer isn't at the relay either and not
  // just missing on the tablet.
  expect(await bodies(b.app.zidure)).toEqual(["Hello"]);

  // What can't be taken back is no refusal, or it would be sent once more.
  a.relay.test.answer(`POST /api/echo/${ben.id}/mod`, 500, {}, { times: 1 });
  expect(await answer(laptop)).toBeUndefined();
  expect(await bodies(b.app.zidure)).toEqual(["Hello", "It's ana"]);
});

test("one switch on a device that was away leaves the name, the words and the face from another", async () => {
  const [a] = await publicPhones("ana");
  const tablet = (await a.another()).app.zidure;
  await tablet.access.acceptEchoConsent();
  // Loads the profile before the other device changes it, so the tablet holds the old title, words
  // and face when it flips its switch.
  await tablet.profile.loadMyVoice();
  const look = { title: "Ana B", blurb: "By the sea", pav: "paw:3" };
  granted(await a.app.zidure.profile.updateVoice(undefined, look));
  // Passes just the switch. If the tablet sent along the look it has at hand, it would undo the
  // change made on the other device.
  granted(await tablet.profile.updateVoice(true));
  const { voice } = await a.app.zidure.profile.voiceByHandle("ana");
  expect(voice).toMatchObject({ ...look, dm: true });
});
