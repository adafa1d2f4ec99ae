/*
 * Tests linking against a relay whose answers can be refused, held back or lost, with clocks that
 * are moved by hand. The usual path is that the new device makes a code with beginDeviceLink, a
 * device of the account scans it, and pollDeviceLink on the new device takes the answer and signs
 * in. A scan gives undefined when it went well, and otherwise the text of the refusal. Most tests
 * break this path at one point and check what is left on the device and how it goes on from there.
 * The last one needs no phones, as it covers only the reading of codes.
 */
import { readdir, readFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { hours, minutes, seconds } from "#test/clock.ts";
import { chatOf, friends, say, storedAt } from "#test/friends.ts";
import { linkedTo, scan } from "#test/linked.ts";
import { phones } from "#test/phone.ts";
import { codeFor, parseLinkQr, relayToFollow } from "./link-request.ts";

const textsOf = async (...at: Parameters<typeof storedAt>) => (await storedAt(...at)).map(({ text }) => text);

/**
 * Looks through the folder and its subfolders, and stops at the first file with the text. It
 * compares raw bytes, so it finds text only where that is stored in the plain.
 */
async function holds(folder: string, text: string): Promise<boolean> {
  for (const entry of await readdir(folder, { recursive: true, withFileTypes: true }))
    if (entry.isFile() && (await readFile(join(entry.parentPath, entry.name))).includes(text)) return true;
  return false;
}

test("a new device becomes part of the account without ever having the words, and knows its people", async () => {
  const { a, b, atA } = await friends();
  await a.app.contacts.renameContact(atA, "Bea");
  await say(b, a, "before");
  await a.clock.skip(minutes(20));
  const device = await linkedTo(a);
  const { devices, onboarding } = device.app;
  expect([device.app.relayAccountId, onboarding.onboarded]).toEqual([a.app.relayAccountId, true]);
  expect([devices.linkedWithoutWords, onboarding.recoveryPhrase]).toEqual([true, []]);
  expect(device.app.handles.myHandle).toBe(a.app.handles.myHandle);
  expect(chatOf(device, b).contact.nickname).toBe("Bea");

  await say(b, a, "for both");
  await a.clock.skip(seconds(1));
  await say(device, b, "from the new one");
  // The first message was sent ahead of the link, so the new device lacks it. What the new device
  // sends shows up on the old one too.
  expect(await textsOf(device, b)).toEqual(["for both", "from the new one"]);
  expect(await textsOf(a, b)).toEqual(["before", "for both", "from the new one"]);
  expect(await textsOf(b, a)).toEqual(["before", "for both", "from the new one"]);

  const words = a.app.onboarding.recoveryPhrase.join(" ");
  await device.restart();
  await device.app.until(() => device.app.connection.channelJoined);
  await say(b, a, "after a restart");
  expect(await textsOf(device, b)).toContain("after a restart");
  expect(await device.app.secureStore.mnemonic.read()).toBeUndefined();
  // The words must be neither in the device's files nor in its log, even after the restart above.
  expect([await holds(device.folder, words), device.log.join().includes(words)]).toEqual([false, false]);
});

test("a link that couldn't sign in yet finishes by itself, also after a restart", async () => {
  const [a] = await phones(1, { registered: true });
  // Each round links another device to the same account, and each has its own way on after the
  // failed sign-in.
  for (const then of ["nothing", "a restart", "a new code"]) {
    const device = await a.beside();
    const { newDevice } = device.app.linking;
    expect(await scan(a, await newDevice.beginDeviceLink())).toBeUndefined();
    // Only one request is refused, so the next attempt gets through. The error's goesOn tells that
    // the link isn't lost.
    a.relay.test.answer("/api/login/device/verify", 503, {}, { times: 1 });
    await expect(newDevice.pollDeviceLink()).rejects.toMatchObject({ goesOn: true });
    expect(device.app.onboarding.onboarded).toBe(false);
    if (then === "a new code") await scan(a, await newDevice.beginDeviceLink({ fresh: true }));
    // After the restart nobody polls: a minute on the clock has to be enough for the device to
    // sign in by itself. The other two rounds poll once more.
    if (then === "a restart") {
      await device.restart();
      await device.clock.skip(minutes(1));
    } else expect(await newDevice.pollDeviceLink()).toBe(true);
    await device.clock.settle();
    expect([device.app.onboarding.onboarded, device.app.connection.channelJoined]).toEqual([true, true]);
  }
});

test("a new code that is asked for during the sign-in leaves no account without keys", async () => {
  const [a] = await phones(1, { registered: true });
  const { app, clock } = await a.beside();
  const { newDevice } = app.linking;
  await scan(a, await newDevice.beginDeviceLink());
  // The sign-in hangs here while a new code is asked for, so both are under way at once.
  const release = a.relay.test.holdRequests("/api/login/device/verify");
  const polled = newDevice.pollDeviceLink();
  await clock.settle();
  // The refusal is turned into a value right away, so that it can be compared below and is no
  // unhandled rejection in the meantime.
  const renewed = newDevice.beginDeviceLink({ fresh: true }).catch((error: Error) => error.message);
  await clock.settle();
  release();
  // The sign-in that began first wins, and the request for a new code is refused, so the keys
  // stay.
  expect([await polled, await renewed]).toEqual([true, "this device has an account"]);
  expect(app.identity).toBeDefined();
});

test("a link whose last answer gets lost hasn't failed", async () => {
  const [a, b] = await phones(2);
  await a.register();
  const code = await b.app.linking.newDevice.beginDeviceLink();
  a.relay.test.withholdReply("POST /api/provision");
  // The scan isn't awaited yet, because the clock has to move on while it deals with the lost
  // answer.
  const scanned = scan(a, code);
  await a.clock.skip(seconds(20));
  expect(await scanned).toBeUndefined();
});

test("a link that was given up leaves no name behind for the next account", async () => {
  const [a, other] = await phones(2, { registered: true });
  for (const next of ["linked", "new"]) {
    const { app } = await a.beside();
    const { newDevice } = app.linking;
    await scan(a, await newDevice.beginDeviceLink());
    a.relay.test.answer("/api/login/device/verify", 503, {}, { times: 1 });
    await expect(newDevice.pollDeviceLink()).rejects.toThrow("could not sign in yet");
    // The handle is taken over with the keys, ahead of the sign-in, so it is here although the
    // link failed. Whatever account comes next has to replace it.
    expect(app.handles.myHandle).toBe(a.app.handles.myHandle);
    if (next === "new") await app.onboarding.quickStart();
    else {
      await scan(other, await newDevice.beginDeviceLink({ fresh: true }));
      expect(await newDevice.pollDeviceLink()).toBe(true);
      expect(app.handles.myHandle).toBe(other.app.handles.myHandle);
    }
    expect(app.handles.myHandle).not.toBe(a.app.handles.myHandle);
  }
});

test("words that are typed in place of a link that couldn't sign in stay on the device", {
  timeout: 120_000,
}, async () => {
  const [a] = await phones(1, { registered: true });
  const words = a.app.onboarding.recoveryPhrase;
  // In the first round the sign-in has failed before the words are typed. In the second it is
  // still waiting at the relay, and gets its answer only once the restore has begun.
  for (const link of ["refused", "still under way"]) {
    const device = await a.beside();
    const { linking, onboarding, recovery } = device.app;
    await scan(a, await linking.newDevice.beginDeviceLink());
    const verify = "/api/login/device/verify";
    if (link === "refused") a.relay.test.answer(verify, 503, {}, { times: 1 });
    // In the refused round nothing is held, so release does nothing and both rounds can share the
    // steps below.
    const release = link === "refused" ? () => {} : a.relay.test.holdRequests(verify);
    const polled = linking.newDevice.pollDeviceLink().catch(() => {});
    if (link === "refused") await polled;
    else await device.app.until(() => device.app.devices.linkedWithoutWords);
    linking.newDevice.cancelDeviceLink();
    const restored = recovery.restoreFromPhrase(words.join(" "), { mayBeNew: async () => false });
    release();
    expect(await restored).toBeUndefined();
    await polled;
    onboarding.completeOnboarding();
    // Two starts, each an hour later, show that nothing left over from the link removes the words
    // afterwards.
    for (let starts = 0; starts < 2; starts++) {
      await device.clock.skip(hours(1));
      await device.restart();
    }
    const { backups, devices } = device.app;
    expect([device.app.onboarding.recoveryPhrase, devices.linkedWithoutWords]).toEqual([words, false]);
    expect(backups.offer.restoreOfferDue).toBe(true);
  }
});

test("words that were never used here make way for the linked account", async () => {
  const [a, b] = await phones(2);
  await a.register();
  // With registration refused, generateIdentity leaves words on the device for which there is no
  // account. Linking has to clear them, or the next start would take them for the device's own.
  b.relay.test.answer("/api/register", 503, {});
  await b.app.onboarding.generateIdentity();
  await scan(a, await b.app.linking.newDevice.beginDeviceLink());
  expect(await b.app.linking.newDevice.pollDeviceLink()).toBe(true);
  await b.restart();
  await b.clock.skip(seconds(5));
  expect([b.app.relayAccountId, b.app.devices.linkedWithoutWords]).toEqual([a.app.relayAccountId, true]);
  // The history made for the unused words must be gone: the store opens for the linked account,
  // and no damaged history is reported.
  expect([b.app.storeBoot.isOpen, b.app.losses.has("damaged_history")]).toEqual([true, false]);
  await expect(b.app.linking.newDevice.beginDeviceLink()).rejects.toThrow();
});

test("a code is the same until a new one is asked for, and an answer to another one is refused", async () => {
  const [a, b] = await phones(2);
  await a.register();
  const { newDevice } = b.app.linking;
  const first = await newDevice.beginDeviceLink();
  // Neither giving up nor a restart changes the code. Only asking with fresh does, and that gives
  // it another rid.
  newDevice.cancelDeviceLink();
  expect(await newDevice.pollDeviceLink()).toBe(false);
  await b.restart();
  expect(await b.app.linking.newDevice.beginDeviceLink()).toBe(first);
  const code = await b.app.linking.newDevice.beginDeviceLink({ fresh: true });
  const other = JSON.parse(first);
  expect(JSON.parse(code).rid).not.toBe(other.rid);

  // Somebody has put their own key into the code, and their own device's keys behind it.
  const swapped = JSON.stringify({ ...JSON.parse(code), ofp: "0".repeat(64) });
  expect(await scan(a, swapped)).toBe(
    "The new device's keys did not match its code. Show a new code on it and scan that one.",
  );
  // The refused scan has added no device to the account.
  expect(a.app.devices.ownDevices).toHaveLength(1);
  // This code has the rid of the current one but the pk of the first, so the answer reaches the
  // new device and is turned down there.
  await scan(a, JSON.stringify({ ...JSON.parse(code), pk: other.pk }));
  await expect(b.app.linking.newDevice.pollDeviceLink()).rejects.toThrow("This link code didn't match");
  // The answer from before still occupies this rid, so even the unchanged code can't be used
  // again.
  expect(await scan(a, code)).toContain("This code already has a link waiting.");
});

test("the words go only to a device for which the user has agreed to that", async () => {
  const [a, b] = await phones(2);
  await a.register();
  // Without this feature the relay admits no device that lacks the words, so the link can work
  // only by sending them.
  a.relay.test.without("link_v3");
  await a.app.handles.takeHandle("ann");
  const request = parseLinkQr(await b.app.linking.newDevice.beginDeviceLink());
  if (!request) throw new Error("no request");
  const { holder } = a.app.linking;
  expect(await holder.provisionScannedDevice(request, { wordsMayGo: false })).toBe(
    "Linking without your 12 words is switched off right now. Try again later.",
  );
  // The refusal came before anything was sent, so the new device finds no answer. The same request
  // still works once the user has agreed.
  expect(await b.app.linking.newDevice.pollDeviceLink()).toBe(false);
  expect(await holder.provisionScannedDevice(request, { wordsMayGo: true })).toBeUndefined();
  expect(await b.app.linking.newDevice.pollDeviceLink()).toBe(true);
  expect(b.app.onboarding.recoveryPhrase).toEqual(a.app.onboarding.recoveryPhrase);
  expect(b.app.handles.myHandle).toBe("ann");
});

test("a scanned code is read by its form, and names no foreign relay", () => {
  const t = "velmura-link";
  const rid = "r";
  const ofp = "f".repeat(64);
  const read = (code: object) => parseLinkQr(JSON.stringify(code));
  // The key's field decides the version, not v: with pk it is 2 in spite of the 9, with pk3 it is
  // 3, and with k it is 1.
  expect(read({ t, rid, pk: "k", v: 9, ofp })).toMatchObject({ version: 2, key: "k", ofp, wordless: false });
  // An ofp of the wrong form is dropped and the code still counts. With pk3 it is required, as the
  // first bad code below shows.
  expect(read({ t, rid, pk: "k", ofp: "short" })?.ofp).toBeUndefined();
  expect(read({ t, rid, pk3: "k", ofp })).toMatchObject({ version: 3, wordless: true });
  expect(read({ t, rid, k: "k" })).toMatchObject({ version: 1 });
  for (const bad of [
    { t, rid, pk3: "k" },
    { t: "other", rid, pk: "k" },
    { t, pk: "k" },
    { t, rid },
  ])
    expect(read(bad)).toBeUndefined();
  // Text that isn't JSON gives undefined instead of an error, and the digits keep their leading
  // zeros.
  expect([parseLinkQr("velmura-link"), codeFor("abc", "def")]).toEqual([undefined, "004001"]);

  const build = { relay: "https://relay.example", hosts: { cell: "relay.{}.example" } };
  const follow = (r: string, own: string) =>
    relayToFollow(read({ t, rid, pk: "k", r }) as never, own, build as never);
  const usual = "https://relay.example";
  const cell = "https://relay.cell7.example";
  // The build's own relay loses its trailing slash. The second address fits the pattern
  // "relay.{}.example" with cell7 in the gap, and the third doesn't fit it, so it gives undefined.
  const followed = [`${usual}/`, cell, "https://cell7.evil.example"].map((r) => follow(r, usual));
  expect(followed).toEqual([usual, cell, undefined]);
  // From a cell the way back to the usual relay is open, but a device on a relay outside the
  // build's addresses follows nothing.
  expect([follow(usual, cell), follow(usual, "https://family.example")]).toEqual([usual, undefined]);
  expect(read({ t, rid, pk: "k", r: "http://relay.example" })?.relay).toBeUndefined();
});
