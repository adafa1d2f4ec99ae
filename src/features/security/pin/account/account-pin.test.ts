/*
 * Plays the account's PIN through on simulated phones that talk to one test relay: choosing,
 * typing elsewhere, changing, forgetting and resetting it, with lost answers and cut lines in
 * between. A test usually takes a phone whose account has a PIN, sets further devices beside it,
 * scripts what their users reply, and restores the account there from the words. The replies have
 * to be in place before the call that may ask, and the clock is moved by hand so that waits of
 * seconds, days or a week run out. What counts in the end is what the device keeps, what it says,
 * and whether the relay lets it in.
 */
import { expect, test } from "vitest";
import { wordShed } from "#crypto/devices/word-shed.ts";
import { newMessage } from "#records/message.ts";
import { hours, minutes, seconds } from "#test/clock.ts";
import { copyOfRelay } from "#test/older-copies.ts";
import { type Phone, phones } from "#test/phone.ts";
import { refusalOfOwn } from "../../owner/own-pin-sheet.ts";
import type { PinAsk, PinReply } from "../asking/pin-ask.ts";

/**
 * They have to differ, since many tests use one as the wrong PIN for another. All of them pass the
 * check for easy ones, which "123456" further down doesn't.
 */
const [first, second, third] = ["314159", "271828", "161803"] as const;
/**
 * 168 hours, the wait for a forgotten PIN. Tests both compare the noted end with it and jump by
 * it.
 */
const week = hours(7 * 24);

/** Somebody at the phone who is asked for the PIN. Gives what they were asked. */
function answer(phone: Phone, ...replies: PinReply[]): PinAsk[] {
  // Handed back while still empty and filled as questions come, so it is to be read after the step
  // that asks.
  const asked: PinAsk[] = [];
  // Takes the place of an earlier asker together with its unused replies. Once the replies run out
  // it gives undefined, which counts as the user turning away, so a question too many can't hang a
  // test.
  phone.app.accountPin.pinAsker = async (ask) => {
    asked.push(ask);
    return replies.shift();
  };
  return asked;
}

/**
 * Gives the sentence of the refusal, or undefined once the device is in.
 */
function restore(phone: Phone, from: Phone): Promise<string | undefined> {
  return phone.app.recovery.restoreFromPhrase(from.app.onboarding.recoveryPhrase.join(" "));
}

/**
 * The account's PIN is `first` afterwards. Checking that here makes a failed set-up show at once
 * and not as a puzzling failure later on.
 */
async function withPin(): Promise<Phone> {
  const [phone] = await phones(1, { registered: true });
  expect(await phone.app.accountPin.setVelmuraPin(first)).toBeUndefined();
  return phone;
}

test("the words need the PIN beside them, and a change from a new device waits until it may decide", async () => {
  const a = await withPin();
  const b = await a.beside();
  // Nobody has been put at this phone yet, so there is no asker and the restore ends with a
  // sentence in place of a question.
  expect(await restore(b, a)).toBe("Enter your Velmura PIN.");
  const asked = answer(b, { pin: second }, { pin: first });
  expect(await restore(b, a)).toBeUndefined();
  const message = "That Velmura PIN is not right. 4 tries left before it locks.";
  // One restore asks twice: the wrong PIN doesn't end it but comes back as a message with the
  // tries that are left.
  expect(asked).toEqual([{ kind: "restore" }, { kind: "restore", message, triesLeft: 4 }]);
  const { accountPin, appLock, secureStore } = b.app;
  // The PIN typed for the restore is also the one that opens the application on the new device.
  expect([b.app.relayAccountId, appLock.hasAppPin]).toEqual([a.app.relayAccountId, true]);

  await b.clock.settle();
  // No refusal although the account doesn't have it yet: the device keeps the change as pending
  // and sends it later.
  expect(await accountPin.setVelmuraPin(second)).toBeUndefined();
  expect(accountPin.pinSettlesInSec).toBe(72 * 3600);
  // While the change is pending, the device signs in with what the relay still expects. The
  // verifier made from `second` equals the pending one and can't be delivered yet, so the stored
  // one, of `first`, comes back.
  expect(await accountPin.verifierFor(second)).toBe(await secureStore.pinVerifier.read());
  // Choosing it once more doesn't pass the old one off as the new one.
  expect(await accountPin.setVelmuraPin(second)).toBeUndefined();
  // Kept for later, because the store drops it as soon as the relay has taken the change.
  const pending = (await secureStore.pinPending.read()) ?? "";
  // One hour past the 72 that the change had to wait.
  await b.clock.jump(hours(73));
  await accountPin.refreshAccountControl("resume");
  await b.clock.settle();
  expect(await secureStore.pinPending.read()).toBeUndefined();
  // One that comes too late takes nobody's place.
  expect(await accountPin.setVelmuraPin(third)).toBeUndefined();
  // Sends the verifier of `second` again after `third` has been chosen, as a delayed delivery
  // would.
  await accountPin.sendPendingPin(pending);

  const c = await a.beside();
  expect(answer(c, { pin: third })).toHaveLength(0);
  // There is only one reply, `third`, so this succeeds only if the late `second` hasn't replaced
  // it at the relay.
  expect(await restore(c, b)).toBeUndefined();
});

test("a change of the PIN whose answer gets lost counts here too, and alarms nobody", async () => {
  const a = await withPin();
  a.relay.test.withholdReply("/api/pin");
  // Not awaited yet, since the clock has to move on while the call is waiting for its answer.
  const changing = a.app.accountPin.setVelmuraPin(second);
  await a.clock.skip(seconds(20));
  expect(await changing).toBeUndefined();
  await a.app.accountPin.refreshAccountControl("resume");
  await a.clock.settle();
  // The device recognises the change as its own: the lock takes the new PIN, and no alert is
  // raised as if somebody else had made it.
  expect([await a.app.appLock.verifyAppPin(second), a.app.securityAlerts.securityAlert]).toEqual([
    true,
    undefined,
  ]);
});

test("a device that a new PIN signed out says so, and is back once it is typed", async () => {
  const a = await withPin();
  const b = await a.beside();
  answer(b, { pin: first });
  await restore(b, a);
  await b.clock.settle();
  // The user turns away from the question, so this device stays without the new PIN.
  answer(b, undefined);
  await a.app.accountPin.setVelmuraPin(second);
  await b.clock.skip(seconds(10));
  // Somebody who knows the old one gets at nothing with it, also without a line.
  await b.restart();
  b.wire.cut();
  // The old PIN still stands in this device's memory of the lock, but a refused PIN is checked
  // with the relay alone. Without a line the answer is therefore a refusal and never a yes.
  expect(await refusalOfOwn(b.app, first)).toContain("could not be reached");
  b.wire.mend();
  await b.clock.skip(minutes(1));
  expect(await refusalOfOwn(b.app, first)).toContain("not right");
  const { accountPin, connection } = b.app;
  // Being signed out is told as such, and not as trouble with the network.
  expect([connection.signInNeeded, connection.relayErrorText, connection.netVerdict]).toEqual([
    true,
    expect.stringContaining("was signed out"),
    "healthy",
  ]);

  const asked = answer(b, { pin: second });
  // Held back and not awaited, to look at the state in the middle: `signInNeeded` is cleared
  // already, and only the running sign-in still makes `isSignedOut` true.
  const back = accountPin.signInAgainWithPin();
  // Otherwise its alerts would come up, which it can't answer yet.
  expect(accountPin.isSignedOut).toBe(true);
  await back;
  await b.clock.skip(seconds(10));
  expect(asked).toEqual([{ kind: "confirm" }]);
  expect([connection.channelJoined, accountPin.isSignedOut, connection.relayErrorText]).toEqual([
    true,
    false,
    undefined,
  ]);
});

test("a PIN that was changed elsewhere is taken over by whoever types it here, also for the lock if the program ends just then", async () => {
  const a = await withPin();
  const b = await a.beside();
  answer(b, { pin: first });
  await restore(b, a);
  await b.clock.settle();
  await a.app.accountPin.setVelmuraPin(second);
  await b.clock.skip(seconds(10));
  const { pinVerifier } = b.app.secureStore;
  // The refusal has removed the verifier, so its return below marks the moment at which the new
  // PIN was taken over.
  expect(await pinVerifier.read()).toBeUndefined();
  void refusalOfOwn(b.app, second);
  // Waits for real turns of the event loop, not for the test's clock, so as to kill the program
  // right after the verifier is stored and before the rest need be done.
  while ((await pinVerifier.read()) === undefined) await new Promise(setImmediate);
  await b.kill();
  await b.start();
  expect(await b.app.appLock.verifyAppPin(second)).toBe(true);
});

test("the relay can't let anybody past the lock: it takes the PIN that is known here until the new one is", async () => {
  const [a] = await phones(1, { registered: true });
  // Taken before any PIN is chosen, so putting it back gives a relay that knows of none.
  const loseThePin = await copyOfRelay(a);
  await a.app.accountPin.setVelmuraPin(first);
  const b = await a.beside();
  answer(b, { pin: first });
  await restore(b, a);
  b.app.onboarding.completeOnboarding();
  await b.clock.settle();
  await b.app.appLock.setAppLockEnabled(true);
  await a.app.accountPin.setVelmuraPin(second);
  await b.clock.skip(seconds(12));
  expect(b.app.accountPin.isRefused).toBe(true);
  await b.app.appLock.lockNow();
  await loseThePin();
  const opens = (pin: string) => b.app.appLock.tryUnlockWithPin(pin);
  // Asked one after the other: a PIN that was never set stays out, and `first`, the last one typed
  // here, opens. The relay's loss changes neither.
  expect([await opens(third), await opens(first)]).toEqual([false, true]);
});

test("a forgotten PIN is replaced after a week, and the day isn't missed", async () => {
  const a = await withPin();
  const b = await a.beside();
  // Only the relay's clock counts.
  b.clockLead = week + hours(1);
  answer(b, "forgot");
  // A marker for the caller and not a sentence for people: the reset has begun and has to wait.
  expect(await restore(b, a)).toBe("__velmura_pin_reset_pending__");
  // The clock of this device runs a week and an hour ahead, so by that one the wait would be over
  // already.
  expect(b.app.accountPin.pinResetWaitUntil).toBe(b.clock.now() + week);
  // The link may be the one who asks, and that is no fault either.
  await b.app.accountPin.clearResetWait();
  answer(b, "forgot");
  await b.app.connection.connectChannel();
  expect(b.app.connection.relayErrorText).toBeUndefined();
  await b.restart();
  // Read back from the disk. It is the same moment as before, not a week that starts anew.
  expect(b.app.accountPin.pinResetWaitUntil).toBe(b.clock.now() + week);
  const { accountPin, connection } = b.app;
  const choose = async () => ({ pin: third });
  expect(await accountPin.completePinResetHere(choose)).toContain("Your PIN reset is under way.");
  // On the day only the cover asks.
  const asked = answer(b);
  await b.clock.jump(week);
  await connection.connectChannel();
  expect(await accountPin.completePinResetHere(choose)).toBeUndefined();
  await b.clock.skip(seconds(5));
  // No question came through the asker: the new PIN was given by `choose`, and a sign-in mustn't
  // ask beside it.
  expect([asked, accountPin.waitsForReset, connection.channelJoined]).toEqual([[], false, true]);
  expect(b.app.relayAccountId).toBe(a.app.relayAccountId);
});

test("a reset that is due is finished by a device that never waited for it", async () => {
  const a = await withPin();
  const b = await a.beside();
  const c = await a.beside();
  answer(b, "forgot");
  await restore(b, a);
  await b.clock.jump(week);
  // Four replies for two rounds: the first choice is refused as too easy, which leads back to the
  // restore question, where "forgot" has to be said again.
  const asked = answer(c, "forgot", { pin: "123456" }, "forgot", { pin: third });
  expect(await restore(c, a)).toBeUndefined();
  expect(asked.map(({ kind }) => kind)).toEqual(["restore", "choose", "restore", "choose"]);
  expect(asked[2]?.message).toBe("That PIN is too easy to guess. Choose another.");
});

test("a new PIN that holds already lets whoever chose it in, and nobody is told of a cancellation", async () => {
  const a = await withPin();
  const b = await a.beside();
  const c = await a.beside();
  for (const device of [b, c]) {
    answer(device, "forgot");
    await restore(device, a);
  }
  await b.clock.jump(week);
  // Two answers to the sign-in are lost, so the first attempt fails although the new PIN is in
  // force by then. The second attempt has to get in with the same PIN.
  for (const _ of [1, 2]) a.relay.test.withholdReply("/api/login/verify");
  const choosing = b.app.accountPin.completePinResetHere(async () => ({ pin: second }));
  await b.clock.skip(seconds(60));
  expect(await choosing).toContain("could not be reached");
  expect(await b.app.accountPin.completePinResetHere(async () => ({ pin: second }))).toBeUndefined();

  const asked = answer(c, { pin: second });
  await c.app.accountPin.refreshResetWait();
  expect(c.app.snacks.shown?.message).toContain("has been chosen already");
  await c.clock.skip(seconds(5));
  expect([asked, c.app.connection.channelJoined]).toEqual([[{ kind: "restore" }], true]);
});

test("a reset that is cancelled elsewhere ends the wait, and a relay that is away doesn't", async () => {
  const a = await withPin();
  const b = await a.beside();
  answer(b, "forgot");
  await restore(b, a);
  expect(await a.app.securityAlerts.cancelPinReset()).toBeUndefined();
  b.wire.cut();
  await b.app.accountPin.refreshResetWait();
  // No answer isn't a cancellation: the wait ends only when the relay says so.
  expect(b.app.accountPin.waitsForReset).toBe(true);
  b.wire.mend();
  const asked = answer(b);
  await b.app.accountPin.refreshResetWait();
  await b.clock.settle();
  expect([b.app.accountPin.waitsForReset, asked]).toEqual([false, [{ kind: "restore" }]]);
});

// Needs the longer timeout because it plays four cases, two ways of finding out times two ends,
// each with phones of its own.
test("a reset doesn't shut a device out whose account has moved to new words, or was deleted, meanwhile", {
  timeout: 120_000,
}, async () => {
  for (const check of ["by itself", "with a new PIN"])
    for (const end of ["moved", "deleted"]) {
      const a = await withPin();
      const b = await a.beside();
      answer(b, { pin: first });
      expect(await restore(b, a)).toBeUndefined();
      b.app.onboarding.completeOnboarding();
      await a.clock.jump(hours(73));
      answer(b, "forgot");
      expect(await a.app.accountPin.setVelmuraPin(third)).toBeUndefined();
      await b.clock.skip(seconds(10));
      // The change on the other phone made this device ask, and its scripted "forgot" started the
      // wait.
      expect(b.app.accountPin.waitsForReset).toBe(true);
      if (end === "moved") {
        await a.app.devices.refreshDevices();
        const { newWords } = a.app;
        expect(await newWords.requestRotation(newWords.newWordsForRotation(), third)).toBeUndefined();
      } else expect(await a.app.accounts.deleteAccountEverywhere({ pin: third })).toBeUndefined();
      await a.clock.jump(week);
      await a.clock.skip(seconds(60));
      const { accountPin } = b.app;
      if (check === "by itself") await accountPin.refreshResetWait();
      else await accountPin.completePinResetHere(async () => ({ pin: second }));
      await b.clock.skip(seconds(60));
      // The names of the case are compared too, so that a failure tells which of the four it was.
      expect({ check, end, waits: accountPin.waitsForReset }).toEqual({ check, end, waits: false });
      if (end === "moved") expect(b.app.newWords.news).toEqual({ arrived: true });
    }
});

for (const chosen of [first, second])
  test(`a device that a reset to ${chosen === first ? "the same" : "another"} PIN passed by makes backups that open again`, async () => {
    const a = await withPin();
    const chat = a.app.conversations.create({ id: "c1", nickname: "Ann", handle: "", online: false });
    await a.app.conversations.add(chat, newMessage("m1", true, "hello", a.clock.now(), {}));
    await a.app.backups.places.addBackupPlace("cloud", { region: "eu" });
    expect(await a.app.backups.run.backupNow()).toBe(true);
    const b = await resetBy(a, chosen);

    await a.start();
    await a.clock.settle();
    const { accountPin, backups } = a.app;
    // The same digits let it take the new share by itself.
    const asks = chosen !== first;
    // With `first` the stored verifier still fits, and the device fetches the new share unasked.
    // With `second` the relay refuses it, so the user has to type the PIN.
    expect([accountPin.shareOutdated, accountPin.pinSetupDue]).toEqual([asks, asks]);
    // The older backups are closed for now. They open again after a month, and until then the cloud takes no new one.
    await a.clock.jump(hours(31 * 24));
    await accountPin.refreshAccountControl("test");
    expect(await accountPin.confirmVelmuraPin(chosen)).toBeUndefined();
    await a.clock.settle();
    expect([accountPin.shareOutdated, accountPin.pinSetupDue]).toEqual([false, false]);
    await a.clock.skip(hours(2));

    const c = await b.beside();
    answer(c, { pin: chosen });
    expect(await restore(c, a)).toBeUndefined();
    c.app.onboarding.completeOnboarding();
    const cloud = await c.app.backups.cloud.cloudIn("eu");
    const [newest] = (await cloud?.list()) ?? [];
    // The clock has moved on by more than a month since the first backup, so one of the last three
    // hours can only have been made after the PIN was confirmed.
    expect(newest?.created).toBeGreaterThan(a.clock.now() - hours(3));
    expect(cloud && newest && (await c.app.backups.restore.restoreFrom(cloud, newest))).toBe(1);
    expect(backups.schedule.backupRetryAt).toBeUndefined();
  });

test("whoever has reset the PIN against the owner's will can't open what is backed up after the owner's new one", async () => {
  const a = await withPin();
  const thief = await resetBy(a, second);
  const stolen = await thief.app.secureStore.pinShare.read();
  await a.start();
  await a.clock.settle();
  expect(await a.app.securityAlerts.cancelOldBackups()).toBeUndefined();
  // The first try arrives, and its answer is lost.
  a.relay.test.withholdReply("/api/pin");
  const changing = a.app.accountPin.setVelmuraPin(third);
  await a.clock.skip(seconds(20));
  expect(await changing).toBeUndefined();
  const own = await a.app.secureStore.pinShare.read();
  // A different share shows that the owner's change renewed it, so what the other device holds no
  // longer seals the new backups.
  expect(own).not.toBe(stolen);
  await a.app.accountPin.refreshAccountControl("test");
  expect(a.app.accountPin.shareOutdated).toBe(false);
});

/** Somebody else has the words, and resets the PIN while this phone is off. */
async function resetBy(phone: Phone, chosen: string): Promise<Phone> {
  const other = await phone.beside();
  answer(other, "forgot");
  await restore(other, phone);
  // Stopped before the week passes, so that this phone can neither hear of the reset nor cancel
  // it.
  await phone.stop();
  await other.clock.jump(week);
  expect(await other.app.accountPin.completePinResetHere(async () => ({ pin: chosen }))).toBeUndefined();
  other.app.onboarding.completeOnboarding();
  await other.clock.skip(seconds(5));
  return other;
}

test("a device without the words signs in with its own key, and learns the account's PIN", async () => {
  const [a] = await phones(1, { registered: true });
  const b = await a.another();
  const linkedStore = await becomeLinked(b);
  // The account has moved to other words.
  a.relay.test.answer("/api/login/challenge", 410, { error: "identity_rotated" }, { times: 1 });
  await b.app.secureStore.token.save("old");
  await b.restart();
  // The relay refuses the words' keys just once, so the device notes that they are retired and
  // still joins in the same start.
  expect([b.app.devices.wordsRetired, b.app.connection.channelJoined]).toEqual([true, true]);

  await b.app.secureStore.linkedSecrets.save(linkedStore);
  await b.app.secureStore.mnemonic.remove();
  // With the words gone and a token that has to be replaced, the next start has only the linked
  // secrets to sign in with.
  await b.app.secureStore.token.save("old");
  await b.restart();
  const { accountPin, identity, connection, onboarding, relay, secureStore } = b.app;
  expect([identity?.isHolder, connection.channelJoined, onboarding.recoveryPhrase]).toEqual([
    false,
    true,
    [],
  ]);
  expect(await relay.me()).toBe(a.app.relayAccountId);

  await a.app.accountPin.setVelmuraPin(first);
  await a.clock.settle();
  // The device learns that there is a PIN, but not which: it has to be typed here once.
  expect([accountPin.accountPinSet, accountPin.pinSetupDue]).toEqual([true, true]);
  expect((await accountPin.confirmVelmuraPin(second))?.text).toContain("4 tries left");
  expect(await accountPin.confirmVelmuraPin(first)).toBeUndefined();
  // Both devices now hold the same share, so their backups are sealed alike.
  expect(await secureStore.pinShare.read()).toBe(await a.app.secureStore.pinShare.read());
  expect([await accountPin.pinMatchesHere(first), await b.app.appLock.verifyAppPin(first)]).toEqual([
    true,
    true,
  ]);
});

/** The relay takes it for one that another device let in. Gives what such a one keeps in place of the words. */
async function becomeLinked({ app }: Phone): Promise<string> {
  const { devices, identity, relayAccountId = "", secureStore } = app;
  if (!identity) throw new Error("this phone has no account");
  await secureStore.shedStage.save("1");
  await devices.registerAgain();
  const own = devices.ownDevices.find(({ device_id }) => device_id === devices.deviceId);
  const { label = "", signature = "", spk_sig = "" } = own ?? {};
  // Built while the identity is still at hand, since the caller removes the words afterwards and
  // saves this in their place.
  return wordShed.linkedStore(relayAccountId, identity, { label, signature, spk_sig });
}

test("the PIN that was chosen last lets devices in, also once the relay has gone back to an older copy of its files", async () => {
  const a = await withPin();
  const b = await a.beside();
  // Holds `first` as the PIN. After it is put back, the relay's files know nothing of `second`.
  const putBack = await copyOfRelay(a);
  expect(await a.app.accountPin.setVelmuraPin(second)).toBeUndefined();
  await a.clock.settle();
  await putBack();
  answer(b, { pin: second });
  // `second` is the only reply, so a refusal of it would leave the restore without a PIN.
  expect(await restore(b, a)).toBeUndefined();
  expect(b.app.relayAccountId).toBe(a.app.relayAccountId);
});
