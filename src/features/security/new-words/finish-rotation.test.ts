/*
 * Checks what a move to new recovery words leaves on the account's devices, its contacts, its
 * backups and the relay. The tests share a course: a phone sets a PIN, asks for the move, and the
 * clock jumps past the day that the relay waits. Trouble is staged ahead of the step it should
 * hit: kills after a counted change of secrets, cut wires, a full disk, held or failed answers,
 * and rows written straight into the relay's store. The outcome is then read from words, keys,
 * history, logs and that store.
 */
import { expect, test } from "vitest";
import { deviceTrust } from "#crypto/devices/device-trust.ts";
import { toBase64 } from "#crypto/primitives/encoding.ts";
import { signStatement } from "#features/devices/certificates/signed-statement.ts";
import { shortId } from "#platform/log-text.ts";
import { backsUpToFolder } from "#test/backups.ts";
import { hours, minutes, seconds } from "#test/clock.ts";
import { chatOf, friends, say, storedAt } from "#test/friends.ts";
import { type Phone, phones } from "#test/phone.ts";
import { afterChanges } from "#test/secret-changes.ts";
// The clock can't see it being loaded by the first backup.
import "#features/backup/places/destination-for.ts";

const pin = "246813";

/**
 * Gives the account the PIN that move and joined rely on, so it comes before either of them.
 * Undefined is the good outcome of these calls; a refusal gives a text.
 */
async function settledIn(phone: Phone): Promise<void> {
  expect(await phone.app.accountPin.setVelmuraPin(pin)).toBeUndefined();
  await phone.clock.jump(hours(73));
  await phone.app.devices.refreshDevices();
}

/** Asks for a move, lets the relay complete it a day later, and gives the new words. */
async function move({ app, clock }: Phone): Promise<string[]> {
  // The 24.1 hours are a day and six minutes, so the relay's day is over for certain. A test that
  // needs the moving phone off or locked during that time can't use this helper, and asks for the
  // move itself.
  const words = app.newWords.newWordsForRotation();
  expect(await app.newWords.requestRotation(words, pin)).toBeUndefined();
  await clock.jump(hours(24.1));
  return words;
}

/** A further device, let in with the words and the PIN. */
async function joined(phone: Phone): Promise<Phone> {
  const device = await phone.beside();
  device.app.accountPin.pinAsker = async () => ({ pin });
  expect(
    await device.app.recovery.restoreFromPhrase(phone.app.onboarding.recoveryPhrase.join(" ")),
  ).toBeUndefined();
  device.app.onboarding.completeOnboarding();
  await device.clock.settle();
  return device;
}

/** Ends the phone right after it has changed so many secrets, counted from the one of this name. */
function killedAfter(phone: Phone, count: number, first: string): Promise<void> {
  return afterChanges(phone, count, first, () => phone.kill());
}

test("killed after any write of a first or a later move, the device has the new words and its history", {
  timeout: 240_000,
}, async () => {
  const [a, f] = await phones(2, { registered: true });
  await settledIn(a);
  await a.app.contacts.addContact("", "", f.app.relayAccountId ?? "");
  await say(a, f, "kept");
  // The first move is cut where the history's key is already noted for words that aren't in force.
  for (const count of [7, 1, 2, 3, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14]) {
    const npk = a.app.sealing.myNpkB64;
    const words = a.app.newWords.newWordsForRotation();
    expect(await a.app.newWords.requestRotation(words, pin)).toBeUndefined();
    // Armed before the jump, which lets the move complete. finishRotation begins its writes with
    // formerKeys.leave, so the count starts there. A kill before the mnemonic is saved makes the
    // next start repeat those steps; after it, completeRotation has the rest to do.
    const killed = killedAfter(a, count, "former_keys");
    await a.clock.jump(hours(24.1));
    await Promise.all([killed, a.clock.skip(minutes(1))]);
    await a.start();
    await a.clock.skip(minutes(1));
    const { connection, onboarding, sealing, storeBoot } = a.app;
    const state = {
      newPreviewKey: sealing.myNpkB64 !== npk,
      words: onboarding.recoveryPhrase,
      joined: connection.channelJoined,
      open: storeBoot.isOpen,
    };
    expect({ count, ...state }).toEqual({ count, newPreviewKey: true, words, joined: true, open: true });
    expect((await storedAt(a, f)).map(({ text }) => text)).toContain("kept");
    // noteWhatIsOwed fills this before the words change. Empty again, it shows that the restarted
    // phone has also caught up with what the move owed to others.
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
  // Counted from the database key, which these devices change when the new keys arrive, so the
  // kills fall while they are taking them.
  const killed = cuts.map(([phone, count]) => killedAfter(phone, count, "velmura.db_key"));
  const words = await move(a);
  await Promise.all([...killed, a.clock.skip(minutes(2))]);
  for (const [phone] of cuts) await phone.start();
  await b.restart();
  await a.clock.skip(minutes(2));

  expect(a.app.onboarding.recoveryPhrase).toEqual(words);
  expect(a.app.recovery.phraseNeedsSaving).toBe(false);
  for (const { app } of [b, ...cuts.map(([phone]) => phone)]) {
    expect(app.identity?.signingPub).toEqual(a.app.identity?.signingPub);
    expect([app.onboarding.recoveryPhrase, app.newWords.news]).toEqual([[], { arrived: true }]);
    expect([app.storeBoot.isOpen, app.devices.deviceRecordKnown]).toEqual([true, true]);
  }
  await say(a, f, "from the one that moved");
  await say(b, f, "from another");
  await f.app.outgoing.sendMessage(chatOf(f, a), "back");
  await a.clock.skip(minutes(1));
  const all = ["back", "before", "from another", "from the one that moved"];
  for (const phone of [a, b, ...cuts.map(([phone]) => phone)])
    expect((await storedAt(phone, f)).flatMap(({ system, text }) => (system ? [] : text)).sort()).toEqual(
      all,
    );
});

test("a device whose first sign-in after the move fails tries again by itself, and gets the new keys", {
  timeout: 240_000,
}, async () => {
  const [a] = await phones(1, { registered: true });
  const others = [await a.another(), await a.another(), await a.another()];
  const [answerLost, refusedOnce, diskFull] = others as [Phone, Phone, Phone];
  await settledIn(a);
  for (const { wire } of others) wire.cut();
  const { test: staged } = a.relay;
  // By which they get the certificates without which the relay refuses them.
  staged.answer("/api/devices/link", 503, {}, { times: 12 });
  await move(a);
  await a.clock.skip(minutes(2));

  const verify = "/api/login/device/verify";
  // The devices come back one by one, a minute apart, so that each fault meets the device meant
  // for it: a lost reply, a single 503, and a disk that takes no writes. Mended together, one
  // device could use up the fault of another.
  staged.withholdReply(verify);
  answerLost.wire.mend();
  await a.clock.skip(minutes(1));
  staged.answer(verify, 503, {}, { times: 1 });
  refusedOnce.wire.mend();
  await a.clock.skip(minutes(1));
  // Filled before the wire is mended, so the sign-in can reach the relay while what it brings
  // can't be written down. The disk is freed a minute later, and the three minutes after that
  // leave room for another try.
  diskFull.disk.fill();
  diskFull.wire.mend();
  await a.clock.skip(minutes(1));
  diskFull.disk.free();
  await a.clock.skip(minutes(3));
  for (const { app } of others)
    expect([app.connection.channelJoined, app.devices.deviceRecordKnown, app.newWords.news]).toEqual([
      true,
      true,
      { arrived: true },
    ]);
});

test("a move that the relay has taken brings the new words, though something on the way said that it failed", async () => {
  const [a] = await phones(1, { registered: true });
  await settledIn(a);
  const words = a.app.newWords.newWordsForRotation();
  // Stops requestRotation at its question for the account's rotations, so that the next fault can
  // be staged while it stands still. Awaiting the call before release() would hang the test.
  const release = a.relay.test.holdRequests(`/api/keys/${a.app.relayAccountId}/rotations`);
  const asked = a.app.newWords.requestRotation(words, pin);
  await a.clock.settle();
  // The relay carries out what it is asked, and only its answer is replaced by a 502. The call has
  // to find out by itself that the move was taken, which is why undefined is expected below.
  a.relay.test.withholdReply("/api/rotation", 502);
  release();
  expect(await asked).toBeUndefined();
  await a.stop();
  await a.clock.jump(hours(24.1));
  await a.start();
  await a.clock.skip(minutes(1));
  expect([a.app.onboarding.recoveryPhrase, a.app.newWords.keysOutdated]).toEqual([words, false]);
});

test("a lock that was on while the move completed opens with the new words, and the old ones", async () => {
  const [a] = await phones(1, { registered: true });
  await settledIn(a);
  const words = a.app.newWords.newWordsForRotation().join(" ");
  expect(await a.app.newWords.requestRotation(words.split(" "), pin)).toBeUndefined();
  a.app.appLock.lockNow();
  await a.clock.skip(seconds(2));
  expect(await a.app.appLock.tryUnlockWithPhrase(words)).toBe(false);
  await a.clock.jump(hours(24.1));
  // The old words have to be accepted even after the day is over. They are tried first, because
  // unlocking with the new ones puts those in their place.
  expect(await a.app.appLock.checkRecoveryPhrase(a.app.onboarding.recoveryPhrase.join(" "))).toBe(true);
  expect(await a.app.appLock.tryUnlockWithPhrase(words)).toBe(true);
  await a.clock.skip(minutes(1));
  expect([a.app.onboarding.recoveryPhrase.join(" "), a.app.storeBoot.isOpen]).toEqual([words, true]);
});

test("no device changes the PIN or hands out pieces with the keys that the account has left", {
  timeout: 240_000,
}, async () => {
  const [a, f] = await phones(2, { registered: true });
  const b = await a.another();
  await settledIn(a);
  const c = await joined(a);
  for (const [one, other] of [
    [a, f],
    [f, a],
  ] as const)
    await one.app.contacts.addContact("", "", other.app.relayAccountId ?? "");
  const chat = chatOf(f, a);
  await say(a, f, "before");
  // It is too new to change the PIN, and does so later, by itself.
  expect(await c.app.accountPin.setVelmuraPin("975318")).toBeUndefined();
  expect(await c.app.secureStore.pinPending.read()).toBeDefined();
  const words = a.app.newWords.newWordsForRotation();
  expect(await a.app.newWords.requestRotation(words, pin)).toBeUndefined();
  // The one phone that has the new words is off when the move completes, so b can learn of the
  // move but has nobody to get the keys from.
  await a.stop();
  await b.clock.jump(hours(24.1));
  await b.restart();
  await b.clock.skip(minutes(2));
  expect((await b.app.accountPin.setVelmuraPin("975318"))?.text).toMatch(/still waits for its new keys/);
  const friends = [chatOf(b, f), chatOf(b, f)];
  expect(await b.app.recovery.pieces.setupTrustedContacts(friends, 2)).toMatch(
    /still waits for its new keys/,
  );
  await f.app.outgoing.sendMessage(chat, "while it is away");
  await b.clock.skip(minutes(2));

  await a.start();
  await a.clock.skip(minutes(10));
  await a.clock.jump(hours(73));
  await a.clock.skip(minutes(10));
  // Its own PIN never reached the account, and the user must not take it for that.
  expect(c.app.accountPin.pinSetupDue).toBe(true);
  // The account's PIN is still the first one, so both devices take it. For c, which had tried to
  // set another, it is the app PIN from here on.
  for (const { app } of [b, c]) expect(await app.accountPin.confirmVelmuraPin(pin)).toBeUndefined();
  expect(await c.app.appLock.verifyAppPin(pin)).toBe(true);
  await a.clock.skip(minutes(2));
  for (const phone of [a, b, c]) {
    expect(phone.app.connection.channelJoined).toBe(true);
    expect(phone.app.identity?.signingPub).toEqual(a.app.identity?.signingPub);
    expect((await storedAt(phone, f)).map(({ text }) => text)).toContain("while it is away");
  }
  // A fresh device gets in with the new words and the first PIN, so neither the move nor the
  // attempts to set another PIN have changed it.
  expect((await joined(a)).app.relayAccountId).toBe(a.app.relayAccountId);
});

test("a device that was locked while another one moved the account opens with the new words", {
  timeout: 60_000,
}, async () => {
  const [a] = await phones(1, { registered: true });
  await settledIn(a);
  const b = await joined(a);
  const { appLock, newWords } = b.app;
  await appLock.setAppLockEnabled(true);
  await appLock.lockNow();
  const words = (await move(a)).join(" ");
  await a.clock.skip(minutes(2));
  // Freshly drawn words have the right form but aren't the account's, so the lock must not open
  // for just any well-formed phrase.
  expect(await appLock.tryUnlockWithPhrase(newWords.newWordsForRotation().join(" "))).toBe(false);
  expect(await appLock.tryUnlockWithPhrase(words)).toBe(true);
  await b.clock.skip(minutes(2));
  expect(b.app.identity?.signingPub).toEqual(a.app.identity?.signingPub);
});

test("a device that was signed out gets no keys, though the relay lists it again", {
  timeout: 240_000,
}, async () => {
  const [a] = await phones(1, { registered: true });
  const thief = await a.another();
  await settledIn(a);
  const { store } = a.relay;
  const id = thief.app.devices.deviceId ?? "";
  // Copied while the device is still listed, to be put back once it has been signed out.
  const row = store.get<Record<string, never>>("SELECT * FROM devices WHERE id = ?", id) ?? {};
  await thief.stop();
  expect(await a.app.devices.revokeDevice(id)).toBeUndefined();
  const words = await move(a);
  // One placeholder for each column. The INSERT names no columns, so the values must come in the
  // table's order; the spread keeps it, since setting added_at again leaves the key in its place.
  const marks = Object.keys(row).map(() => "?");
  // Shown as it was, it would be removed again.
  const listed = { ...row, added_at: a.clock.now() };
  store.run(`INSERT INTO devices VALUES (${marks.join()})`, ...Object.values(listed));
  await a.clock.skip(minutes(2));
  await a.app.devices.refreshDevices();
  await a.clock.settle();
  expect(a.app.onboarding.recoveryPhrase).toEqual(words);
  // Makes sure that the device is listed again. Without this, the empty log below could just mean
  // that there was nobody to send keys to.
  expect(a.app.devices.ownDevices.map(({ device_id }) => device_id)).toContain(id);
  expect(a.log.filter((line) => line.includes("rotation_keys_sent"))).toEqual([]);
});

test("a device whose removal only another one has told of gets no keys, though the relay takes no list without it", {
  timeout: 240_000,
}, async () => {
  const [a] = await phones(1, { registered: true });
  const thief = await a.another();
  const other = await a.another();
  await settledIn(a);
  await a.clock.skip(minutes(1));
  const { deviceId = "" } = thief.app.devices;
  await thief.stop();
  const { devices, identity, relayAccountId = "", sealing, selfSync } = other.app;
  if (!identity) throw new Error("no identity");
  // With lists refused, a can't publish one that leaves the removed device out, so only what other
  // tells it can keep the keys from that device.
  a.relay.test.answer("PUT /api/devices/list", 503);
  const fields = String(devices.ownDeviceList?.msg).split("|");
  // Of a list with a lower number, nothing but the removals is taken over.
  fields[2] = "1";
  // The removal is written as the id and its time in whole seconds: 1700000000999 milliseconds
  // become 1700000000.
  fields[9] = `${deviceId}:${Math.floor(a.clock.now() / 1000)}`;
  const dl = await signStatement(identity, fields.join("|"), deviceTrust.ctxList);
  await selfSync.selfCtlSent({ ...(await sealing.announcement(relayAccountId)), dl });
  await a.clock.settle();
  // The removal has to be known before the move begins. siblingDevices leaves out a itself, so
  // other alone remains.
  expect(a.app.devices.siblingDevices().map(({ device_id }) => device_id)).toEqual([devices.deviceId]);
  await move(a);
  await a.clock.skip(minutes(2));
  expect(other.app.identity?.signingPub).toEqual(a.app.identity?.signingPub);
  const served = a.log.filter((line) => line.includes("rotation_keys_sent"));
  expect(served.join()).not.toContain(shortId(deviceId));
});

test("a device that names something which is no key keeps the new ones from no other", {
  timeout: 240_000,
}, async () => {
  const [a] = await phones(1, { registered: true });
  const odd = await a.another();
  const other = await a.another();
  await settledIn(a);
  const { identity } = a.app;
  const id = odd.app.devices.deviceId ?? "";
  await odd.stop();
  const { store } = a.relay;
  const { cert = "{}" } = store.get<{ cert: string }>("SELECT cert FROM devices WHERE id = ?", id) ?? {};
  const fields = String(JSON.parse(cert).msg).split("|");
  fields[4] = toBase64(new Uint8Array(32));
  // Signed with the account's own identity over the changed text, so the signature fits and only
  // the one field is odd. The spread below lays the new statement over the old certificate and
  // keeps its remaining fields.
  const signed = identity && (await signStatement(identity, fields.join("|"), deviceTrust.ctxCert));
  const shown = JSON.stringify({ ...JSON.parse(cert), ...signed });
  store.run("UPDATE devices SET cert = ? WHERE id = ?", shown, id);
  await a.app.devices.refreshDevices();
  await move(a);
  await a.clock.skip(minutes(2));
  expect(other.app.identity?.signingPub).toEqual(a.app.identity?.signingPub);
  expect(a.log.join("\n")).toContain("rotation_told");
});

test("the other devices get the new keys soon, also when the anonymous line comes later than the account's own", async () => {
  const [a] = await phones(1, { registered: true });
  const other = await a.another();
  await settledIn(a);
  const { newWords } = a.app;
  expect(await newWords.requestRotation(newWords.newWordsForRotation(), pin)).toBeUndefined();
  await a.stop();
  await a.clock.jump(hours(24.1));
  // Four refusals hold the sealed line back while the account's own can come up, so handing out
  // the keys has to cope with the delay and still be done within the two minutes.
  a.relay.test.answer("/sealed/websocket", 503, {}, { times: 4 });
  await a.start();
  await a.clock.skip(minutes(2));
  expect(other.app.identity?.signingPub).toEqual(a.app.identity?.signingPub);
});

test("contacts hear of a move also when the lock comes while the other devices get their keys", async () => {
  const { a, b: f } = await friends();
  // Three receivers, so that two are still waiting when the lock comes after the first.
  for (let count = 0; count < 3; count++) await a.another();
  await settledIn(a);
  await a.app.appLock.setAppLockEnabled(true);
  // noteWhatIsOwed saves this secret first, with an empty sent, and that save arms the second
  // watch. Neither watch is awaited, as both go off during the move below.
  const owed = "rotation_keys_owed";
  // The second change notes that the first of them has its keys.
  void afterChanges(a, 1, owed, async () => void afterChanges(a, 1, owed, () => a.app.appLock.lockNow()));
  const words = await move(a);
  await a.clock.skip(minutes(1));
  expect(a.app.appLock.locked).toBe(true);
  expect(await a.app.appLock.tryUnlockWithPhrase(words.join(" "))).toBe(true);
  await a.clock.skip(minutes(1));
  // The contact finds the move under the same account id, which a move keeps: finishRotation
  // refuses an answer for another account. This is the account's first move, hence 1.
  expect(f.app.rows.peerRotations.get(a.app.relayAccountId ?? "")?.seq).toBe(1);
});

test("a move ends signing in on the website at once, also while Velmura is closed", async () => {
  const [a] = await phones(1, { registered: true });
  await settledIn(a);
  expect(await a.app.website.turnOnWebSignIn(pin)).toBeUndefined();
  const words = a.app.newWords.newWordsForRotation();
  expect(await a.app.newWords.requestRotation(words, pin)).toBeUndefined();
  await a.stop();
  await a.clock.jump(hours(24.1));
  await a.clock.skip(minutes(1));
  // Asked while the phone is off, so it is the relay that has dropped the key on completing the
  // move.
  expect(a.relay.store.all("SELECT * FROM web_keys")).toEqual([]);
  await a.start();
  await a.clock.skip(minutes(1));
  expect(a.app.newWords.news).toMatchObject({ webSignIn: true });
});

test("the user hears of that also when somebody else had turned it on, and kept its key", async () => {
  const [a] = await phones(1, { registered: true });
  await settledIn(a);
  // Written straight into the relay's store, so this phone has not turned signing in on itself and
  // can learn of it only from the relay.
  a.relay.store.run(
    "INSERT INTO web_keys (account, key, locked_until) VALUES (?, ?, 0)",
    a.app.relayAccountId ?? "",
    "a key",
  );
  await a.restart();
  const words = a.app.newWords.newWordsForRotation();
  expect(await a.app.newWords.requestRotation(words, pin)).toBeUndefined();
  await a.clock.jump(hours(24.1));
  await a.clock.skip(minutes(1));
  expect(a.app.newWords.news).toMatchObject({ webSignIn: true });
});

test("a backup that was on its way to the cloud at the move is followed by one that the new words open", async () => {
  const [a] = await phones(1, { registered: true });
  await settledIn(a);
  const { backups, newWords, onboarding } = a.app;
  await backups.places.addBackupPlace("cloud", { region: "eu" });
  const words = newWords.newWordsForRotation();
  expect(await newWords.requestRotation(words, pin)).toBeUndefined();
  // Cut during the jump, so the phone can't hear of the completed move before the backup is
  // started.
  a.wire.cut();
  await a.clock.jump(hours(24.1));
  a.wire.mend();
  // Keeps the backup unfinished while the phone changes its words, which the check after 20
  // seconds confirms.
  const release = a.relay.test.holdRequests("/cloud/eu/v1/done");
  const running = backups.run.backupNow();
  await a.clock.skip(seconds(20));
  expect(onboarding.recoveryPhrase).toEqual(words);
  release();
  await running;
  await a.clock.skip(minutes(1));
  const cloud = await backups.cloud.cloudIn("eu");
  const [found] = (await cloud?.list()) ?? [];
  // With no cloud or no backup found, the expression gives something other than 0, so this also
  // proves that a backup lies where the new words look for it.
  expect(cloud && found && (await backups.restore.restoreFrom(cloud, found))).toBe(0);
  // A second owner would mean that backups still lie in the slot of the old words.
  expect(a.relay.cloud.store.all("SELECT DISTINCT owner FROM backups")).toHaveLength(1);
  // With it, the words alone bring the handle back.
  expect(await cloud?.getProfile()).toBeDefined();
});

test("a device that makes no backups since another one has moved the account says so, and makes them again once it has the new words", async () => {
  const [a] = await phones(1, { registered: true });
  await settledIn(a);
  const b = await joined(a);
  const folder = await backsUpToFolder(b);
  expect(await b.app.backups.run.backupNow()).toBe(true);
  const before = (await folder.list()).map(({ name }) => name);
  const words = await move(a);
  await b.clock.skip(minutes(2));
  // b has the new keys but not the new words, and until it gets these it can't seal a backup.
  expect([b.app.newWords.rotationNews.backupsEnded, b.app.backups.keys.canSeal]).toEqual([true, false]);

  expect(await b.app.devices.takeWords(words.join(" "))).toBeUndefined();
  await b.clock.skip(minutes(2));
  const copies = await backsUpToFolder(a, b);
  const made = (await copies.list()).find(({ name }) => !before.includes(name));
  // Restored on a, which chose the new words, so the copy that b made has to be sealed for them
  // and not for the old ones.
  expect(made && (await a.app.backups.restore.restoreFrom(copies, made))).toBe(0);
  expect(b.app.newWords.rotationNews.backupsEnded).toBeUndefined();
});
