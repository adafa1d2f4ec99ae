/*
 * Runs several simulated devices against one simulated relay, with a clock, network, disk and
 * notification screen that the tests control. They check which alert each device shows, and that
 * it outlives restarts and lost replies but not its own answer. Notices come from real actions on
 * the devices, or are written straight into the relay where an action would be roundabout. The
 * relay's news reaches a device only as the clock moves on, so `settle`, `jump` or `skip` has to
 * come before a look at what is shown.
 */
import { expect, test } from "vitest";
import { hours, minutes } from "#test/clock.ts";
import { idOf } from "#test/letters.ts";
import { linkedTo } from "#test/linked.ts";
import { type Phone, phones } from "#test/phone.ts";
import { Lang } from "#ui/language/lang.ts";
import { securityNoticeLine } from "./security-notice-words.ts";

const pin = "314159";
/**
 * Goes through the getter that the card uses, so it sees the first of the queue, and nothing while
 * the device may be anybody's.
 */
const shownKind = ({ app }: Phone) => app.securityAlerts.securityAlert?.kind;

/**
 * Puts aside only the alert in front, and does nothing when there is none. Those behind it move
 * up.
 */
function dismiss({ app: { securityAlerts } }: Phone): void {
  if (securityAlerts.securityAlert) securityAlerts.dismissSecurityAlert(securityAlerts.securityAlert);
}

/** Somebody who has the words. Without a `typed` PIN they begin its reset. */
async function restoreBeside(a: Phone, typed?: string): Promise<Phone> {
  // The asker has to be in place before the restore, which asks for the PIN on its way.
  const other = await a.beside();
  other.app.accountPin.pinAsker = async () => (typed ? { pin: typed } : "forgot");
  await other.app.recovery.restoreFromPhrase(a.app.onboarding.recoveryPhrase.join(" "));
  other.app.onboarding.completeOnboarding();
  await a.clock.settle();
  return other;
}

test("no alert is lost to a restart or to the answer to another, and none comes twice", async () => {
  const [a] = await phones(1, { registered: true });
  await a.app.accountPin.setVelmuraPin(pin);
  // Three alerts are queued in this order: the reset, the added device and the wrong PIN. The
  // steps below take them away one by one, with a restart after each.
  await restoreBeside(a);
  await restoreBeside(a, pin);
  await a.relay.carryOut(() => a.relay.notices.write(idOf(a), "pin_wrong", {}));
  await a.clock.settle();

  a.wire.cut();
  await a.restart();
  // The alert is settled only after the relay has confirmed, so a failed call leaves it on the
  // card, with its button.
  expect(await a.app.securityAlerts.cancelPinReset()).toContain("could not be reached");
  expect(shownKind(a)).toBe("pin_reset_started");
  a.wire.mend();
  // It is done, and only the answer gets lost.
  a.relay.test.withholdReply("DELETE /api/pin/reset", 502);
  expect(await a.app.securityAlerts.cancelPinReset()).toBeUndefined();
  // The next alert has moved up, and the reset is gone at the relay too, not just from the card.
  expect([shownKind(a), a.relay.pins.facts(idOf(a)).reset_due_at]).toEqual(["device_added", undefined]);
  dismiss(a);
  await a.clock.settle();
  await a.restart();
  expect(shownKind(a)).toBe("pin_wrong");
  dismiss(a);
  await a.clock.settle();
  await a.restart();
  expect(shownKind(a)).toBeUndefined();
});

test("an alert that comes and is put aside while the disk is full is told once, and doesn't come back", async () => {
  const [a] = await phones(1, { registered: true });
  a.screen.allowed = true;
  await a.app.accountPin.setVelmuraPin(pin);
  dismiss(a);
  const wrongPin = async () => {
    await a.relay.carryOut(() => a.relay.notices.write(idOf(a), "pin_wrong", {}));
    await a.clock.settle();
  };
  await wrongPin();
  // From here on the queue can't be saved. It is changed in memory before it is written, so the
  // alerts still come and go as usual.
  a.disk.fill();
  dismiss(a);
  await wrongPin();
  // Two wrong PINs have made two messages on the screen, one before the disk was full and one
  // after.
  expect([shownKind(a), a.screen.all.length]).toEqual(["pin_wrong", 2]);
  dismiss(a);
  await a.clock.settle();
  a.disk.free();
  await a.restart();
  // Still 2: a third message would mean that the restart has told an old alert again.
  expect([shownKind(a), a.screen.all.length]).toEqual([undefined, 2]);
});

test("what was settled on one device no longer alarms the others, whether they had heard of it or not", async () => {
  const [a] = await phones(1, { registered: true });
  const other = await a.another();
  other.screen.allowed = true;
  await a.app.accountPin.setVelmuraPin(pin);
  dismiss(a);
  await restoreBeside(a);
  expect([shownKind(a), shownKind(other)]).toEqual(["pin_reset_started", "pin_reset_started"]);
  // The other device had already heard of the reset and told of it outside the app as well.
  expect(other.screen.texts).toEqual([expect.stringContaining("cancel it now")]);
  expect(await a.app.securityAlerts.cancelPinReset()).toBeUndefined();
  // Both are written in one go, so the devices hear of the request and of its end together.
  await a.relay.carryOut(() => {
    a.relay.notices.write(idOf(a), "rotation_requested", { device: "another" });
    a.relay.notices.write(idOf(a), "rotation_voided", { why: "vetoed" });
  });
  await a.clock.settle();
  // The message on the other's screen is withdrawn too, which happens as soon as a queue is empty.
  expect([shownKind(a), shownKind(other), other.screen.texts]).toEqual([undefined, undefined, []]);

  // Nobody has answered this one, and it may have been an intruder's.
  await a.relay.carryOut(() => {
    // A request that was carried out isn't settled by that, unlike one that was voided, so it
    // stays on both devices.
    a.relay.notices.write(idOf(a), "rotation_requested", { device: "another" });
    a.relay.notices.write(idOf(a), "rotation_done", { seq: 1 });
  });
  await a.clock.settle();
  expect([shownKind(a), shownKind(other)]).toEqual(["rotation_requested", "rotation_requested"]);
});

test("a new computer shows a reset that somebody else has begun and that still runs, and nothing else from before", async () => {
  const [a] = await phones(1, { registered: true });
  await a.app.accountPin.setVelmuraPin(pin);
  await restoreBeside(a);
  // Keeps the first device out of it, so that what the newcomer shows can come only from the
  // relay.
  a.wire.cut();
  await a.clock.jump(hours(24));
  const computer = await restoreBeside(a, pin);
  // The relay also holds notices of the PIN and of the devices from before, but only the running
  // reset may come up.
  expect(shownKind(computer)).toBe("pin_reset_started");
  expect(await computer.app.securityAlerts.cancelPinReset()).toBeUndefined();
  expect(shownKind(computer)).toBeUndefined();
  // With the reset cancelled, one more newcomer has nothing left to be warned of.
  expect(shownKind(await restoreBeside(a, pin))).toBeUndefined();
});

test("a new computer shows a move to new words that another device has asked for, until it is done", async () => {
  const [a] = await phones(1, { registered: true });
  const { accountPin, devices, newWords } = a.app;
  await accountPin.setVelmuraPin(pin);
  await a.clock.jump(hours(73));
  await devices.refreshDevices();
  expect(await newWords.requestRotation(newWords.newWordsForRotation(), pin)).toBeUndefined();
  // The request was made on the first device, and the newcomer learns of it although it joined
  // later.
  expect(shownKind(await restoreBeside(a, pin))).toBe("rotation_requested");
  await a.clock.jump(hours(24.1));
  await a.clock.skip(minutes(2));
  // The move is done by now, so the same kind of newcomer no longer hears of the request.
  expect(shownKind(await restoreBeside(a, pin))).toBeUndefined();
});

test("what the user changes here raises no alert here, though the relay tells of it first", async () => {
  const [a] = await phones(1, { registered: true });
  const { accountPin, devices } = a.app;
  await accountPin.setVelmuraPin(pin);
  await devices.setDeviceApproval(true);
  await a.clock.jump(hours(1));
  // Turning approval off asks for the PIN, while turning it on did not. The refused call must
  // leave the setting as it is, so that the next one still has something to turn off.
  expect(await devices.setDeviceApproval(false)).toBe("Enter your Velmura PIN.");
  expect(await devices.setDeviceApproval(false, { pin })).toBeUndefined();
  await a.clock.settle();
  await a.clock.jump(hours(1));
  await accountPin.setVelmuraPin("271830");
  await a.clock.settle();
  // Proves that both notices have arrived here. Otherwise the missing alert below could just mean
  // that the news hadn't come yet.
  expect(accountPin.accountNotices.slice(-2).map(({ kind }) => kind)).toEqual([
    "device_approval_off",
    "pin_changed",
  ]);
  expect(shownKind(a)).toBeUndefined();
});

test("a wrong PIN on a new device alarms all but the one on which it was typed, and says which of the same kind that is", async () => {
  const [a] = await phones(1, { registered: true });
  await a.app.accountPin.setVelmuraPin(pin);
  // Two linked devices of the same kind, so that the name alone can't tell them apart. Only the
  // first is used.
  const [b] = [await linkedTo(a), await linkedTo(a)];
  a.screen.allowed = true;
  // Empties both queues of what the linking has raised, which would otherwise stand in front of
  // the wrong PIN.
  for (const { app } of [a, b]) app.securityAlerts.settle(() => true);
  expect((await b.app.accountPin.confirmVelmuraPin("271828"))?.text).toContain("4 tries left");
  await a.clock.settle();
  expect([shownKind(a), shownKind(b)]).toEqual(["pin_wrong", undefined]);
  // The first four characters of the device's id follow its name, which makes clear which of the
  // two is meant.
  expect(a.screen.all.at(-1)?.body).toContain(`(${b.app.devices.deviceId?.slice(0, 4)})" at `);
});

test("the passkey's loss of its power is an alert only where it wasn't turned off", async () => {
  const [a] = await phones(1, { registered: true });
  const other = await a.another();
  await a.app.accountPin.setVelmuraPin(pin);
  // Any verifier will do, as the test needs only something that can be removed again.
  await a.app.relay.putPinRecovery("verifier");
  await a.clock.settle();
  dismiss(a);
  await a.app.relay.deletePinRecovery();
  await a.clock.settle();
  // The removal comes from the first device's own call, so it is news only to the other one.
  expect([shownKind(a), shownKind(other)]).toEqual([undefined, "pin_recovery_removed"]);
});

test("with approval on, one newcomer is let in and another is turned away", async () => {
  const [a] = await phones(1, { registered: true });
  const { devices, securityAlerts } = a.app;
  // A third device that never answers. It shows whether a request goes away elsewhere too.
  const elsewhere = (await a.another()).app.securityAlerts;
  dismiss(a);
  expect(await devices.setDeviceApproval(true)).toBeUndefined();
  for (const approve of [true, false]) {
    const { app } = await a.another();
    expect([app.devices.approvalRequest !== undefined, shownKind(a)]).toEqual([true, "device_requested"]);
    // The request's id is known only from the alert's detail, and both the path of the call and
    // the answer need it.
    const request = String(securityAlerts.securityAlert?.detail.request);
    expect(elsewhere.requestsShown).toEqual(new Set([request]));
    // Only the answer gets lost.
    a.relay.test.withholdReply(`/api/devices/requests/${request}/${approve ? "approve" : "deny"}`, 502);
    expect(await devices.answerDeviceRequest(request, approve)).toBeUndefined();
    expect([shownKind(a), devices.deviceRequests]).toEqual([undefined, []]);
    // A second answer can't turn the first one round. It is refused with what was decided, even
    // where it asks for the same.
    expect(await devices.answerDeviceRequest(request, true)).toContain(
      approve ? "the device was let in" : "the device was turned away",
    );
    await a.clock.skip(30_000);
    // The newcomer hears of the decision only now: approved, it has joined the channel and isn't
    // blocked, and denied, it is the other way round.
    expect([app.connection.channelJoined, app.devices.deviceBlocked]).toEqual([approve, !approve]);
    expect(elsewhere.requestsShown.size).toBe(0);
    // Clears what this round has left on the card, since the next request would be queued behind
    // it.
    dismiss(a);
  }
});

test("whoever has only picked an account on a shared computer can't turn its user's new device away", async () => {
  const [a] = await phones(1, { registered: true });
  await a.app.accountPin.setVelmuraPin(pin);
  const left = await linkedTo(a);
  // Makes the device count, after the restart, as one where the account was only picked and no PIN
  // was given.
  await left.app.secureStore.pinMissed.save(true);
  await left.restart();
  expect(await a.app.devices.setDeviceApproval(true)).toBeUndefined();
  await restoreBeside(a, pin);
  await left.app.accountPin.refreshAccountControl("resume");
  // The request is held back from the card, not dropped, which the last line shows.
  expect(shownKind(left)).toBeUndefined();
  expect(await left.app.accountPin.confirmVelmuraPin(pin)).toBeUndefined();
  // The right PIN is enough to bring the alert up. No new notice has to come from the relay.
  expect(shownKind(left)).toBe("device_requested");
});

/**
 * Months count from 0, so this is 3 July 2025, 09:05 in local time, which the texts below show as
 * 3/7/2025.
 */
const at = new Date(2025, 6, 3, 9, 5).getTime();

// The details are partly unusable on purpose. A time that can't be read becomes "later", an empty
// label becomes "The device", and a reason that isn't text falls back to a general sentence. A
// label of "{1}" has to stay as it is, and not be taken for a placeholder to fill in.
test.each([
  ["pin_set", {}, "at 09:05 on 3/7/2025"],
  ["pin_locked", { until: "soon" }, "Restoring your account is locked. It can be tried again later."],
  ["device_request_denied", { label: "" }, /^The device was denied at 09:05/],
  ["device_added", { label: "{1}" }, /^"\{1\}" joined at 09:05/],
  ["pin_wrong", { label: "Linux PC" }, /^A wrong PIN was typed on "Linux PC" at 09:05/],
  ["rotation_voided", { why: "lost_report" }, /2025: the device that asked was reported\.$/],
  ["rotation_voided", { why: 7 }, /Your 12 words stay as they are\.$/],
])("%s with %o is worded as %s", (kind, detail, line) => {
  // `toMatch` looks for a string anywhere in the text, and tests a pattern as it is written, so
  // only those with ^ or $ are tied to the start or the end.
  expect(new Lang().say(securityNoticeLine({ id: 1, kind, at, detail }))).toMatch(line);
});
