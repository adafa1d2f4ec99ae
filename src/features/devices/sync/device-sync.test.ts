/*
 * Runs whole syncs between devices of one account, over a data channel or the local network, and
 * checks what each side ends up with. `sync` starts one, moves the clock on while it runs and
 * reads both outcomes as text such as "2 here, 0 there", from the view of the device in question.
 * Besides complete syncs, the cases cover deleted things that mustn't return, requests that went
 * unanswered, and syncs that break off halfway. Many repeat the sync at the end, since counts of
 * zero, or of just the missing items, show what the first one really left behind.
 */
import { readdir, rm } from "node:fs/promises";
import { expect, test } from "vitest";
import { utf8 } from "#crypto/primitives/encoding.ts";
import { hours, minutes, seconds } from "#test/clock.ts";
import { chatOf, friends, say, storedAt } from "#test/friends.ts";
import { idOf } from "#test/letters.ts";
import { linkedTo } from "#test/linked.ts";
import { armLock, digestOf, noise, receiveMedia, uploaded } from "#test/media.ts";
import { type Phone, phones } from "#test/phone.ts";
import { inOneNetwork } from "#test/servers/home-network.ts";
import { LanSyncOffer, lanConnect } from "./local-network.ts";
import { syncLine } from "./sync-line.ts";

const syncOf = ({ app }: Phone) => app.linking.sync;
/**
 * Sorted, so that the order of arrival doesn't matter.
 */
const textsAt = async (phone: Phone, other: Phone) =>
  (await storedAt(phone, other)).map(({ text }) => text).sort();

const ways = {
  /** Over a data channel, after an invite. */
  async linked(from: Phone, to: Phone) {
    await syncOf(from).startLinkedSync(to.app.devices.deviceId ?? "", "Tablet");
    // The invite has to reach the other device before it can be accepted.
    await from.clock.settle();
    return syncOf(to).acceptSyncInvite();
  },
  async lan(from: Phone, to: Phone) {
    // One side listens and gives a code, and the other starts from that code, so no invite is
    // needed.
    const code = await syncOf(from).startLanSyncListen();
    return syncOf(to).startLanSyncScan(code ?? "");
  },
};

/** Gives how a sync has ended on either side. */
async function sync(way: keyof typeof ways, from: Phone, to: Phone) {
  // Awaited only after the clock has moved, because the sync runs while that second passes.
  const going = ways[way](from, to);
  await from.clock.skip(1000);
  await going;
  await from.clock.settle();
  return outcomes(from, to);
}

function outcomes(...phones: Phone[]) {
  return phones.map((phone) => {
    const { error, newHere, newThere, stage } = syncOf(phone).deviceSync ?? {};
    // Clears the result once it is read, so the next outcome can't be mistaken for this one. An
    // error comes first, then the counts of a finished sync, and otherwise the stage that it is
    // in.
    syncOf(phone).clearSyncResult();
    return error ?? (stage === "done" ? `${newHere} here, ${newThere} there` : stage);
  });
}

test.each(["linked", "lan"] as const)("two devices give each other what they lack (%s)", async (way) => {
  const { a, b } = await friends();
  // Somebody who writes without being a contact of the user. The sync must not turn them into a
  // contact on the tablet.
  const stranger = await b.beside();
  await stranger.register();
  await stranger.app.contacts.addContact("", "", idOf(a));
  await say(stranger, a, "who are you?");
  await say(a, b, "old");
  const bytes = noise(100_000);
  const photo = await receiveMedia(b, a, { ...(await uploaded(b, bytes)), contentType: "image/jpeg" });
  await a.app.outgoing.sendMessage(chatOf(a, b), "a secret", { viewOnce: true });
  // What was said up to here is missing on the tablet; the next two texts reach it directly.
  const tablet = await a.another();
  const unwanted = await say(b, a, "unwanted");
  await say(b, a, "new");
  inOneNetwork(a, tablet);

  // What one device deletes doesn't come back from the other, whoever else has used the same wire id.
  const there = chatOf(tablet, b).messages.find(({ wireId }) => wireId === unwanted.wireId);
  if (there) await tablet.app.messages.deleteForMe(chatOf(tablet, b), there);
  await tablet.app.messages.commitPendingDelete();

  // The two are "old" and the photo, whose text is empty. The view-once secret isn't given away,
  // and "unwanted" doesn't return to the tablet that deleted it.
  expect(await sync(way, a, tablet)).toEqual(["0 here, 2 there", "2 here, 0 there"]);
  expect(await textsAt(tablet, b)).toEqual(["", "new", "old"]);
  expect(tablet.app.contacts.hasContact(idOf(stranger))).toBe(false);
  const copy = (await storedAt(tablet, b)).find(({ wireId }) => wireId === photo.wireId);
  // Reads the file with the tablet's own path and key, to show that the content came along and not
  // just the message.
  const read = await tablet.app.storage.readSealed(copy?.mediaPath ?? "", copy?.mediaKey);
  expect(digestOf(read)).toBe(digestOf(bytes));

  await a.app.conversations.clearChat(chatOf(a, b));
  // The tablet still has these messages, yet the phone that cleared the chat takes none of them
  // back.
  expect(await sync(way, tablet, a)).toEqual(["0 here, 0 there", "0 here, 0 there"]);
  expect(await storedAt(a, b)).toEqual([]);
});

test("a device that was off for over a month says that the other one has more, until they have synced", async () => {
  const { a, b } = await friends();
  const tablet = await a.another();
  await a.clock.skip(minutes(1));
  const isMissing = () => tablet.app.losses.has("missed_chats");
  // Two absences, one within a month and one beyond it. After 20 days the waiting text still
  // arrives and nothing is reported as missing; after 40 days it doesn't, and the loss is
  // reported.
  for (const days of [20, 40]) {
    await tablet.stop();
    await say(b, a, `${days}`);
    await a.clock.jump(hours(24 * days));
    await a.clock.skip(hours(1));
    await tablet.start();
    await a.clock.skip(minutes(1));
    expect(isMissing()).toBe(days === 40);
  }
  expect(await textsAt(tablet, b)).toEqual(["20"]);
  await sync("linked", tablet, a);
  expect(await textsAt(tablet, b)).toEqual(["20", "40"]);
  expect(isMissing()).toBe(false);
});

test("files that are gone on one device come back from the other one, but for those that were deleted there", async () => {
  const { a, b } = await friends();
  const tablet = await a.another();
  for (const name of ["one", "two", "deleted"])
    await receiveMedia(b, a, { ...(await uploaded(b, noise(10_000))), text: name });
  await sync("linked", a, tablet);
  const there = chatOf(tablet, b).messages.filter(({ text }) => text === "deleted");
  await tablet.app.conversations.deleteMessages(chatOf(tablet, b), there);
  // The relay had it no longer when this device came.
  await tablet.stop();
  await receiveMedia(b, a, { ...(await uploaded(b, noise(10_000))), text: "late" });
  // From here on the relay answers 404 on this path, so the tablet gets the message "late" but not
  // its file.
  a.relay.test.answer("/api/b", 404);
  await tablet.start();
  await tablet.clock.skip(minutes(1));
  const folder = tablet.app.storage.dirFor("media");
  // Removes the files behind the program's back. The messages stay, so the sync has to notice that
  // just their files are missing.
  for (const name of await readdir(folder)) await rm(`${folder}/${name}`);
  const { files } = tablet.app.media;
  for (const message of chatOf(tablet, b).messages) expect(await files.hasFile(message)).toBe(false);

  // The three are "one", "two" and "late". The phone still has "deleted" too, but the tablet
  // deleted that itself and doesn't take it.
  expect(await sync("linked", tablet, a)).toEqual(["3 here, 0 there", "0 here, 3 there"]);
  expect(await textsAt(tablet, b)).toEqual(["late", "one", "two"]);
  for (const message of chatOf(tablet, b).messages) {
    expect(files.isLocal(message), message.text).toBe(true);
    expect(await files.mediaBytes(message), message.text).toHaveLength(10_000);
  }
  expect(await sync("linked", tablet, a)).toEqual(["0 here, 0 there", "0 here, 0 there"]);
});

test("a device that was started on a full disk can sync as soon as there is room, and goes on meanwhile", async () => {
  const { a, b } = await friends();
  const tablet = await a.another();
  await say(b, a, "hello");
  await a.stop();
  // The disk is full just while the program starts, and has room again before the sync.
  a.disk.fill();
  await a.start();
  a.disk.free();
  expect(await sync("linked", a, tablet)).toEqual(["0 here, 0 there", "0 here, 0 there"]);
  expect(chatOf(a, b).messages.map(({ text }) => text)).toEqual(["hello"]);
});

test("a recording that was deleted on one device doesn't come back from the other", async () => {
  const [a] = await phones(1, { registered: true });
  const tablet = await a.another();
  const names = ["deleted.m4a", "kept.m4a"];
  for (const name of names) {
    const { key } = await a.app.storage.sealAndWrite("recordings", name, noise(1000));
    await a.app.calls.recordings.add(name, { key, ts: 1, ms: 1, video: false, noExport: false });
  }
  await sync("linked", a, tablet);
  const at = ({ app }: Phone) => app.calls.recordings.names.toSorted();
  expect(at(tablet)).toEqual(names);

  await tablet.app.calls.recordings.delete("deleted.m4a");
  // The restart shows that the deletion is remembered on disk and not just in memory.
  await tablet.restart();
  await sync("linked", a, tablet);
  // The deletion holds on the tablet alone: the phone keeps both recordings.
  expect([at(tablet), at(a)]).toEqual([["kept.m4a"], names]);
});

test("planned calls come along with a sync, as they stand and not as they were planned first", async () => {
  const { a, b, atA } = await friends();
  const { vidovArs } = a.app.calls;
  const planOf = (name: string) =>
    ({ name, agenda: "", at: a.clock.now() + hours(2), repeat: "weekly", video: false }) as const;
  for (const name of ["Chess", "Choir"]) await vidovArs.scheduleCall(planOf(name), [atA]);
  const [chess, choir] = vidovArs.callSchedules.values();
  await a.clock.skip(minutes(1));
  // One call is renamed and the other cancelled, so a copy of the first plan would differ from
  // `expected` in both entries.
  if (chess) await vidovArs.updateSchedule(chess, planOf("Late chess"));
  if (choir) await vidovArs.cancelSchedule(choir);
  await a.clock.skip(minutes(20));
  const listed = ({ app }: Phone) =>
    Array.from(app.calls.vidovArs.callSchedules.values(), ({ cancelled, name }) => [name, cancelled]).sort();
  for (const phone of [a, b]) {
    const tablet = await phone.another();
    const expected = [
      ["Choir", true],
      ["Late chess", false],
    ];
    // Of a friend's calls, the new device has heard from them.
    if (phone === a) expect(listed(tablet)).toEqual([]);
    await sync("linked", phone, tablet);
    // The cancelled call is carried over as cancelled. Left out, it would be missing from the new
    // device's list.
    expect([listed(phone), listed(tablet)]).toEqual([expected, expected]);
  }
});

test("a device without the words gets the history too", async () => {
  const { a, b } = await friends();
  await say(a, b, "hello");
  await say(b, a, "hello yourself");
  await a.clock.skip(minutes(20));
  const tablet = await linkedTo(a);
  // The linked device starts the sync and gets both texts, one from either side of the chat.
  expect(await sync("linked", tablet, a)).toEqual(["2 here, 0 there", "0 here, 2 there"]);
  expect(await textsAt(tablet, b)).toEqual(["hello", "hello yourself"]);
});

test("a device without the words says when the other one is too old to get anything from it", async () => {
  const { a, b } = await friends();
  const tablet = await linkedTo(a);
  await say(b, a, "hello");
  inOneNetwork(a, tablet);
  // The code that the listening device would show is read here as the other device would read it,
  // which allows a connection by hand.
  const offer = LanSyncOffer.parse((await syncOf(tablet).startLanSyncListen()) ?? "");
  const secret = a.app.identity?.syncKey();
  if (!offer || !secret) throw new Error("nobody listens");
  const older = await lanConnect(a.platform.net, offer, secret, a.app.clock);
  // Plays the older device frame by frame: a blob is announced with its length, its bytes follow,
  // and an end frame carries their digest. The manifest says just `{"v":1}`, and the second blob
  // is empty, so no bytes are sent for it.
  for (const [k, bytes] of [["man", utf8('{"v":1}')] as const, ["delta", new Uint8Array()] as const]) {
    await older.sendText(JSON.stringify({ t: "blob", k, len: bytes.length }));
    if (bytes.length > 0) await older.sendBytes(bytes);
    await older.sendText(JSON.stringify({ t: "end", k, sha: digestOf(bytes) }));
  }
  await older.sendText('{"t":"done","n":0}');
  await tablet.app.until(() => !syncOf(tablet).syncBusy);
  await older.close();
  const state = syncOf(tablet).deviceSync;
  // The line is a sentence with a slot, and the slot holds the number of things received: 0.
  expect(state && syncLine(state)).toEqual([expect.stringContaining("it runs an older Velmura"), 0]);
});

test("two devices that ask each other at once sync without an answer", async () => {
  const { a, b } = await friends();
  await say(a, b, "hello");
  const tablet = await a.another();
  const asking = [
    syncOf(a).startLinkedSync(tablet.app.devices.deviceId ?? "", "Tablet"),
    syncOf(tablet).startLinkedSync(a.app.devices.deviceId ?? "", "Phone"),
  ];
  // Neither side calls `acceptSyncInvite`: as both have asked, the sync starts by itself.
  await Promise.all(asking);
  await a.clock.skip(1000);
  expect(outcomes(a, tablet)).toEqual(["0 here, 1 there", "1 here, 0 there"]);
});

test("a device that was off isn't asked about a sync that is over, and takes the next one", async () => {
  const { a, b } = await friends();
  await say(a, b, "hello");
  const tablet = await a.another();
  const device = tablet.app.devices.deviceId ?? "";
  await tablet.stop();
  await syncOf(a).startLinkedSync(device, "Tablet");
  // Long enough for the phone to give up, so the invite that waits for the tablet is out of date
  // when it starts.
  await a.clock.skip(seconds(91));
  expect(outcomes(a)).toEqual([expect.stringContaining("did not answer")]);
  await tablet.start();
  await a.clock.settle();
  expect(syncOf(tablet).syncInvite).toBeUndefined();
  expect(await sync("linked", a, tablet)).toEqual(["0 here, 1 there", "1 here, 0 there"]);
});

test("a device that was killed while it asked isn't heard of again", async () => {
  const { a, b } = await friends();
  const tablet = await a.another();
  const device = tablet.app.devices.deviceId ?? "";
  await syncOf(a).startLinkedSync(device, "Tablet");
  await a.clock.settle();
  expect(syncOf(tablet).syncInvite).toBeDefined();
  // A killed program can't send a cancellation, so the tablet has to drop the invite by itself
  // once the time has passed.
  await a.kill();
  await tablet.clock.skip(seconds(91));
  expect(syncOf(tablet).syncInvite).toBeUndefined();

  await a.start();
  await tablet.stop();
  await syncOf(a).startLinkedSync(device, "Tablet");
  await a.clock.settle();
  await a.kill();
  // The second round is the harder one: the tablet is off when the invite is sent, and first sees
  // it a day later, if at all.
  await b.clock.jump(hours(24));
  await tablet.start();
  await tablet.clock.settle();
  expect(syncOf(tablet).syncInvite).toBeUndefined();
});

/** Does something once the other device has begun to receive, and gives the port on which they speak. */
function inMidSync(phone: Phone, act: () => unknown): Promise<void> {
  return new Promise((resolve) => {
    const end = phone.app.listen(() => {
      const { received = 0, stage } = syncOf(phone).deviceSync ?? {};
      // A million lies well inside the files used here, of two and three million bytes, so the
      // sync is under way but not complete.
      if (received < 1_000_000 || stage === "done") return;
      // Stops listening before it acts, because the act changes the state too and could otherwise
      // set this off again.
      end();
      act();
      resolve();
    });
  });
}

const wentAway = "the other device went away";

/**
 * The act happens on the tablet, and the last entry is what the other device then reports.
 */
const stops: [what: string, act: (tablet: Phone) => unknown, at: string][] = [
  ["Cancel", (tablet) => syncOf(tablet).cancelSync(), "Stopped."],
  ["the lock", (tablet) => tablet.app.appLock.lockNow(), "Stopped."],
  ["a cut connection", (tablet) => tablet.rtc.connection.close(), wentAway],
  [
    "a kill",
    async (tablet) => {
      // Both at once, as a killed program can't say any more that something went wrong.
      const killed = tablet.kill();
      tablet.rtc.connection.close();
      await killed;
    },
    wentAway,
  ],
];

test.each(stops)("%s ends a sync on both sides, and the next one completes it", async (_, act, error) => {
  const { a, b } = await friends();
  for (const size of [3_000_000, 2_000_000])
    await receiveMedia(b, a, { ...(await uploaded(b, noise(size))), contentType: "image/jpeg" });
  const tablet = await a.another();
  // The lock has to be set up beforehand, for the case that locks the tablet in the middle of a
  // sync.
  await armLock(tablet);
  // Listens before the sync begins, so that the moment can't be missed.
  const stopped = inMidSync(tablet, () => act(tablet));
  void ways.linked(a, tablet);
  await stopped;
  await a.clock.skip(5000);
  expect(outcomes(a)).toEqual([error]);
  // Brings the tablet back in each case, also after the kill, so that the second sync starts from
  // what is on its disk.
  await tablet.restart();
  await tablet.app.appLock.unlock();
  await tablet.clock.settle();

  // Half-received files must not stay behind on either side.
  for (const phone of [a, tablet]) expect(await readdir(phone.app.storage.dirFor("tmp"))).toEqual([]);
  // Both files count as new, so the broken sync left neither of them recorded as received.
  expect(await sync("linked", a, tablet)).toEqual(["0 here, 2 there", "2 here, 0 there"]);
  const files = (await storedAt(tablet, b)).map(({ mediaPath }) => tablet.app.storage.hasSealed(mediaPath));
  expect(await Promise.all(files)).toEqual([true, true]);
});

test("a disk that fills up in a sync is free of it at once, and the user reads why it has ended", async () => {
  const { a, b } = await friends();
  await receiveMedia(b, a, { ...(await uploaded(b, noise(3_000_000))), contentType: "image/jpeg" });
  const tablet = await a.another();
  const full = inMidSync(tablet, () => tablet.disk.fill());
  void ways.linked(a, tablet);
  await full;
  await a.clock.skip(5000);
  expect(outcomes(tablet)).toEqual(["no room on this device"]);
  // There was no restart here, so the half-received file was removed when the sync failed, which
  // frees the space.
  expect(await readdir(tablet.app.storage.dirFor("tmp"))).toEqual([]);
});

test("a device that gets the history doesn't bring the others what was taken back from them", async () => {
  const { a, b, atA } = await friends();
  await say(a, b, "hi");
  a.relay.test.drop(idOf(b));
  await a.app.messages.deleteForThem(atA, await say(a, b, "for my eyes"));
  const tablet = await a.another();
  await a.clock.skip(seconds(60));
  await sync("linked", a, tablet);
  // The phone keeps its own copy of the text that it took back from the friend, and so the tablet
  // gets it as well.
  expect(await textsAt(tablet, b)).toEqual(["for my eyes", "hi"]);
  const newer = await b.another();
  await a.clock.skip(minutes(7));
  // The friend's new device gets "hi" and not the other text, though the tablet now has both.
  expect(await textsAt(newer, a)).toEqual(["hi"]);
});
