/*
 * Checks which security notices need a person, how refusals are worded, and how PIN and "Not me"
 * hold up when answers come late or get lost. The first tables call plain functions. The later
 * tests run phones against a test relay, whose replies can be withheld or replaced, and move the
 * clock to get past waiting times. There the relay may have acted although the phone heard
 * nothing.
 */
import { expect, test, vi } from "vitest";
import {
  RelayDeviceTooNew,
  RelayPinLocked,
  RelayPinResetNotDue,
  RelayPinWrong,
} from "#net/api/pin-errors.ts";
import { RelayException } from "#net/api/relay-errors.ts";
import { hours, minutes, seconds } from "#test/clock.ts";
import { friends, say } from "#test/friends.ts";
import { linkedTo } from "#test/linked.ts";
import { phones } from "#test/phone.ts";
import { needsPerson } from "../alerts/security-notices.ts";
import { accountControlSentence } from "./account-control-sentence.ts";

// What this device did itself needs nobody, and the same kind from another device does. A wrong
// PIN without a device id counts as foreign. For a reported loss it is the source and the lane
// that decide.
test.each([
  ["device_added", { device_id: "other" }, true],
  ["device_added", { device_id: "mine" }, false],
  ["device_requested", { device_id: "mine" }, false],
  ["rotation_requested", { device: "mine" }, false],
  ["rotation_requested", { device: "other" }, true],
  ["lost_reported", { from: "device", lane: "fast" }, false],
  ["lost_reported", { from: "device", lane: "slow" }, true],
  ["lost_reported", { from: "code", lane: "fast" }, true],
  ["pin_wrong", {}, true],
  ["pin_wrong", { device_id: "other" }, true],
  ["pin_wrong", { device_id: "mine" }, false],
  ["rotation_voided", { why: "vetoed" }, false],
  ["rotation_voided", { why: "pin" }, true],
  ["pin_set", {}, false],
])("%s with %o needs somebody: %s", (kind, detail, needed) => {
  const here = { deviceId: "mine", changedAt: 0, now: 0 };
  expect(needsPerson({ id: 1, kind, at: undefined, detail }, here)).toBe(needed);
});

// The limit is five minutes: 299,999 ms after the choice the notice is still taken for the user's
// own, at 300,000 it is news. A time before the choice, as after a clock was set back, is no news
// either.
test.each([
  [299_999, false],
  [300_000, true],
  [-1, false],
])("a new PIN is no news %i ms after it was chosen here, or is: %s", (now, needed) => {
  const notice = { id: 1, kind: "pin_changed", at: undefined, detail: {} };
  expect(needsPerson(notice, { deviceId: "mine", changedAt: 0, now })).toBe(needed);
});

/**
 * Months count from 0, so this is 5 March at 12:07, built from local time.
 */
const noon = new Date(2026, 2, 5, 12, 7).getTime();

test.each([
  [new RelayPinWrong(2), "That Velmura PIN is not right. 2 tries left before it locks."],
  [new RelayPinWrong(1), "That Velmura PIN is not right. 1 try left before it locks."],
  [new RelayPinWrong(0), "That Velmura PIN is not right."],
  [new RelayDeviceTooNew(3601), / Use another of your devices, or try here in 2 hours\.$/],
  [new RelayDeviceTooNew(3600), / Use another of your devices, or try here in an hour\.$/],
  [new RelayPinLocked(noon), / Try again at 12:07 on 5\/3\/2026\. /],
  [new RelayPinResetNotDue(undefined), "Your PIN reset is under way. You can choose a new PIN later."],
])("%s is told as %s", (error, sentence) => {
  expect(accountControlSentence(error)).toMatch(sentence);
  // A refusal without a general sentence must give undefined, since whyNotDone then turns to the
  // caller's own wording.
  expect(accountControlSentence(new RelayException("me failed (500)"))).toBeUndefined();
});

test("a PIN isn't asked for again when the relay's answer is older than it", async () => {
  const [a] = await phones(1, { registered: true });
  const { accountPin, relay } = a.app;
  const older = await relay.securityNotices();
  // The answer was fetched before the PIN existed and is handed over after it was set, as if the
  // two had crossed on the way. The stale "no PIN" must not win, or the user would be asked to
  // choose one again.
  vi.spyOn(relay, "securityNotices").mockImplementationOnce(async () => {
    await accountPin.setVelmuraPin("314159");
    return older;
  });
  await accountPin.refreshAccountControl("resume");
  expect([older.pinSet, accountPin.accountPinSet, accountPin.pinSetupDue]).toEqual([false, true, false]);
});

test("somebody who joins with the words and the PIN is noticed, and turned away for good", async () => {
  const [a] = await phones(1, { registered: true });
  const { accountPin, devices, securityAlerts } = a.app;
  await accountPin.setVelmuraPin("314159");
  const thief = await a.beside();
  thief.app.accountPin.pinAsker = async () => ({ pin: "314159" });
  await thief.app.recovery.restoreFromPhrase(a.app.onboarding.recoveryPhrase.join(" "));
  await a.clock.settle();
  const { deviceId = "" } = thief.app.devices;
  expect(securityAlerts.securityAlert).toMatchObject({
    kind: "device_added",
    detail: { device_id: deviceId },
  });

  expect(await accountPin.notMe(deviceId, "314159", "111111")).toContain("too easy");
  // The wrong current PIN costs a try and blocks nobody. The refusal before it was about the new
  // PIN being too easy, and it took no try, since 4 are left after this one.
  expect(await accountPin.notMe(deviceId, "271828", "161803")).toContain("4 tries left");
  expect(a.relay.blocks.of(a.app.relayAccountId ?? "", deviceId)).toBeUndefined();
  const previewKey = a.app.sealing.myNpkB64;
  // The relay does it, and its answer is lost.
  a.relay.test.withholdReply("/api/security/not-me");
  // Not awaited yet: the reply never comes, so the clock has to move on before the call can end.
  // Undefined then means success, although the answer was lost.
  const blocking = accountPin.notMe(deviceId, "314159", "161803");
  await a.clock.skip(seconds(30));
  expect(await blocking).toBeUndefined();
  await a.clock.settle();
  expect(securityAlerts.securityAlert).toBeUndefined();
  expect(a.app.connection.channelJoined).toBe(true);
  // The blocked device held the account's former preview key, so blocking must bring a new one.
  expect(a.app.sealing.myNpkB64).not.toBe(previewKey);
  await a.clock.skip(60_000);
  expect(thief.program.lostRun.lostPhase).toBe("erased");
  expect(devices.siblingDevices()).toEqual([]);
  // The new PIN given to notMe also becomes the one that opens the app here.
  expect(await a.app.appLock.verifyAppPin("161803")).toBe(true);
});

// This device was linked and holds no words, so after a lost reply it finds out by the new PIN
// whether the block went through.
test("a device without the words tells by the new PIN whether its 'Not me' has worked", async () => {
  const [a] = await phones(1, { registered: true });
  await a.app.accountPin.setVelmuraPin("314159");
  const b = await linkedTo(a);
  const { accountPin, appLock, connection } = b.app;
  await accountPin.refreshAccountControl("resume");
  expect(await accountPin.confirmVelmuraPin("314159")).toBeUndefined();
  // A device that joined less than 72 hours ago is refused this, so the clock goes 73 hours ahead.
  await a.clock.jump(hours(73));
  const tryIt = async () => {
    const blocking = accountPin.notMe(a.app.devices.deviceId ?? "", "314159", "161803");
    await b.clock.skip(seconds(60));
    return blocking;
  };
  b.relay.test.withholdReply("/api/security/not-me");
  b.relay.test.answer("/api/me", 503, {}, { times: 1 });
  // The reply is lost and the next question to the relay fails too, so the device can't tell what
  // happened and says so. The same call again, still with the old PIN, must then find the work
  // done and end without an error.
  expect(await tryIt()).toContain("could not be reached");
  expect(await tryIt()).toBeUndefined();
  expect([connection.channelJoined, await appLock.verifyAppPin("161803")]).toEqual([true, true]);
});

// The first phone is off when the new computer joins, so it is the laptop that can tell of the
// earlier chats. The laptop has confirmed the PIN before that.
test("a laptop on which the PIN was just typed tells the user's new computer that there are chats from before", async () => {
  const { a: broken, b: friend } = await friends();
  const laptop = await broken.another();
  await say(friend, broken, "before");
  await broken.clock.skip(minutes(1));
  const words = broken.app.onboarding.recoveryPhrase.join(" ");
  await broken.app.accountPin.setVelmuraPin("314159");
  expect(await laptop.app.accountPin.confirmVelmuraPin("314159")).toBeUndefined();
  await broken.stop();
  const fresh = await laptop.beside();
  fresh.app.accountPin.pinAsker = async () => ({ pin: "314159" });
  expect(await fresh.app.recovery.restoreFromPhrase(words)).toBeUndefined();
  fresh.app.onboarding.completeOnboarding();
  await fresh.clock.skip(minutes(1));
  // The new computer has none of the earlier messages and must note them as missed, not show an
  // empty account as if nothing had been there.
  expect(fresh.app.losses.has("missed_chats")).toBe(true);
});
