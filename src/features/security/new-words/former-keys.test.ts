import { expect, test } from "vitest";
import { hours, minutes } from "#test/clock.ts";
import { chatOf } from "#test/friends.ts";
import { type Phone, phones } from "#test/phone.ts";
import { profileOf } from "#test/zidure/public-phones.ts";

const pin = "246813";

/** An account with two devices. The second has all of the account that only one device knows, and the first has none of it. */
async function longUsed() {
  const friends = await phones(4, { registered: true });
  const [a, ana, ben, cem] = friends;
  expect(await a.app.accountPin.setVelmuraPin(pin)).toBeUndefined();
  const b = await a.beside();
  b.app.accountPin.pinAsker = async () => ({ pin });
  expect(await b.app.recovery.restoreFromPhrase(a.app.onboarding.recoveryPhrase.join(" "))).toBeUndefined();
  b.app.onboarding.completeOnboarding();
  await a.clock.jump(hours(73));
  await a.app.devices.refreshDevices();
  for (const [{ app }, handle] of [
    [ana, "ana"],
    [b, "bob"],
  ] as const) {
    await app.zidure.access.acceptEchoConsent();
    expect(await app.zidure.profile.createVoice(handle, handle, "", "paw:0")).toBeUndefined();
  }
  const home = profileOf(ana);
  const zidure = b.app.zidure;
  await ana.app.zidure.posting.postPublic(home.id, "Hello");
  await zidure.follows.attunePublic(home);
  const parent = zidure.posts.of(home.id)[0]?.id;
  expect(await zidure.posting.postPublic(home.id, "Hi", { parent })).toBeUndefined();
  const holders = [ana, ben, cem];
  for (const holder of holders) {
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
  expect(b.app.recovery.pieces.shareHolders.map(({ held }) => held)).toEqual([true, true, true]);
  return { a, b, holders, home };
}

async function move({ app, clock }: Phone): Promise<void> {
  expect(await app.newWords.requestRotation(app.newWords.newWordsForRotation(), pin)).toBeUndefined();
  await clock.jump(hours(24.1));
  await clock.skip(minutes(2));
}

test("what only the other device knows comes along to new words", { timeout: 240_000 }, async () => {
  const { a, b, holders, home } = await longUsed();
  await move(a);
  for (let day = 0; day < 10; day++) {
    await a.clock.jump(hours(24));
    await a.clock.skip(minutes(2));
  }
  const { moderation, posting, posts, profile } = b.app.zidure;
  expect(b.app.newWords.news).toEqual({ arrived: true });
  expect(await profile.loadMyVoice({ force: true })).toMatchObject({ handle: "bob" });
  expect(await posting.postPublic(profileOf(b).id, "It's me")).toBeUndefined();
  await posts.reload(home.id);
  const reply = posts.of(home.id).find(({ body }) => body === "Hi");
  if (!reply) throw new Error("the reply is gone");
  expect(await moderation.removeOwnPublic(home.id, reply)).toBeUndefined();
  expect(b.app.recovery.pieces.shareHolders).toEqual([]);
  for (const { app } of holders) expect(app.recovery.pieces.heldShares).toEqual([]);
});
