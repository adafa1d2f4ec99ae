import { expect, test } from "vitest";
import { hours, minutes } from "#test/clock.ts";
import { copyOfRelay } from "#test/older-copies.ts";
import { type Phone, phones } from "#test/phone.ts";
import { Credentials } from "#test/servers/credentials.ts";
import type { PinReply } from "../pin/asking/pin-ask.ts";

const pin = "314159";
const newPin = "271828";

async function withPin(): Promise<[Phone, Credentials]> {
  const user = new Credentials();
  const [phone] = await phones(1, { registered: true, parts: user.parts });
  await phone.app.accountPin.setVelmuraPin(pin);
  return [phone, user];
}

/** Restores the account on a new phone with these answers to the questions for its PIN. Gives what was said there. */
async function restore(phone: Phone, words: string, ...replies: PinReply[]): Promise<(string | undefined)[]> {
  const said: (string | undefined)[] = [];
  phone.app.accountPin.pinAsker = async ({ kind, message }) => {
    said.push(message ?? kind);
    return replies.shift();
  };
  await phone.app.recovery.restoreFromPhrase(words);
  return said;
}

function wordsOf({ app }: Phone): string {
  return app.onboarding.recoveryPhrase.join(" ");
}

test("one prompt of the passkey brings the words back and replaces a forgotten PIN", async () => {
  const [a, user] = await withPin();
  const b = await a.beside();
  expect(await restore(b, wordsOf(a), "passkey")).toEqual([
    "restore",
    expect.stringContaining("was not set up"),
  ]);
  expect(user.prompts).toBe(0);

  // Some providers give the secret only when they are asked a second time.
  user.prfLength.create = 0;
  expect(await a.app.recovery.passkey.setupPasskeyRecovery()).toBeUndefined();
  user.prompts = 0;
  const words = await b.app.recovery.passkey.recoverWithPasskey();
  expect(words).toBe(wordsOf(a));
  expect(await restore(b, words, "passkey", { pin: newPin })).toEqual(["restore", "choose"]);
  expect([user.prompts, b.app.relayAccountId]).toEqual([1, a.app.relayAccountId]);
  expect(await b.app.appLock.verifyAppPin(newPin)).toBe(true);

  await b.clock.jump(minutes(15));
  user.refuses = true;
  await expect(b.app.recovery.passkey.pinRecoveryFromPasskey()).rejects.toThrow("Cancelled.");
});

test("a closed prompt or a short secret changes nothing", async () => {
  const [{ app }, user] = await withPin();
  const { passkey } = app.recovery;
  user.prfLength.create = 31;
  expect(await passkey.setupPasskeyRecovery()).toContain("(PRF)");
  expect(passkey.passkeyRecovery).toBe(false);
  user.prfLength.create = 32;
  await passkey.setupPasskeyRecovery();
  user.refuses = true;
  expect(await app.accounts.deleteAccountEverywhere({ pin })).toBe("Cancelled.");
  expect([passkey.passkeyRecovery, await app.relay.me()]).toEqual([true, app.relayAccountId]);
});

test("a passkey that is turned off offline loses its powers at the next join", async () => {
  const [a] = await withPin();
  await a.app.recovery.passkey.setupPasskeyRecovery();
  a.wire.cut();
  expect(await a.app.accounts.deleteAccountEverywhere({ pin })).toContain("Passkey recovery was turned off");
  expect(a.app.recovery.passkey.passkeyRecovery).toBe(false);
  await a.stop();
  a.wire.mend();
  await a.start();
  await expect(a.app.recovery.passkey.recoverWithPasskey()).rejects.toThrow("no recovery parked");
  expect((await a.app.relay.securityNotices()).recoverySet).toBe(false);
});

test("a passkey that couldn't be kept leaves no words at the relay", async () => {
  const [a] = await withPin();
  await a.disk.fill();
  expect(await a.app.recovery.passkey.setupPasskeyRecovery()).toBeDefined();
  a.disk.free();
  await a.restart();
  await expect(a.app.recovery.passkey.recoverWithPasskey()).rejects.toThrow("no recovery parked");
});

test("a passkey still brings the words back after the relay has gone back to an older copy of its files", async () => {
  const [a] = await withPin();
  const putBack = await copyOfRelay(a);
  await a.app.recovery.passkey.setupPasskeyRecovery();
  await putBack();
  expect(await a.app.recovery.passkey.recoverWithPasskey()).toBe(wordsOf(a));
});

test("a passkey brings the new words back, also after the relay has gone back to a copy with the old ones", async () => {
  const [a] = await withPin();
  const { newWords, recovery } = a.app;
  await recovery.passkey.setupPasskeyRecovery();
  await a.clock.jump(hours(73));
  await a.app.devices.refreshDevices();
  const putBack = await copyOfRelay(a);
  expect(await newWords.requestRotation(newWords.newWordsForRotation(), pin)).toBeUndefined();
  await a.clock.jump(hours(24));
  await a.clock.skip(minutes(10));
  expect(await recovery.passkey.resealPasskeyWords()).toBeUndefined();
  await a.clock.jump(hours(1));
  await putBack();
  expect(await recovery.passkey.recoverWithPasskey()).toBe(wordsOf(a));
});

test("a passkey that is lost can be turned off, and opens nothing for whoever finds it", async () => {
  const [a, user] = await withPin();
  await a.app.recovery.passkey.setupPasskeyRecovery();
  await a.restart();
  user.refuses = true;
  expect(await a.app.recovery.passkey.removePasskeyRecovery({ isGone: true })).toBeUndefined();
  user.refuses = false;
  await expect(a.app.recovery.passkey.recoverWithPasskey()).rejects.toThrow("no recovery parked");
  expect((await a.app.relay.securityNotices()).recoverySet).toBe(false);
});

test("an account that is deleted everywhere leaves no words at the relay for the passkey of another device", async () => {
  const [a] = await phones(1, { registered: true, parts: new Credentials().parts });
  const b = await a.another();
  expect(await b.app.recovery.passkey.setupPasskeyRecovery()).toBeUndefined();
  expect(await a.app.recovery.passkey.recoverWithPasskey()).toBe(wordsOf(a));
  expect(await a.app.accounts.deleteAccountEverywhere()).toBeUndefined();
  await b.clock.skip(minutes(2));
  expect(b.app.onboarding.onboarded).toBe(false);
  await expect(a.app.recovery.passkey.recoverWithPasskey()).rejects.toThrow("no recovery parked");
});

test("a deletion that is still owed doesn't undo the next passkey", async () => {
  const [a] = await withPin();
  await a.app.recovery.passkey.setupPasskeyRecovery();
  a.relay.test.answer("/api/pin/recovery", 500, {}, { times: 1 });
  await a.app.recovery.passkey.removePasskeyRecovery();
  await a.app.recovery.passkey.setupPasskeyRecovery();
  await a.restart();
  expect(await restore(await a.beside(), wordsOf(a), "passkey", { pin: newPin })).toEqual([
    "restore",
    "choose",
  ]);
});

test("the passkey of a new device stands in for the PIN only after 72 hours, and then by itself", async () => {
  const [a] = await withPin();
  const b = await a.beside();
  await restore(b, wordsOf(a), { pin });
  await b.clock.settle();
  const { accountPin, recovery } = b.app;
  await recovery.passkey.setupPasskeyRecovery();
  expect(await recovery.passkey.enablePinRecoveryWithPasskey()).toContain("72 hours");
  await b.clock.jump(hours(73));
  await accountPin.refreshAccountControl("resume");
  await b.clock.settle();
  expect(accountPin.pinRecoverySet).toBe(true);
});
