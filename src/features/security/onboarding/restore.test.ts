/*
 * Runs simulated phones against a test relay and checks what bringing an account back with its 12
 * words leaves on the device. A restore gives undefined when it worked, otherwise a sentence for
 * the user or a marker for the caller; the tests then look at the stored words, the account id,
 * the handle and the offer of a backup. Order matters here: the words are stored before the relay
 * answers, so a closed window, a kill or a failed login must not turn them into the next account.
 */
import { expect, test } from "vitest";
import { RelayBetaFull } from "#net/api/relay-errors.ts";
import { hours, seconds } from "#test/clock.ts";
import { phones } from "#test/phone.ts";
import { createFirstAccount } from "./first-account.ts";

/**
 * Eleven times "abandon " and then "about" make 12 words with a fitting checksum. Twelve times
 * "abandon" have the right count but the wrong checksum, so the first test uses them as the phrase
 * to refuse.
 */
const sample = `${"abandon ".repeat(11)}about`;

test("words that no relay knows aren't built upon unless somebody says so", async () => {
  const [a] = await phones(1);
  const { onboarding, recovery } = a.app;
  // The trailing space is trimmed, so this fails on the checksum and not on the count. It returns
  // before anything is stored, hence no identity below.
  expect(await recovery.restoreFromPhrase("abandon ".repeat(12))).toContain("valid 12-word");
  expect(a.app.identity).toBeUndefined();
  // Called only after the relay has said that it doesn't know the words. By then forgetWords has
  // run, so the stored phrase must be gone already.
  const mayBeNew = async () => {
    // Who closes the window now hasn't agreed.
    expect(await a.app.secureStore.mnemonic.read()).toBeUndefined();
    return false;
  };
  // The space in front and the capitals are removed before the words are checked. The promise
  // isn't awaited yet, so that the registration below runs into the restore.
  const refusal = recovery.restoreFromPhrase(` ${sample.toUpperCase()}`, { mayBeNew });
  // Who leaves in the middle of it and begins anew isn't given those words either.
  await a.register();
  expect(await refusal).toBe("__velmura_unknown_identity__");
  expect(onboarding.recoveryPhrase).not.toEqual(sample.split(" "));
  // A chat made now has to be found after the restart, so the store must belong to the identity
  // that was kept and not to the one given up midway.
  a.app.conversations.create({ id: "c1", nickname: "Ada", handle: "ada", online: false });
  await a.restart();
  expect(a.app.conversations.byId("c1")).toBeDefined();

  const b = await a.beside();
  // Agreeing takes the words on a second time and registers them. From here on the relay knows the
  // sample, which the restore on the third device needs.
  expect(await b.app.recovery.restoreFromPhrase(sample, { mayBeNew: async () => true })).toBeUndefined();
  const c = await a.beside();
  // Who couldn't have a new account isn't kept from the one that they have.
  c.app.accounts.noteBetaFull(new RelayBetaFull(100));
  // Without mayBeNew this can only sign in, never register. A full beta bars new accounts, so it
  // mustn't stop this one, and both devices end up with the same account id.
  expect(await c.app.recovery.restoreFromPhrase(sample)).toBeUndefined();
  await c.clock.settle();
  expect([c.app.relayAccountId, c.app.connection.channelJoined]).toEqual([b.app.relayAccountId, true]);
});

test("no account comes of words that are nobody's, however late the relay says so", async () => {
  const [a] = await phones(1);
  a.wire.swallow();
  // Left pending on purpose: takeOn has saved the words and noteOffer has marked them as a
  // restore's, but no answer comes. The kill below leaves just that state in storage.
  void a.app.recovery.restoreFromPhrase(sample, { mayBeNew: async () => true });
  await a.clock.settle();
  await a.kill();
  await a.start();
  const { backups, handles, onboarding } = a.app;
  const first = createFirstAccount(a.app);
  // Long enough for the first account to give up waiting, so that its promise resolves with the
  // sentence below instead of hanging.
  await a.clock.skip(seconds(26));
  expect([await first, onboarding.onboarded]).toEqual([
    expect.stringContaining("the relay has not answered yet"),
    false,
  ]);
  a.wire.mend();
  // It connects by itself.
  await a.clock.skip(seconds(40));
  // The connection is back, but the words left from the restore must not have been registered on
  // the way.
  expect(a.app.relayAccountId).toBeUndefined();
  await a.register();
  expect(onboarding.recoveryPhrase).not.toEqual(sample.split(" "));
  // The interrupted restore had set the offer of a backup. A new account has none to fetch, so the
  // offer must be withdrawn and a handle drawn.
  expect([backups.offer.restoreOfferDue, handles.myHandle]).toEqual([false, expect.any(String)]);
});

test("a restore that came to nothing has no part in the account that is made instead", async () => {
  const [a] = await phones(1, { registered: true });
  // With a PIN on the account, the words alone don't sign in another device; the restore further
  // down has to ask for it.
  await a.app.accountPin.setVelmuraPin("314159");
  const b = await a.beside();
  const { accountPin, onboarding, recovery, secureStore } = b.app;
  const restore = (words: string) => recovery.restoreFromPhrase(words, { mayBeNew: async () => true });
  // Fails one login only, so the second restore gets through to the relay's own answer.
  a.relay.test.answer("/api/login/challenge", 500, {}, { times: 1 });
  // Since mayBeNew is given, the words don't stay after a failure, and the sentence begins with
  // "Nothing was restored" and not with "Restored on-device".
  expect(await restore(sample)).toBe(
    "Nothing was restored, since relay login failed: The relay could not be reached. Try again when you are online.",
  );
  expect(await secureStore.mnemonic.read()).toBeUndefined();
  // As one that was cut off leaves it.
  await b.app.backups.offer.setRestoreOfferDue(true);
  // Stands for a user who closes the PIN prompt. No login comes of it, and these words are
  // forgotten as well, though they are right.
  accountPin.pinAsker = async () => undefined;
  expect(await restore(a.app.onboarding.recoveryPhrase.join(" "))).toContain("restore again and enter it");
  await b.register();
  expect(onboarding.recoveryPhrase).not.toEqual(a.app.onboarding.recoveryPhrase);
  expect([b.app.backups.offer.restoreOfferDue, b.app.handles.myHandle]).toEqual([false, expect.any(String)]);
});

test("whoever began anew before they came back with their words has their own name, and is known to have the words", async () => {
  const [a] = await phones(1, { registered: true });
  const b = await a.beside();
  // Cut off by the kill before it is through, which leaves words and a drawn handle but no
  // finished account.
  void b.app.onboarding.quickStart({ atLeast: seconds(4) });
  await b.clock.settle();
  await b.kill();
  await b.start();
  const { handles, onboarding, recovery } = b.app;
  expect(handles.myHandle).toBeDefined();
  const words = a.app.onboarding.recoveryPhrase.join(" ");
  expect(await recovery.restoreFromPhrase(words, { mayBeNew: async () => false })).toBeUndefined();
  // The words stored before differ from the typed ones, so takeOn drops the drawn handle. It also
  // marks the phrase as confirmed, for whoever has just typed their words needn't be told to save
  // them.
  expect([handles.myHandle, onboarding.phrasePendingSince]).toEqual([undefined, undefined]);
});

test("words that the account has left are told apart from a relay in trouble", async () => {
  const [a, b] = await phones(2);
  await a.register();
  // A 410 with this error must not count as an unknown identity, or the user would be offered a
  // new account. The sentence also comes without "relay login failed" in front.
  a.relay.test.answer("/api/login/challenge", 410, { error: "identity_rotated" }, { times: 1 });
  const mayBeNew = async () => false;
  expect(
    await b.app.recovery.restoreFromPhrase(a.app.onboarding.recoveryPhrase.join(" "), { mayBeNew }),
  ).toBe(
    "Your account moved to new recovery words on another device. The 12 words on this device open nothing now.",
  );
});

test("whoever types their new words while the move waits reads when they open the account, and isn't offered another one", async () => {
  const [a] = await phones(1, { registered: true });
  const { accountPin, devices, newWords } = a.app;
  expect(await accountPin.setVelmuraPin("314159")).toBeUndefined();
  const words = newWords.newWordsForRotation();
  await devices.refreshDevices();
  expect(await newWords.requestRotation(words, "314159")).toBeUndefined();
  const b = await a.beside();
  // The relay names the time when the words begin to work, and signIn returns that sentence before
  // it gets to the unknown marker. Asking here would fail the test.
  const mayBeNew = () => expect.fail("nobody may begin anew with these");
  expect(await b.app.recovery.restoreFromPhrase(words.join(" "), { mayBeNew })).toMatch(
    /^These are your new 12 words\. They open your account .* at \d\d:\d\d on /,
  );
});

test("an account that outlived its installation comes back with what is left of it", async () => {
  const [phone] = await phones(1, { registered: true });
  const { relayAccountId, secureStore } = phone.app;
  const { files } = phone.platform;
  // The permission to come back is kept in secure storage, which survives the removal of the files
  // below. Without it nobody would be found after the restart.
  await secureStore.bioRecovery.save(true);
  await secureStore.appLock.save(true);
  await phone.app.close();
  for (const name of ["velmura_messages.db", "velmura.installed"])
    await files.remove(`${files.support}/${name}`);
  await phone.program.restart();
  const { appLock, connection, recovery, start } = phone.app;
  expect([start.reinstallRecovery, connection.channelJoined]).toEqual([true, false]);
  const [own] = recovery.comingBack.found;
  if (!own) throw new Error("nobody can come back");
  const comeBack = () => recovery.comingBack.recoverOnThisDevice(own, async () => true);
  // Only the relay itself knows whether there is an account, and not what stands before it.
  for (const [body, answer] of [
    [{}, "relay login failed"],
    [{ error: "not_registered" }, "does not know your account"],
  ] as const) {
    phone.relay.test.answer("/api/login/challenge", 404, body, { times: 1 });
    expect(await comeBack()).toContain(answer);
  }
  expect(await comeBack()).toBeUndefined();
  // The relay wants to know first which device this is.
  await phone.clock.skip(seconds(5));
  expect([start.reinstallRecovery, appLock.locked, connection.channelJoined]).toEqual([false, false, true]);
  expect(phone.app.relayAccountId).toBe(relayAccountId);
});

test("whoever begins without a backup while the disk is full gets to their chats, and isn't asked again", async () => {
  const [a] = await phones(1, { registered: true });
  const b = await a.another();
  const offer = () => b.app.backups.offer;
  b.disk.fill();
  // Declines the backup while nothing can be written. The answer has to hold at once, and again
  // after the restart, when it can't come from memory.
  await offer().answer(false);
  expect([offer().restoreOfferDue, offer().postRestoreNotice]).toEqual([false, true]);
  b.disk.free();
  await b.restart();
  expect([offer().restoreOfferDue, offer().postRestoreNotice]).toEqual([false, true]);
});

test("people are reminded of their words after a day, until they have saved them", async () => {
  const [{ app, clock }] = await phones(1, { registered: true });
  const { devices, onboarding, recovery } = app;
  const pending = onboarding.phrasePendingSince ?? 0;
  // Lands exactly 24 hours after the phrase became pending: if that was 5 seconds ago, the jump is
  // 24 hours less 5 seconds. The limit itself doesn't count yet; the jump of 1 below crosses it.
  await clock.jump(pending + hours(24) - clock.now());
  expect([recovery.phraseNeedsSaving, recovery.showPhraseNudge]).toEqual([true, false]);
  await clock.jump(1);
  expect(recovery.showPhraseNudge).toBe(true);
  // Dismissing hides the reminder but leaves the words unsaved. Only confirming them ends the
  // need.
  await onboarding.dismissPhraseNudge();
  expect([recovery.phraseNeedsSaving, recovery.showPhraseNudge]).toEqual([true, false]);
  await onboarding.markPhraseConfirmed();
  expect([recovery.phraseNeedsSaving, devices.linkedWithoutWords]).toEqual([false, false]);
});
