/*
 * Runs whole phones against a test relay and judges each run by the rows that the relay's cloud
 * then has. Failures are scripted on the relay by path and number of times, or by holding a
 * request or its answer back, and the tests move the phones' clocks themselves. Backups are named
 * by the second, so many tests let a minute pass between two runs to get names that differ and
 * sort by age. Some work goes on after a run has returned, such as sending profiles or emptying
 * the place of earlier words, so its results are polled for.
 */
import { cp, readFile, rm } from "node:fs/promises";
import { expect, test } from "vitest";
import { backupCloudOf } from "#build";
import { deriveCloudSeed } from "#crypto/identity/word-keys.ts";
import { toBase64, toHex } from "#crypto/primitives/encoding.ts";
import { randomBytes } from "#crypto/primitives/primitives.ts";
import { newMessage } from "#records/message.ts";
import { backsUpToFolder, importFile } from "#test/backups.ts";
import { hours, minutes } from "#test/clock.ts";
import { emptyFolder } from "#test/folder.ts";
import { friends, say, storedAt } from "#test/friends.ts";
import type { Phone } from "#test/phone.ts";
import { phones } from "#test/phone.ts";
import { serve, serveNobody } from "#test/servers/server.ts";
import type { CloudRegion } from "./cloud-names.ts";
import { CloudDestination } from "./destinations/cloud-destination.ts";

/**
 * Skips the check that should come before adding a place. The profile that goes out with a new
 * cloud place isn't waited for, so tests that need it there poll for it.
 */
async function backsUpToCloud({ app }: Phone, region: CloudRegion = "eu") {
  return app.backups.places.addBackupPlace("cloud", { region });
}

/**
 * Names begin with their time in UTC, so the oldest backup comes first, whichever region or device
 * it is from.
 */
const kept = ({ relay }: Phone) =>
  relay.cloud.store.all<{ region: string; name: string }>("SELECT region, name FROM backups ORDER BY name");
/**
 * The rows come in no fixed order, so with more than one of them the count is what can be relied
 * on.
 */
const profiles = ({ relay }: Phone) => relay.cloud.store.all("SELECT region FROM profiles");

test("the words alone bring back the handle and find the backup, and leave nothing when the account goes", async () => {
  const { a, b } = await friends();
  await a.app.handles.setHandle("Lighthouse");
  await a.app.handles.setMyStatus("at sea");
  await backsUpToCloud(a);
  const { run } = a.app.backups;
  // So large that two changes may follow it.
  const long = Array.from({ length: 3 }, () => toHex(randomBytes(50_000))).join("");
  // The first round sends a whole backup of over 300,000 characters of text, the other two small
  // changes to it, which makes the three rows below.
  for (const text of [long, "two", "three"]) {
    await say(a, b, text);
    await a.clock.skip(minutes(1));
    expect(await run.backupNow()).toBe(true);
  }
  expect(kept(a)).toHaveLength(3);

  const fresh = await a.another();
  await expect.poll(() => fresh.app.handles.myHandle).toBe("Lighthouse");
  await expect.poll(() => fresh.app.handles.myStatus).toBe("at sea");
  const cloud = await fresh.app.backups.cloud.cloudIn("eu");
  if (!cloud) throw new Error("it has the words");
  // Three files but one entry: the members of a chain are offered as one backup, and restoring it
  // brings back the text of all three.
  const [found, ...more] = await fresh.app.backups.restore.backupsIn(cloud);
  expect(more).toEqual([]);
  expect(found && (await fresh.app.backups.restore.restoreFrom(cloud, found))).toBeGreaterThan(0);
  expect((await storedAt(fresh, b)).map(({ text }) => text)).toEqual(
    expect.arrayContaining([long, "three", "two"]),
  );
  // Reloaded before the user has gone on, it doesn't ask again.
  await fresh.restart();
  expect(fresh.app.backups.offer.restoreOfferDue).toBe(false);
  // The place in the cloud follows from the words, so b, who has others, sees nothing of what a
  // has sent to the same relay.
  expect(await (await b.app.backups.cloud.cloudIn("eu"))?.list()).toEqual([]);

  // Earlier words had something there, too.
  const earlier = new Uint8Array(32).fill(8);
  const { build, platform } = a.program;
  // Another seed and another region than the place in use. noteOldSlot is given the seed alone, so
  // deleting the account has to find this profile in "in" without being told the region.
  await new CloudDestination(platform, backupCloudOf(build, "in"), earlier).putProfile(randomBytes(9));
  await a.app.backups.cloud.noteOldSlot(earlier);
  expect(profiles(a)).toHaveLength(2);
  expect(await a.app.accounts.deleteAccountEverywhere(undefined)).toBeUndefined();
  expect([kept(a), profiles(a)]).toEqual([[], []]);
});

test("whoever comes back from the cloud is backed up there, unless they have removed that place", async () => {
  const [a] = await phones(1, { registered: true });
  const { offer, places, run } = a.app.backups;
  await offer.goOnInCloud();
  expect(await run.backupNow()).toBe(true);
  expect(kept(a)).toHaveLength(1);
  for (const { id } of places.backupPlaces) await places.removeBackupPlace(id);
  // The list of places is now as empty as it was before the first call, so it can't tell the two
  // cases apart. That the user removed the cloud has to be remembered elsewhere.
  await offer.goOnInCloud();
  expect(places.backupPlaces).toEqual([]);
});

test("whoever came back while the cloud was away has their handle once it is there again", async () => {
  const [a] = await phones(1, { registered: true });
  await a.app.handles.setHandle("Lighthouse");
  await backsUpToCloud(a);
  // Stopping the phone before its profile has arrived would leave nothing for the words to find
  // later.
  await expect.poll(() => profiles(a)).toHaveLength(1);
  const words = a.app.onboarding.recoveryPhrase.join(" ");
  await a.stop();
  // Set before the new phone starts, so that its first requests to the cloud meet the failures.
  // Restoring from the words must succeed all the same, just without the handle.
  a.relay.test.answer("/cloud", 503, {}, { times: 2 });
  const fresh = await a.beside();
  expect(await fresh.app.recovery.restoreFromPhrase(words)).toBeUndefined();
  fresh.app.onboarding.completeOnboarding();
  await fresh.clock.settle();
  expect(fresh.app.handles.myHandle).toBeUndefined();
  // Nothing here asks for the handle again: the phone has to retry by itself within this time.
  await fresh.clock.skip(minutes(61));
  await expect.poll(() => fresh.app.handles.myHandle).toBe("Lighthouse");
});

test("an account that is deleted while the cloud is away keeps its words until its backups are gone", async () => {
  const [a] = await phones(1, { registered: true });
  await backsUpToCloud(a);
  expect(await a.app.backups.run.backupNow()).toBe(true);
  a.relay.test.answer("/cloud/eu/v1/wipe", 503, {}, { times: 5 });
  let asked = 0;
  // Answering true means to go on waiting. The count shows that the user is asked once, not again
  // at each refused wipe.
  const waitForCloud = async () => {
    asked++;
    return true;
  };
  // Awaiting it here would hang, since the tries that follow a refusal need the clock to move.
  const deleting = a.app.accounts.deleteAccountEverywhere({ waitForCloud });
  await a.clock.skip(minutes(1));
  expect(await deleting).toBeUndefined();
  expect([asked, kept(a)]).toEqual([1, []]);
});

test("the cloud keeps one chain, begins another when one is full, and waits while older backups are closed", async () => {
  const [a] = await phones(1, { registered: true });
  const place = await backsUpToCloud(a);
  const { backups } = a.app;
  await backups.run.backupNow();
  const [first] = kept(a);
  const { clock, conversations } = a.app;
  const chat = conversations.create({ id: "c1", nickname: "Ann", handle: "", online: false });
  // Gives the next run a change to send, so that it tries to go on with the first chain and meets
  // the refusal.
  await conversations.add(chat, newMessage("m1", true, "hello", clock.now(), {}));
  await a.clock.skip(minutes(1));
  // A full chain is no failure of the run. It sends a whole backup under a new chain instead, and
  // the old chain goes in the same run, which leaves one row with another name.
  a.relay.test.answer("/cloud/eu/v1/start", 409, { error: "chain_full" }, { times: 1 });
  expect(await backups.run.backupNow()).toBe(true);
  expect(kept(a)).toHaveLength(1);
  expect(kept(a)).not.toEqual([first]);

  const opens = a.clock.now() + minutes(60);
  // Closed for an hour, of which one minute has passed at the next run. That run has to end as
  // "held", with a text that names the time, and not as an ordinary failure.
  await a.app.accountPin.noteOldBackups(opens);
  await a.clock.skip(minutes(1));
  expect(await backups.run.backupNow()).toBe(false);
  expect(backups.places.placeStatus.get(place.id)).toMatchObject({
    code: "held",
    err: expect.stringMatching(/^Your older backups are kept on Velmura Cloud until \d/),
  });
});

test("backups follow the account's region, and what old words had goes", async () => {
  const [a] = await phones(1, { registered: true });
  const { backups, handles, secureStore } = a.app;
  const place = await backsUpToCloud(a);
  await handles.setMyStatus("at sea");
  await backups.run.backupNow();
  expect(kept(a).map(({ region }) => region)).toEqual(["eu"]);
  // Looked up anew at each call, since a change to the places makes a new list and leaves the
  // object in `place` as it was.
  const placeNow = () => backups.places.backupPlaces.find(({ id }) => id === place.id)?.s;

  await secureStore.saveDataRegion(a.app.relayAccountId ?? "", "in");
  // load() ends by pinning the cloud's region, which rewrites the place. was_region records that
  // the former region still has backups to clear away, and it goes once they are gone.
  await backups.region.load();
  expect(placeNow()).toEqual({ region: "in", was_region: "eu" });
  await a.clock.skip(minutes(1));
  // The old ones stay until the new region has one.
  a.relay.test.answer("/cloud/in", 500, {}, { times: 1 });
  expect(await backups.run.backupNow()).toBe(false);
  expect(kept(a).map(({ region }) => region)).toEqual(["eu"]);
  // Two moves have followed each other before the first one's backups could be wiped.
  const left = [8, 9].map((byte) => new Uint8Array(32).fill(byte));
  for (const seed of left) await backups.cloud.noteOldSlot(seed);
  // Both seeds must be kept, in order. If the second took the place of the first, nothing could
  // find the first one's backups any more.
  expect(await secureStore.rotationOldCloud.read()).toEqual(left.map(toBase64));
  expect(await backups.run.backupNow()).toBe(true);
  expect(kept(a).map(({ region }) => region)).toEqual(["in"]);
  expect(placeNow()).toEqual({ region: "in" });
  await expect.poll(() => profiles(a)).toEqual([{ region: "in" }]);
});

test("what another device sends to the place of earlier words while that is emptied stays there", async () => {
  const [a] = await phones(1, { registered: true });
  await backsUpToCloud(a);
  const { archives, cloud, run } = a.app.backups;
  const earlier = new Uint8Array(32).fill(8);
  const left = new CloudDestination(a.program.platform, backupCloudOf(a.program.build, "eu"), earlier);
  const file = (await archives.exportBackupToFile()) ?? "";
  const send = (name: string) => left.upload(file, `velmura-backup-${name}.velmura`);
  // Two chains that aren't noted as this device's own, so each has to be copied to the new place
  // before it may be deleted here.
  for (const name of ["20300101000000-1a2b3c4d", "20300102000000-5e6f7a8b"]) await send(name);
  await left.putProfile(randomBytes(9));
  await cloud.noteOldSlot(earlier);

  // Stops the run after it has listed the two files but before it has either of them, so that the
  // third arrives behind its back.
  const release = a.relay.test.holdRequests("/cloud/eu/v1/get");
  const running = run.backupNow();
  await a.clock.settle();
  await send("20300103000000-9c0d1e2f");
  // That device has deleted another one.
  a.relay.test.answer("/cloud/eu/v1/get", 404, {}, { times: 1 });
  release();
  expect(await running).toBe(true);
  const names = async () => (await left.list()).map(({ name }) => name);
  // Of three files, one was copied and then deleted. The one answered with 404 wasn't copied and
  // is still there, and the third wasn't in the list. Emptying the place as a whole would have
  // lost that third one.
  await expect.poll(names).toHaveLength(2);
  expect(await names()).toContain("20300103000000-9c0d1e2f.vlmb");
  // The list wasn't true any more, so it isn't left alone for a month.
  await a.clock.skip(hours(2));
  expect(await run.backupNow()).toBe(true);
  await expect.poll(names).toEqual([]);
  // The three files from the earlier place and this phone's own backup.
  expect(kept(a)).toHaveLength(4);
});

test("a backup doesn't wait for what is copied from the place of earlier words, and nothing of that is lost", async () => {
  const [a] = await phones(1, { registered: true });
  await backsUpToCloud(a);
  const { archives, cloud, places, run } = a.app.backups;
  // Answers rather than hangs, unlike the same server further down, so a run isn't held up at this
  // place.
  const server = Object.assign(await serveNobody(), { hangs: false });
  const { id: off } = await places.addBackupPlace("webdav", { url: server.url, user: "u" }, "pw");
  const earlier = new Uint8Array(32).fill(8);
  const left = new CloudDestination(a.program.platform, backupCloudOf(a.program.build, "eu"), earlier);
  const file = (await archives.exportBackupToFile()) ?? "";
  const name = "velmura-backup-20300101000000-1a2b3c4d.velmura";
  await left.upload(file, name);
  await cloud.noteOldSlot(earlier);
  const bytes = await readFile(file);
  // Over this line, it takes hours.
  const slow = await serve((_, response) => {
    response.writeHead(200, { "content-length": bytes.length }).write(bytes.subarray(0, 9));
  });
  a.relay.test.answer("/cloud/eu/v1/get", 200, { url: slow.url, size: bytes.length }, { times: 1 });
  expect(await run.backupNow()).toBe(true);
  await a.clock.settle();
  // The run is over and the copy is not, so the original has to be there still.
  expect(await left.list()).toHaveLength(1);
  // This run fails at the one place it may use, and yet the copying gets done beside it: emptying
  // the earlier place doesn't depend on a backup reaching the cloud.
  expect(await run.backupNow({ only: [off] })).toBe(false);
  await expect.poll(() => left.list()).toEqual([]);
  const moved = { name: "20300101000000-1a2b3c4d.vlmb", size: bytes.length };
  // The full size shows that the nine bytes of the first attempt weren't taken for the file.
  expect(await (await cloud.cloudIn("eu"))?.list()).toContainEqual(expect.objectContaining(moved));
});

test("what this device has at the place of earlier words goes although another's backup can't be copied from there", async () => {
  const [a] = await phones(1, { registered: true });
  await backsUpToCloud(a);
  const { archives, chains, cloud, run } = a.app.backups;
  const earlier = new Uint8Array(32).fill(8);
  const left = new CloudDestination(a.program.platform, backupCloudOf(a.program.build, "eu"), earlier);
  const file = (await archives.exportBackupToFile()) ?? "";
  const [own, other] = ["20300101000000-1a2b3c4d", "20300102000000-5e6f7a8b"] as const;
  for (const name of [own, other]) await left.upload(file, `velmura-backup-${name}.velmura`);
  // The id is the chain part of the first name. A chain of this device may go without a copy, so
  // the failing download must hold up just the other one.
  await chains.noteWhose("1a2b3c4d", "device");
  await cloud.noteOldSlot(earlier);
  a.relay.test.answer("/cloud/eu/v1/get", 503, {}, { times: 1 });
  expect(await run.backupNow()).toBe(true);
  await a.clock.settle();
  expect((await left.list()).map(({ name }) => name)).toEqual([`${other}.vlmb`]);
  // The failure was scripted once, so now the other one can be copied, and then deleted.
  expect(await run.backupNow()).toBe(true);
  await expect.poll(() => left.list()).toEqual([]);
});

test("the place of words that are left while earlier ones are looked through isn't taken for empty", async () => {
  const [a] = await phones(1, { registered: true });
  const { cloud } = a.app.backups;
  const { mnemonic, rotationOldCloudSeen } = a.app.secureStore;
  await cloud.noteOldSlot(new Uint8Array(32).fill(8));
  // Not awaited, so that it overlaps with the look through the earlier slots, which may have begun
  // with a list that lacks this one. Noting that look as complete would leave the new slot's
  // backups unnoticed.
  const noting = cloud.noteOldSlot(deriveCloudSeed((await mnemonic.read()) ?? ""));
  await Promise.all([noting, cloud.retireOldCloudSlot()]);
  expect(await rotationOldCloudSeen.read()).toBe(0);
});

test("the only backup stays in the cloud when the account gets new words before its run has ended", async () => {
  const [a] = await phones(1, { registered: true });
  await backsUpToCloud(a);
  const { cloud, places, run } = a.app.backups;
  const server = await serveNobody();
  await places.addBackupPlace("webdav", { url: server.url, user: "u" }, "pw");
  const running = run.backupNow();
  // Changing the words has to fall into the middle of a run, so this waits until the run has
  // reached the server that doesn't answer.
  await expect.poll(() => server.asked).toBeGreaterThan(0);
  const { mnemonic } = a.app.secureStore;
  // Noted before the new words are saved over these: afterwards their seed could no longer be
  // derived from the store.
  await cloud.noteOldSlot(deriveCloudSeed((await mnemonic.read()) ?? ""));
  await mnemonic.save(a.app.newWords.newWordsForRotation().join(" "));
  await a.clock.skip(minutes(10));
  expect(await running).toBe(false);
  await a.clock.settle();
  // Under the new words there is no backup yet, so the one under the former words has to outlast
  // the end of this run.
  expect(kept(a)).toHaveLength(1);
});

test("what the cloud had before somebody came back stays until that very backup is restored", async () => {
  const { a, b } = await friends();
  await backsUpToCloud(a);
  await say(a, b, "one");
  const older = await a.app.backups.archives.exportBackupToFile();
  await say(a, b, "two");
  expect(await a.app.backups.run.backupNow()).toBe(true);
  const [before] = kept(a);
  // Puts the backup clearly before the gap's end, which is rounded down to the second. A chain
  // made in that same second would count as made after the gap, and could be deleted.
  await a.clock.skip(minutes(1));

  const fresh = await a.another();
  const { backups, secureStore } = fresh.app;
  // The older file brings "one" but not "two". So the cloud's backup still has something that this
  // phone lacks.
  expect(await importFile(fresh, older)).toBe(1);
  await backsUpToCloud(fresh);
  expect(await backups.run.backupNow()).toBe(true);
  expect(kept(a)).toEqual([before, { region: "eu", name: expect.any(String) }]);

  // Nor does it go with the region that the account leaves.
  await secureStore.saveDataRegion(fresh.app.relayAccountId ?? "", "in");
  await backups.region.load();
  await fresh.clock.skip(minutes(1));
  expect(await backups.run.backupNow()).toBe(true);
  expect(kept(a)).toContainEqual(before);
  const cloud = await backups.cloud.cloudIn("eu");
  const found = (await cloud?.list())?.find(({ name }) => name === before?.name);
  // One message is new: "two". From here on the chain is no longer spared for the gap, but it was
  // sent by another device, so it has to be silent for 30 days as well.
  expect(cloud && found && (await backups.restore.restoreFrom(cloud, found))).toBe(1);
  // The silence is counted up to the run before, if that is earlier than now. After the first jump
  // that run lies before the 31 days, so the chain stays. After the second it lies behind them,
  // and 31 is more than 30.
  for (let month = 0; month < 2; month++) {
    expect(kept(a)).toContainEqual(before);
    await fresh.clock.jump(hours(31 * 24));
    expect(await backups.run.backupNow()).toBe(true);
  }
  expect(kept(a).map(({ region }) => region)).toEqual(["in"]);
});

test("a backup counts as sent where only the answer was lost, and so do the changes after it", async () => {
  const { a, b } = await friends();
  await backsUpToCloud(a);
  // The first round sends a whole backup, the second a change to it. Two rows at the end mean that
  // the second went on with the first, so the unanswered backup was noted as sent.
  for (const count of [1, 2]) {
    await say(a, b, "hello");
    a.relay.test.withholdReply("/cloud/eu/v1/done");
    const sent = a.app.backups.run.backupNow();
    // Lets the wait for the withheld answer run out. The line is still up, so the phone can find
    // out that its file has arrived.
    await a.clock.skip(minutes(2));
    expect([await sent, kept(a).length]).toEqual([true, count]);
  }
});

/** The cloud gets this one, but the line dies before it can say so. */
async function loseLine(a: Phone): Promise<boolean> {
  a.relay.test.withholdReply("/cloud/eu/v1/done");
  const lost = a.app.backups.run.backupNow();
  // The file has to be in the cloud before the line is cut, or there would be nothing to recognise
  // later.
  await a.clock.settle();
  a.wire.cut();
  // Passed while the line is down, so that asking again fails too and the run ends as failed,
  // unlike in the test before.
  await a.clock.skip(minutes(2));
  a.wire.mend();
  return lost;
}

test("a backup that arrived without an answer isn't sent again", async () => {
  const [a] = await phones(1, { registered: true });
  await backsUpToCloud(a);
  expect(await loseLine(a)).toBe(false);
  const [first] = kept(a);
  expect(first).toBeDefined();
  expect(await a.app.backups.run.backupNow()).toBe(true);
  // The same single row: the phone has recognised its own file, and neither sent it twice nor
  // began another chain.
  expect(kept(a)).toEqual([first]);
});

test("a change that arrived before the computer went down doesn't keep older backups for ever", async () => {
  const { a, b } = await friends();
  await backsUpToCloud(a);
  expect(await a.app.backups.run.backupNow()).toBe(true);
  await say(a, b, "hello");
  await a.clock.skip(minutes(1));
  a.relay.test.withholdReply("/cloud/eu/v1/done");
  void a.app.backups.run.backupNow();
  await a.clock.settle();
  expect(kept(a)).toHaveLength(2);
  // The change is in the cloud, but the phone went down before it had an answer to note.
  await a.kill();
  await a.start();
  await a.clock.skip(minutes(1));
  expect(await a.app.backups.run.backupNow()).toBe(true);
  // One row in place of two: a new whole backup has replaced the chain, and the change that was
  // never confirmed went with it.
  expect(kept(a)).toHaveLength(1);
});

test("nor does one whose answer was lost, also when the clock was ahead before", async () => {
  const { a, b } = await friends();
  await backsUpToCloud(a);
  const { run } = a.app.backups;
  a.clockLead = minutes(4);
  expect(await run.backupNow()).toBe(true);
  a.clockLead = 0;
  await say(a, b, "hello");
  expect([await loseLine(a), kept(a).length]).toEqual([false, 2]);
  // The first backup is named four minutes ahead. Losing the line took two minutes, and with these
  // five the clock stands at seven, so the next name is later than those in the cloud.
  await a.clock.skip(minutes(5));
  expect(await run.backupNow()).toBe(true);
  expect(kept(a)).toHaveLength(1);
});

test("two computers of one account don't take each other's place in the cloud", async () => {
  const [a] = await phones(1, { registered: true });
  const b = await a.another();
  const atA = await backsUpToCloud(a);
  const atB = await backsUpToCloud(b);
  for (const [{ app, clock }, { id }] of [
    [a, atA],
    [b, atB],
    [a, atA],
    [b, atB],
  ] as const) {
    await clock.skip(minutes(1));
    // Without its state a chain can't be continued, so each run sends a whole backup. Four are
    // sent and two stay: each computer replaces its own former one and leaves the other's.
    await app.backups.chains.forgetChainState(id);
    expect(await app.backups.run.backupNow()).toBe(true);
  }
  expect(kept(a)).toHaveLength(2);

  // What one has restored is still the other's, which goes on with it.
  const { chains, cloud, restore, run } = a.app.backups;
  const there = await cloud.cloudIn("eu");
  // b made the last backup, and the list has the newest first.
  const [ofB] = (await there?.list()) ?? [];
  expect(there && ofB && (await restore.restoreFrom(there, ofB))).toBe(0);
  // Makes the next run begin a new chain and clear up after it, which is when b's could go by
  // mistake.
  await chains.forgetChainState(atA.id);
  expect(await run.backupNow()).toBe(true);
  expect(kept(a)).toHaveLength(2);
  expect(kept(a)).toContainEqual({ region: "eu", name: ofB?.name });

  // That computer is gone, and its last backup may have what was nowhere else.
  await b.stop();
  // At the second run the silence counts as 200 days, up to the run before, which is more than the
  // 180 after which another computer's chain may go. It stays because the cloud keeps just the
  // newest of each computer, so this may be all that is left of b.
  for (const days of [200, 31]) {
    await a.clock.jump(hours(days * 24));
    expect(await run.backupNow()).toBe(true);
  }
  expect(kept(a)).toHaveLength(2);
  expect(kept(a)).toContainEqual({ region: "eu", name: ofB?.name });
});

test("a computer that follows the account's region leaves there what the other one has, until that follows too", async () => {
  const [a] = await phones(1, { registered: true });
  const b = await a.another();
  for (const phone of [a, b]) {
    await backsUpToCloud(phone);
    expect(await phone.app.backups.run.backupNow()).toBe(true);
  }
  const regions = [];
  // a takes two turns. In the first it moves its own backup and leaves b's in "eu". Then b
  // follows, and at its second turn a finds nothing left there, so that it can drop was_region.
  for (const { app, clock } of [a, b, a]) {
    await app.secureStore.saveDataRegion(app.relayAccountId ?? "", "in");
    await app.backups.region.load();
    await clock.skip(minutes(1));
    expect(await app.backups.run.backupNow()).toBe(true);
    regions.push(kept(a).map(({ region }) => region));
  }
  expect(regions).toEqual([
    ["eu", "in"],
    ["in", "in"],
    ["in", "in"],
  ]);
  expect(a.app.backups.places.backupPlaces).toMatchObject([{ s: { region: "in" } }]);
  expect(a.app.backups.places.backupPlaces[0]?.s.was_region).toBeUndefined();
});

test("what an older copy of the disk lacks stays in the cloud until it is restored", async () => {
  const { a, b } = await friends();
  await backsUpToCloud(a);
  await say(a, b, "one");
  expect(await a.app.backups.run.backupNow()).toBe(true);
  const copy = await emptyFolder();
  // Stopped first, so that the copy is of files nobody is writing to. It knows of "one" and of the
  // backup that was just made, but not of "two".
  await a.kill();
  await cp(a.folder, copy, { recursive: true });
  await a.start();
  await say(a, b, "two");
  await a.clock.skip(minutes(1));
  expect(await a.app.backups.run.backupNow()).toBe(true);
  const before = kept(a);
  expect(before).toHaveLength(2);

  await a.kill();
  await rm(a.folder, { recursive: true });
  await cp(copy, a.folder, { recursive: true });
  await a.start();
  const { backups } = a.app;
  await a.clock.skip(minutes(1));
  expect(await backups.run.backupNow()).toBe(true);
  // Going on with the old chain would deny that "two" existed. The phone begins a new one and
  // deletes neither member of the old, since the change may be the last trace of that message.
  expect(kept(a)).toEqual([...before, expect.anything()]);
  const cloud = await backups.cloud.cloudIn("eu");
  // The newest chain comes first, which is the one just begun, so the second entry is the chain
  // with "two".
  const [, lost] = cloud ? await backups.restore.backupsIn(cloud) : [];
  expect(cloud && lost && (await backups.restore.restoreFrom(cloud, lost))).toBe(1);
});

test("a new key gets its backup as soon as the cloud takes one, though no day is planned", async () => {
  const [a] = await phones(1, { registered: true });
  await backsUpToCloud(a);
  expect(await a.app.backups.run.backupNow()).toBe(true);
  const before = kept(a);
  await a.clock.skip(minutes(1));
  // Both tries fail before the restart, so the need for a new backup has to be kept on the disk
  // and not just in memory.
  a.relay.test.answer("/cloud/eu/v1/start", 500, {}, { times: 2 });
  expect(await a.app.accountPin.setVelmuraPin("314159")).toBeUndefined();
  await a.clock.settle();
  await a.restart();
  expect(kept(a)).toEqual(before);
  await a.clock.skip(hours(2));
  expect(kept(a)).toHaveLength(1);
  expect(kept(a)).not.toEqual(before);
  // No backup is scheduled, so the one that arrived can't have come from a plan: it was the retry
  // for the new key.
  expect(a.app.backups.schedule.nextBackupAt).toBeUndefined();
});

test("whoever wants to restore or delete while a backup is made is told to wait, and a place that goes gets none", async () => {
  const [a] = await phones(1, { registered: true });
  const cloud = await backsUpToCloud(a);
  expect(await a.app.backups.run.backupNow()).toBe(true);
  await a.clock.skip(minutes(1));
  const { places, chains, restore } = a.app.backups;
  // Nothing has changed since the last run. Without this there would be nothing to send to the
  // cloud, and no request to hold.
  await chains.forgetChainState(cloud.id);
  const folder = await backsUpToFolder(a);
  const [before] = await (await places.destinationOf(cloud)).list();
  const path = await a.app.backups.archives.exportBackupToFile();
  const release = a.relay.test.holdRequests("/cloud/eu/v1/done");
  const running = a.app.backups.run.backupNow();
  await a.clock.settle();
  // A number would be the count of messages brought back. Here the user gets a text instead, and
  // nothing is imported.
  expect(await importFile(a, path)).toBe("A backup is being made right now. Try again when it is done.");
  if (!before) throw new Error("the cloud has one");
  // Large ones take longer than the lock of a program that was killed counts.
  a.clockLead = hours(4);
  await expect(restore.deleteBackupIn(cloud, before)).rejects.toThrow("A backup is being made right now");
  a.clockLead = 0;
  // The folder was added last. The run began with a list that still has it, so it must look again
  // before it sends anything there.
  await places.removeBackupPlace(places.backupPlaces.at(-1)?.id ?? "");
  release();
  expect(await running).toBe(true);
  expect(await folder.list()).toEqual([]);
  // The same file is accepted once the run is over. It brings 0 messages, as they are all here
  // already.
  expect(await importFile(a, path)).toBe(0);
});
