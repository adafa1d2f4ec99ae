/*
 * Runs whole moves to new words between simulated phones and checks that what a single device
 * holds, such as a profile, a follow, a reply and recovery shares, is still in its user's hands
 * afterwards. longUsed() sets up such an account, move() changes its words, typePin() lets the
 * other device carry on, and days() gives the work time to finish. The checks then act on the old
 * things instead of only reading them. Other tests cut the work off midway, remove the device,
 * fill the disk or mix up the order of the former keys.
 */
import { expect, test } from "vitest";
import { hours, minutes } from "#test/clock.ts";
import { chatOf } from "#test/friends.ts";
import { linkedTo, scan } from "#test/linked.ts";
import { type Phone, phones } from "#test/phone.ts";
import { afterChanges } from "#test/secret-changes.ts";
import { profileOf } from "#test/zidure/public-phones.ts";

const pin = "246813";

/** An account with two devices. The second has all of the account that only one device knows, and the first has none of it. */
async function longUsed() {
  const friends = await phones(4, { registered: true });
  const [a, ana, ben, cem] = friends;
  // Calls like this one give undefined when they succeed and otherwise say what was wrong, so
  // toBeUndefined() checks for success here and in the rest of the tests.
  expect(await a.app.accountPin.setVelmuraPin(pin)).toBeUndefined();
  const b = await a.beside();
  // Set before the restore, so that a question for the PIN during it gets an answer.
  b.app.accountPin.pinAsker = async () => ({ pin });
  expect(await b.app.recovery.restoreFromPhrase(a.app.onboarding.recoveryPhrase.join(" "))).toBeUndefined();
  b.app.onboarding.completeOnboarding();
  // The account has to be this old before move() can count on 24.1 hours being enough, and a reads
  // its device list again only after the jump.
  await a.clock.jump(hours(73));
  await a.app.devices.refreshDevices();
  for (const [{ app }, handle] of [
    [ana, "ana"],
    [b, "bob"],
  ] as const) {
    await app.zidure.access.acceptEchoConsent();
    expect(await app.zidure.profile.createVoice(handle, handle, "", "paw:0")).toBeUndefined();
  }
  expect(await b.app.zidure.profile.updateVoice(true)).toBeUndefined();
  await ben.app.zidure.access.acceptEchoConsent();
  const home = profileOf(ana);
  const zidure = b.app.zidure;
  await ana.app.zidure.posting.postPublic(home.id, "Hello");
  await zidure.follows.attunePublic(home);
  // Taken from what b has loaded of Ana's profile, so she has to post and b has to follow her
  // first. With an empty list, parent would be undefined and "Hi" would be no reply to her post.
  const parent = zidure.posts.of(home.id)[0]?.id;
  expect(await zidure.posting.postPublic(home.id, "Hi", { parent })).toBeUndefined();
  const holders = [ana, ben, cem];
  for (const holder of holders) {
    // Both sides need the contact: b adds the holder, and the holder adds the account, whose id a
    // and b share.
    for (const [one, other] of [
      [b, holder],
      [holder, a],
    ] as const)
      await one.app.contacts.addContact("", "", other.app.relayAccountId ?? "");
  }
  await a.clock.skip(minutes(1));
  const chats = holders.map((holder) => chatOf(b, holder));
  expect(await b.app.recovery.pieces.setupTrustedContacts(chats, 2)).toBeUndefined();
  await a.clock.skip(minutes(1));
  // Without this, the empty heldShares in expectAllThere would prove nothing, as they might never
  // have been there.
  expect(b.app.recovery.pieces.shareHolders.map(({ held }) => held)).toEqual([true, true, true]);
  return { a, b, ana, ben, holders, home };
}

async function move({ app, clock }: Phone): Promise<void> {
  expect(await app.newWords.requestRotation(app.newWords.newWordsForRotation(), pin)).toBeUndefined();
  // The request only takes effect after its wait. The jump ends just past a day, and the two
  // minutes after it let the devices finish the move.
  await clock.jump(hours(24.1));
  await clock.skip(minutes(2));
}

/** Each other device waits for it after a move. */
async function typePin({ app }: Phone): Promise<void> {
  expect(await app.accountPin.confirmVelmuraPin(pin)).toBeUndefined();
}

async function days(count: number, { clock }: Phone): Promise<void> {
  // Goes day by day, with two minutes after each, so that work that comes due can run before the
  // next jump. days(10, a) makes 10 times 24 hours and 2 minutes, which is 240 hours and 20
  // minutes.
  for (let day = 0; day < count; day++) {
    await clock.jump(hours(24));
    await clock.skip(minutes(2));
  }
}

/** All that the second device had is still the user's there. */
async function expectAllThere({ b, ana, holders, home }: Awaited<ReturnType<typeof longUsed>>) {
  // These checks use things up: they remove the reply and end the follow. Call this once for an
  // account, after the moves that it should cover.
  const { follows, moderation, posting, posts, profile } = b.app.zidure;
  expect(await profile.loadMyVoice({ force: true })).toMatchObject({ handle: "bob" });
  expect(await posting.postPublic(profileOf(b).id, "It's me")).toBeUndefined();
  await posts.reload(home.id);
  const reply = posts.of(home.id).find(({ body }) => body === "Hi") ?? expect.fail("the reply is gone");
  // Only reading the reply would not show that b still counts as its author. Removing it does.
  expect(await moderation.removeOwnPublic(home.id, reply)).toBeUndefined();
  await follows.fadePublic(home.id);
  await b.clock.settle();
  // b was the only follower. A follow left behind under the former keys would keep this at 1.
  expect(await ana.app.zidure.followLists.followCounts(home.id)).toMatchObject({ followers: 0 });
  // The shares belong to the former words, so b must list no holders any more and the holders must
  // have let go of theirs.
  expect(b.app.recovery.pieces.shareHolders).toEqual([]);
  for (const { app } of holders) expect(app.recovery.pieces.heldShares).toEqual([]);
}

test("what only the other device knows comes along to new words", { timeout: 240_000 }, async () => {
  const all = await longUsed();
  const { a, b, ben } = all;
  // Taken before the move, so that Ben's request below goes to the profile as he knew it under the
  // former words.
  const bob = profileOf(b);
  await move(a);
  // It is still sealed to the former words.
  expect(await ben.app.zidure.sentRequests.sendVoiceRequest(bob, "Shall we sail?")).toBeUndefined();
  await a.app.zidure.access.acceptEchoConsent();
  // The refusal has to come on both: on a, which made the move, and on b, which made the profile.
  for (const { app } of [a, b])
    expect(await app.zidure.profile.deleteMyEchoesProfile()).toMatch(/^Your profile is moving/);
  await typePin(b);
  await days(10, a);
  const news = { arrived: true, trustees: true };
  expect(b.app.newWords.news).toEqual(news);
  await expectAllThere(all);
  await b.app.zidure.inbox.fetchVoiceRequests({ force: true });
  expect(b.app.zidure.requests.voiceRequests).toMatchObject([{ note: "Shall we sail?" }]);
  // Nobody has read it yet.
  await move(a);
  // b has had no holders since the first move, so this also shows that a later move doesn't
  // overwrite trustees in news that is still unread.
  expect(b.app.newWords.news).toEqual(news);
});

test("a profile that another device has deleted before the move is not waited for", async () => {
  const [a] = await phones(1, { registered: true });
  const b = await a.another();
  for (const { app } of [a, b]) await app.zidure.access.acceptEchoConsent();
  expect(await b.app.zidure.profile.createVoice("bob", "bob", "", "paw:0")).toBeUndefined();
  expect(await a.app.accountPin.setVelmuraPin(pin)).toBeUndefined();
  await a.clock.jump(hours(73));
  await a.app.devices.refreshDevices();
  // Stopped before the deletion, b comes back still knowing a profile that no longer exists.
  await b.stop();
  expect(await a.app.zidure.profile.deleteMyEchoesProfile()).toBeUndefined();
  await move(a);
  await b.start();
  await a.clock.skip(minutes(5));
  const { profile } = b.app.zidure;
  await profile.loadMyVoice({ force: true });
  // A new profile can be made at once, so b isn't held up by the old one.
  expect(await profile.createVoice("bobby", "bobby", "", "paw:0")).toBeUndefined();
});

test("nothing of it is lost when the other device is killed or locked while it takes the new keys", {
  timeout: 240_000,
}, async () => {
  const all = await longUsed();
  const { a, b } = all;
  await b.app.appLock.setAppPin(pin);
  await b.app.appLock.setAppLockEnabled(true);
  // Each round makes one more move and cuts b off at a later change. The remainder by 4 is 1 for
  // 1, 5, 9 and 13, which kill the app, while 3, 7 and 11 lock it.
  for (const count of [1, 3, 5, 7, 9, 11, 13]) {
    const isKilled = count % 4 === 1;
    // Set up before the move starts, so that the first change already counts.
    const cut = afterChanges(b, count, "former_keys", () => (isKilled ? b.kill() : b.app.appLock.lockNow()));
    await Promise.all([move(a), cut]);
    if (isKilled) await b.start();
    // The identity isn't in memory behind the lock, so the fingerprints can only be compared after
    // this.
    expect(await b.app.appLock.tryUnlockWithPin(pin)).toBe(true);
    await a.clock.skip(minutes(2));
    // The count stands on both sides only so that a failure names its round.
    expect({ count, keys: b.app.identity?.fingerprint }).toEqual({
      count,
      keys: a.app.identity?.fingerprint,
    });
  }
  await typePin(b);
  // Seven moves have left seven former keys. They are worked off one after the other, the oldest
  // first, and a failure holds up the later ones, so this takes longer than after a single move.
  await days(35, a);
  await expectAllThere(all);
});

test("a removed device that comes back after two moves brings its handle and its marks along through both", {
  timeout: 240_000,
}, async () => {
  const [a, ana] = await phones(2, { registered: true });
  expect(await a.app.accountPin.setVelmuraPin(pin)).toBeUndefined();
  const device = await linkedTo(a);
  await a.clock.jump(hours(73));
  await a.app.devices.refreshDevices();
  for (const [{ app }, handle] of [
    [ana, "ana"],
    [device, "bob"],
  ] as const) {
    await app.zidure.access.acceptEchoConsent();
    expect(await app.zidure.profile.createVoice(handle, handle, "", "paw:0")).toBeUndefined();
  }
  const home = profileOf(ana);
  await ana.app.zidure.posting.postPublic(home.id, "Hello");
  const { follows, moderation, posting, posts, profile } = device.app.zidure;
  await follows.attunePublic(home);
  const parent = posts.of(home.id)[0]?.id;
  expect(await posting.postPublic(home.id, "Hi", { parent })).toBeUndefined();

  // Removed before both moves, the device gets neither set of new keys when it is made. It can
  // only catch up through the new link below.
  expect(await a.app.devices.revokeDevice(device.app.devices.deviceId ?? "")).toBeUndefined();
  for (const _ of [1, 2]) await move(a);
  const { newDevice } = device.app.linking;
  // The scan has to come between beginning the link, which gives a something to scan, and the
  // poll, which then finds it complete.
  expect(await scan(a, await newDevice.beginDeviceLink())).toBeUndefined();
  expect(await newDevice.pollDeviceLink()).toBe(true);
  await days(16, a);
  expect(await profile.loadMyVoice({ force: true })).toMatchObject({ handle: "bob" });
  await posts.reload(home.id);
  const reply = posts.of(home.id).find(({ body }) => body === "Hi") ?? expect.fail("the reply is gone");
  expect(await moderation.removeOwnPublic(home.id, reply)).toBeUndefined();
});

test("keys that were left behind by two moves at once are put in their order by a backup that knows both", async () => {
  const [a] = await phones(1, { registered: true });
  const { formerKeys, identity } = a.app;
  // The current identity stands in for one that was left. Its number 2 is what a device notes that
  // knows only the last of two moves.
  if (identity) await formerKeys.leave(identity, 2);
  const [first] = formerKeys.all;
  if (!first) throw new Error("it was noted");
  // adopt() takes the smaller number for keys that it knows, so the first entry goes from 2 to 1
  // and sorts before the second. If it kept its 2, both would be equal, and the added entry would
  // come first.
  await formerKeys.adopt([
    { ...first, seq: 1 },
    { ...first, seq: 2, signing: "the second", echo: "c2Vjb25k" },
  ]);
  expect(formerKeys.all.map(({ signing }) => signing)).toEqual([first.signing, "the second"]);
});

test("a handle that was found with the former words while the disk was full still follows", async () => {
  const [a] = await phones(1, { registered: true });
  const b = await a.another();
  await b.app.zidure.access.acceptEchoConsent();
  expect(await b.app.zidure.profile.createVoice("bob", "bob", "", "paw:0")).toBeUndefined();
  expect(await a.app.accountPin.setVelmuraPin(pin)).toBeUndefined();
  await a.clock.jump(hours(73));
  await a.app.devices.refreshDevices();
  // With b off, a has to find the handle and bring it along alone.
  await b.stop();
  await move(a);
  const { access, profile } = a.app.zidure;
  await access.acceptEchoConsent();
  // The disk is full just while a looks for the profile, so what it finds can't be stored.
  a.disk.fill();
  await profile.loadMyVoice({ force: true });
  await a.clock.settle();
  a.disk.free();
  // Still nothing under the new words. The handle has to arrive later by itself, without a second
  // try by the user.
  expect(await profile.loadMyVoice({ force: true })).toBeUndefined();
  await days(4, a);
  expect(await profile.loadMyVoice({ force: true })).toMatchObject({ handle: "bob" });
});
