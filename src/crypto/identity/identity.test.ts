/*
 * Recomputes an account's keys with Node's crypto and compares them with what the identity and key
 * functions return. The words give a seed, the seed gives keys by label, and some of those, such
 * as the echo and sync keys, are the input for further labels. From the same `holder` a linked
 * device is then built out of handed-over secrets, to check which keys it has and which calls it
 * refuses. The last test covers the bundle with which an account registers.
 */
import { createPrivateKey, createPublicKey, hkdfSync, pbkdf2Sync, verify } from "node:crypto";
import { describe, expect, test } from "vitest";
import { fromBase64, toBase64 } from "../primitives/encoding.ts";
import { randomBytes } from "../primitives/primitives.ts";
import {
  communityBoxPair,
  communityMarkPair,
  echoPseudonymPair,
  orgBoxPair,
  orgMarkPair,
  voiceBoxKeyPair,
  voiceKeyPair,
} from "../zidure/zidure-keys.ts";
import { deviceKeysOf, linkedLabels, VelmuraIdentity } from "./identity.ts";
import { deriveBackupKey, deriveBackupKeyV2, deriveCloudSeed, deriveDbKey, forgetSeed } from "./word-keys.ts";

const words = "legal winner thank year wave sausage worth useful legal winner thank yellow";
/**
 * The BIP-39 way from words to seed: 2048 rounds of PBKDF2 with SHA-512, giving 64 bytes.
 */
const seed = pbkdf2Sync(words, "mnemonic", 2048, 64, "sha512");
const share = new Uint8Array(32).fill(7);
const deviceSeed = new Uint8Array(32).fill(9);

/**
 * The label is HKDF's info, so one input yields a separate key for each label. Changing a label
 * changes the key, and with it what existing accounts derive.
 */
const derived = (ikm: Uint8Array, label: string, length = 32) =>
  Buffer.from(hkdfSync("sha256", ikm, "", label, length));
const x25519 = (secret: Uint8Array) => publicKey("6e", secret);
const ed25519 = (secret: Uint8Array) => publicKey("70", secret);

function publicKey(algorithm: string, secret: Uint8Array): Buffer {
  // Node doesn't import a raw secret as DER, so the fixed PKCS#8 head for a 32-byte key is put
  // before it. Only the algorithm byte differs between X25519 and Ed25519.
  const key = Buffer.concat([Buffer.from(`302e020100300506032b65${algorithm}04220420`, "hex"), secret]);
  const pair = createPrivateKey({ key, format: "der", type: "pkcs8" });
  // The SPKI form ends with the raw public key, so its last 32 bytes are the key itself.
  return createPublicKey(pair).export({ format: "der", type: "spki" }).subarray(-32);
}

/**
 * The spaces and the line break around the words must not count: the expected values come from the
 * bare words.
 */
const holder = VelmuraIdentity.fromMnemonic(`  ${words}\n`);
// Not derived from the words. The device rows below need it, and the linked device, which gets
// none, is refused its device identity key.
holder.deviceSeed = deviceSeed;
const echoKey = derived(seed, "velmura/echo/v1");
const syncKey = derived(seed, "velmura/lan-sync/v1");

describe("the key ring", () => {
  // Each row holds a name, the key found and the key expected. Strings stand where the function
  // returns text, so their encoding is checked too, such as hex for the database key and base64
  // for the backup key.
  test.each<[string, Uint8Array | string, Uint8Array | string]>([
    ["identity key", holder.identityPub, x25519(derived(seed, "velmura/identity/v1"))],
    ["identity pair", holder.identityKeyPair().pub, holder.identityPub],
    ["signing key", holder.signingPub, ed25519(derived(seed, "velmura/signing/v1"))],
    ["signed prekey", holder.signedPreKeyPub(), x25519(derived(seed, "velmura/spk/1/v1"))],
    ["one-time prekey", holder.oneTimePreKeyPair(50).pub, x25519(derived(seed, "velmura/otk/50/v1"))],
    ["post-quantum prekey", holder.pqPreKeySeed(2), derived(seed, "velmura/pq-spk/2/v1", 64)],
    ["post-quantum signing", holder.pqSigningSeed(), derived(seed, "velmura/pq-signing/v1")],
    ["knock key", holder.knockKeyPair().pub, x25519(derived(seed, "velmura/discovery-knock/v1"))],
    ["ballot key", holder.ballotKey(), derived(seed, "velmura/ballot/v1")],
    ["Zidure key", holder.echoKey(), echoKey],
    ["sync key", holder.syncKey(), syncKey],
    ["media holder key", holder.mediaHolderKey(), derived(syncKey, "velmura/media-holder/v1")],
    ["sync archive", holder.syncArchiveKey(), derived(syncKey, "velmura/sync-archive/v1").toString("base64")],
    ["pseudonym", echoPseudonymPair(echoKey, "é").pub, ed25519(derived(echoKey, "velmura/echo-pn/v1:é"))],
    ["profile", voiceKeyPair(echoKey).pub, ed25519(derived(echoKey, "velmura/voice/v1:0"))],
    ["profile inbox", voiceBoxKeyPair(echoKey).pub, x25519(derived(echoKey, "velmura/voice-box/v1:0"))],
    ["organisation box", orgBoxPair(echoKey, "o").pub, x25519(derived(echoKey, "velmura/org-box/v1:o"))],
    ["organisation mark", orgMarkPair(echoKey, "o").pub, ed25519(derived(echoKey, "velmura/org-mark/v1:o"))],
    [
      "community box",
      communityBoxPair(echoKey, "c", 3).pub,
      x25519(derived(echoKey, "velmura/member-box/v1:c:3")),
    ],
    ["community mark", communityMarkPair(echoKey, "c", 0).pub, echoPseudonymPair(echoKey, "c").pub],
    ["later community mark", communityMarkPair(echoKey, "c", 2).pub, echoPseudonymPair(echoKey, "c#2").pub],
    ["backup key", deriveBackupKey(words), derived(seed, "velmura/backup/v1").toString("base64")],
    [
      "backup key with a share",
      deriveBackupKeyV2(words, toBase64(share)),
      derived(Buffer.concat([derived(seed, "velmura/backup/v1"), share]), "velmura/backup/v2").toString(
        "base64",
      ),
    ],
    ["cloud seed", deriveCloudSeed(words), derived(seed, "velmura/cloud/sign/v1")],
    ["database key", deriveDbKey(words), derived(seed, "velmura/db/v1").toString("hex")],
    ["device identity", holder.deviceIdentityKeyPair().pub, x25519(derived(deviceSeed, "velmura/dev-ik/v1"))],
    ["device prekey", holder.deviceSignedPreKeyPub(), x25519(derived(deviceSeed, "velmura/dev-spk/1/v1"))],
    ["device KEM", deviceKeysOf(deviceSeed).kemSeed, derived(deviceSeed, "velmura/dev-pq-spk/1/v1", 64)],
  ])("derives the %s from its label", (_, found, expected) => {
    // Bytes are compared as hex, since a Buffer and a Uint8Array with the same content aren't
    // equal to `toEqual`.
    expect(typeof found === "string" ? found : Buffer.from(found).toString("hex")).toBe(
      typeof expected === "string" ? expected : Buffer.from(expected).toString("hex"),
    );
  });

  test("survives that its seed is forgotten, and takes the words as they are written", () => {
    // `holder` was made before this call and must still derive its keys after it.
    forgetSeed();
    expect(holder.echoKey()).toEqual(new Uint8Array(echoKey));
    // Replaces only the first space. Spacing between words isn't evened out, so one doubled space
    // leads to another account.
    const spaced = VelmuraIdentity.fromMnemonic(words.replace(" ", "  "));
    expect(spaced.identityPub).not.toEqual(holder.identityPub);
    // The first two derived bytes, big-endian, cut to 14 bits: 0 to 16383.
    expect(holder.registrationId).toBe(derived(seed, "velmura/regid/v1", 2).readUInt16BE() & 0x3fff);
    expect(holder.fingerprint).toMatch(/^velmura:[\w-]{4}…[\w-]{3}$/);
    expect(VelmuraIdentity.generate().words).toHaveLength(12);
  });
});

describe("a linked device", () => {
  const secrets = holder.linkedSecrets();
  const linked = VelmuraIdentity.fromLinkedSecrets(
    holder.identityPub,
    holder.signingPub,
    holder.registrationId,
    secrets,
  );

  test("has the keys that it was given, and no others", () => {
    // Compares the order as well as the labels, and the lengths below rely on that order.
    expect([...secrets.keys()]).toEqual(linkedLabels);
    const lengths = [...secrets.values()].map((secret) => fromBase64(secret).length);
    // The fifty in the middle are the one-time prekeys. 15 and 16 are the lengths that `lostCode`
    // and `pinVerifier` ask for, so a linked device can compute both.
    expect(lengths).toEqual([32, 32, 64, 64, ...Array(50).fill(32), 32, 32, 32, 32, 15, 16, 32]);
    expect(linked.identityKeyPair()).toEqual(holder.identityKeyPair());
    expect(linked.pqPreKeySeed(1)).toEqual(holder.pqPreKeySeed(1));
    // 50 is the last one handed over; the table below shows that 51 is refused.
    expect(linked.oneTimePreKeyPair(50)).toEqual(holder.oneTimePreKeyPair(50));
    expect(linked.syncArchiveKey()).toBe(holder.syncArchiveKey());
    // Without a device seed the device prekey is the account's own signed prekey. `holder` has a
    // seed, so its device prekey comes from that instead.
    expect(linked.deviceSignedPreKeyPub()).toEqual(holder.signedPreKeyPub());
    expect(linked.isHolder).toBe(false);
  });

  // Each row has the expected message and a call that must fail with it. The calls are wrapped in
  // functions so that they throw inside `expect` and not while the table is built. In the last row
  // "AAAA" decodes to only 3 bytes.
  test.each<[string, () => unknown]>([
    ["a linked device does not hold velmura/signing/v1", () => linked.sign(share)],
    ["a linked device does not hold velmura/pq-signing/v1", () => linked.pqSigningSeed()],
    ["a linked device does not hold velmura/otk/51/v1", () => linked.oneTimePreKeyPair(51)],
    ["only a holder hands out secrets", () => linked.linkedSecrets()],
    ["only a holder registers the account", () => linked.buildRegistrationBundle()],
    ["no device seed", () => linked.deviceIdentityKeyPair()],
    ["a linked device never holds velmura/signing/v1", () => given("velmura/signing/v1")],
    ["a linked device never holds velmura/db/v1", () => given("velmura/db/v1")],
    ["a linked device never holds velmura/backup/v9", () => given("velmura/backup/v9")],
    ["identity key does not match the account", () => given("velmura/identity/v1")],
    ["backup share must be 32 bytes", () => deriveBackupKeyV2(words, "AAAA")],
  ])("is refused: %s", (reason, use) => {
    expect(use).toThrow(reason);
  });

  // Offers a linked device a single secret of random bytes. Labels kept from linked devices are
  // refused by name, while the identity label is allowed but its random secret doesn't yield the
  // account's public key.
  function given(label: string) {
    const secret = toBase64(randomBytes(32));
    return VelmuraIdentity.fromLinkedSecrets(
      holder.identityPub,
      holder.signingPub,
      1,
      new Map([[label, secret]]),
    );
  }
});

test("an account registers with a prekey that it signed", () => {
  // The two post-quantum values land in different places: the signing key at the top level, the
  // signature inside `signed_prekey`.
  const bundle = holder.buildRegistrationBundle({ pq_signing_key: "k", spk_pq_signature: "s" });
  expect(Object.keys(bundle)).toEqual([
    "identity_key",
    "signing_key",
    "registration_id",
    "signed_prekey",
    "one_time_prekeys",
    "pq_signing_key",
  ]);
  const { public_key, signature, pq_signature } = bundle.signed_prekey;
  // A JWK takes base64url, while the bundle carries plain base64, so the key is encoded again.
  const signing = createPublicKey({
    key: { kty: "OKP", crv: "Ed25519", x: Buffer.from(bundle.signing_key, "base64").toString("base64url") },
    format: "jwk",
  });
  // The signature is over the raw bytes of the prekey, not over its base64 text. The digest is
  // null because Ed25519 does its own hashing.
  expect(verify(null, Buffer.from(public_key, "base64"), signing, Buffer.from(signature, "base64"))).toBe(
    true,
  );
  expect(pq_signature).toBe("s");
  // With no count given, the list runs up to prekey 50, the same last one that a linked device
  // holds.
  expect(bundle.one_time_prekeys.at(-1)).toEqual({
    key_id: 50,
    public_key: toBase64(holder.oneTimePreKeyPair(50).pub),
  });

  // A count of 0 must give an empty list and not fall back to the default. Without post-quantum
  // values their fields don't appear in the JSON at all.
  const plain = holder.buildRegistrationBundle(undefined, undefined, { oneTimeCount: 0 });
  expect(plain.one_time_prekeys).toEqual([]);
  expect(JSON.stringify(plain)).not.toContain("pq_");
});
