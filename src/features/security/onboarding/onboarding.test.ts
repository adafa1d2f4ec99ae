/*
 * Follows accounts on simulated phones through being made, restored, interrupted and refused.
 * `another` gives a device that is already in the same account, while `beside` gives one that
 * still has to sign in. Work that can't finish is started without waiting, then the clock is moved
 * and the device killed or restarted. What counts at the end is mostly the account id, the handle
 * and whether a backup is offered.
 */
import { expect, test } from "vitest";
import { layersOf } from "#app/window/layer-rules.ts";
import { minutes, seconds } from "#test/clock.ts";
import { say, storedAt } from "#test/friends.ts";
import { type Phone, phones } from "#test/phone.ts";

test("a new user gets words and an account, and another device comes into the same one with them", async () => {
  const [a, b] = await phones(2, { registered: true });
  const { app } = a;
  expect(app.identity?.words).toHaveLength(12);
  expect(b.app.relayAccountId).not.toBe(app.relayAccountId);
  // Asks the relay itself, so the id is more than something the phone believes.
  expect(await app.relay.me()).toBe(app.relayAccountId);

  const tablet = await a.another();
  expect(tablet.app.relayAccountId).toBe(app.relayAccountId);
  expect(await tablet.app.relay.me()).toBe(app.relayAccountId);

  // Copied before the restart, to be compared with `a.app` read anew afterwards.
  const { relayAccountId } = app;
  await a.restart();
  expect([a.app.relayAccountId, a.app.onboarding.onboarded]).toEqual([relayAccountId, true]);
  expect(a.app.identity?.words).toEqual(app.identity?.words);
});

test("whoever taps twice and loses the relay's answer has one account, with somebody in it already", async () => {
  const [a, b] = await phones(2);
  await b.register();
  a.relay.test.withholdReply("/api/register");
  const { app } = a;
  // Set before the start, so that the new account finds the inviter waiting in it.
  app.onboarding.pendingInvite = b.app.invites.myInvite();
  // Both calls are made before either can finish, like a double tap.
  const starts = Promise.all([app.onboarding.quickStart(), app.onboarding.quickStart()]);
  // The clock is moved before `starts` is awaited, since getting over the lost answer may take
  // time on that clock.
  await a.clock.skip(seconds(13));
  await starts;
  await a.clock.settle();
  // Without a space after it, this would count a "quick_start_fail" line too, so it also shows
  // that no failure was logged.
  expect(a.log.filter((line) => line.includes("quick_start"))).toHaveLength(1);
  expect(app.handles.myHandle).toMatch(/^[A-Z][a-z]+\d\d$/);
  expect(app.conversations.byAccount(b.app.relayAccountId ?? "")).toBeDefined();
  expect((await a.another()).app.relayAccountId).toBe(app.relayAccountId);
});

test.each(["after", "before"])(
  "whoever closed the window %s their PIN has their name, their people and what is written to them",
  async (when) => {
    const [a, b] = await phones(2, { registered: true });
    await a.app.contacts.addContact("", "", b.app.relayAccountId ?? "");
    await b.app.contacts.addContact("", "", a.app.relayAccountId ?? "");
    await a.app.accountPin.setVelmuraPin("314159");
    const tablet = await a.beside();
    const typesPin = async () => ({ pin: "314159" });
    // In the "before" case the promise never resolves, so the restore hangs at the question until
    // the window is killed. In the "after" case the PIN is given at once.
    tablet.app.accountPin.pinAsker = when === "before" ? () => new Promise(() => {}) : typesPin;
    // Not awaited, as in the "before" case it would never end.
    void tablet.app.recovery.restoreFromPhrase(a.app.onboarding.recoveryPhrase.join(" "));
    await tablet.clock.settle();
    await tablet.kill();
    await tablet.start();
    // Set again after the start and before the clock moves on, so that a question left open from
    // before gets its answer.
    tablet.app.accountPin.pinAsker = typesPin;
    await tablet.clock.skip(seconds(5));
    await tablet.app.onboarding.quickStart();
    await tablet.clock.skip(minutes(1));
    expect(tablet.app.handles.myHandle).toBe(a.app.handles.myHandle);
    expect(tablet.app.backups.offer.restoreOfferDue).toBe(true);
    expect(tablet.app.conversations.byAccount(b.app.relayAccountId ?? "")).toBeDefined();
    await say(b, a, "welcome back");
    // A message written to the account now reaches the tablet, so it is a full member and doesn't
    // just show the name.
    expect((await storedAt(tablet, b)).map(({ text }) => text)).toEqual(["welcome back"]);
  },
);

test("whoever closed the window before the relay had answered their words has their name, and is offered their backup", async () => {
  const [a] = await phones(1, { registered: true });
  const tablet = await a.beside();
  tablet.wire.swallow();
  void tablet.app.recovery.restoreFromPhrase(a.app.onboarding.recoveryPhrase.join(" "), {
    mayBeNew: async () => false,
  });
  await tablet.clock.settle();
  await tablet.kill();
  // Mended only after the kill: the first run can't get its answer any more, and the next has to
  // finish from what was stored.
  tablet.wire.mend();
  await tablet.start();
  await tablet.app.onboarding.quickStart();
  await tablet.clock.skip(minutes(1));
  const { backups, handles } = tablet.app;
  expect([handles.myHandle, backups.offer.restoreOfferDue]).toEqual([a.app.handles.myHandle, true]);
});

test("whoever turns away from the question for their PIN finds back to it, and then has their name and their backup", async () => {
  const [a] = await phones(1, { registered: true });
  const { accountPin, backups, handles, onboarding } = a.app;
  const name = handles.myHandle;
  const words = onboarding.recoveryPhrase.join(" ");
  await accountPin.setVelmuraPin("314159");
  // The backup is uploaded before this phone is stopped, so the tablet has something to be offered
  // with no other device running.
  await backups.places.addBackupPlace("cloud", { region: "eu" });
  await backups.snapshot.maybeUploadProfileSnapshot();
  const tablet = await a.beside();
  await a.stop();
  tablet.app.accountPin.pinAsker = () => new Promise(() => {});
  void tablet.app.recovery.restoreFromPhrase(words);
  await tablet.clock.settle();
  await tablet.kill();
  await tablet.start();
  const { app } = tablet;
  // Undefined is what the asker gives when the user turns away without typing a PIN.
  app.accountPin.pinAsker = async () => undefined;
  await app.onboarding.quickStart();
  await tablet.clock.settle();
  // Without the PIN there is no account id yet, and the connection says what is missing.
  expect([app.relayAccountId, app.connection.relayErrorText]).toEqual([undefined, "Enter your Velmura PIN."]);
  expect(layersOf(app)).toContain("securityAlert");

  app.accountPin.pinAsker = async () => ({ pin: "314159" });
  // The way back: the question is asked again on demand, and this time it is answered.
  await app.accountPin.signInAgainWithPin();
  await tablet.clock.skip(seconds(10));
  expect([app.handles.myHandle, app.backups.offer.restoreOfferDue]).toEqual([name, true]);
  expect(layersOf(app)).not.toContain("securityAlert");
});

test("whose invite is from another relay is told so, above the tour or where a backup is asked for", async () => {
  const [phone] = await phones(1);
  const accountId = "aaaaaaaa-0000-4000-8000-000000000001";
  // Used for both ways in, a new account and a restored one: the invite must add no contact, and
  // the user must be told why.
  const expectTold = async ({ app, clock }: Phone) => {
    await clock.settle();
    expect(app.contacts.hasContact(accountId)).toBe(false);
    expect(app.snacks.shown?.message).toContain("same relay");
    // A message on a layer that isn't up would be seen by nobody, so its layer has to be among
    // those of the window.
    expect(layersOf(app)).toContain(app.snacks.shown?.layer);
  };
  phone.app.onboarding.pendingInvite = { accountId };
  await phone.register();
  await expectTold(phone);

  const tablet = await phone.beside();
  const { onboarding, recovery } = tablet.app;
  onboarding.pendingInvite = { accountId };
  await recovery.restoreFromPhrase(phone.app.onboarding.recoveryPhrase.join(" "));
  onboarding.completeOnboarding();
  await expectTold(tablet);
});

// Each row holds the words for the title, the status, the body and the field that must be set. Two
// rows share the status 403, so only the error code tells them apart. `as const` keeps the field
// names literal, so they can be used as keys.
test.each([
  ["has no seat left", 403, { error: "beta_full", cap: 100 }, "betaFullCap"],
  ["isn't open here", 451, { error: "region_unavailable" }, "regionUnavailable"],
  ["takes phones only", 403, { error: "desktop_signup_closed" }, "desktopSignupClosed"],
] as const)("a relay that %s is left alone until it is asked again", async (_, status, body, sign) => {
  const [phone] = await phones(1);
  const { accounts, connection, onboarding } = phone.app;
  // Only the first request is refused; a later one reaches the relay as usual.
  phone.relay.test.answer("/api/register", status, body, { times: 1 });
  await onboarding.quickStart();
  await phone.clock.settle();
  // The signs are spread over two objects, and merging them lets one lookup serve all rows.
  expect({ ...accounts, ...onboarding }[sign]).toBeTruthy();
  // A refusal is told by its sign, so the connection is merely offline, with no error text of its
  // own.
  expect([connection.relayStatus, connection.relayErrorText, phone.app.relayChannel]).toEqual([
    "offline",
    undefined,
    undefined,
  ]);
  // A full relay is remembered: asking again at once is skipped and logged, and the request goes
  // out only after the 31 minutes. The other two refusals may be asked again straight away.
  if (sign === "betaFullCap") {
    await onboarding.registerWithRelay();
    expect(phone.log.join("\n")).toContain("register_skip");
    await phone.clock.skip(minutes(31));
  }
  await onboarding.registerWithRelay();
  await phone.clock.settle();
  expect([connection.relayStatus, accounts.betaFullCap]).toEqual(["registered", undefined]);
});

test("whoever is sent to their phone can start again, and nothing of the account that wasn't made is kept", async () => {
  const [phone] = await phones(1);
  phone.relay.test.answer("/api/register", 403, { error: "desktop_signup_closed" });
  await phone.app.onboarding.quickStart();
  await phone.app.accounts.startAgainAfterDesktopRefusal();
  const { onboarding, secureStore } = phone.app;
  expect([onboarding.desktopSignupClosed, onboarding.onboarded]).toEqual([false, false]);
  // Words left in the store would belong to an account that never came to be.
  expect(await secureStore.mnemonic.read()).toBeUndefined();
});

test("a link that failed half-way has no part in the account that is made instead", async () => {
  const [a, b] = await phones(2);
  await a.register();
  const { secureStore } = b.app;
  // Puts into the store what a half-finished link would have left: the id and token of the other
  // account, then the marks of a linked device. The restart makes the app read them as it starts.
  await secureStore.saveAccount(a.app.relayAccountId ?? "", (await a.app.secureStore.token.read()) ?? "");
  await Promise.all([secureStore.linkedDevice.save(true), secureStore.linkedSecrets.save("{}")]);
  await b.restart();
  await b.register();
  const { devices, relayAccountId } = b.app;
  expect(relayAccountId).not.toBe(a.app.relayAccountId);
  // Exactly one device is expected, and it is the primary holder, not a linked one.
  expect(devices.ownDevices).toMatchObject([{ is_primary: true, role: "holder" }]);
});
