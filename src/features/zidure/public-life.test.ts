/*
 * Follows one public person through a change of computer, of recovery words and of devices, then
 * through two months away, and checks that nothing they own in public is lost. The old computer
 * first builds up a profile, a balance, a draft, a community and followers; a copy of it then
 * takes over and removes it. The steps depend on one another and on the simulated clock, so their
 * order can't be changed freely.
 */
import { expect, test } from "vitest";
import { importFile } from "#test/backups.ts";
import { hours, minutes } from "#test/clock.ts";
import type { Phone } from "#test/phone.ts";
import { communityOf, granted, readingOf } from "#test/zidure/communities.ts";
import { profileOf, publicPhones } from "#test/zidure/public-phones.ts";
import { openWallet, topUpCode } from "#test/zidure/velm.ts";

/**
 * One PIN for the whole story: it is set on the old computer, answers the question on the new ones
 * and confirms the change of words.
 */
const pin = "246813";
const days = (count: number) => hours(24 * count);

/** A computer that somebody has just bought, with all that their old one had. */
async function newComputerOf(phone: Phone): Promise<Phone> {
  const anew = await phone.beside();
  // Replaced before the restore, so that a question for the PIN gets its answer without a screen.
  anew.app.accountPin.pinAsker = async () => ({ pin });
  granted(await anew.app.recovery.restoreFromPhrase(phone.app.onboarding.recoveryPhrase.join(" ")));
  anew.app.onboarding.completeOnboarding();
  await anew.app.zidure.access.acceptEchoConsent();
  // The file is written by the old computer at this moment, so the new one gets what was there now
  // and nothing that follows.
  await importFile(anew, await phone.app.backups.archives.exportBackupToFile());
  await anew.clock.skip(minutes(1));
  await anew.app.zidure.profile.loadMyVoice();
  return anew;
}

test("somebody well known changes computers and words, and is away for two months, and all that they are in public stays theirs", {
  timeout: 180_000,
}, async () => {
  const [old, ben, cleo] = await publicPhones("ana", "ben", "cleo");
  // Kept from the start, because the profile that comes back at the end has to carry this same id.
  const { id } = profileOf(old);
  await openWallet(old.relay);
  const ana = old.app.zidure;
  ana.v4.finishOnboarding("public", []);
  expect(await old.app.accountPin.setVelmuraPin(pin)).toBeUndefined();
  granted(await ana.profile.updateVoice(true));
  granted(await ana.wallet.redeemTopup(await topUpCode(old.relay, 500)));
  granted(await ana.posting.postPublic(id, "Hello, all of you", { form: "clip" }));
  ana.drafts.putDraft({ id: "d1", text: "Half a thought", title: "", target: "public", at: 1 });
  const community = await communityOf(old, [ben, cleo]);
  const benThere = ben.app.zidure.communities;
  // Ben is named by his mark in this community, which has to be read on his own phone.
  granted(await ana.communities.staff.decide(community, benThere.marks.in(community) ?? "", "appoint"));
  granted(await ana.communities.posting.postToCommunity(community, "Among us"));
  for (const { app } of [ben, cleo]) granted(await app.zidure.follows.attunePublic(profileOf(old)));
  await old.clock.skip(minutes(1));

  // Both copies are made while the old words still hold. The change below is then made on the
  // first of them, and the spare takes no active part in it.
  const used = await newComputerOf(old);
  const spare = await newComputerOf(old);
  await old.clock.jump(days(4));
  await used.app.devices.refreshDevices();
  const { newWords } = used.app;
  granted(await newWords.requestRotation(newWords.newWordsForRotation(), pin));
  await old.clock.jump(hours(24.1));
  await old.clock.skip(minutes(5));
  // Comes more than a day after the new words were requested, and is sent by the new computer
  // against the old one's device id.
  granted(await used.app.devices.revokeDevice(old.app.devices.deviceId ?? ""));
  await old.clock.skip(minutes(5));
  await old.clock.jump(days(4));
  await old.clock.skip(minutes(5));
  await used.stop();
  await spare.stop();

  // The first of two jumps of 30 days, which together make the two months away.
  await old.clock.jump(days(30));
  const removed = "This device was removed from your account";
  // A profile, a community and a wallet call from the removed computer must all meet the same
  // refusal. Even the made-up top-up code gets that answer and not one about the code.
  expect([
    await ana.profile.deleteMyEchoesProfile(),
    await ana.communities.posting.postToCommunity(community, "Not Ana"),
    await ana.wallet.redeemTopup("velm1.any"),
  ]).toEqual([removed, removed, removed]);
  // Ben and Cleo act while Ana's computers are stopped, so what they send has to wait for her
  // return.
  granted(await benThere.posting.postToCommunity(community, "Where is she?"));
  const { voice = expect.fail("no profile") } = await cleo.app.zidure.profile.voiceByHandle("ana");
  granted(await cleo.app.zidure.sentRequests.sendVoiceRequest(voice, "Are you well?"));
  await old.clock.jump(days(30));

  await used.start();
  await used.clock.skip(minutes(5));
  const now = used.app.zidure;
  await now.profile.loadMyVoice();
  await now.refreshes.refreshHome();
  await now.inbox.fetchVoiceRequests({ force: true });
  await now.wallet.refreshBalance();
  await used.clock.settle();
  expect(now.profile.myVoice).toMatchObject({ id, handle: "ana" });
  // The two followers are Ben and Cleo, who followed before the words changed.
  expect(await now.followLists.followCounts(id)).toMatchObject({ followers: 2 });
  const { cards } = await now.profile.voiceByHandle("ana");
  // The post was made on the old computer under the old words, so this shows that the new keys
  // still recognise it as the user's own.
  expect(cards.map(({ post }) => [post.body, now.keys.isMine(id, post.pn)])).toEqual([
    ["Hello, all of you", true],
  ]);
  expect(now.drafts.all).toMatchObject([{ text: "Half a thought" }]);
  expect(now.requests.voiceRequests).toMatchObject([{ handle: "cleo", note: "Are you well?" }]);
  expect(now.wallet.balance).toBe(500);
  // Reading back is not enough: the restored computer must also still be allowed to post, to
  // change the community and to write in it.
  granted(await now.posting.postPublic(id, "I am back"));
  granted(await now.communities.settings.updateSettings(community, { title: "Still ours" }));
  granted(await now.communities.posting.postToCommunity(community, "Here I am"));
  // Sorting leaves the order of arrival out of the comparison. The missing "Not Ana" shows that
  // the refused post never reached the community.
  for (const phone of [used, ben, cleo])
    expect((await readingOf(phone, community)).sort()).toEqual(["Among us", "Here I am", "Where is she?"]);
});
