import { expect, test } from "vitest";
import { firstScreenOf } from "#app/start-up/first-screen.ts";
import { hours, minutes, seconds } from "#test/clock.ts";
import { type Phone, phones } from "#test/phone.ts";
import { Credentials } from "#test/servers/credentials.ts";

const noOtherProof = async () => false;

async function inVault(): Promise<[Phone, Credentials]> {
  const user = new Credentials();
  const [phone] = await phones(1, { registered: true, parts: user.parts });
  expect(await phone.app.recovery.comingBack.setBioRecovery(true)).toBeUndefined();
  return [phone, user];
}

test("a new installation gets the account from the vault, for its owner only, also at a second start", async () => {
  const [a, user] = await inVault();
  const b = await a.beside();
  await b.restart();
  const { connection, recovery, start } = b.app;
  user.refuses = true;
  expect(await recovery.comingBack.recoverOnThisDevice(noOtherProof)).toContain("did not match");
  expect([start.reinstallRecovery, b.app.identity]).toEqual([true, undefined]);
  user.refuses = false;
  expect(await recovery.comingBack.recoverOnThisDevice(noOtherProof)).toBeUndefined();
  await b.clock.skip(seconds(5));
  expect([b.app.relayAccountId, connection.channelJoined, start.isClosed]).toEqual([
    a.app.relayAccountId,
    true,
    false,
  ]);
});

test("a new installation that asks another relay says which, and brings the account back once the right one is named", async () => {
  const [a] = await inVault();
  const [stranger] = await phones(1);
  const build = { relay: stranger.relay.url };
  const b = await a.beside({ build });
  const comeBack = () => b.app.recovery.comingBack.recoverOnThisDevice(noOtherProof);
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
  expect([firstScreenOf(b.app), start.isClosed]).toEqual(["restoreOffer", false]);
  await b.clock.settle();
  expect(recovery.comingBack.bioRecovery).toBe(true);
});

test("a wipe empties the vault of its own words only, and starting fresh empties it too", async () => {
  const [a, user] = await inVault();
  const seed = user.inVault;
  const b = await a.beside();
  await b.app.recovery.comingBack.startFreshInstead();
  expect([user.inVault, b.app.start.reinstallRecovery]).toEqual([undefined, false]);

  await b.register();
  user.inVault = seed;
  await b.app.accounts.deleteIdentity();
  expect(user.inVault).toBe(seed);
  await a.app.accounts.deleteIdentity();
  expect(user.inVault).toBeUndefined();
});

test("words that a closed key ring doesn't give up aren't said to be gone", async () => {
  const [a, user] = await inVault();
  const { app } = a;
  const b = await a.beside();
  user.ringIsClosed = true;
  await expect(b.app.recovery.comingBack.startFreshInstead()).rejects.toThrow("closed");
  expect(b.app.start.reinstallRecovery).toBe(true);
  await expect(app.recovery.comingBack.setBioRecovery(false)).rejects.toThrow("closed");
  expect(app.recovery.comingBack.bioRecovery).toBe(true);
  expect(await app.accounts.deleteIdentity()).toBe(false);
});

test("words of a deleted account that a closed key ring kept go with a later start, whoever has begun here since", async () => {
  const [a, user] = await inVault();
  user.ringIsClosed = true;
  expect(await a.app.accounts.deleteIdentity()).toBe(false);
  await a.register();
  await a.restart();
  expect(user.inVault).toBeDefined();
  user.ringIsClosed = false;
  await a.restart();
  expect([user.inVault, a.app.onboarding.onboarded]).toEqual([undefined, true]);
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
  expect([onboarding.recoveryPhrase, recovery.comingBack.bioRecovery]).toEqual([words, false]);
  user.ringIsClosed = false;
  await a.restart();
  expect(user.inVault).toBeUndefined();
});

test("an account whose words were pushed out of the vault no longer says that it can come back", async () => {
  const [a] = await inVault();
  const { slot } = a.app;
  await a.app.accounts.addAccountFromSignedIn();
  await a.register();
  expect(await a.app.recovery.comingBack.setBioRecovery(true)).toBeUndefined();
  expect(await a.app.program.secureStoreOf(slot).bioRecovery.read()).toBe(false);
});

test("without a key ring it says so, and stays off", async () => {
  const [{ app }] = await phones(1, {
    registered: true,
    parts: { biometrics: new Credentials().parts.biometrics },
  });
  expect(await app.recovery.comingBack.setBioRecovery(true)).toContain("would not keep the seed");
  expect(app.recovery.comingBack.bioRecovery).toBe(false);
});
