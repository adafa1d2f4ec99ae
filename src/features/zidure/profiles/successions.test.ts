/*
 * Checks how public keys, handles and marks pass to a user's new words, mostly with several phones
 * that share one test service. A phone with an empty name often plays the same user after a change
 * of words, so its keys serve as the next ones. The tests queue the moves, jump the clock until
 * entries are due, wait for the relay channel and then send, because nothing is sent while the
 * channel isn't joined. Results are read from the stored queue and from what the new keys may do
 * afterwards. A call that resolves to undefined has mostly succeeded, while a text is a refusal.
 */
import { expect, test } from "vitest";
import { randomBytes } from "#crypto/primitives/primitives.ts";
import { importFile } from "#test/backups.ts";
import { hours, minutes } from "#test/clock.ts";
import type { Phone } from "#test/phone.ts";
import { profileOf, publicPhones } from "#test/zidure/public-phones.ts";
import { v4PublicPostItems } from "../post-cards/menu/post-menu.ts";
import { echoSuccessionTimes } from "./successions.ts";

test("times lie between a minute and a week from now, and differ", () => {
  const times = echoSuccessionTimes(1000, 5);
  // The lower end is included, since a draw of 0 gives exactly one minute after now, which is 5
  // here. The upper end is never reached, because the drawn part stays below 1.
  expect(Math.min(...times)).toBeGreaterThanOrEqual(5 + minutes(1));
  expect(Math.max(...times)).toBeLessThan(5 + hours(7 * 24));
  // Each time is drawn by itself, so two may be equal by chance. That is why not all 1000 have to
  // differ.
  expect(new Set(times).size).toBeGreaterThan(990);
});

// Follows one handle and one mark through a change of words. The handle must go first and alone,
// the mark later, and the mute must hold for the new mark.
test("with new words, somebody keeps their handle, and stays muted where they were", async () => {
  // The third phone is the second one's user after a change of words.
  const [a, b, c] = await publicPhones("ana", "bob", "");
  const ana = a.app.zidure;
  const bob = b.app.zidure;
  const home = profileOf(a);
  const his = profileOf(b);
  await ana.posting.postPublic(home.id, "Hello");
  await bob.follows.attunePublic(home);
  const parent = ana.posts.of(home.id)[0]?.id;
  await bob.posting.postPublic(home.id, "Hi", { parent });
  // The mute names the key bob has in this one echo, not his profile. So it can only reach his new
  // words if the service hears of that key's successor.
  await ana.moderation.moderatePublic(home.id, "mute", { target: bob.keys.in(home.id)?.pub ?? "" });

  const old = bob.keys.echoSecret;
  const next = c.app.zidure.keys.echoSecret;
  if (!old || !next) throw new Error("no identity");
  // This has to come before the echoes are queued: it begins the voice move, and
  // queueEchoSuccessions leaves out the echo that is moving.
  await bob.successions.queueVoiceMove(old, next);
  await bob.successions.queueEchoSuccessions(old, next);
  expect(bob.profile.voiceMove?.id).toBe(his.id);
  const queued = async () => JSON.parse((await b.app.secureStore.echoSuccessions.read()) ?? "[]");
  // A first voice move is put at the front of the queue.
  expect(await queued()).toMatchObject([{ echo: his.id }, { echo: home.id }]);
  // Nothing is due yet.
  await bob.successions.sendEchoSuccessions();
  // The handle waits one minute and the mark between a minute and a week, and the clock hasn't
  // been moved.
  expect(await queued()).toHaveLength(2);

  // Marks get times less than a week ahead, so after this jump both entries are due.
  await b.clock.jump(hours(7 * 24));
  // Sending before the channel is joined would only set the timer again and leave the queue as it
  // is.
  await b.app.until(() => b.app.relayChannel?.joined === true);
  await bob.successions.sendEchoSuccessions();
  // With the handle, it would show whose mark that is.
  expect(await queued()).toMatchObject([{ echo: home.id }]);
  const moved = c.app.zidure;
  // The service has heard of the move, but the new keys don't have the handle yet.
  expect(await moved.profile.loadMyVoice({ force: true })).toBeUndefined();
  // The mark was put off by less than three days, so it is due now. The handle has reached the new
  // keys by then too, as is checked below.
  await b.clock.jump(hours(72));
  await b.app.until(() => b.app.relayChannel?.joined === true);
  await bob.successions.sendEchoSuccessions();
  expect(await queued()).toEqual([]);
  await moved.follows.attunePublic(home);
  // The refusal shows that the mute went over to the new mark.
  expect(await moved.posting.postPublic(home.id, "Me again", { parent })).toBe(
    "The Conductor has muted you here.",
  );

  // It is the same profile with the same id, not a new one under the old handle.
  expect(await moved.profile.loadMyVoice({ force: true })).toMatchObject({ handle: "bob", id: his.id });
  expect(await moved.posting.postPublic(his.id, "It's me")).toBeUndefined();
});

// The number is the index of the move before which ana blocks. With 0 she blocks b, and the block
// has to last through b to c and c to d. With 1 she blocks c, who already has the handle from b,
// and it has to last through c to d.
test.each([
  ["new words", 0],
  ["their next words, when they had new ones before", 1],
])("whoever is blocked stays so with %s", async (_, earlier) => {
  // The last two are the second one's user after changes of words.
  const [a, b, c, d] = await publicPhones("ana", "bob", "", "");
  const ana = a.app.zidure;
  const moved = d.app.zidure;
  await ana.posting.postPublic(profileOf(a).id, "Hello");
  expect(await ana.profile.updateVoice(true)).toBeUndefined();
  for (const [moves, [from, to]] of (
    [
      [b, c],
      [c, d],
    ] as const
  ).entries()) {
    if (moves === earlier) {
      await ana.inbox.blockVoice(profileOf(from));
      // That is so on this device alone, and the block holds on all of them.
      ana.v4.toggleMuteHandle(profileOf(from).id);
    }
    const bob = from.app.zidure;
    const next = to.app.zidure;
    if (!bob.keys.echoSecret || !next.keys.echoSecret) throw new Error("no identity");
    await bob.successions.queueVoiceMove(bob.keys.echoSecret, next.keys.echoSecret);
    // After the first hour the move, queued for one minute ahead, is due and sent. The 72 hours
    // after that let the handle reach the next keys, which the following round needs as its start.
    for (const wait of [hours(1), hours(72)]) {
      await b.clock.jump(wait);
      await from.app.until(() => from.app.relayChannel?.joined === true);
      await bob.successions.sendEchoSuccessions();
    }
    expect(await next.profile.loadMyVoice({ force: true })).toMatchObject({ handle: "bob" });
  }

  const home = profileOf(a);
  // The blocked user isn't told: the follow, the reply and the request all seem to succeed. The
  // block only shows in what ana gets to see.
  expect(await moved.follows.attunePublic(home)).toBeUndefined();
  const parent = moved.posts.of(home.id)[0]?.id;
  expect(await moved.posting.postPublic(home.id, "Me again", { parent, asVoice: true })).toBeUndefined();
  expect(await moved.sentRequests.sendVoiceRequest(home, "Let me in")).toBeUndefined();
  // Both are fetched anew, so the empty lists below aren't empty just for want of loading.
  await ana.inbox.fetchVoiceRequests({ force: true });
  await ana.refreshes.refreshAttunedPublic({ force: true });
  expect([ana.requests.voiceRequests, ana.activity.repliesToMe()]).toEqual([[], []]);
  await ana.inbox.unblockEchoSender(ana.inbox.echoBlockedList[0]?.pub ?? "");
  // The reply comes back without another refresh, so the block had hidden it and not thrown it
  // away.
  expect(ana.activity.repliesToMe()).toHaveLength(1);
});

test("a nameless reply stays its author's with new words, also where they don't follow any more, and on a new computer", async () => {
  // The third phone is the second one's user after a change of words.
  const [a, b, c] = await publicPhones("ana", "", "");
  const ana = a.app.zidure;
  const bob = b.app.zidure;
  const moved = c.app.zidure;
  const home = profileOf(a);
  await ana.posting.postPublic(home.id, "Hello");
  await bob.follows.attunePublic(home);
  const parent = ana.posts.of(home.id)[0]?.id;
  expect(await bob.posting.postPublic(home.id, "Hi", { parent })).toBeUndefined();
  // After this the echo is no longer among those followed now. The move can find it only through
  // the record of what was ever followed, which queueEchoSuccessions adds to the list.
  await bob.follows.fadePublic(home.id);
  bob.v4.finishOnboarding("private", []);
  // The new computer knows only what the backup file brings along. The old phone is stopped
  // afterwards, so the succession has to come from here.
  const anew = await b.another();
  await importFile(anew, await b.app.backups.archives.exportBackupToFile());
  await b.stop();

  const old = anew.app.zidure.keys.echoSecret;
  const next = moved.keys.echoSecret;
  if (!old || !next) throw new Error("no identity");
  // No voice move is queued, as this user has no handle.
  await anew.app.zidure.successions.queueEchoSuccessions(old, next);
  await a.clock.jump(hours(7 * 24));
  await anew.app.until(() => anew.app.relayChannel?.joined === true);
  await anew.app.zidure.successions.sendEchoSuccessions();
  // The new words don't follow this echo, so the thread has to be read before the reply can be
  // found.
  await moved.posts.readPublicThread(home.id, { postId: parent ?? "" });
  const reply = moved.posts.of(home.id).find(({ body }) => body === "Hi");
  expect(reply && moved.keys.isMine(home.id, reply.pn)).toBe(true);
  // Here the service has to agree too, not just the phone's own keys.
  expect(reply && (await moved.moderation.removeOwnPublic(home.id, reply))).toBeUndefined();
});

// The second computer is stopped before new words are asked for and comes back weeks later, so it
// has to find out by itself that its words are old.
test("a computer that was off during a move asks for the new words before anybody takes another @handle there, and then has theirs", {
  timeout: 120_000,
}, async () => {
  const pin = "246813";
  const [a] = await publicPhones("ana");
  const { id } = profileOf(a);
  expect(await a.app.accountPin.setVelmuraPin(pin)).toBeUndefined();
  const b = await a.beside();
  // Answers in place of the user whenever the PIN is asked for.
  b.app.accountPin.pinAsker = async () => ({ pin });
  expect(await b.app.recovery.restoreFromPhrase(a.app.onboarding.recoveryPhrase.join(" "))).toBeUndefined();
  b.app.onboarding.completeOnboarding();
  await b.app.zidure.access.acceptEchoConsent();
  await a.clock.jump(hours(73));
  await a.app.devices.refreshDevices();
  await b.stop();
  const { newWords } = a.app;
  const words = newWords.newWordsForRotation();
  expect(await newWords.requestRotation(words, pin)).toBeUndefined();
  await a.clock.jump(hours(24.1));
  await a.clock.skip(minutes(3));
  await a.stop();
  // By then the relay has dropped the keys that were sent to it.
  await b.clock.jump(hours(24 * 35));
  await b.start();
  await b.clock.skip(minutes(3));
  b.app.accountPin.pinAsker = async () => ({ pin });
  // Refused before anything is made. A second handle created with the old words would stand beside
  // the one that has moved on.
  expect(await b.app.zidure.profile.createVoice("anna", "Anna", "", "paw:0")).toBe(
    "Type your new 12 words first.",
  );
  expect(await b.app.newWords.enterNewWords(words.join(" "))).toBeUndefined();
  await b.clock.skip(minutes(3));
  // The id is the one from before the change, so the computer has found the old profile again.
  expect(await b.app.zidure.profile.loadMyVoice({ force: true })).toMatchObject({ id, handle: "ana" });
});

test("after days without a connection, marks don't change together, also when it is restarted", async () => {
  const [a, b, c] = await publicPhones("ana", "ben", "");
  const { follows, keys, successions } = c.app.zidure;
  for (const phone of [a, b]) await follows.attunePublic(profileOf(phone));
  if (!keys.echoSecret) throw new Error("no identity");
  // Random bytes do as the next secret, since this test only looks at the queue and nobody acts
  // with the new keys.
  await successions.queueEchoSuccessions(keys.echoSecret, randomBytes(32));
  await c.stop();
  // Both times lie within a week, so after eight days both entries are late.
  await c.clock.jump(hours(8 * 24));
  const left = async () => JSON.parse((await c.app.secureStore.echoSuccessions.read()) ?? "[]");
  // The first start sends one mark and gives the other a new time. The second start must keep to
  // that stored time and send nothing.
  for (const _ of ["once", "again"]) {
    await c.start();
    await c.clock.skip(minutes(5));
    expect(await left()).toHaveLength(1);
    await c.stop();
  }
  await c.start();
  const [{ at }] = await left();
  // A late entry is put off by less than three days from the moment of sending, and the clock has
  // only gone on since.
  expect(at - c.clock.now()).toBeLessThan(hours(72));
  // Lands exactly on the stored time, which already counts as due.
  await c.clock.jump(at - c.clock.now());
  await c.clock.skip(minutes(5));
  expect(await left()).toEqual([]);
});

// The second move is queued while the first is still under way at the service. It has to stay in
// the queue until it is accepted, and the handle then takes a second wait.
test("whoever has new words twice in three days still gets their handle, in a window that stays open", async () => {
  // One user, before and after each change.
  const [first, second, third] = await publicPhones("bob", "", "");
  const { id } = profileOf(first);
  const move = async (from: Phone, to: Phone) => {
    const old = from.app.zidure.keys.echoSecret;
    const next = to.app.zidure.keys.echoSecret;
    if (!old || !next) throw new Error("no identity");
    const { publicDocument, successions } = from.app.zidure;
    await successions.queueVoiceMove(old, next);
    await successions.queueEchoSuccessions(old, next);
    // The next phone goes on from the old one's public document. queueVoiceMove does nothing
    // without a last known voice, and the second move starts on that phone.
    to.app.zidure.publicDocument.take(publicDocument.toJson(), { replace: true });
    // A voice move is queued for one minute ahead, so this makes it due to the moment.
    await from.clock.jump(minutes(1));
    await from.app.until(() => from.app.relayChannel?.joined === true);
    await successions.sendEchoSuccessions();
    return JSON.parse((await from.app.secureStore.echoSuccessions.read()) ?? "[]");
  };
  expect(await move(first, second)).toEqual([]);
  // The service doesn't take the second move yet, so the entry isn't dropped. It was queued at all
  // only because a voice move was already under way, as its old key isn't the one the profile
  // still names.
  expect(await move(second, third)).toMatchObject([{ echo: id }]);
  await second.clock.jump(hours(72));
  await second.app.until(() => second.app.relayChannel?.joined === true);
  await second.app.zidure.successions.sendEchoSuccessions();
  const { profile, refreshes } = third.app.zidure;
  await refreshes.refreshHome();
  await third.clock.settle();
  // The first value shows that the profile was looked up, so undefined means there is no handle
  // yet and not that loading is still to come.
  expect([profile.myVoiceLoaded, profile.myVoice]).toEqual([true, undefined]);
  await second.clock.jump(hours(72));
  await third.app.until(() => third.app.relayChannel?.joined === true);
  await refreshes.refreshHome();
  await third.clock.settle();
  expect(profile.myVoice).toMatchObject({ id, handle: "bob" });
  // The moves must not leave any of the user's own keys behind as a follower.
  expect(await third.app.zidure.followLists.followCounts(id)).toMatchObject({ followers: 0 });
});

test("whoever follows a profile again after new words is counted once", async () => {
  // The third phone is the second one's user after a change of words.
  const [a, b, c] = await publicPhones("ana", "", "");
  const home = profileOf(a);
  if (!b.app.identity) throw new Error("no identity");
  // Tells the new phone whose successor it is. This comes before either phone follows, so that the
  // follow from the new keys can be tied to the one from the old.
  await c.app.formerKeys.leave(b.app.identity, 1);
  for (const { app, clock } of [b, c]) {
    await app.zidure.follows.attunePublic(home);
    await clock.settle();
  }
  expect(await a.app.zidure.followLists.followCounts(home.id)).toMatchObject({ followers: 1 });
});

test("while the handle is on its way to new words, what it has posted stays the user's", {
  timeout: 120_000,
}, async () => {
  const pin = "246813";
  const [a] = await publicPhones("ana");
  const { id } = profileOf(a);
  expect(await a.app.accountPin.setVelmuraPin(pin)).toBeUndefined();
  expect(await a.app.zidure.posting.postPublic(id, "Hello")).toBeUndefined();
  await a.clock.jump(hours(73));
  await a.app.devices.refreshDevices();
  const { newWords, zidure } = a.app;
  expect(await newWords.requestRotation(newWords.newWordsForRotation(), pin)).toBeUndefined();
  await a.clock.jump(hours(24.1));
  await a.clock.skip(minutes(3));
  // The new words are in use by now, but the handle hasn't reached them. The rest of the test
  // looks at this time in between.
  expect(await zidure.profile.loadMyVoice({ force: true })).toBeUndefined();
  const [card] = zidure.feeds.homeFeed();
  if (!card) throw new Error("there is no post");
  // "delete" is among the entries, so the post still counts as the user's own.
  expect(v4PublicPostItems(a.app, card).map(({ value }) => value)).toEqual([
    "link",
    "save",
    "counts",
    "delete",
  ]);
  // Deleting is refused for now, with a text that gives the reason. The refusal must not make the
  // phone forget that the post is its user's, which the next line checks.
  expect(await zidure.moderation.removeOwnPublic(id, card.post)).toMatch(/is moving/);
  expect(zidure.keys.isMine(id, card.post.pn)).toBe(true);
});
