/*
 * Runs several devices of one account against a test relay whose clock and answers the tests
 * control, and follows a move to new recovery words from the request to its end. Most tests pass
 * 73 hours and refresh the devices first, which puts the request in the fast lane, and then let a
 * little over 24 hours go by to complete it. In between they stop the move, change the PIN, lose
 * answers or let two devices compete. What counts is the stored record, the state in NewWords, and
 * which words, keys and PIN the devices end up with.
 */
import { expect, test } from "vitest";
import { hours, minutes } from "#test/clock.ts";
import { friends, say, storedAt } from "#test/friends.ts";
import { copyOfRelay } from "#test/older-copies.ts";
import { phones } from "#test/phone.ts";

const pin = "246813";

/**
 * Gives two devices of one account, with the PIN set on the first. Both refresh their device
 * lists, since rotationLaneHere reads there when a device was added. Each call of ask makes fresh
 * words, and gives undefined when it worked or else the text of the problem.
 */
async function twoDevices() {
  const [a] = await phones(1, { registered: true });
  const b = await a.another();
  expect(await a.app.accountPin.setVelmuraPin(pin)).toBeUndefined();
  for (const { app } of [a, b]) await app.devices.refreshDevices();
  return { a, b, ask: () => a.app.newWords.requestRotation(a.app.newWords.newWordsForRotation(), pin) };
}

test("a move is asked for once, and another device stops it with the PIN", async () => {
  const { a, ask, b } = await twoDevices();
  const { newWords } = a.app;
  expect(newWords.rotationLaneHere).toBe("slow");
  // The words that the account already has are no move.
  expect(await newWords.requestRotation(a.app.identity?.words ?? [], pin)).toBe(
    "Those are not new recovery words.",
  );
  expect(await newWords.requestRotation(newWords.newWordsForRotation(), "000000")).toMatch(
    /PIN is not right/,
  );
  // Neither refusal may leave a record behind, or a later refresh would report a move that was
  // never asked for.
  expect(await newWords.rotationRecord()).toBeUndefined();
  // Three days are 72 hours, so 73 are just enough for the fast lane.
  await a.clock.jump(hours(73));
  await a.app.devices.refreshDevices();
  expect(await ask()).toBeUndefined();
  expect([newWords.rotationPending?.lane, newWords.rotationMine]).toEqual(["fast", true]);
  expect(await ask()).toMatch(/already waiting on this device/);

  // Both see the same move, but its device is the first one, so it isn't the second one's own.
  await b.app.newWords.refreshRotation();
  expect([b.app.newWords.rotationPending?.id, b.app.newWords.rotationMine]).toEqual([
    newWords.rotationPending?.id,
    false,
  ]);
  expect(await b.app.newWords.vetoRotation("000000")).toMatch(/PIN is not right/);
  // It is done, and only the answer gets lost.
  a.relay.test.withholdReply("POST /api/rotation/veto", 502);
  expect(await b.app.newWords.vetoRotation(pin)).toBeUndefined();
  // The record still expects the next move while the relay holds none, so the refresh removes it
  // and works out why it was stopped.
  await newWords.refreshRotation();
  expect(newWords.rotationStoppedText).toMatch(/stopped from another of your devices/);
  expect(await newWords.rotationRecord()).toBeUndefined();

  expect(await ask()).toBeUndefined();
  await a.clock.skip(minutes(1));
  // Each new PIN ends it, and only the device that asked has its words.
  expect(await b.app.accountPin.confirmVelmuraPin(pin)).toBeUndefined();
  // This device has no record of the move, so preparePin returns early here and nothing ties the
  // new PIN to the new words.
  expect(await b.app.accountPin.setVelmuraPin("161803")).toBeUndefined();
  a.app.accountPin.pinAsker = async () => ({ pin: "161803" });
  await a.app.accountPin.signInAgainWithPin();
  await a.clock.skip(minutes(1));
  expect(await newWords.rotationRecord()).toBeUndefined();
  // The alert is read from the store after a restart, so it must have been kept and not just
  // shown.
  for (const phone of [a, b]) {
    await phone.restart();
    const alerts = await phone.app.secureStore.securityAlerts.read();
    expect(alerts.map(({ kind }) => kind)).toContain("rotation_voided");
  }
});

// The counterpart to the end of the test before: here the PIN changes on the device that has the
// record. preparePin can then add what the new PIN gives with the new words, and the move need not
// end.
test.each(["a new PIN", "'Not me'"])(
  "%s on the device that asked for the move lets it go on",
  async (how) => {
    const { a, ask, b } = await twoDevices();
    await a.clock.jump(hours(73));
    await a.app.devices.refreshDevices();
    expect(await ask()).toBeUndefined();
    const { accountPin, newWords } = a.app;
    // Read while the move waits, to compare with what the device has afterwards.
    const words = (await newWords.rotationRecord())?.mnemonic;
    await a.clock.jump(hours(5));
    const problem =
      how === "a new PIN"
        ? await accountPin.setVelmuraPin("161803")
        : await accountPin.notMe(b.app.devices.deviceId ?? "", pin, "161803");
    expect(problem).toBeUndefined();
    await a.clock.skip(minutes(1));
    await a.restart();
    expect(a.app.securityAlerts.securityAlert?.kind).not.toBe("rotation_voided");
    // With the 5 hours from before, 29.1 hours have passed since the request.
    await a.clock.jump(hours(24.1));
    await a.clock.skip(minutes(2));
    expect(a.app.onboarding.recoveryPhrase.join(" ")).toBe(words);
    expect(await a.app.accountPin.pinMatchesHere("161803")).toBe(true);
    // A fresh device shows that the relay has the new words and the new PIN together, and still
    // the same account.
    const computer = await a.beside();
    computer.app.accountPin.pinAsker = async () => ({ pin: "161803" });
    expect(await computer.app.recovery.restoreFromPhrase(words ?? "")).toBeUndefined();
    expect(computer.app.relayAccountId).toBe(a.app.relayAccountId);
  },
);

test("a device that was off while the account got a new PIN and new words asks for that PIN", async () => {
  const { a, ask, b } = await twoDevices();
  // The second device knows the old PIN, and is then off during both the request and the change of
  // PIN.
  expect(await b.app.accountPin.confirmVelmuraPin(pin)).toBeUndefined();
  await a.clock.jump(hours(73));
  await a.app.devices.refreshDevices();
  await b.stop();
  expect(await ask()).toBeUndefined();
  expect(await a.app.accountPin.setVelmuraPin("161803")).toBeUndefined();
  await a.clock.jump(hours(24.1));
  await a.clock.skip(minutes(2));
  await b.start();
  await a.clock.skip(minutes(2));
  const { accountPin, newWords } = b.app;
  // It has been sent the new keys, but no PIN can be sent along with them, so it must ask for the
  // one that holds now.
  expect([newWords.news?.arrived, accountPin.pinSetupDue]).toEqual([true, true]);
  expect(await accountPin.confirmVelmuraPin("161803")).toBeUndefined();
});

test("whoever loses the relay's answer to a move is told to keep the new words, which open the account a day later", async () => {
  const { a } = await twoDevices();
  await a.clock.jump(hours(73));
  await a.app.devices.refreshDevices();
  const { newWords } = a.app;
  const words = newWords.newWordsForRotation();
  // Keeps the request under way until the failing answers are in place.
  const release = a.relay.test.holdRequests(`/api/keys/${a.app.relayAccountId}/rotations`);
  const asking = newWords.requestRotation(words, pin);
  await a.clock.settle();
  a.relay.test.withholdReply("POST /api/rotation", 502);
  // Nor does it tell afterwards what it has.
  a.relay.test.answer("GET /api/rotation", 503);
  release();
  // With neither the reply nor the status, nobody can tell whether the relay has the move. Calling
  // it failed could make the user throw away words that open the account a day later.
  expect(await asking).toBe("It may have been done. Keep the new words.");
  a.relay.test.answer("GET /api/rotation", 503, {}, { times: 1 });
  await a.clock.jump(hours(24.1));
  await a.clock.skip(minutes(2));
  expect(a.app.onboarding.recoveryPhrase).toEqual(words);
});

test("a request whose answer was lost is found again, and one that never arrived is forgotten", async () => {
  const { a, ask } = await twoDevices();
  const { newWords } = a.app;
  await a.clock.jump(hours(73));
  await a.app.devices.refreshDevices();
  a.relay.test.withholdReply("POST /api/rotation", 502);
  expect(await ask()).toBeUndefined();
  // The reply is lost, but the status can still be read, and the record takes its id from there.
  expect(newWords.rotationPending).toMatchObject({ id: (await newWords.rotationRecord())?.id });
  expect(await newWords.cancelRotation()).toBeUndefined();
  expect(newWords.rotationPending).toBeUndefined();

  // Something else answers in place of the relay.
  a.relay.test.answer("POST /api/rotation", 302, {}, { times: 1 });
  expect(await ask()).toBe("It may have been done. Keep the new words.");
  // This record has no id, and is kept for now since the request may still have arrived.
  expect(await newWords.rotationRecord()).toBeDefined();
  // A record without an id is dropped only after more than ten minutes. At nine, the refresh would
  // leave it alone.
  await a.clock.skip(minutes(11));
  await newWords.refreshRotation();
  expect([await newWords.rotationRecord(), newWords.rotationStoppedText]).toEqual([
    undefined,
    expect.stringContaining("did not reach the relay"),
  ]);
});

test("no move is asked for while its words would only be kept in memory", async () => {
  const { a, ask } = await twoDevices();
  // Words kept only in memory would be gone after a restart, while the relay went on with the
  // move.
  a.app.secureStore.degradeToMemory();
  expect(await ask()).toMatch(/must not be lost/);
  await a.app.newWords.refreshRotation();
  expect(a.app.newWords.rotationPending).toBeUndefined();
});

test("of two devices that ask at once the older one has its way, and the other takes its keys", async () => {
  const [a] = await phones(1, { registered: true });
  // The minute makes the first device the older one. After the 73 hours both are past three days,
  // so both get the fast lane.
  await a.clock.skip(minutes(1));
  const b = await a.another();
  expect(await a.app.accountPin.setVelmuraPin(pin)).toBeUndefined();
  expect(await b.app.accountPin.confirmVelmuraPin(pin)).toBeUndefined();
  await a.clock.jump(hours(73));
  // The younger device asks first, so the older one wins by its age and not by being earlier.
  for (const { app } of [b, a]) {
    await app.devices.refreshDevices();
    expect(await app.newWords.requestRotation(app.newWords.newWordsForRotation(), pin)).toBeUndefined();
  }
  await b.app.newWords.refreshRotation();
  // The text about a lock has no such sentence, so this also shows that moving wasn't locked.
  expect(b.app.newWords.rotationStoppedText).toMatch(/Your 12 words stay as they are/);
  await a.clock.jump(hours(24.1));
  await a.clock.skip(minutes(2));
  expect(b.app.identity?.fingerprint).toBe(a.app.identity?.fingerprint);
  // It has no words any more.
  expect(b.app.newWords.rotationStoppedText).toBeUndefined();
});

test("friends reach all devices also when the relay goes back to a copy from while the move was waiting", async () => {
  const { a, b: friend } = await friends();
  const tablet = await a.another();
  await a.app.accountPin.setVelmuraPin(pin);
  await a.clock.jump(hours(73));
  await a.app.devices.refreshDevices();
  const { newWords } = a.app;
  expect(await newWords.requestRotation(newWords.newWordsForRotation(), pin)).toBeUndefined();
  // The copy is taken while the move waits. By the time it is put back the devices have moved, so
  // the relay is behind them and gets ten minutes to come level.
  const putBack = await copyOfRelay(a);
  await a.clock.jump(hours(24));
  await a.clock.skip(minutes(10));
  await putBack();
  await a.clock.skip(minutes(10));
  await say(friend, a, "hello");
  await a.clock.skip(minutes(1));
  // Each device must have the message exactly once, the tablet too, which didn't ask for the move.
  for (const device of [a, tablet])
    expect((await storedAt(device, friend)).map(({ text }) => text)).toEqual(["hello"]);
});
