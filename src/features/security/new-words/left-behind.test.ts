/*
 * Follows devices that were left with outdated keys because the one that asked for a move to new
 * words went away before it was complete. moveAndVanish() creates that state and returns the
 * words, and the tests then lead the devices back: by typing the words, by the return of the first
 * device, or by removing and linking them again. Success means the same fingerprint on the
 * devices, a joined channel and chats without gaps. The other tests check that false moves, wrong
 * words and PIN entries in the meantime do no harm.
 */
import { expect, test } from "vitest";
import type { Fields } from "#relay/server/requests/calls.ts";
import { hours, minutes, seconds } from "#test/clock.ts";
import { chatOf, friends, say, storedAt } from "#test/friends.ts";
import { linkedTo, scan } from "#test/linked.ts";
import { type Phone, phones } from "#test/phone.ts";
import { afterChanges } from "#test/secret-changes.ts";

const pin = "246813";

/** With a PIN, and in the account for so long that its moves are quick. */
async function settledIn(phone: Phone): Promise<void> {
  expect(await phone.app.accountPin.setVelmuraPin(pin)).toBeUndefined();
  // Without this the 24.1 hours in moveAndVanish() would not be enough for the move to complete.
  await phone.clock.jump(hours(73));
  await phone.app.devices.refreshDevices();
}

/** Asks for a move and is gone before the relay completes it. Gives the new words, which are on paper. */
async function moveAndVanish(phone: Phone, others: readonly Phone[]): Promise<string> {
  const words = phone.app.newWords.newWordsForRotation();
  expect(await phone.app.newWords.requestRotation(words, pin)).toBeUndefined();
  // It has to stop between the request and its completion. If it were still running then, it would
  // pass the new keys on and nobody would be left behind.
  await phone.stop();
  await phone.clock.jump(hours(24.1));
  await phone.clock.skip(minutes(2));
  // The tests build on this: the others know of the move but don't have its keys.
  for (const { app } of others) expect(app.newWords.keysOutdated).toBe(true);
  return words.join(" ");
}

function answerPin({ app }: Phone): void {
  // Answers for the user whenever the app asks for the PIN. After a start or restart the tests set
  // it again before a PIN may be needed.
  app.accountPin.pinAsker = async () => ({ pin });
}

test("when the device that asked is lost, the new words typed on another bring all others along", {
  timeout: 240_000,
}, async () => {
  const [a, f] = await phones(2, { registered: true });
  const b = await a.another();
  const c = await a.another();
  // Kept from before the move, to be tried below as words that no longer count.
  const old = a.app.onboarding.recoveryPhrase.join(" ");
  await settledIn(a);
  await a.app.contacts.addContact("", "", f.app.relayAccountId ?? "");
  await f.app.contacts.addContact("", "", a.app.relayAccountId ?? "");
  await say(a, f, "before");
  const chat = chatOf(f, a);
  const words = await moveAndVanish(a, [b, c]);

  // After a restart it still knows, also without the relay, and loses nothing that comes for the new keys.
  c.wire.cut();
  // With the wire cut before the restart, both flags can only come from what c has stored itself.
  await c.restart();
  expect([c.app.newWords.keysOutdated, c.app.devices.wordsRetired]).toEqual([true, true]);
  c.wire.mend();
  // Sent while b and c both lack the new keys. It has to turn up on both in the end.
  await f.app.outgoing.sendMessage(chat, "while they wait");
  await b.clock.skip(minutes(2));
  for (const wrong of [old, a.relay.url, f.app.onboarding.recoveryPhrase.join(" ")])
    expect(await b.app.newWords.enterNewWords(wrong)).toMatch(/not the words|valid 12-word/);
  // None of the wrong entries may leave a trace that a later start would take for a move under
  // way.
  expect(await b.app.newWords.rotationRecord()).toBeUndefined();

  answerPin(b);
  // Capitals and spaces around the words must not matter, as they are typed from paper.
  expect(await b.app.newWords.enterNewWords(`  ${words.toUpperCase()} `)).toBeUndefined();
  await b.clock.skip(minutes(3));
  // Only b has the words themselves, since they were typed there. c has received the keys from it
  // and shows that as news.
  expect([b.app.onboarding.recoveryPhrase.join(" "), c.app.newWords.news]).toEqual([
    words,
    { arrived: true },
  ]);
  // Somebody was still typing them there.
  expect(await c.app.newWords.enterNewWords(words)).toBeUndefined();
  await say(c, f, "from the one that was served");
  await b.clock.skip(minutes(1));
  for (const phone of [b, c]) {
    // Notices of the system are left out, and the texts are sorted because only their number and
    // content matter here, not their order.
    const texts = (await storedAt(phone, f)).flatMap(({ system, text }) => (system ? [] : text));
    expect(texts.sort()).toEqual(["before", "from the one that was served", "while they wait"]);
  }

  // The other one has no words now, and gets them back in the same way.
  await b.clock.jump(hours(73));
  await b.app.devices.refreshDevices();
  // The roles change: b asks and vanishes now, and c, which has only ever been served keys, has to
  // lead.
  const next = await moveAndVanish(b, [c]);
  answerPin(c);
  expect(await c.app.newWords.enterNewWords(next)).toBeUndefined();
  await c.clock.skip(minutes(1));
  await c.restart();
  await c.clock.skip(minutes(1));
  // Checked after a restart, so the words must have been stored and not just held in memory.
  expect([c.app.onboarding.recoveryPhrase.join(" "), c.app.connection.channelJoined]).toEqual([next, true]);
  expect((await storedAt(c, f)).map(({ text }) => text)).toContain("before");
});

test("typed on two devices at once, and cut off at any write, the new words still lead all of them on", {
  timeout: 240_000,
}, async () => {
  const [a] = await phones(1, { registered: true });
  const b = await a.another();
  const c = await a.another();
  await settledIn(a);
  // Every round is a further move of the same account, with b killed at a later write each time. A
  // round can only begin because the one before has brought all three devices together again.
  for (const count of [1, 2, 4, 6, 8, 10, 12]) {
    const words = await moveAndVanish(a, [b, c]);
    for (const phone of [b, c]) answerPin(phone);
    // Prepared before the words are typed, so that the first write counts as well.
    const killed = afterChanges(b, count, "rotation_pending", () => b.kill());
    // The kill may break this call off, so its failure is ignored. Only the state at the end
    // matters.
    void b.app.newWords.enterNewWords(words).catch(() => {});
    const other = c.app.newWords.enterNewWords(words);
    // The clock has to run alongside, as both entries may wait for time to pass.
    await Promise.all([killed, other, a.clock.skip(minutes(1))]);
    await b.start();
    answerPin(b);
    // The kill may have come at a point where b needs the PIN to get back in. Whether it did isn't
    // checked.
    await b.app.accountPin.signInAgainWithPin();
    // The one that asked wasn't lost after all.
    await a.start();
    await a.clock.skip(minutes(3));
    const states = [a, b, c].map(({ app }) => [
      app.identity?.fingerprint,
      app.storeBoot.isOpen && app.connection.channelJoined,
      app.newWords.keysOutdated,
    ]);
    // a gives the fingerprint for all, which alone would also fit if nobody had moved. The
    // comparison of its phrase with the new words rules that out.
    const right = [a.app.identity?.fingerprint, true, false];
    expect({ count, words: a.app.onboarding.recoveryPhrase.join(" "), states }).toEqual({
      count,
      words,
      states: [right, right, right],
    });
  }
});

test("words that are typed while the sent keys are still being checked stay on the device", async () => {
  const [a] = await phones(1, { registered: true });
  const b = await a.another();
  await settledIn(a);
  const words = await moveAndVanish(a, [b]);
  answerPin(b);
  const chain = `/api/keys/${b.app.relayAccountId}/rotations`;
  // b has to check the keys that a sends against this chain. Holding the answer back keeps that
  // check open while the words are typed.
  const release = a.relay.test.holdRequests(chain);
  await a.start();
  await a.clock.skip(seconds(3));
  // Whoever asks from now on gets an answer.
  a.relay.test.holdRequests(chain)();
  expect(await b.app.newWords.enterNewWords(words)).toBeUndefined();
  // Released only after the words are in, so the check ends last and could overwrite them with
  // keys that came without words.
  release();
  await b.clock.skip(minutes(1));
  // The restart shows that the words are stored, not just still in memory.
  await b.restart();
  expect([b.app.onboarding.recoveryPhrase.join(" "), b.app.connection.channelJoined]).toEqual([words, true]);
});

test("signing in on the website, turned on since the move, stays on when the device that asked comes back", async () => {
  const [a] = await phones(1, { registered: true });
  const b = await a.another();
  await settledIn(a);
  const words = await moveAndVanish(a, [b]);
  answerPin(b);
  expect(await b.app.newWords.enterNewWords(words)).toBeUndefined();
  await b.clock.skip(minutes(1));
  // Turned on under the new keys, while a is still off with its own request for the same move.
  expect(await b.app.website.turnOnWebSignIn(pin)).toBeUndefined();
  await a.start();
  await a.clock.skip(minutes(1));
  expect(a.app.identity?.fingerprint).toBe(b.app.identity?.fingerprint);
  // Exactly one row: the return of a has neither removed the key nor added a second.
  expect(a.relay.store.all("SELECT * FROM web_keys")).toHaveLength(1);
});

test("the device that asked comes back after two moves, with or without its new words, and isn't turned away", {
  timeout: 240_000,
}, async () => {
  const [a, f] = await phones(2, { registered: true });
  const b = await a.another();
  await settledIn(a);
  await a.app.contacts.addContact("", "", f.app.relayAccountId ?? "");
  await say(a, f, "before");
  const words = await moveAndVanish(a, [b]);
  answerPin(b);
  // This completes the first move without a, which still has its own request and words from it.
  expect(await b.app.newWords.enterNewWords(words)).toBeUndefined();
  await b.clock.skip(minutes(1));
  await say(b, f, "between");
  await b.clock.jump(hours(73));
  await b.app.devices.refreshDevices();
  const next = b.app.newWords.newWordsForRotation();
  expect(await b.app.newWords.requestRotation(next, pin)).toBeUndefined();
  await b.clock.jump(hours(24.1));
  await b.clock.skip(minutes(2));
  await say(f, b, "from a friend");
  await b.clock.skip(minutes(2));
  await say(b, f, "after");
  // a comes back with the words of the first move, but the account is already one move further.
  await a.start();
  await a.clock.skip(minutes(2));
  // The keys of the second move have reached a without anyone typing words on it.
  expect([a.app.newWords.news, a.app.identity?.fingerprint]).toEqual([
    { arrived: true },
    b.app.identity?.fingerprint,
  ]);
  // What was said in the meantime is only expected after the PIN has been confirmed on this
  // device.
  expect(await a.app.accountPin.confirmVelmuraPin(pin)).toBeUndefined();
  await a.clock.skip(minutes(2));
  const texts = (await storedAt(a, f)).flatMap(({ system, text }) => (system ? [] : text));
  expect(texts.sort()).toEqual(["after", "before", "between", "from a friend"]);

  // The answer to its request was lost, and with it the words that it had kept.
  await b.clock.jump(hours(73));
  await b.app.devices.refreshDevices();
  const last = b.app.newWords.newWordsForRotation();
  expect(await b.app.newWords.requestRotation(last, pin)).toBeUndefined();
  // Stands for the lost answer: the relay has the request, but b no longer has the words that
  // belong to it.
  await b.app.secureStore.rotationPending.remove();
  await b.stop();
  await a.clock.jump(hours(24.1));
  await b.start();
  await b.clock.skip(minutes(2));
  // Although b asked for this move itself, it is now outdated like any other device, and it still
  // stays connected.
  expect([b.app.newWords.keysOutdated, b.app.connection.channelJoined]).toEqual([true, true]);
  answerPin(b);
  expect(await b.app.newWords.enterNewWords(last.join(" "))).toBeUndefined();
  await b.clock.skip(minutes(2));
  expect(a.app.identity?.fingerprint).toBe(b.app.identity?.fingerprint);
});

test("a device that the new keys never reach is removed and linked again, as its card says, and keeps its chats", {
  timeout: 240_000,
}, async () => {
  const [a, f] = await phones(2, { registered: true });
  // One of each kind, a linked computer and a second device, as both have to find their way back.
  const left = [await linkedTo(a), await a.another()];
  await settledIn(a);
  await a.app.contacts.addContact("", "", f.app.relayAccountId ?? "");
  await say(a, f, "before");
  await moveAndVanish(a, left);
  // Cut before a starts again, or its keys would reach them after all.
  for (const { wire } of left) wire.cut();
  await a.start();
  for (const { app, clock, wire } of left) {
    expect(await a.app.devices.revokeDevice(app.devices.deviceId ?? "")).toBeUndefined();
    // Mended only after the removal, so the device learns of that first and can't receive the new
    // keys in between.
    wire.mend();
    await clock.skip(minutes(2));
    const { newDevice } = app.linking;
    expect(await scan(a, await newDevice.beginDeviceLink({ fresh: true }))).toBeUndefined();
    expect(await newDevice.pollDeviceLink()).toBe(true);
    await clock.skip(minutes(2));
    expect([app.newWords.keysOutdated, app.connection.channelJoined]).toEqual([false, true]);
    expect(app.identity?.fingerprint).toBe(a.app.identity?.fingerprint);
  }
  // The exact list shows that the chat has survived the removal and that linking again hasn't
  // doubled it.
  for (const phone of left) expect((await storedAt(phone, f)).map(({ text }) => text)).toEqual(["before"]);
});

test("a relay can't have a device believe in a move that its keys never signed for", async () => {
  const [a, f] = await phones(2, { registered: true });
  await settledIn(f);
  const words = f.app.newWords.newWordsForRotation();
  expect(await f.app.newWords.requestRotation(words, pin)).toBeUndefined();
  await f.clock.jump(hours(24.1));
  await f.clock.skip(minutes(1));
  const chain = await a.app.relay.rotationChain(f.app.relayAccountId ?? "");
  // The chain is real and not empty, but it belongs to f. An empty one would make the checks below
  // pass for the wrong reason.
  expect(chain).toHaveLength(1);
  a.relay.test.answer("/api/rotation", 200, { seq: 1 });
  a.relay.test.answer(`/api/keys/${a.app.relayAccountId}/rotations`, 200, {
    rotations: chain as Fields[],
  });
  await a.app.newWords.refreshRotation();
  // The relay claims a first move and backs it with the chain of f. As the keys of a haven't
  // signed it, a must neither count itself as outdated nor show any news.
  expect([a.app.newWords.keysOutdated, a.app.newWords.rotationNews]).toEqual([false, {}]);
  // Even the words to which that chain really leads are refused, since they belong to another
  // account.
  expect(await a.app.newWords.enterNewWords(words.join(" "))).toMatch(/not the words/);
});

test("the right PIN is no guess on a linked computer that still waits for its new keys", async () => {
  const { a: friend, b: laptop } = await friends();
  await settledIn(laptop);
  const computer = await linkedTo(laptop);
  const { accountPin } = computer.app;
  // Shows that this PIN is right and accepted here before the move, so the refusals below can't be
  // due to a wrong one.
  expect(await accountPin.confirmVelmuraPin(pin)).toBeUndefined();
  const { deviceId: other = "" } = laptop.app.devices;
  await moveAndVanish(laptop, [computer]);
  await say(friend, computer, "meanwhile");
  const { accounts, devices, lost, newWords, website } = computer.app;
  // Seven ways to use the PIN. The first gives an object with its text, the others give the text
  // itself.
  const answers = [
    (await accountPin.confirmVelmuraPin(pin))?.text,
    await accountPin.notMe(other, pin, "271830"),
    await lost.cancelLostReport({ pin }),
    await devices.setDeviceApproval(false, { pin }),
    await newWords.vetoRotation(pin),
    await website.turnOnWebSignIn(pin),
    await accounts.deleteAccountEverywhere({ pin }),
  ];
  expect(answers).toEqual(answers.map(() => expect.stringContaining("still waits for its new keys")));
  // The relay has counted no try, so waiting for keys can't use up the guesses of a user who types
  // the right PIN.
  expect(laptop.relay.store.all("SELECT * FROM pin_tries")).toEqual([]);

  await laptop.start();
  await laptop.clock.skip(minutes(2));
  expect(await accountPin.confirmVelmuraPin(pin)).toBeUndefined();
  await laptop.clock.skip(minutes(2));
  // The message came while the computer had no keys for it. It must have been kept and opened once
  // they arrived.
  expect((await storedAt(computer, friend)).map(({ text }) => text)).toEqual(["meanwhile"]);
});

test("a device that was off for months when the account moved gets the new keys by itself", async () => {
  const [a] = await phones(1, { registered: true });
  const off = await linkedTo(a);
  await settledIn(a);
  await off.stop();
  const { newWords } = a.app;
  expect(await newWords.requestRotation(newWords.newWordsForRotation(), pin)).toBeUndefined();
  await a.clock.jump(hours(25));
  await a.clock.skip(minutes(1));
  // The relay has dropped them meanwhile, and the one that moves the account is off too when the other returns.
  await a.stop();
  // 40 times 24 hours are 960 hours, during which neither device is running.
  await a.clock.jump(hours(40 * 24));
  await off.start();
  await off.clock.skip(minutes(1));
  // With a off as well, nobody can hand over the keys, so all that this device can learn is that
  // its own are outdated.
  expect(off.app.newWords.keysOutdated).toBe(true);
  await off.stop();
  await a.start();
  await a.clock.skip(minutes(1));
  // Three more times 30 days, now with a running. Together with the 40 days before, the keys have
  // to be still obtainable after about 130 days.
  for (let months = 0; months < 3; months++) {
    await a.clock.jump(hours(30 * 24));
    await a.clock.skip(minutes(1));
  }
  await off.start();
  await off.clock.skip(minutes(2));
  expect([off.app.newWords.news, off.app.connection.channelJoined]).toEqual([{ arrived: true }, true]);
  await a.app.devices.refreshDevices();
  await a.clock.settle();
  // a remembers whom it still owes the keys. Once they have arrived, that note has to go.
  expect(await a.app.secureStore.rotationKeysOwed.read()).toBeUndefined();
});
