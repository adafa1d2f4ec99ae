/*
 * Drives the PIN gate against test phones and their relay, mostly without rendering it: PINs go
 * straight into a PinSetup, and the layer rules tell whether the gate is still up. The tests go
 * from a first PIN to second devices, a removed computer and a device that was signed out. Clock
 * jumps, prepared relay answers and a full disk bring about the waits and failures.
 */
import { expect, test } from "vitest";
import { layersOf } from "#app/window/layer-rules.ts";
import { hours, seconds } from "#test/clock.ts";
import { linkedTo } from "#test/linked.ts";
import { type Phone, phones } from "#test/phone.ts";
import { Place } from "#ui/over/place.ts";
import { runSetPinFlow } from "../app-pin-flows.tsx";
import type { PinReply } from "../asking/pin-ask.ts";
import { PinSetup } from "./pin-setup.ts";

const first = "314159";
const second = "271828";

/** Somebody who has seen the tour and stands at the gate. Gives what it says after the PINs that they type. */
async function atGate({ app }: Phone) {
  // The tour is marked as seen first, as the helper expects the gate to be the layer in question
  // from the start.
  await app.onboarding.markTourSeen();
  const gate = new PinSetup(app);
  const type = async (...pins: string[]) => {
    expect(layersOf(app)).toContain("pinSetUp");
    for (const pin of pins) await gate.typed(pin);
    // Once the gate is gone its own fields say nothing useful, so the result is the snack and its
    // layer. That is why the expected lists have two entries after success and three before it.
    if (!layersOf(app).includes("pinSetUp")) return [app.snacks.shown?.message, app.snacks.shown?.layer];
    return [gate.title, gate.error, gate.mayDefer];
  };
  return { gate, type };
}

test("a first PIN is chosen twice, and only what isn't the user's mistake lets them put it off", async () => {
  const [phone] = await phones(1, { registered: true });
  const { type } = await atGate(phone);
  const title = "Choose your Velmura PIN";
  expect(await type("123456")).toEqual([title, "That PIN is too easy to guess. Choose another.", false]);
  expect(await type(first)).toEqual(["Enter it again", undefined, false]);
  // A mismatch also drops the first entry, so the next PIN counts as a first one again. As a
  // mistake it gives no right to defer.
  expect(await type(second)).toEqual([title, "The two didn’t match. Choose it again.", false]);

  // putPin repeats a request only when no relay answer came, so a single 500 is enough to make
  // this attempt fail.
  phone.relay.test.answer("/api/pin", 500, { error: "failed" }, { times: 1 });
  const notKept = "The relay could not keep your PIN just now. Try again in a moment.";
  expect(await type(first, first)).toEqual([title, notKept, true]);
  expect(await type(first, first)).toEqual(["Saved.", "main"]);

  // The task is now "replace". A full disk is a failure too, but mayDefer stays false as long as
  // the PIN must change.
  phone.app.appLock.requirePinChange();
  phone.disk.fill();
  const isFull = "The disk is full. Make some room and try again.";
  expect(await type(second, second)).toEqual(["Choose a new Velmura PIN", isFull, false]);
  phone.disk.free();
  // Whoever forgot the PIN gets in, however long the relay is in trouble.
  phone.relay.test.answer("/api/pin", 500, { error: "failed" }, { times: 1 });
  // The account already has a PIN and this device keeps its verifier, so the same 500 now queues
  // the change instead of refusing it.
  const later = expect.stringContaining("your account takes it once the relay can be reached");
  expect(await type(second, second)).toEqual([later, "main"]);
});

test("another device is given the PIN once, and one that it chooses itself waits for the account", async () => {
  const [a] = await phones(1, { registered: true });
  const b = await a.another();
  await a.app.accountPin.setVelmuraPin(first);
  await b.app.accountPin.refreshAccountControl("resume");
  await b.clock.settle();
  const { gate, type } = await atGate(b);
  const wrong = expect.stringContaining("4 tries left");
  // Confirming takes one entry, not two. The wrong PIN is a mistake, hence no deferring.
  expect(await type(second)).toEqual(["Enter your Velmura PIN", wrong, false]);

  gate.forget();
  // This device keeps no verifier yet, so its choice can't be queued, and the relay's refusal
  // comes back as a failure that may be deferred.
  const tooNew = expect.stringContaining("less than 72 hours ago");
  expect(await type(second, second)).toEqual(["Choose your Velmura PIN", tooNew, true]);
  // A fresh PinSetup has forgotten the forget() above, so it asks for the account's PIN again, and
  // the right one is taken.
  const anew = await atGate(b);
  expect(await anew.type(first)).toEqual(["Saved.", "main"]);

  await b.clock.jump(hours(1.5));
  b.app.appLock.requirePinChange();
  // With the verifier kept from the step before, the change can wait. Of 72 hours 1.5 have passed,
  // and the 70.5 left are rounded up to 71.
  expect((await anew.type(second, second))[0]).toContain("your account takes it in 71 hours");
});

test("whoever asks for a PIN where only the account's is missing has one once they have typed that", async () => {
  const [a] = await phones(1, { registered: true });
  const b = await a.another();
  await a.app.accountPin.setVelmuraPin(first);
  await b.app.accountPin.refreshAccountControl("resume");
  b.app.accountPin.deferPinSetup();
  // Left unawaited on purpose: the flow is still open while the PIN is typed at the gate, and must
  // then resolve to true.
  const asked = runSetPinFlow(new Place(b.app));
  expect(await (await atGate(b)).type(first)).toEqual(["Saved.", "main"]);
  expect(await asked).toBe(true);
});

test("a device that was never given the PIN can choose a new one once it is old enough", async () => {
  const [a] = await phones(1, { registered: true });
  const b = await a.another();
  await a.app.accountPin.setVelmuraPin(first);
  // One hour past the 72 for which a new device is refused.
  await b.clock.jump(hours(73));
  await b.app.accountPin.refreshAccountControl("resume");
  await b.clock.settle();
  const { gate, type } = await atGate(b);
  gate.forget();
  const other = b.app.devices.listedName(a.app.devices.deviceId);
  // The account had a PIN before, so this isn't its first, and the snack names the device that
  // must type the new one. The message is a template with the name beside it.
  expect(await type(second, second)).toEqual([
    [expect.stringContaining("Your other devices get nothing new"), other],
    "main",
  ]);
});

test("whoever shows that the account is theirs gets back to the chats of a removed computer where its PIN was never typed", async () => {
  const [user] = await phones(1, { registered: true });
  await user.app.accountPin.setVelmuraPin(first);
  const left = await linkedTo(user);
  await left.app.onboarding.markTourSeen();
  // Somebody has picked the account among those of the computer.
  await left.app.secureStore.pinMissed.save(true);
  // Undefined means that the removal wasn't refused.
  expect(await user.app.devices.revokeDevice(left.app.devices.deviceId ?? "")).toBeUndefined();
  await left.restart();
  await left.clock.skip(seconds(10));

  let isOwner = false;
  // The check reads isOwner at each call, so the test can turn a stranger into the owner halfway
  // through.
  const gate = new PinSetup(left.app, async () => isOwner);
  const mayDefer = async (...pins: string[]) => {
    for (const pin of pins) await gate.typed(pin);
    return gate.mayDefer;
  };
  expect(await mayDefer(first)).toBe(false);
  gate.forget();
  // The refused owner check marks the gate as held up, yet that isn't enough to defer where the
  // account may be anybody's.
  expect(await mayDefer(second, second)).toBe(false);
  isOwner = true;
  // Now the owner check passes and the PIN still can't be set from this removed computer, so both
  // conditions for deferring hold.
  expect(await mayDefer(second, second)).toBe(true);
  left.app.accountPin.deferPinSetup();
  // Putting it off must last: an hour later the gate is still away.
  await left.clock.skip(hours(1));
  expect(layersOf(left.app)).not.toContain("pinSetUp");
});

test("the gate doesn't keep a device that was signed out from signing in", async () => {
  const [a] = await phones(1, { registered: true });
  await a.app.accountPin.setVelmuraPin(first);
  const b = await a.beside();
  const { accountPin, appLock, onboarding, recovery } = b.app;
  accountPin.pinAsker = async () => ({ pin: first });
  await recovery.restoreFromPhrase(a.app.onboarding.recoveryPhrase.join(" "));
  onboarding.completeOnboarding();
  await onboarding.markTourSeen();
  await b.clock.settle();
  // Gives the gate a reason to show, so that its absence below is due to the device being signed
  // out.
  appLock.requirePinChange();

  const isGated = () => layersOf(b.app).includes("pinSetUp");
  const gatedWhileAsked: boolean[] = [];
  // The user first dismisses the question, then says that the PIN is forgotten, which starts the
  // seven days' wait.
  const replies: PinReply[] = [undefined, "forgot"];
  accountPin.pinAsker = async () => {
    gatedWhileAsked.push(isGated());
    return replies.shift();
  };
  await a.app.accountPin.setVelmuraPin(second);
  await b.clock.skip(seconds(10));
  expect(isGated()).toBe(false);
  await accountPin.signInAgainWithPin();
  expect(isGated()).toBe(false);
  await b.clock.jump(hours(7 * 24));
  expect(isGated()).toBe(false);
  // The new PIN is the change that the gate would have asked for.
  expect(await accountPin.completePinResetHere(async () => ({ pin: "161803" }))).toBeUndefined();
  await b.clock.skip(seconds(10));
  // Both questions came up with no gate over them, and after the reset the device is connected
  // again without being asked for another PIN.
  expect([gatedWhileAsked, isGated(), b.app.connection.channelJoined]).toEqual([[false, false], false, true]);
});
