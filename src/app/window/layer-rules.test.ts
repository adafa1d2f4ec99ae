/*
 * Puts an app into states that each call for a layer over the window, and compares the names that
 * layersOf gives, order included. The first test piles up flags and then locks the app or turns on
 * the quiet session to see which layers remain. The others check what a call and an unfinished
 * send hold back.
 */
import { expect, test } from "vitest";
import type { MediaBatchItem } from "#features/media/sending/albums.ts";
import { ring } from "#test/calls/calls.ts";
import { minutes } from "#test/clock.ts";
import { friends } from "#test/friends.ts";
import { armLock } from "#test/media.ts";
import { phones } from "#test/phone.ts";
import { png } from "#test/pictures.ts";
import { batchPicture } from "#test/send-media.ts";
import { layersOf } from "./layer-rules.ts";

test("what covers the window tells nothing of the account over its lock, nor to whoever looks at the quiet session", async () => {
  const [{ app }] = await phones(1, { registered: true });
  const { accountPin, accounts, appLock, devices, connection, onboarding, quiet } = app;
  const above = () => layersOf(app).filter((name) => name !== "main" && name !== "launch");
  expect(layersOf(app)).toEqual(["main", "tour", "launch"]);

  // Set while the tour is still unseen, so the tour has to hold the PIN setup back until it is
  // done.
  accountPin.pinSetupDue = true;
  expect(above()).toEqual(["tour"]);
  onboarding.tourSeen = true;
  expect(above()).toEqual(["pinSetUp"]);
  accountPin.deferPinSetup();
  expect(above()).toEqual([]);
  Object.assign(accountPin, { pinMustChange: true, pinResetWaitUntil: 1 });
  connection.signInNeeded = true;
  expect(above()).toEqual(["securityAlert", "pinResetWait"]);
  Object.assign(connection, { signInNeeded: false, upgradeRequired: true });
  Object.assign(onboarding, { regionUnavailable: true, desktopSignupClosed: true });
  await app.securityAlerts.raise([{ id: 1, kind: "pin_changed", at: 1, detail: {} }]);
  accounts.betaFullCap = 100;
  devices.noteBlocked();
  app.discovery.verify.noteRefused();
  // These four stay in each of the three checks that follow, since they tell nothing of the
  // account.
  const ofRelay = ["signUpFull", "desktopSignUpClosed", "regionClosed", "update"];
  expect(above()).toEqual([...ofRelay, "securityAlert", "held", "numberCheck", "pinResetWait"]);

  Object.assign(appLock, { appLockEnabled: true, locked: true });
  // The lock drops the security alert, the number check and the PIN wait, though their causes
  // still stand. The quiet session below drops "held" as well.
  expect(above()).toEqual(["lock", ...ofRelay, "held"]);
  appLock.locked = false;
  Object.assign(quiet, { decoyActive: true });
  expect(above()).toEqual(ofRelay);
});

test("a call can be answered before the tour goes on", async () => {
  const { a, b } = await friends();
  await ring(a, b);
  expect(layersOf(b.app)).toEqual(["main", "call", "launch"]);
  b.app.calls.engine.reject();
  // Gives the rejected call time to go away, after which the tour takes its place again.
  await b.clock.skip(minutes(1));
  expect(layersOf(b.app)).toEqual(["main", "tour", "launch"]);
});

test("a newer build waits for photos that were sent and aren't on the disk yet, also behind the lock", async () => {
  const { a, atA } = await friends();
  const { accountPin, appLock, connection, media, onboarding, storeBoot } = a.app;
  const shown = () => layersOf(a.app).filter((name) => name !== "launch");
  await onboarding.markTourSeen();
  accountPin.deferPinSetup();
  let arrive = () => {};
  // Two of the three photos can't be read until arrive is called, which keeps the send unfinished.
  const slowly = new Promise<void>((read) => {
    arrive = read;
  });
  const bytes = png(40, 30);
  const photo = batchPicture(bytes);
  const slow = { ...photo, readBytes: () => slowly.then(() => bytes) } as MediaBatchItem;
  const sending = media.albums.sendMediaBatch(atA, [photo, slow, slow], "");
  connection.upgradeRequired = true;
  // The update is already required here, but the unread photos keep it from showing.
  expect(shown()).toEqual(["main"]);
  await armLock(a);
  await appLock.lockNow();
  arrive();
  await a.clock.skip(minutes(1));
  // In the first test the update shows along with the lock. Its absence here means that the photos
  // still hold it back, even with their bytes read.
  expect(shown()).toEqual(["lock"]);
  await appLock.unlock();
  await sending;
  expect(storeBoot.isOpen).toBe(true);
  // This relay lets the device in again after the unlock.
  connection.upgradeRequired = true;
  // With the send finished, the same flag now brings up the update.
  expect(shown()).toEqual(["main", "update"]);
});
