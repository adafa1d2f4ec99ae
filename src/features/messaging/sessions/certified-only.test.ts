/*
 * Plays through how the devices of one account, which share its keys, move on to sessions bound to
 * a certificate, and what counts in the meantime. Relay holds, cut lines and clock steps set the
 * order in which devices hear of each other. The waits are measured against the durations in
 * `CertifiedOnly`: 2 s of head start, a minute of patience and 10 minutes as a newcomer. So a
 * change to those can make a case here test something else.
 */
import { expect, test } from "vitest";
import type { VelmuraIdentity } from "#crypto/identity/identity.ts";
import { fromBase64, utf8 } from "#crypto/primitives/encoding.ts";
import { initiate } from "#crypto/sessions/session-start.ts";
import { noLimit } from "#net/channel/relay-item.ts";
import { hours, minutes, seconds } from "#test/clock.ts";
import { friends, say, storedAt } from "#test/friends.ts";
import { idOf } from "#test/letters.ts";
import { linkedTo } from "#test/linked.ts";
import { type Phone, phones } from "#test/phone.ts";

/** What somebody writes who has the keys that all devices of an account share. It names the device that they want it to be from. */
async function forge(keys: VelmuraIdentity, to: Phone, body: object, device?: string): Promise<string> {
  const { identity_key, signed_prekey } = await to.app.relay.fetchBundle(idOf(to));
  const own = to.app.identity?.deviceSignedPreKeyPub() ?? new Uint8Array();
  // Without a device name the session starts from the account's signed prekey in the relay's
  // bundle, with one from the receiving device's own.
  const signed = device === undefined ? fromBase64(signed_prekey?.public_key ?? "") : own;
  const theirs = { identity: fromBase64(identity_key ?? ""), signed, ofDevice: device !== undefined };
  // Begun with the shared keys alone and no certificate, which is what `judge` has to tell apart.
  const session = await initiate(keys, theirs, to.clock.now());
  return session.encrypt(utf8(JSON.stringify(body)), { sdev: device });
}

test("whoever has a copy of a removed device writes to nobody in the user's name", async () => {
  const { a, b } = await friends();
  const laptop = await linkedTo(a);
  await say(a, b, "one");
  await say(b, a, "two");
  await a.clock.skip(minutes(3));
  // Taken before the removal, to stand for the copy that somebody still has.
  const keys = laptop.app.identity;
  await a.app.devices.revokeDevice(laptop.app.devices.deviceId ?? "");
  await a.clock.skip(minutes(1));
  if (!keys) throw new Error("no keys");

  // Neither the friend nor the phone hears anything of the tablet at first.
  const letGo = [a, b].map((phone) => a.relay.test.hold(idOf(phone)));
  // The 11 minutes that follow outlast the 10 of `newcomersTime`, so the tablet no longer counts
  // as just joined.
  const tablet = await a.another();
  // For some minutes, what a new device writes counts at once.
  await a.clock.skip(minutes(11));
  // No name, the phone, the new tablet and the removed laptop: a borrowed name must help as little
  // as none.
  const names = [undefined, a.app.devices.deviceId, tablet.app.devices.deviceId, laptop.app.devices.deviceId];
  let id = 0;
  for (const name of names) {
    const text = `from ${name}`;
    // The friend gets a plain text, the phone what looks like an own device's copy of a text to
    // that friend. Both bodies are made before either is used, so `id` is already 2 for both in
    // the first round, and `to === a` below keeps the envelope ids apart.
    const bodies: [Phone, object][] = [
      [b, { mid: `w${++id}`, text }],
      [a, { ss: { to: idOf(b), mid: `w${++id}`, text } }],
    ];
    for (const [to, body] of bodies) {
      const ciphertext = await forge(keys, to, body, name);
      // Handed straight to the app, since what comes through the relay is held back.
      await to.app.incoming.handleIncoming({ id: `forged ${id} ${to === a}`, from: idOf(a), ciphertext });
    }
    await a.clock.skip(minutes(1));
  }
  // What was judged "later" gives its device two minutes before a new session is begun. That time
  // is over by now, and still nothing may have come in.
  await a.clock.skip(minutes(10));
  const forged = async (at: Phone, other: Phone) =>
    (await storedAt(at, other)).flatMap(({ text }) => (text.startsWith("from") ? text : []));
  expect([await forged(a, b), await forged(b, a)]).toEqual([[], []]);

  for (const go of letGo) await go();
  await a.clock.skip(minutes(1));
  await tablet.app.contacts.addContact("", "", idOf(b));
  await say(tablet, b, "from the tablet itself");
  await a.clock.skip(minutes(10));
  // The real text begins with "from" too, so the same filter shows that it arrived and that no
  // forged one came with it.
  const own = ["from the tablet itself"];
  expect([await forged(a, b), await forged(b, a)]).toEqual([own, own]);
});

test("devices that fall asleep right after they have joined lose nothing that they tell each other", async () => {
  const { a, b } = await friends();
  const others = [await a.another(), await a.another()];
  await a.clock.jump(hours(73));
  const texts: string[] = [];
  // Two rounds over three devices give "text 0" to "text 5". With single digits, sorting as text
  // restores that order, whichever came first.
  for (const phone of [a, ...others, a, ...others]) {
    await phone.app.contacts.addContact("", "", idOf(b));
    texts.push(`text ${texts.length}`);
    await say(phone, b, texts.at(-1) ?? "");
  }
  await a.clock.skip(minutes(20));
  for (const phone of [a, ...others]) {
    expect((await storedAt(phone, b)).map(({ text }) => text).sort()).toEqual(texts);
    // `settle` sets this for the user's own account once no other device is left that hasn't said
    // how it begins sessions.
    expect(phone.app.rows.certifiedOnly.has(idOf(a))).toBe(true);
  }
});

test("what a new device does while another one is off arrives there", async () => {
  const { a, b } = await friends();
  const tablet = await a.another();
  // What the tablet sends until `mend` piles up, so the phone meets the older session and the
  // certified one together.
  a.wire.cut();
  await tablet.app.contacts.addContact("", "", idOf(b));
  await say(tablet, b, "one");
  // In between, the tablet begins a certified session, in which it goes on only once it has an answer.
  await a.clock.skip(seconds(3));
  // The 3 s outlast the 2 s of `headStart`, so the certified session is begun between the two
  // texts whichever device id sorts first.
  await say(tablet, b, "two");
  await a.clock.jump(hours(1));
  a.wire.mend();
  // Only later would it be asked to write anew.
  await a.clock.skip(seconds(15));
  expect((await storedAt(a, b)).map(({ text }) => text)).toEqual(["one", "two"]);
});

test("what a new device said before its user's other one was restarted arrives there", async () => {
  const [friend, ...both] = await phones(3);
  for (const { app } of both) await app.devices.ensureDeviceId();
  const nameOf = ({ app }: Phone) => app.devices.deviceId ?? "";
  // The one whose id sorts first tries a certified session, and the other answers in that.
  const [phone, laptop] = both.sort((one, other) => (nameOf(one) < nameOf(other) ? -1 : 1));
  if (!laptop || !phone) throw new Error("no phones");
  for (const one of [friend, phone]) await one.register();
  await phone.app.contacts.addContact("", "", idOf(friend));
  const words = phone.app.onboarding.recoveryPhrase.join(" ");
  // Undefined means that it worked. The laptop joins the phone's account this way, so it isn't
  // registered above.
  expect(await laptop.app.recovery.restoreFromPhrase(words)).toBeUndefined();
  laptop.app.onboarding.completeOnboarding();
  await phone.clock.settle();
  await phone.clock.jump(hours(1));
  await say(laptop, friend, "one");
  // `CertifiedOnly` holds in memory what it has tried and what waits, so the phone starts again
  // without that.
  await phone.restart();
  await phone.clock.skip(minutes(5));
  expect((await storedAt(phone, friend)).map(({ text }) => text)).toEqual(["one"]);
});

test("all that a device writes before the relay knows of it reaches the user's others", async () => {
  const { a, b } = await friends();
  await a.clock.skip(minutes(2));
  // Fails only once: the tablet speaks while it isn't listed, and `ensureDeviceRecord` below can
  // then succeed.
  a.relay.test.answer("POST /api/devices", 503, {}, { times: 1 });
  const tablet = await a.another();
  await tablet.app.devices.refreshDevices();
  await tablet.app.contacts.addContact("", "", idOf(b));
  const texts = ["one", "two", "three"];
  for (const text of texts) await say(tablet, b, text);
  await a.clock.skip(seconds(20));
  await tablet.app.devices.ensureDeviceRecord();
  await a.clock.skip(minutes(10));
  expect((await storedAt(a, b)).map(({ text }) => text)).toEqual(texts);
});

test("a friend's new device hears as well that the user's devices always show their certificates", async () => {
  const { a, b } = await friends();
  await say(a, b, "one");
  await say(b, a, "two");
  await a.clock.skip(minutes(3));
  const tablet = await b.another();
  await a.clock.skip(minutes(3));
  await say(a, b, "three");
  await a.clock.skip(minutes(3));
  // For a friend's account, `learn` sets this when one of its devices names `certifiedWord`. The
  // phone's `certifiedTold` has one entry for the friend as a whole, so that alone doesn't show
  // that a later device has yet to hear it.
  expect(tablet.app.rows.certifiedOnly.has(idOf(a))).toBe(true);
});

// At 0 s the line is back before the 2 s of `headStart` are over, at 4 s after that.
test.for([0, 4])(
  "what two devices say as they first meet arrives when the line is back after %i s",
  async (wait) => {
    const { a } = await friends();
    const go = a.relay.test.hold(idOf(a));
    const tablet = await a.another();
    // Deliveries to the account are held, so the phone fetches the list itself to know of the
    // tablet.
    await a.app.devices.refreshDevices();
    const [phoneId = "", tabletId = ""] = [a, tablet].map(({ app }) => app.devices.deviceId);
    // Each begins a session with the other.
    await a.app.linking.signals.sendXf(tabletId, { op: "reject" }, { late: noLimit });
    await tablet.app.linking.signals.sendXf(phoneId, { op: "reject" }, { late: noLimit });
    await a.clock.skip(seconds(wait));
    await go();

    await tablet.app.linking.sync.startLinkedSync(phoneId, "Phone");
    await a.clock.skip(seconds(1));
    // Not awaited, because the clock has to move on for the answer to get through.
    void a.app.linking.sync.acceptSyncInvite();
    await a.clock.skip(seconds(2));
    expect(tablet.app.linking.sync.deviceSync?.stage).not.toBe("waiting");
  },
);

test.for([
  ["to the relay", "/api/rotation"],
  ["to its anonymous way", "/api/pow"],
] as const)(
  "another device hears at once what a new one says that was long in connecting %s",
  async ([, path]) => {
    const both = await phones(2);
    for (const { app } of both) await app.devices.ensureDeviceId();
    const nameOf = ({ app }: Phone) => app.devices.deviceId ?? "";
    // Of two sessions that they begin, that of the device whose id sorts first is kept.
    const [tablet, phone] = both.sort((one, other) => (nameOf(one) < nameOf(other) ? -1 : 1));
    if (!tablet || !phone) throw new Error("no phones");
    await phone.register();
    phone.relay.test.limits.workBits = 1;
    const release = phone.relay.test.holdRequests(path);
    // Awaited only after `release`, since it may not be able to finish while the request is held.
    const restored = tablet.app.recovery.restoreFromPhrase(phone.app.onboarding.recoveryPhrase.join(" "));
    await phone.clock.skip(seconds(3));
    release();
    await phone.clock.settle();
    expect(await restored).toBeUndefined();
    tablet.app.onboarding.completeOnboarding();
    await phone.clock.skip(seconds(3));

    await tablet.app.linking.transfer.startHistoryReceive(nameOf(phone));
    await phone.clock.skip(seconds(1));
    // One second is far less than the minute of `patience`, so the invite can't have depended on a
    // session being begun anew after that.
    expect(phone.app.linking.transfer.invite?.kind).toBe("pull");
  },
);
