import { expect, test } from "vitest";
import { deviceSpk } from "#crypto/devices/device-spk.ts";
import type { SignedText } from "#crypto/devices/device-trust.ts";
import { pqPrekey } from "#crypto/identity/pq-prekeys.ts";
import { fromBase64, toBase64 } from "#crypto/primitives/encoding.ts";
import type { KeyBundle } from "#net/api/key-calls.ts";
import { minutes } from "#test/clock.ts";
import { chatOf, say, storedAt } from "#test/friends.ts";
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

  name(devices: object[], more: object = {}): void {
    const { genuine, id, victim } = this;
    const prekey = genuine.signed_prekey?.public_key ?? "";
    const { key_id = 2, public_key } = genuine.pq_signed_prekey ?? {};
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
    victim.relay.test.answer(`/api/keys/${id}`, 200, JSON.parse(JSON.stringify(bundle)));
  }

  /** For which the relay has signed in the friend's place. */
  genuineDevices() {
    return this.genuine.devices.map(({ cert, device_id = "", spk = "" }) => ({
      ...{ device_id, spk, spk_sig: this.sign(deviceSpk.message(device_id, spk)) },
      cert: cert && this.signAnew(cert),
    }));
  }

  signAnew(text: SignedText): SignedText {
    return { ...text, sig_ed: this.sign(String(text.msg)) };
  }
}

const refusal = expect.stringMatching(/^Velmura refused a changed signing key/);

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
  const versions = [...a.app.sessions.liveSessions].flatMap(([address, { x3dhVersion }]) =>
    address.startsWith(idOf(b)) ? x3dhVersion : [],
  );
  expect(versions).toEqual([1]);
  expect(await a.app.peerKeys.computeSafetyNumber(idOf(b))).toMatch(/^\d{60}$/);
});

test("a signing key that the relay puts beside a friend's other keys is found out, and vouches for nothing", async () => {
  const { a, b, relay } = await strangersWithRelayBetween();
  relay.name(relay.genuineDevices());
  await meet(a, b);
  a.app.contacts.setVerified(idOf(b), true);
  await say(a, b, "hello");
  await say(b, a, "hi");
  await a.clock.skip(minutes(1));
  expect((await storedAt(b, a)).map(({ text }) => text)).toContain("hello");
  expect(chatOf(a, b).messages.map(({ text }) => text)).toContainEqual(refusal);
  a.app.contacts.setVerified(idOf(b), true);
  expect(a.app.peerKeys.isVerified(idOf(b))).toBe(false);
});

test("the user hears at once of a false signing key, also where the relay has signed the friend's certificates with it", async () => {
  const { a, b, genuine, relay } = await strangersWithRelayBetween();
  const { device_list = {}, pq_signing_key } = genuine;
  relay.name(relay.genuineDevices(), { device_list: relay.signAnew(device_list), pq_signing_key });
  await meet(a, b);
  await say(b, a, "hi");
  await a.clock.skip(minutes(1));
  expect(chatOf(a, b).messages.map(({ text }) => text)).toContainEqual(refusal);
});
