/*
 * Plays out what a computer linked to an account may still see and do after the user's phone has
 * set a new PIN. Where the friend writes, the tests compare what the relay lets through with what
 * is stored and shown on the computer, before and after the new PIN is confirmed there. The helper
 * parted() builds the usual starting state, in which the computer knows the former PIN and holds
 * one message. Order matters throughout: the clock has to be moved on before a message, a question
 * or a notice can be expected, and the line is cut or mended around the step under test.
 */
import { expect, test } from "vitest";
import { layersOf } from "#app/window/layer-rules.ts";
import { ring } from "#test/calls/calls.ts";
import { hours, minutes, seconds } from "#test/clock.ts";
import { chatOf, friends, storedAt } from "#test/friends.ts";
import { linkedTo } from "#test/linked.ts";
import { type Phone, phones } from "#test/phone.ts";
import { Place } from "#ui/over/place.ts";
import { confirmOwner } from "../../owner/confirm-owner.tsx";
import { PinSetup } from "./pin-setup.ts";

/**
 * The account begins with former, and the user later replaces it by next. The third PIN in these
 * tests, 161803, stands for a choice made by somebody at the computer, or for the one that "Not
 * me" sets.
 */
const former = "314159";
const next = "271828";
const somethingWaits = "New message: Open Velmura to read it";

/** Somebody who has parted from the user still has a computer that is linked to the account, and knows its PIN. */
async function parted() {
  const { a: friend, atA, b: user } = await friends();
  await user.app.accountPin.setVelmuraPin(former);
  // The PIN was set before this computer was linked, so it has to be confirmed below. Without that
  // the computer would not know former, and the tests could not tell a changed PIN from one that
  // was never typed.
  const left = await linkedTo(user);
  await left.app.onboarding.markTourSeen();
  await left.app.accountPin.refreshAccountControl("resume");
  expect(await left.app.accountPin.confirmVelmuraPin(former)).toBeUndefined();
  await left.clock.skip(seconds(30));
  left.screen.allowed = true;
  const write = async (text: string) => {
    await friend.app.outgoing.sendMessage(atA, text);
    await friend.clock.skip(seconds(20));
  };
  // Own and system messages are dropped, which leaves what the friend wrote. That is why later
  // checks can compare the whole list, as in ["Before"].
  const texts = async () =>
    (await storedAt(left, friend)).flatMap(({ mine, system, text }) => (mine || system ? [] : text));
  const asks = () => layersOf(left.app).includes("pinSetUp");
  // The baseline: under the former PIN the message is stored, and its text also appears in a
  // notice. A later absence therefore comes from the new PIN and not from a setup that never
  // delivered anything.
  await write("Before");
  expect([(await texts()).at(-1), left.screen.texts.join()]).toEqual([
    "Before",
    expect.stringContaining("Before"),
  ]);
  return { asks, friend, left, texts, user, write };
}

test("a linked computer gets nothing more until the user's new PIN is typed there, with or without its window", async () => {
  const { asks, left, texts, user, write } = await parted();
  // Taken before the PIN changes. The jump of 24 hours further down starts later than this moment,
  // so it passes the time of the ping.
  const tomorrow = left.clock.now() + hours(24);
  await left.app.notices.scheduled.schedulePing({ id: "p", name: "Lawyer", action: "Call", at: tomorrow });
  expect(await user.app.accountPin.setVelmuraPin(next)).toBeUndefined();
  // Emptied in place, so that the checks below see just the notices that came after the change.
  left.screen.all.length = 0;
  await write("After");
  expect([asks(), await texts()]).toEqual([true, ["Before"]]);
  // It may be the user's own.
  expect(left.screen.texts).toContain(somethingWaits);

  await left.closeWindow();
  await write("Without a window");
  await left.clock.jump(hours(24));
  await left.clock.skip(minutes(1));
  // The whole notices are searched, titles included: neither the messages nor the name and action
  // of the ping may show. The neutral text checked next proves that the ping did go off.
  expect(JSON.stringify(left.screen.all)).not.toMatch(/Without|After|Lawyer|Call/);
  expect(left.screen.texts).toContain("Pinging you to act: Open Velmura to read it");

  // The question has to outlast a restart, and starting again must not fetch what was held back.
  await left.restart();
  await left.clock.skip(minutes(1));
  expect([asks(), await texts()]).toEqual([true, ["Before"]]);
  expect(await left.app.accountPin.confirmVelmuraPin(next)).toBeUndefined();
  await left.clock.skip(minutes(1));
  // Nothing was lost meanwhile: both held messages arrive, in the order in which they were
  // written.
  expect([asks(), await texts()]).toEqual([false, ["Before", "After", "Without a window"]]);
});

/** "Forgot PIN?", by somebody who can't show that the account is theirs. */
async function chooseAnother({ app, clock }: Phone) {
  const gate = new PinSetup(app, () => confirmOwner(new Place(app)));
  gate.forget();
  await gate.typed("161803");
  // Not awaited yet, because the second entry may wait for the page on which the owner is to be
  // confirmed. Awaiting it here would hang, as that page is closed further down. The race goes on
  // as soon as a page is open, or the choice has ended without one.
  const chosen = gate.typed("161803");
  await Promise.race([chosen, app.until(() => app.pages.stack.length > 0)]);
  app.pages.stack.at(-1)?.close();
  await chosen;
  await clock.skip(minutes(1));
}

test("where nobody has typed the PIN on a linked computer, nobody replaces it, and a new one puts that out", async () => {
  const { a: friend, atA, b: user } = await friends();
  await user.app.accountPin.setVelmuraPin(former);
  const left = await linkedTo(user);
  await left.clock.jump(hours(73));
  await left.clock.skip(seconds(30));
  left.screen.allowed = true;
  // System messages stay in this list, unlike in parted(), so the checks look for single texts
  // instead of comparing the whole.
  const texts = async () => (await storedAt(left, friend)).flatMap(({ mine, text }) => (mine ? [] : text));
  const write = async (text: string) => {
    await friend.app.outgoing.sendMessage(atA, text);
    await friend.clock.skip(seconds(20));
  };
  await write("Before");
  expect(await texts()).toContain("Before");
  await chooseAnother(left);
  // The attempt on the computer must not have reached the account, or the user's own phone would
  // now be refused.
  expect(user.app.accountPin.isRefused).toBe(false);
  // With the line refused, the computer has to know after its restart that a PIN is asked for,
  // without any word from the relay.
  left.wire.refuse();
  await left.restart();
  expect(left.app.accountPin.isAsked).toBe(true);
  left.wire.mend();
  await left.clock.skip(minutes(1));
  expect(await user.app.accountPin.setVelmuraPin(next)).toBeUndefined();
  await write("After");
  await left.restart();
  await left.clock.skip(minutes(1));
  expect(await texts()).not.toContain("After");
  expect(JSON.stringify(left.screen.all)).not.toContain("After");

  // The same attempt again, now that the account has a new PIN. It still brings no message,
  // whereas typing next does.
  await chooseAnother(left);
  expect(await texts()).not.toContain("After");
  expect(await left.app.accountPin.confirmVelmuraPin(next)).toBeUndefined();
  await left.clock.skip(minutes(1));
  expect(await texts()).toContain("After");
});

test("a relay that says that there is no PIN any more lets nobody choose one on such a computer", async () => {
  const [user] = await phones(1, { registered: true });
  await user.app.accountPin.setVelmuraPin(former);
  const left = await linkedTo(user);
  await left.clock.jump(hours(73));
  await left.clock.skip(seconds(30));
  const { accountPin } = left.app;
  // Removes the PIN at the relay alone, so the next refresh reports an account without one. That
  // must not open a way to set a first PIN from here.
  user.relay.store.run("DELETE FROM pins");
  await accountPin.refreshAccountControl("resume");
  expect(accountPin.accountPinSet).toBe(false);
  await chooseAnother(left);
  // Asks the relay again, since a PIN that had slipped through would now turn accountPinSet to
  // true.
  await accountPin.refreshAccountControl("resume");
  expect(accountPin.accountPinSet).toBe(false);
});

// With 0 the new PIN is chosen directly after unlocking; with 10 the computer gets ten seconds in
// which it can hear of the change first. Both orders must end alike.
test.each([0, 10])(
  "whoever came in by their finger, before a locked computer heard of the new PIN, replaces it by no other %i s later",
  async (later) => {
    const { left, texts, user, write } = await parted();
    await left.clock.jump(hours(73));
    await left.clock.skip(minutes(1));
    const { accountPin, appLock } = left.app;
    await appLock.setAppLockEnabled(true);
    // Locked before the user changes the PIN, so the change and the message fall into the time
    // behind the lock.
    await appLock.lockNow();
    expect(await user.app.accountPin.setVelmuraPin(next)).toBeUndefined();
    await write("After");
    await appLock.unlockByBiometrics();
    appLock.requirePinChange();
    await left.clock.skip(seconds(later));
    const gate = new PinSetup(left.app);
    for (const pin of ["161803", "161803"]) await gate.typed(pin);
    await left.clock.skip(minutes(2));
    // The message stays away and the computer counts as refused, while the user's phone doesn't:
    // 161803 has not become the account's PIN.
    expect([await texts(), accountPin.isRefused, user.app.accountPin.isRefused]).toEqual([
      ["Before"],
      true,
      false,
    ]);
  },
);

test("whoever takes the line away gets past the question for a changed PIN, but neither reads nor writes what is new", async () => {
  const { asks, friend, left, texts, user, write } = await parted();
  expect(await user.app.accountPin.setVelmuraPin(next)).toBeUndefined();
  await write("After");
  // The second round shows that putting the question off once wins nothing lasting, not even after
  // a restart.
  for (const _ of ["once", "again"]) {
    left.wire.refuse();
    const gate = new PinSetup(left.app);
    await gate.typed("161803");
    expect(gate.mayDefer).toBe(true);
    left.app.accountPin.deferPinSetup();
    expect([asks(), await texts()]).toEqual([false, ["Before"]]);
    // Not awaited, because the line is down. The message waits on the computer, and must not go
    // out when the line is mended.
    void left.app.outgoing.sendMessage(chatOf(left, friend), "In the user's name");
    left.wire.mend();
    await left.clock.skip(minutes(2));
    // Passes for ["Before"] and fails for ["Before", "After"]. The question is back as soon as the
    // relay can be reached.
    expect([asks(), await texts()]).toEqual([true, expect.not.arrayContaining(["After"])]);
    await left.restart();
    await left.clock.skip(minutes(1));
    expect(asks()).toBe(true);
  }
  // Looks from the friend's side, after both rounds: nothing sent in the user's name has arrived.
  expect((await storedAt(friend, user)).filter(({ mine }) => !mine)).toEqual([]);

  const { accountPin } = user.app;
  expect(await accountPin.notMe(left.app.devices.deviceId ?? "", next, "161803")).toBeUndefined();
  await left.clock.skip(minutes(31));
  expect(left.program.lostRun.lostPhase).toBe("erased");
});

test("a call rings there without a name, and can only be answered or ended once the PIN is typed", async () => {
  const { friend, left, user } = await parted();
  expect(await user.app.accountPin.setVelmuraPin(next)).toBeUndefined();
  await left.clock.skip(seconds(20));
  // Reads the id of the call when it is used, so the second call is not answered with the id of
  // the first.
  const choose = (action: string) =>
    left.app.calls.answering.ringActionFor(left.app.calls.ring.wakeCid ?? "", action);
  await ring(friend, left);
  await choose("decline");
  await left.clock.skip(seconds(1));
  // Declining without the PIN leaves the call as it was: the friend still calls and the user's
  // phone still rings.
  expect([friend, user].map(({ app }) => app.calls.engine.phase)).toEqual(["outgoing", "incoming"]);
  await friend.app.calls.engine.hangUp();
  await left.clock.skip(seconds(10));

  await ring(friend, left);
  const layers = layersOf(left.app);
  // The call has to come after the PIN question in the list of layers, or it could not be reached
  // while the PIN is asked for.
  expect(layers.indexOf("callAboveLock")).toBeGreaterThan(layers.indexOf("pinSetUp"));
  // The answer is chosen first and the PIN confirmed afterwards. The choice is kept, so the call
  // becomes active without a second one.
  await choose("answer");
  expect(await left.app.accountPin.confirmVelmuraPin(next)).toBeUndefined();
  await left.clock.skip(seconds(5));
  expect([friend, left].map(({ app }) => app.calls.engine.phase)).toEqual(["active", "active"]);
  expect(layersOf(left.app)).not.toContain("callAboveLock");
});

test("a computer without a window says once that the new PIN has signed it out", async () => {
  const { left, user, write } = await parted();
  await left.closeWindow();
  left.screen.all.length = 0;
  expect(await user.app.accountPin.setVelmuraPin(next)).toBeUndefined();
  await write("After");
  await left.clock.jump(hours(24));
  await left.clock.skip(minutes(1));
  // Compares the full list, so a second notice for the message or during the 24 hours would fail.
  expect(left.screen.all.map(({ title }) => title)).toEqual(["Signed out of your account"]);
});

test("whoever has forgotten the new PIN chooses another one there, and is connected", async () => {
  const { left, texts, user, write } = await parted();
  await left.clock.jump(hours(73));
  await left.clock.skip(minutes(1));
  expect(await user.app.accountPin.setVelmuraPin(next)).toBeUndefined();
  await write("After");
  // Sets the PIN on accountPin directly, without a PinSetup gate and without typing next. Here the
  // change is accepted, and the held message follows.
  expect(await left.app.accountPin.setVelmuraPin("161803")).toBeUndefined();
  await left.clock.skip(seconds(20));
  expect(await texts()).toEqual(["Before", "After"]);
});

test("a device that was signed out is let in again with the PIN that it knows, also when the relay can't check that at once", async () => {
  const { asks, left, texts, user, write } = await parted();
  const { relay } = left;
  const account = user.app.relayAccountId ?? "";
  const device = user.app.devices.deviceId ?? "";
  // Put in place before the sign-out, so that the first check of the PIN meets the 503 and a later
  // one gets the real answer.
  relay.test.answer("/api/pin/check", 503, {}, { times: 1 });
  relay.tokens.endOthers(account, device);
  // Ends the open connections too, except that of the user's phone. The PIN itself is unchanged,
  // so the computer must return without asking.
  relay.online.end(account, (socket) => socket.device !== device);
  await left.clock.skip(minutes(2));
  await write("After");
  expect([asks(), await texts()]).toEqual([false, ["Before", "After"]]);
});

test.each([
  ["on", true],
  ["off", false],
])(
  "a linked computer that was %s meanwhile and fetches the keys of new words shows and sends nothing before the PIN is typed",
  async (_, isOn) => {
    const { friend, left, texts, user, write } = await parted();
    const { newWords } = user.app;
    await left.clock.jump(hours(100));
    await user.app.devices.refreshDevices();
    left.wire.refuse();
    // Left waiting while the line is refused, then carried through the stop, the new PIN and the
    // new words.
    void left.app.outgoing.sendMessage(chatOf(left, friend), "In the user's name");
    await left.clock.skip(seconds(5));
    await left.stop();
    left.wire.mend();
    expect(await user.app.accountPin.setVelmuraPin(next)).toBeUndefined();
    if (isOn) await left.start();
    await write("After");
    expect(await newWords.requestRotation(newWords.newWordsForRotation(), next)).toBeUndefined();
    await left.clock.jump(hours(25));
    await left.clock.skip(minutes(1));
    // In the "off" case the computer first learns of the new PIN and the new words together, a day
    // later.
    if (!isOn) await left.start();
    await left.clock.skip(minutes(1));
    expect([left.app.newWords.news, await texts()]).toEqual([{ arrived: true }, ["Before"]]);
    const heard = async () =>
      (await storedAt(friend, user)).flatMap(({ mine, system, text }) => (mine || system ? [] : text));
    expect(await heard()).toEqual([]);
    expect(await left.app.accountPin.confirmVelmuraPin(next)).toBeUndefined();
    // The text may have to be sent again.
    await left.clock.skip(minutes(10));
    // Confirming the PIN frees both directions: the held message comes in, and the waiting one
    // goes out once.
    expect([await texts(), await heard()]).toEqual([["Before", "After"], ["In the user's name"]]);
  },
);
