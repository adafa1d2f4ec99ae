/*
 * Runs whole moves between test phones and checks how each side ends, which messages arrive and
 * whether sealed copies stay on disk. The usual path is to begin on one device, wait until the
 * invite shows on the other, answer it there, and wait for both engines to be over. That wait for
 * the invite matters, since accepting without one does nothing. Later tests interrupt this path at
 * chosen phases, by cancelling, locking, cutting the connection, killing the app or removing the
 * device.
 */
import { readdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { toBase64 } from "#crypto/primitives/encoding.ts";
import { randomBytes } from "#crypto/primitives/primitives.ts";
import { officialContactId } from "#features/people/contacts/official-account.ts";
import { hours, minutes, seconds } from "#test/clock.ts";
import { chatOf, friends, say, storedAt } from "#test/friends.ts";
import { linkedTo } from "#test/linked.ts";
import { noise } from "#test/media.ts";
import { putUnderRules } from "#test/orgs.ts";
import type { Phone } from "#test/phone.ts";
import { sendPicture } from "#test/send-media.ts";
import type { TransferPhase } from "./transfer-engine.ts";
import { transferLine } from "./transfer-texts.ts";

const transferOf = ({ app }: Phone) => app.linking.transfer;
const idOf = ({ app }: Phone) => app.devices.deviceId ?? "";

/** A device with a history, and one that was linked without the words. */
async function oldAndNew() {
  // "long ago" is sent before the second device is linked, so finding it there later shows that a
  // move brought it.
  const { a, b } = await friends();
  await say(b, a, "long ago");
  await a.clock.skip(minutes(20));
  const device = await linkedTo(a);
  await a.app.devices.refreshDevices();
  return { old: a, friend: b, device };
}

/**
 * The sender's sealed archive lies in this directory while it is offered, so an empty list shows
 * that it was disposed of.
 */
async function scratchOf({ app }: Phone): Promise<string[]> {
  return readdir(join(app.storage.dirFor("tmp")));
}

/**
 * A missing engine doesn't count as over, but one left from an earlier move does, so call this
 * after the new move has begun on each phone given. Settling the clock afterwards leaves room for
 * what follows the end, such as deleting the archive.
 */
async function ends(...phones: Phone[]): Promise<void> {
  for (const { app, clock } of phones) {
    await app.until(() => app.linking.transfer.engine?.isOver === true);
    await clock.settle();
  }
}

test("everything moves to a device without the words, whichever of the two begins", {
  timeout: 90_000,
}, async () => {
  const { old, friend, device } = await oldAndNew();
  await transferOf(device).startHistoryReceive(idOf(old));
  await old.app.until(() => transferOf(old).invite !== undefined);
  // A request to be sent everything carries no size: `#takeInvite` sets 0 for a "pull", as the
  // archive isn't made yet. Accepting it makes the old device prepare one and offer it under the
  // asker's own sid, which the asker then takes without a second question.
  expect(transferOf(old).invite).toMatchObject({ kind: "pull", device: idOf(device), bytes: 0 });
  await transferOf(old).acceptTransferInvite();
  await ends(old, device);
  expect([transferOf(old).engine?.error, transferOf(device).engine]).toMatchObject([
    undefined,
    { phase: "done", imported: 1 },
  ]);
  expect((await storedAt(device, friend)).map(({ text }) => text)).toEqual(["long ago"]);
  // One message with the official contact, together with `imported: 1` above, shows that the move
  // added "long ago" and didn't double what was there.
  const greetings = await device.app.messageStore.loadAllMessages(officialContactId);
  expect(greetings).toHaveLength(1);

  await say(friend, device, "since then");
  // Now the device without the words begins, in the other direction. The old device imports 0
  // because it already has "since then" as well.
  await transferOf(device).startHistorySend(idOf(old));
  await old.app.until(() => transferOf(old).invite !== undefined);
  await transferOf(old).acceptTransferInvite();
  await ends(old, device);
  expect([transferOf(old).engine, transferOf(device).engine]).toMatchObject([
    { phase: "done", imported: 0 },
    { phase: "done" },
  ]);
  expect([await scratchOf(old), await scratchOf(device)]).toEqual([[], []]);
});

// Covers `#join`: a "pull" accepted while this device is already preparing or waiting to send to
// the same peer doesn't start a second archive. When waiting, the offer is repeated at once under
// the asker's sid; when preparing, it goes out once the archive is ready.
test.each(["preparing", "waiting"])(
  "Accept on a device that is %s to give everything joins that move",
  async (phase) => {
    const { old, friend, device } = await oldAndNew();
    if (phase === "waiting") {
      await transferOf(old).startHistorySend(idOf(device));
      await device.app.until(() => transferOf(device).invite !== undefined);
    }
    await transferOf(device).startHistoryReceive(idOf(old));
    await old.app.until(() => transferOf(old).invite !== undefined);
    // Not awaited on purpose: the method runs up to its first `await` at once, so the phase is
    // already "preparing" on the next line and the accept falls into that phase.
    if (phase === "preparing") void transferOf(old).startHistorySend(idOf(device));
    expect(transferOf(old).engine?.phase).toBe(phase);
    await transferOf(old).acceptTransferInvite();
    await ends(old, device);
    expect(transferOf(device).engine).toMatchObject({ error: undefined, phase: "done", imported: 1 });
    expect((await storedAt(device, friend)).map(({ text }) => text)).toEqual(["long ago"]);
    // The old device's first offer may still stand as a question on the new one. It is withdrawn
    // when the repeated offer is taken.
    expect([old, device].map((phone) => transferOf(phone).invite)).toEqual([undefined, undefined]);
  },
);

// Both devices offer to send, so each has a running engine and a question. Accepting makes
// `#accept` cancel this device's own offer, archive included, before it begins to receive; the old
// device stays the sender.
test("Accept takes the other device's offer, also while this one offers to send as well", async () => {
  const { old, friend, device } = await oldAndNew();
  await transferOf(old).startHistorySend(idOf(device));
  await transferOf(device).startHistorySend(idOf(old));
  for (const phone of [old, device]) await phone.app.until(() => transferOf(phone).invite !== undefined);
  await transferOf(device).acceptTransferInvite();
  await ends(old, device);
  expect([old, device].map((phone) => transferOf(phone).engine)).toMatchObject([
    { phase: "done", isSender: true },
    { phase: "done", isSender: false },
  ]);
  expect((await storedAt(device, friend)).map(({ text }) => text)).toEqual(["long ago"]);
  expect([old, device].map((phone) => transferOf(phone).invite)).toEqual([undefined, undefined]);
  expect([await scratchOf(old), await scratchOf(device)]).toEqual([[], []]);
});

test("everything moves between two devices with the words in a work account too, where only one has the organisation's key", {
  timeout: 90_000,
}, async () => {
  const { a, b } = await friends();
  await say(b, a, "long ago");
  await a.app.orgs.keepArchiveKey(toBase64(randomBytes(32)));
  await putUnderRules(a, { backup: "none" });
  const second = await a.another();
  await second.clock.skip(seconds(20));
  // Confirms the setup: backups are forbidden and the second device lacks the organisation's key.
  // A move needs neither, since `#keyFor` seals with the key of the words or the one that all
  // devices share.
  expect([second.app.orgs.backupMode, second.app.orgs.archiveKey]).toEqual(["none", undefined]);
  // The directions run one after the other. Each has to be over before the next begins, because
  // `startHistorySend` returns at once while a move is running.
  for (const [from, to] of [
    [a, second],
    [second, a],
  ] as const) {
    await transferOf(from).startHistorySend(idOf(to));
    await to.app.until(() => transferOf(to).invite !== undefined);
    await transferOf(to).acceptTransferInvite();
    await ends(from, to);
    expect([from, to].map((phone) => transferOf(phone).engine?.error)).toEqual([undefined, undefined]);
  }
  expect((await storedAt(second, b)).map(({ text }) => text)).toEqual(["long ago"]);
});

test("a move whose import fails is done on neither device", async () => {
  const { old, device } = await oldAndNew();
  await transferOf(old).startHistorySend(idOf(device));
  await device.app.until(() => transferOf(device).invite !== undefined);
  const [archive = ""] = await scratchOf(old);
  // Replaced after the offer and before the accept: the archive has been made and measured by
  // then, but not sent. The bytes can still travel, and the failure comes at the import.
  await writeFile(join(old.app.storage.dirFor("tmp"), archive), "no archive any more");
  await transferOf(device).acceptTransferInvite();
  await ends(old, device);
  // The sender hears how the import went, so it ends with an error too and doesn't report a
  // finished move.
  expect([transferOf(old).engine?.error, transferOf(device).engine?.error]).toEqual([
    "receiver: import",
    "import failed",
  ]);
  expect([await scratchOf(old), await scratchOf(device)]).toEqual([[], []]);
});

test("a device that can't read a file any more doesn't say that the new one has everything", async () => {
  const { old, friend, device } = await oldAndNew();
  await sendPicture(old, friend);
  // The damage has to come before the move starts, since `lacksSome` is set from what the export
  // couldn't include. The move itself still ends as "done"; the loss shows in the text.
  old.disk.damage();
  await transferOf(old).startHistorySend(idOf(device));
  await device.app.until(() => transferOf(device).invite !== undefined);
  await transferOf(device).acceptTransferInvite();
  await ends(old, device);
  const { engine } = transferOf(old);
  expect(engine?.phase).toBe("done");
  expect(engine && transferLine(engine)).toContain("your new device lacks them");
});

test("whoever declines, stops or is cut off is told of, and leaves no copy behind", async () => {
  const { old, device } = await oldAndNew();
  const offer = async () => {
    await transferOf(old).startHistorySend(idOf(device));
    await device.app.until(() => transferOf(device).invite !== undefined);
  };
  const errors = () => [old, device].map((phone) => transferOf(phone).engine?.error);
  await offer();
  // The device never accepted, so it has no engine to wait for, and only the old one is awaited.
  transferOf(device).rejectTransferInvite();
  await ends(old);
  expect(errors()[0]).toBe("your other device declined");

  await offer();
  await transferOf(old).cancelTransfer();
  // The cancel carries the sid of the open invite, which is how the question disappears from the
  // other device.
  await device.app.until(() => transferOf(device).invite === undefined);

  // Cancels while the archive is still being made. `startHistorySend` notices after the export
  // that its engine is over and disposes of the file, so the test awaits it before going on.
  const preparing = transferOf(old).startHistorySend(idOf(device));
  await transferOf(old).cancelTransfer();
  await preparing;
  expect(transferOf(old).engine?.phase).toBe("failed");

  await transferOf(device).startHistoryReceive(idOf(old));
  await old.app.until(() => transferOf(old).invite !== undefined);
  transferOf(old).rejectTransferInvite();
  await ends(device);
  // Being asked doesn't begin an engine, so the old device still shows "cancelled" from its
  // previous move.
  expect(errors()).toEqual(["cancelled", "your other device declined"]);

  await offer();
  // Locking the sender withdraws the offer: the question goes from the other device, and the
  // archive from this one.
  await old.app.appLock.close();
  await device.app.until(() => transferOf(device).invite === undefined);
  expect(await scratchOf(old)).toEqual([]);
  await old.app.appLock.unlock();
  await old.clock.skip(seconds(5));

  await offer();
  // Locking with a question open answers it with a reject, so the sender reads the same text as
  // after a refusal by hand.
  await device.app.appLock.close();
  await ends(old);
  expect(errors()[0]).toBe("your other device declined");
  await device.app.appLock.unlock();
  await old.clock.skip(seconds(5));

  await offer();
  // Accepting works, but the two can't reach each other. After 50 seconds on the old device's
  // clock both engines have to be over, with their files gone.
  device.rtc.hasPath = false;
  await transferOf(device).acceptTransferInvite();
  await old.clock.skip(seconds(50));
  await ends(old, device);
  expect([await scratchOf(old), await scratchOf(device)]).toEqual([[], []]);
});

test("whoever still runs says why a move has ended in its middle, and the next one completes it", {
  timeout: 90_000,
}, async () => {
  const { old, friend, device } = await oldAndNew();
  // 4,000,000 bytes give the move a middle in which it can be stopped.
  await old.app.media.sending.sendFile(chatOf(old, friend), noise(4_000_000), "image/x-raw", "ship.raw");
  const begin = async () => {
    await transferOf(old).startHistorySend(idOf(device));
    await device.app.until(() => transferOf(device).invite !== undefined);
    await transferOf(device).acceptTransferInvite();
  };
  // Watches the receiver's phase; the sender may be in another one at that moment.
  const reaches = (phase: TransferPhase) =>
    device.app.until(() => transferOf(device).engine?.phase === phase);
  const results = () => [old, device].map((phone) => transferOf(phone).engine?.error);

  await begin();
  await reaches("transferring");
  await transferOf(old).cancelTransfer();
  await ends(old, device);
  // The side that cancels and the side that is told of it get different texts, here and in the
  // mirrored case below.
  expect(results()).toEqual(["cancelled", "the other device cancelled"]);

  await begin();
  await reaches("importing");
  await transferOf(device).cancelTransfer();
  await ends(old, device);
  expect(results()).toEqual(["the other device cancelled", "cancelled"]);

  // All of it has arrived already.
  await begin();
  await reaches("importing");
  for (const { rtc } of [old, device]) rtc.connection.become("failed");
  await ends(old, device);
  // The receiver needs nothing more from the connection and completes its import. The sender
  // hasn't heard the outcome, so it can't call the move done.
  expect(results()).toEqual(["connection lost", undefined]);

  await begin();
  await reaches("transferring");
  // The receiver vanishes in mid-transfer without a cancel, so the sender has to learn of it from
  // the closed channel.
  device.rtc.connection.close();
  await device.kill();
  await old.clock.skip(seconds(5));
  expect(transferOf(old).engine?.error).toBe("channel closed");
  await device.start();
  // A kill can cut short the clean-up that normally follows a receive. The check therefore comes
  // after a restart and an hour on the clock.
  await device.clock.skip(hours(1));
  expect([await scratchOf(old), await scratchOf(device)]).toEqual([[], []]);

  await begin();
  await ends(old, device);
  // Nothing is left to import, because the attempt that lost its connection had finished its
  // import. The 2 stored messages are "long ago" and the file.
  expect(transferOf(device).engine).toMatchObject({ phase: "done", imported: 0 });
  expect(await storedAt(device, friend)).toHaveLength(2);
});

test("a third device neither begins a move nor ends one", async () => {
  const { old, device } = await oldAndNew();
  const third = await linkedTo(old);
  await third.app.devices.refreshDevices();
  await transferOf(old).startHistorySend(idOf(device));
  await device.app.until(() => transferOf(device).invite !== undefined);
  const sid = transferOf(device).invite?.sid;
  // These signals carry the right sid but come from a device that isn't the peer. `handleTransfer`
  // requires both, so the offer stays in "waiting".
  for (const body of [{ op: "accept" }, { op: "cancel" }, { op: "reject" }])
    await third.app.linking.signals.sendXf(idOf(old), body, { late: 0, sid });
  await old.clock.settle();
  expect(transferOf(old).engine?.phase).toBe("waiting");

  // The device has now asked the old one, and an offer from that one would be taken unasked. The
  // third device's offer becomes a question for the user instead, and the running request keeps
  // waiting.
  await transferOf(device).startHistoryReceive(idOf(old));
  await third.app.linking.signals.sendXf(
    idOf(device),
    { op: "invite", bytes: 1 },
    { late: 0, sid: "../other" },
  );
  await device.clock.settle();
  expect([transferOf(device).engine?.phase, transferOf(device).invite?.device]).toEqual([
    "waiting",
    idOf(third),
  ]);
});

test("a device that is removed while everything is being moved to it doesn't get it", async () => {
  const { old, friend, device } = await oldAndNew();
  // Holding the file data keeps the move in "transferring" until the device has been removed.
  // Released afterwards, the data mustn't complete the move.
  old.rtc.holdsFiles = true;
  await transferOf(old).startHistorySend(idOf(device));
  await device.app.until(() => transferOf(device).invite !== undefined);
  await transferOf(device).acceptTransferInvite();
  await device.app.until(() => transferOf(device).engine?.phase === "transferring");
  expect(await old.app.devices.revokeDevice(idOf(device))).toBeUndefined();
  old.rtc.holdsFiles = false;
  await old.clock.skip(seconds(5));
  await ends(old, device);
  expect([old, device].map((phone) => transferOf(phone).engine?.phase)).toEqual(["failed", "failed"]);
  // The sender ends the move itself once it sees the peer leave the account, and gives that as the
  // reason.
  expect(transferOf(old).engine?.error).toBe("your other device was removed from your account");
  expect(await scratchOf(old)).toEqual([]);
  expect((await storedAt(device, friend)).map(({ text }) => text)).not.toContain("long ago");
});
