/*
 * Plays the way back of accounts whose words are in the key ring, with simulated phones, relays
 * and clocks. inVault registers a first installation and puts its words in the vault, beside makes
 * a second one that finds them there, and comeBackTo picks an account by its handle as a user
 * would. Through the Credentials object a test can refuse the user's check, close the key ring or
 * count what is left in it.
 */
import { readdir, rm } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { firstScreenOf } from "#app/start-up/first-screen.ts";
import { hours, minutes, seconds } from "#test/clock.ts";
import { type Phone, phones } from "#test/phone.ts";
import { Credentials } from "#test/servers/credentials.ts";

/**
 * Refuses, so that only the check kept in the vault lets a user in. Without a bioKey the return
 * would stop here and give undefined too, which is why the tests also compare the account
 * afterwards.
 */
const noOtherProof = async () => false;

async function inVault(): Promise<[Phone, Credentials]> {
  const user = new Credentials();
  const [phone] = await phones(1, { registered: true, parts: user.parts });
  expect(await phone.app.recovery.comingBack.setBioRecovery(true)).toBeUndefined();
  return [phone, user];
}

/** What somebody does who reads the names of all that can come back, and picks their own. */
async function comeBackTo({ app }: Phone, handle: string | undefined): Promise<string | undefined> {
  const { comingBack } = app.recovery;
  const own = comingBack.found.find((one) => one.handle === handle);
  if (!own) throw new Error(`nobody is called ${handle}`);
  return comingBack.recoverOnThisDevice(own, noOtherProof);
}

test("a new installation gets the account from the vault, for its owner only, also at a second start", async () => {
  const [a, user] = await inVault();
  const { myHandle } = a.app.handles;
  const b = await a.beside();
  await b.restart();
  const { connection, start } = b.app;
  user.refuses = true;
  expect(await comeBackTo(b, myHandle)).toContain("did not match");
  // A failed check stores nothing: the offer stays and there is no identity yet, so the same call
  // can be made again.
  expect([start.reinstallRecovery, b.app.identity]).toEqual([true, undefined]);
  user.refuses = false;
  expect(await comeBackTo(b, myHandle)).toBeUndefined();
  await b.clock.skip(seconds(5));
  expect([b.app.relayAccountId, connection.channelJoined, start.isClosed]).toEqual([
    a.app.relayAccountId,
    true,
    false,
  ]);
  // Nobody turned it on here. Coming in finds the words in the vault and sets the switch.
  expect(b.app.recovery.comingBack.bioRecovery).toBe(true);
  // Others who use the computer know it by its name, and may not take it for one that its words would bring back.
  expect([b.app.handles.myHandle, b.app.recovery.phraseNeedsSaving]).toEqual([myHandle, true]);
});

test("two people who share a computer both come back to their own account, whoever is first", async () => {
  const [a] = await inVault();
  // Noted now, because a.app is another account's once one has been added.
  const first = { account: a.app.relayAccountId, slot: a.app.slot, handle: a.app.handles.myHandle };
  await a.app.accounts.addAccountFromSignedIn();
  await a.register();
  expect(await a.app.recovery.comingBack.setBioRecovery(true)).toBeUndefined();
  expect(await a.app.program.secureStoreOf(first.slot).bioRecovery.read()).toBe(true);
  // The vault entry has the handle too and follows the change, which is how Second is found below.
  await a.app.handles.setHandle("Second");
  await a.clock.settle();
  const second = a.app.relayAccountId;

  const b = await a.beside();
  expect(await comeBackTo(b, "Second")).toBeUndefined();
  await b.clock.settle();
  expect(b.app.relayAccountId).toBe(second);
  await b.app.accounts.addAccountFromSignedIn();
  // The words of accounts on this computer are left out, so only the first one remains.
  expect(await b.app.recovery.comingBack.look()).toBe(true);
  expect(b.app.recovery.comingBack.found.map(({ handle }) => handle)).toEqual([first.handle]);
  expect(await comeBackTo(b, first.handle)).toBeUndefined();
  await b.clock.settle();
  expect(b.app.relayAccountId).toBe(first.account);
});

test("a new installation that asks another relay says which, and brings the account back once the right one is named", async () => {
  const [a] = await inVault();
  const [stranger] = await phones(1);
  // Kept as an object because the address is changed in it further down, and the restart reads the
  // new one.
  const build = { relay: stranger.relay.url };
  const b = await a.beside({ build });
  const comeBack = () => comeBackTo(b, a.app.handles.myHandle);
  const problem = await comeBack();
  for (const told of [build.relay, "npm start -- --relay"]) expect(problem).toContain(told);
  build.relay = a.relay.url;
  await b.restart();
  expect(await comeBack()).toBeUndefined();
  expect(b.app.relayAccountId).toBe(a.app.relayAccountId);
});

test("whoever brings the account back with its words isn't offered it once more", async () => {
  const [a] = await inVault();
  const b = await a.beside();
  const { onboarding, recovery, start } = b.app;
  onboarding.acceptEula();
  expect(firstScreenOf(b.app)).toBe("welcomeBack");
  const words = a.app.onboarding.recoveryPhrase.join(" ");
  expect(await recovery.restoreFromPhrase(words, { mayBeNew: async () => false })).toBeUndefined();
  onboarding.completeOnboarding();
  // The vault still has the account, but it is on this device now, so the first screen is no
  // longer welcomeBack.
  expect([firstScreenOf(b.app), start.isClosed]).toEqual(["restoreOffer", false]);
  await b.clock.settle();
  expect(recovery.comingBack.bioRecovery).toBe(true);
});

test("whoever says that it isn't theirs, or deletes their own account, leaves the other's in the vault", async () => {
  const [a, user] = await inVault();
  // A copy, as the map itself changes when entries are put and removed below.
  const kept = new Map(user.inVault);
  const b = await a.beside();
  // They had picked it by mistake, and the relay didn't answer.
  b.wire.refuse();
  expect(await comeBackTo(b, a.app.handles.myHandle)).toContain("relay login failed");
  b.wire.mend();
  // The failed return had already stored the words here. They are forgotten on this installation,
  // while the vault keeps them for their owner.
  await b.app.recovery.comingBack.startFreshInstead();
  expect(b.app.start.reinstallRecovery).toBe(false);
  await b.register();
  expect(b.app.relayAccountId).not.toBe(a.app.relayAccountId);
  expect(await b.app.recovery.comingBack.setBioRecovery(true)).toBeUndefined();
  expect(user.inVault.size).toBe(2);
  await b.app.accounts.deleteIdentity();
  expect(user.inVault).toEqual(kept);
  await a.app.accounts.deleteIdentity();
  expect(user.inVault.size).toBe(0);
});

test("words that a closed key ring doesn't give up aren't said to be gone", async () => {
  const [a, user] = await inVault();
  const { app } = a;
  user.ringIsClosed = true;
  await expect(app.recovery.comingBack.setBioRecovery(false)).rejects.toThrow("closed");
  // The removal comes before the switch is kept as off, so when it throws, the switch still tells
  // what the ring has.
  expect(app.recovery.comingBack.bioRecovery).toBe(true);
  expect(await app.accounts.deleteIdentity()).toBe(false);
});

test("words of a deleted account that a closed key ring kept go with a later start, whoever has begun here since", async () => {
  const [a, user] = await inVault();
  user.ringIsClosed = true;
  expect(await a.app.accounts.deleteIdentity()).toBe(false);
  await a.register();
  // A start with the ring still closed removes nothing, and the words stay due for the next one.
  await a.restart();
  expect(user.inVault.size).toBe(1);
  user.ringIsClosed = false;
  await a.restart();
  expect([user.inVault.size, a.app.onboarding.onboarded]).toEqual([0, true]);
});

test("old words that a closed key ring kept over a move are no way back any more, and go with a later start", async () => {
  const [a, user] = await inVault();
  const pin = "314159";
  expect(await a.app.accountPin.setVelmuraPin(pin)).toBeUndefined();
  await a.clock.jump(hours(73));
  await a.app.devices.refreshDevices();
  const { newWords, onboarding, recovery } = a.app;
  const words = newWords.newWordsForRotation();
  expect(await newWords.requestRotation(words, pin)).toBeUndefined();
  user.ringIsClosed = true;
  await a.clock.jump(hours(24.1));
  await a.clock.skip(minutes(2));
  // The move succeeds without the ring. followMove can't put the new words there, so the switch
  // goes off, and the entry that stays is the old one.
  expect([onboarding.recoveryPhrase, recovery.comingBack.bioRecovery]).toEqual([words, false]);
  user.ringIsClosed = false;
  await a.restart();
  expect(user.inVault.size).toBe(0);
});

test("without a key ring it says so, and stays off", async () => {
  // The user can be checked here, so setBioRecovery gets as far as putting the words away and is
  // refused there.
  const [{ app }] = await phones(1, {
    registered: true,
    parts: { biometrics: new Credentials().parts.biometrics },
  });
  expect(await app.recovery.comingBack.setBioRecovery(true)).toContain("would not keep the seed");
  expect(app.recovery.comingBack.bioRecovery).toBe(false);
});

test("keys that have outlived their chats are offered once, and stay for their owner", async () => {
  const [a] = await inVault();
  const { slot } = a.app;
  await a.stop();
  const support = join(a.folder, "support");
  // Only names that begin with velmura.installed or velmura_messages go; the keys have to stay, or
  // there would be nobody to welcome back.
  for (const name of await readdir(support))
    if (/^velmura(\.installed|_messages)/.test(name)) await rm(join(support, name));
  await a.start();
  expect(firstScreenOf(a.app)).toBe("welcomeBack");
  // As the account's keys are still here, this adds another account beside it and forgets nothing.
  await a.app.recovery.comingBack.startFreshInstead();
  a.app.onboarding.acceptEula();
  expect(firstScreenOf(a.app)).toBe("terms");
  expect(a.app.accounts.accountsOnPhone.map((one) => one.slot)).toEqual([slot]);
});
