import { expect, test } from "vitest";
import { minutes } from "#test/clock.ts";
import { profileOf, publicPhones } from "#test/zidure/public-phones.ts";

test("whoever answers or likes without a name isn't among the followers, until they press Follow", async () => {
  const [a, b] = await publicPhones("ana", "bea");
  const bea = profileOf(b);
  await b.app.zidure.posting.postPublic(bea.id, "Hello", { form: "clip" });
  const ana = () => a.app.zidure;
  const followers = async () => {
    await a.clock.settle();
    const { others, voices } = await b.app.zidure.followLists.followList(bea.id, 0, false);
    return [voices.map(({ handle }) => handle), others];
  };
  const [card] = (await ana().feeds.wavesFeed("clip")).cards;
  expect(card && (await ana().likes.amplifyWave(card))).toBeUndefined();
  expect(await followers()).toEqual([[], 0]);
  await a.restart();
  await ana().refreshes.refreshHome();
  expect(await followers()).toEqual([[], 0]);
  const { attuned, followed } = ana().follows;
  expect([attuned.has(bea.id), followed, ana().feeds.homeFeed()]).toEqual([true, [profileOf(a)], []]);

  // An answer as @ana that never leaves.
  a.wire.cut();
  const answering = ana().follows.attuneToRead(bea.id, { named: true });
  // Meanwhile something else is written to the same document.
  await ana().profile.markVoiceConfirmedIn(bea.id);
  await a.clock.skip(minutes(1));
  expect(await answering).toBeDefined();
  a.wire.mend();
  await a.restart();
  await ana().refreshes.refreshHome();
  expect(await followers()).toEqual([[], 0]);

  await ana().follows.fadePublic(bea.id);
  expect(await followers()).toEqual([[], 0]);
  expect(await ana().follows.attunePublic(bea)).toBeUndefined();
  expect(await followers()).toEqual([["ana"], 0]);
  expect(ana().follows.isFollowed(bea.id)).toBe(true);
});

test("a follow whose answer was lost is withdrawn, also by somebody who was out of reach then", async () => {
  const [a, b] = await publicPhones("ana", "bea");
  const { follows, refreshes } = a.app.zidure;
  const bea = profileOf(b);
  const followers = () => b.app.zidure.followLists.followCounts(bea.id);
  // The relay takes the follow, but the phone never hears so and can't note it as sent.
  a.relay.test.withholdReply(`/api/echo/${bea.id}/follow`);
  expect(await follows.attunePublic(bea)).toBeUndefined();
  await a.clock.skip(minutes(1));
  expect(await followers()).toMatchObject({ followers: 1 });
  a.wire.cut();
  // fadePublic notes the follow as possibly sent before it ends it. That note outlives the failed
  // withdrawal and keeps it due.
  const fading = follows.fadePublic(bea.id);
  await a.clock.skip(minutes(1));
  await fading;
  a.wire.mend();
  await a.clock.skip(minutes(1));
  // Following without a name takes nothing of that back.
  expect(await follows.attunePublic(bea, { named: false })).toBeUndefined();
  await refreshes.refreshHome();
  await a.clock.settle();
  expect(await followers()).toMatchObject({ followers: 0 });
});

test("nobody is named as a follower whose own device couldn't keep that", async () => {
  const [a, b] = await publicPhones("ana", "bea");
  const bea = profileOf(b);
  // The follow is sent only after the document is stored. Sent earlier, it would stay with the
  // service while the restarted phone knows nothing of it and never withdraws it.
  a.disk.fill();
  await a.app.zidure.follows.attunePublic(bea);
  await a.clock.settle();
  await a.kill();
  a.disk.free();
  await a.start();
  await a.app.zidure.refreshes.refreshHome();
  await a.clock.settle();
  expect(a.app.zidure.follows.attuned.has(bea.id)).toBe(false);
  expect(await b.app.zidure.followLists.followCounts(bea.id)).toMatchObject({ followers: 0 });
});

test("whoever was followed or unfollowed just before the end stays so, though the service's answer never came", async () => {
  const [a, b] = await publicPhones("ana", "bea");
  const bea = profileOf(b);
  a.relay.test.withholdReply(`/api/echo/${bea.id}`);
  // Not awaited, since the app is killed while this still waits. What survives is the save that
  // comes before the service is asked.
  void a.app.zidure.follows.attunePublic(bea);
  await a.clock.settle();
  await a.kill();
  await a.start();
  expect(a.app.zidure.follows.attuned.has(bea.id)).toBe(true);
  expect(await a.app.zidure.follows.attunePublic(bea)).toBeUndefined();
  await a.clock.settle();
  a.relay.test.withholdReply(`/api/echo/${bea.id}/follow`);
  void a.app.zidure.follows.fadePublic(bea.id);
  await a.clock.settle();
  await a.kill();
  await a.start();
  expect(a.app.zidure.follows.attuned.has(bea.id)).toBe(false);
});

test("whoever was followed anew stays so when the first try fails late", async () => {
  const [a, b] = await publicPhones("ana", "bea");
  const { follows } = a.app.zidure;
  const bea = profileOf(b);
  a.relay.test.withholdReply(`/api/echo/${bea.id}`);
  const first = follows.attunePublic(bea);
  await a.clock.settle();
  // Takes the first try out of `#following`, so the next call begins one of its own instead of
  // sharing it.
  await follows.fadePublic(bea.id);
  expect(await follows.attunePublic(bea)).toBeUndefined();
  await a.clock.skip(minutes(1));
  // The first try still reports its failure, but it is no longer the last one and so may not drop
  // the follow.
  expect([await first, follows.attuned.has(bea.id)]).toEqual([expect.any(String), true]);
});

test("a late answer names nobody who has unfollowed and then liked without a name", async () => {
  const [a, b] = await publicPhones("ana", "bea");
  const { follows } = a.app.zidure;
  const bea = profileOf(b);
  const release = a.relay.test.holdRequests(`/api/echo/${bea.id}`);
  const first = follows.attunePublic(bea);
  await a.clock.settle();
  await follows.fadePublic(bea.id);
  const second = follows.attunePublic(bea, { named: false });
  await a.clock.settle();
  release();
  expect(await Promise.all([first, second])).toEqual([undefined, undefined]);
  await a.clock.settle();
  expect(await b.app.zidure.followLists.followCounts(bea.id)).toMatchObject({ followers: 0 });
});
