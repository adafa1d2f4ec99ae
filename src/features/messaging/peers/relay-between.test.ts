/*
 * Puts a dishonest relay between two phones and checks what the first of them makes of the keys it
 * is handed for the second. The fixture starts from the friend's real key bundle, signs it with a
 * signing key of its own and sets the result as the relay's answer. The phones then add each other
 * and write, and the clock moves on so that this can settle before chats, sessions and known keys
 * are looked at. The false answer has to stand before the contacts are added. The last test forges
 * no signature and changes only the caps that the relay states.
 */
import { expect, test } from "vitest";
import { deviceSpk } from "#crypto/devices/device-spk.ts";
import type { SignedText } from "#crypto/devices/device-trust.ts";
import { pqPrekey } from "#crypto/identity/pq-prekeys.ts";
import { fromBase64, toBase64 } from "#crypto/primitives/encoding.ts";
import type { KeyBundle } from "#net/api/key-calls.ts";
import { noLimit } from "#net/channel/relay-item.ts";
import { importFile } from "#test/backups.ts";
import { minutes } from "#test/clock.ts";
import { chatOf, friends, say, storedAt } from "#test/friends.ts";
import { idOf } from "#test/letters.ts";
import { type Phone, phones } from "#test/phone.ts";
import { PlainAccount, PlainDevice } from "#test/plain/plain-device.ts";

/** A relay that stands between two people from the beginning: what it names for each of them, it has signed itself. */
class Between extends PlainAccount {
  constructor(
    private readonly victim: Phone,
    readonly genuine: KeyBundle,
  ) {
    super();
    this.id = idOf(victim);
  }

  /**
   * The identity key and both prekeys stay the friend's own, and only the signing key and the
   * signatures are the relay's. `more` is spread last, so it can add fields or replace those above
   * it, and a `pq_signing_key` is there only if it comes that way.
   */
  name(devices: object[], more: object = {}): void {
    const { genuine, id, victim } = this;
    const prekey = genuine.signed_prekey?.public_key ?? "";
    const { key_id = 2, public_key } = genuine.pq_signed_prekey ?? {};
    // The signature covers the key's number together with its bytes, so it has to be made over the
    // number that the bundle names.
    const pqMessage = pqPrekey.signedMessage(Number(key_id), fromBase64(String(public_key)));
    const bundle = {
      identity_key: genuine.identity_key,
      signing_key: toBase64(this.signing.pub),
      signed_prekey: { ...genuine.signed_prekey, key_id: 1, signature: this.sign(fromBase64(prekey)) },
      pq_signed_prekey: { ...genuine.pq_signed_prekey, signature: this.sign(pqMessage) },
      caps: ["sealed", "x3v2"],
      devices,
      ...more,
    };
    // Both phones use one relay, so the other phone gets this answer when it asks for the victim.
    // The way through JSON drops fields that are undefined, as a real response would.
    victim.relay.test.answer(`/api/keys/${id}`, 200, JSON.parse(JSON.stringify(bundle)));
  }

  /** For which the relay has signed in the friend's place. */
  genuineDevices() {
    return this.genuine.devices.map(({ cert, device_id = "", spk = "" }) => ({
      device_id,
      spk,
      spk_sig: this.sign(deviceSpk.message(device_id, spk)),
      cert: cert && this.signAnew(cert),
    }));
  }

  /**
   * Only `sig_ed` is replaced; the message and whatever else the text carries stay as the friend
   * made them.
   */
  signAnew(text: SignedText): SignedText {
    return { ...text, sig_ed: this.sign(String(text.msg)) };
  }
}

const refusal = expect.stringMatching(/^Velmura refused a changed signing key/);

/**
 * The bundle is fetched before `name` puts another answer in its place, so `genuine` is what the
 * friend really published.
 */
async function strangersWithRelayBetween() {
  const [a, b] = await phones(2, { registered: true });
  const genuine = await a.app.relay.fetchBundle(idOf(b));
  return { a, b, relay: new Between(b, genuine), genuine };
}

async function meet(a: Phone, b: Phone): Promise<void> {
  for (const [one, other] of [
    [a, b],
    [b, a],
  ] as const)
    await one.app.contacts.addContact("", "", idOf(other));
  await a.clock.skip(minutes(1));
}

test("a relay with a device and a signing key of its own gets nothing that it could read", async () => {
  const { a, b, relay } = await strangersWithRelayBetween();
  const device = new PlainDevice("", relay, () => a.clock.now());
  relay.name([device.record()], { device_list: device.deviceList(1, [device]) });
  await meet(a, b);
  await say(a, b, "a secret");
  await a.clock.skip(minutes(1));
  // The address of a session begins with the account it leads to. Exactly one entry, with version
  // 1, is expected: a session made with the relay's device would show as a second entry or another
  // version.
  const versions = [...a.app.sessions.liveSessions].flatMap(([address, { x3dhVersion }]) =>
    address.startsWith(idOf(b)) ? x3dhVersion : [],
  );
  expect(versions).toEqual([1]);
  expect(await a.app.peerKeys.computeSafetyNumber(idOf(b))).toMatch(/^\d{60}$/);
});

test("a signing key that the relay puts beside a friend's other keys is found out, and vouches for nothing", async () => {
  const { a, b, genuine, relay } = await strangersWithRelayBetween();
  relay.name(relay.genuineDevices());
  await meet(a, b);
  a.app.contacts.setVerified(idOf(b), true);
  await say(a, b, "hello");
  await say(b, a, "hi");
  await a.clock.skip(minutes(1));
  // The text can be read by the friend because the prekeys in the bundle are still theirs.
  expect((await storedAt(b, a)).map(({ text }) => text)).toContain("hello");
  expect(chatOf(a, b).messages.map(({ text }) => text)).toContainEqual(refusal);
  // Marking the friend as verified again, now that the notice is there, must have no effect.
  a.app.contacts.setVerified(idOf(b), true);
  expect(a.app.peerKeys.isVerified(idOf(b))).toBe(false);

  // Once the relay is honest, it helps to do what the notice says.
  a.relay.test.answer(`/api/keys/${idOf(b)}`, 200, JSON.parse(JSON.stringify(genuine)));
  // The notice goes with the conversation, which is why only the new text is expected below.
  await a.app.conversations.deleteConversation(chatOf(a, b));
  await a.app.contacts.addContact("", "", idOf(b));
  await say(b, a, "hi again");
  await a.clock.skip(minutes(1));
  expect(chatOf(a, b).messages.map(({ text }) => text)).toEqual(["hi again"]);
  expect(a.app.peerKeys.peerSigningKeys.get(idOf(b))).toBe(genuine.signing_key);
  a.app.contacts.setVerified(idOf(b), true);
  expect(a.app.peerKeys.isVerified(idOf(b))).toBe(true);
});

test("the user hears at once of a false signing key, also where the relay has signed the friend's certificates with it", async () => {
  const { a, b, genuine, relay } = await strangersWithRelayBetween();
  const { device_list = {}, pq_signing_key } = genuine;
  // The friend's real post-quantum signing key stands here beside the false one, and the device
  // list is signed anew as well.
  relay.name(relay.genuineDevices(), { device_list: relay.signAnew(device_list), pq_signing_key });
  await meet(a, b);
  // Only the friend writes, so the notice can't depend on the user having sent anything.
  await say(b, a, "hi");
  await a.clock.skip(minutes(1));
  expect(chatOf(a, b).messages.map(({ text }) => text)).toContainEqual(refusal);
});

test("what a friend has said of sealed envelopes counts on all of the user's devices, and not what the relay says", async () => {
  const { a, b } = await friends();
  await say(b, a, "hello");
  await a.clock.skip(minutes(1));
  // Made after the friend's "hello", so it can hold what they have said of sealed envelopes.
  const backup = await a.app.backups.archives.exportBackupToFile();
  const bundle = await a.app.relay.fetchBundle(idOf(b));
  const claim = (caps: string[]) =>
    a.relay.test.answer(`/api/keys/${idOf(b)}`, 200, JSON.parse(JSON.stringify({ ...bundle, caps })));
  // Gives the senders that the relay could read on the envelopes for the friend. A sealed one
  // names none and adds nothing, so an empty result means that all were sealed; the check inside
  // makes sure that some were sent at all.
  const openlyFrom = async (phone: Phone, text: string) => {
    await phone.app.peerDevices.lookUpAnew(idOf(b));
    a.relay.test.received.length = 0;
    await say(phone, b, text);
    const sent = a.relay.test.received.filter(({ to }) => to.includes(idOf(b)));
    expect(sent).not.toEqual([]);
    return sent.flatMap(({ from }) => from ?? []);
  };

  // The friend says nothing to the new devices.
  b.wire.cut();
  claim(["x3v2"]);
  a.relay.test.without("sealed_only");
  a.relay.test.close(idOf(a));
  // The friend is cut off, so the tablet can have their word only from the user's first phone,
  // while the relay's claim leaves out "sealed".
  const tablet = await a.another();
  await a.clock.skip(minutes(1));
  for (const phone of [a, tablet]) expect.soft(await openlyFrom(phone, "sealed?")).toEqual([]);
  // With the user's other devices cut off too, the backup is the only source left to the restored
  // one.
  for (const { wire } of [a, tablet]) wire.cut();
  const restored = await a.another();
  await importFile(restored, backup);
  expect.soft(await openlyFrom(restored, "sealed?")).toEqual([]);

  for (const { wire } of [a, b]) wire.mend();
  await a.clock.skip(minutes(1));
  // Now the other way round: the relay claims "sealed" while the friend takes it back with empty
  // caps, and the friend's word has to win.
  claim(["sealed", "x3v2"]);
  const control = await b.app.sealing.announcement(idOf(a));
  await b.app.controls.sendControl(idOf(a), { op: "sealed", ...control, caps: [] }, { late: noLimit });
  await a.clock.skip(minutes(1));
  expect(await openlyFrom(a, "not any more")).toEqual([idOf(a)]);
});
