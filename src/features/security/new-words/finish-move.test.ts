/*
 * Runs phones on a test clock to show that a move to new recovery words survives a kill in the
 * middle of its writes. A helper swaps the secret store's write and remove for counting ones, so a
 * test can choose after which change the phone dies; the phone is then started again, and its
 * words, keys and history are compared. A kill has to be armed before the clock jumps, because the
 * jump is what lets the move complete and the writes begin.
 */
import { expect, test } from "vitest";
import { hours, minutes } from "#test/clock.ts";
import { chatOf, say, storedAt } from "#test/friends.ts";
import { type Phone, phones } from "#test/phone.ts";

const pin = "246813";

async function settledIn(phone: Phone): Promise<void> {
  expect(await phone.app.accountPin.setVelmuraPin(pin)).toBeUndefined();
  await phone.clock.jump(hours(73));
  await phone.app.devices.refreshDevices();
}

/** Asks for a move, lets the relay complete it a day later, and gives the new words. */
async function move({ app, clock }: Phone): Promise<string[]> {
  const words = app.newWords.newWordsForRotation();
  expect(await app.newWords.requestRotation(words, pin)).toBeUndefined();
  await clock.jump(hours(24.1));
  return words;
}

/** Ends the phone right after it has changed so many secrets, counted from the one of this name. */
function killedAfter(phone: Phone, count: number, first: string): Promise<void> {
  const { secrets } = phone.platform;
  const { remove, write } = secrets;
  // Stays 0 until a secret with the wanted name is changed; from then on changes of other secrets
  // count too. With a count of 3, that change is the first, and the kill follows the second one
  // after it.
  let done = 0;
  return new Promise((resolve, reject) => {
    // Counts only once the real work is done, so the change that reaches the count is in the
    // store, and one that fails isn't counted. The equality holds a single time, so later changes
    // don't kill again.
    const after = async (name: string, work: Promise<void>) => {
      await work;
      if ((done > 0 || name.endsWith(first)) && ++done === count) phone.kill().then(resolve, reject);
    };
    Object.assign(secrets, {
      write: (name: string, text: string) => after(name, write.call(secrets, name, text)),
      remove: (name: string) => after(name, remove.call(secrets, name)),
    });
  });
}

test("killed after any write of a first or a later move, the device has the new words and its history", {
  timeout: 240_000,
}, async () => {
  const [a, f] = await phones(2, { registered: true });
  await settledIn(a);
  await a.app.contacts.addContact("", "", f.app.relayAccountId ?? "");
  await say(a, f, "kept");
  // The first move is cut where the history's key is already noted for words that aren't in force.
  for (const count of [7, 1, 2, 3, 5, 6, 7, 8, 9, 10, 11, 12, 13]) {
    // Each round moves the account again, from the words that the round before left in force, so
    // the rounds after the first test a later move.
    const words = a.app.newWords.newWordsForRotation();
    expect(await a.app.newWords.requestRotation(words, pin)).toBeUndefined();
    const killed = killedAfter(a, count, "rotation_old_cloud");
    await a.clock.jump(hours(24.1));
    await Promise.all([killed, a.clock.skip(minutes(1))]);
    await a.start();
    await a.clock.skip(minutes(1));
    const { connection, onboarding, storeBoot } = a.app;
    const state = {
      words: onboarding.recoveryPhrase,
      joined: connection.channelJoined,
      open: storeBoot.isOpen,
    };
    // The count is compared with itself only to name the round that failed.
    expect({ count, ...state }).toEqual({ count, words, joined: true, open: true });
    expect((await storedAt(a, f)).map(({ text }) => text)).toContain("kept");
    expect(await a.app.secureStore.rotationKeysOwed.read()).toBeUndefined();
  }
});

test("the account's other devices get the new keys and give their words up, also when they are killed at it", {
  timeout: 240_000,
}, async () => {
  const [a, f] = await phones(2, { registered: true });
  const b = await a.another();
  const cuts: [Phone, number][] = [];
  for (const count of [1, 2, 3, 8, 9]) cuts.push([await a.another(), count]);
  await settledIn(a);
  await a.app.contacts.addContact("", "", f.app.relayAccountId ?? "");
  await f.app.contacts.addContact("", "", a.app.relayAccountId ?? "");
  await say(a, f, "before");
  const killed = cuts.map(([phone, count]) => killedAfter(phone, count, "velmura.db_key"));
  const words = await move(a);
  await Promise.all([...killed, a.clock.skip(minutes(2))]);
  for (const [phone] of cuts) await phone.start();
  await b.restart();
  await a.clock.skip(minutes(2));

  expect(a.app.onboarding.recoveryPhrase).toEqual(words);
  for (const { app } of [b, ...cuts.map(([phone]) => phone)]) {
    expect(app.identity?.signingPub).toEqual(a.app.identity?.signingPub);
    expect([app.onboarding.recoveryPhrase, app.newWords.news]).toEqual([[], { arrived: true }]);
    expect([app.storeBoot.isOpen, app.devices.deviceRecordKnown]).toEqual([true, true]);
  }
  await say(a, f, "from the one that moved");
  await say(b, f, "from another");
  await f.app.outgoing.sendMessage(chatOf(f, a), "back");
  await a.clock.skip(minutes(1));
  // In the order that sort() gives, so the time of arrival plays no part, while a lost or doubled
  // message fails.
  const all = ["back", "before", "from another", "from the one that moved"];
  for (const phone of [a, b, ...cuts.map(([phone]) => phone)])
    expect((await storedAt(phone, f)).flatMap(({ system, text }) => (system ? [] : text)).sort()).toEqual(
      all,
    );
});
