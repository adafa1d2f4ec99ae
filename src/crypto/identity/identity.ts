import { generateMnemonic } from "@scure/bip39";
import { wordlist } from "@scure/bip39/wordlists/english.js";
import { ed25519Pair, ed25519Sign } from "../primitives/ed25519.ts";
import { b64u, fromBase64, toBase64 } from "../primitives/encoding.ts";
import { hkdf, type KeyPair, sameBytes, sha256, x25519Pair } from "../primitives/primitives.ts";
import { seedOf } from "./word-keys.ts";

const identityLabel = "velmura/identity/v1";
const signingLabel = "velmura/signing/v1";
const signedPreKeyLabel = "velmura/spk/1/v1";
const pqPreKeyLabel = (n: number) => `velmura/pq-spk/${n}/v1`;
const oneTimePreKeyLabel = (n: number) => `velmura/otk/${n}/v1`;
const oneTimePreKeys = 50;

/** What a linked device is given. All other keys of the account stay with the words. */
export const linkedLabels: readonly string[] = [
  identityLabel,
  signedPreKeyLabel,
  pqPreKeyLabel(1),
  pqPreKeyLabel(2),
  ...Array.from({ length: oneTimePreKeys }, (_, index) => oneTimePreKeyLabel(index + 1)),
  "velmura/discovery-knock/v1",
  "velmura/ballot/v1",
  "velmura/echo/v1",
  "velmura/lan-sync/v1",
  "velmura/lost-device/v1",
  "velmura/pin-salt/v1",
  "velmura/pin-key/v1",
];

const neverLinked = /^velmura\/(?:(?:signing|pq-signing|db)\/v1$|backup\/|cloud\/)/;

/** A signed prekey, as the relay hands it out. */
interface SignedPreKey {
  key_id: number;
  public_key: string;
  signature: string;
  pq_signature?: string;
}

export interface PqSignedPreKey extends SignedPreKey {
  alg: string;
}

/** What a new account registers with. */
export interface RegistrationBundle {
  identity_key: string;
  signing_key: string;
  registration_id: number;
  signed_prekey: SignedPreKey;
  one_time_prekeys: { key_id: number; public_key: string }[];
  pq_signed_prekey?: PqSignedPreKey;
  pq_signing_key?: string;
}

/** Shows that the account's post-quantum signing key stands behind its signed prekey. */
export interface PqProof {
  pq_signing_key: string;
  spk_pq_signature: string;
}

/** The three keys that one device has for itself. */
export interface DeviceKeySet {
  dik: Uint8Array;
  dspk: Uint8Array;
  kemSeed: Uint8Array;
}

/**
 * The account: a ring of keys that all come from its recovery words. A holder has the words; a linked device
 * has a part of the ring and can't sign for the account.
 */
export class VelmuraIdentity {
  /** Short enough to show. */
  readonly fingerprint: string;
  /** What this device's own keys come from; set once it is read. */
  deviceSeed: Uint8Array | undefined;

  private constructor(
    /** Empty on a linked device. */
    readonly phrase: string,
    readonly identityPub: Uint8Array,
    readonly signingPub: Uint8Array,
    readonly registrationId: number,
    readonly linked?: ReadonlyMap<string, Uint8Array>,
  ) {
    this.fingerprint = fingerprintOf(identityPub);
  }

  /** Doesn't validate the words: the caller checks them first. */
  static fromMnemonic(words: string): VelmuraIdentity {
    const seed = seedOf(words);
    const [high = 0, low = 0] = hkdf(seed, "velmura/regid/v1", 2);
    return new VelmuraIdentity(
      words.trim(),
      x25519Pair(hkdf(seed, identityLabel)).pub,
      ed25519Pair(hkdf(seed, signingLabel)).pub,
      ((high << 8) | low) & 0x3fff,
    );
  }

  static generate(): VelmuraIdentity {
    return VelmuraIdentity.fromMnemonic(generateMnemonic(wordlist, 128));
  }

  static fromLinkedSecrets(
    identityPub: Uint8Array,
    signingPub: Uint8Array,
    registrationId: number,
    secrets: ReadonlyMap<string, string>,
  ): VelmuraIdentity {
    const linked = new Map<string, Uint8Array>();
    for (const [label, secret] of secrets) {
      if (neverLinked.test(label)) throw new Error(`a linked device never holds ${label}`);
      linked.set(label, fromBase64(secret));
    }
    const identitySecret = linked.get(identityLabel);
    if (identitySecret && !sameBytes(x25519Pair(identitySecret).pub, identityPub)) {
      throw new Error("identity key does not match the account");
    }
    return new VelmuraIdentity("", identityPub, signingPub, registrationId, linked);
  }

  get words(): string[] {
    return this.phrase.split(" ");
  }

  get isHolder(): boolean {
    return !this.linked && this.phrase !== "";
  }

  /** The ring's key under a label. On a linked device it has the length that it was given with. */
  key(label: string, length = 32): Uint8Array {
    if (!this.linked) return hkdf(seedOf(this.phrase), label, length);
    const key = this.linked.get(label);
    if (!key) throw new Error(`a linked device does not hold ${label}`);
    return key;
  }

  /** What a device of the same account needs to take part, by label and as base64. */
  linkedSecrets(): Map<string, string> {
    if (!this.isHolder) throw new Error("only a holder hands out secrets");
    return new Map(linkedLabels.map((label) => [label, toBase64(this.key(label, lengthOf(label)))]));
  }

  identityKeyPair(): KeyPair {
    return x25519Pair(this.key(identityLabel));
  }

  sign(message: Uint8Array): Uint8Array {
    return ed25519Sign(message, this.key(signingLabel));
  }

  pqSigningSeed(): Uint8Array {
    return this.key("velmura/pq-signing/v1");
  }

  signedPreKeyPair(): KeyPair {
    return x25519Pair(this.key(signedPreKeyLabel));
  }

  signedPreKeyPub(): Uint8Array {
    return this.signedPreKeyPair().pub;
  }

  oneTimePreKeyPair(n: number): KeyPair {
    return x25519Pair(this.key(oneTimePreKeyLabel(n)));
  }

  pqPreKeySeed(n: number): Uint8Array {
    return this.key(pqPreKeyLabel(n), 64);
  }

  knockKeyPair(): KeyPair {
    return x25519Pair(this.key("velmura/discovery-knock/v1"));
  }

  ballotKey(): Uint8Array {
    return this.key("velmura/ballot/v1");
  }

  /** The Zidure key: whatever the account is on the public side comes from it. */
  echoKey(): Uint8Array {
    return this.key("velmura/echo/v1");
  }

  /** Shared by the account's own devices. */
  syncKey(): Uint8Array {
    return this.key("velmura/lan-sync/v1");
  }

  mediaHolderKey(): Uint8Array {
    return hkdf(this.syncKey(), "velmura/media-holder/v1");
  }

  syncArchiveKey(): string {
    return toBase64(hkdf(this.syncKey(), "velmura/sync-archive/v1"));
  }

  deviceIdentityKeyPair(): KeyPair {
    return deviceIdentityPair(this.ownDeviceSeed());
  }

  /** The account's own signed prekey while the device has no seed. */
  deviceSignedPreKeyPair(): KeyPair {
    return this.deviceSeed ? deviceSignedPair(this.deviceSeed) : this.signedPreKeyPair();
  }

  deviceSignedPreKeyPub(): Uint8Array {
    return this.deviceSignedPreKeyPair().pub;
  }

  deviceKemSeed(): Uint8Array {
    return deviceKemSeedOf(this.ownDeviceSeed());
  }

  buildRegistrationBundle(
    proof?: PqProof,
    pqPreKey?: PqSignedPreKey,
    { oneTimeCount = oneTimePreKeys } = {},
  ): RegistrationBundle {
    if (!this.isHolder) throw new Error("only a holder registers the account");
    const signedPreKey = this.signedPreKeyPub();
    return {
      identity_key: toBase64(this.identityPub),
      signing_key: toBase64(this.signingPub),
      registration_id: this.registrationId,
      signed_prekey: {
        key_id: 1,
        public_key: toBase64(signedPreKey),
        signature: toBase64(this.sign(signedPreKey)),
        ...(proof && { pq_signature: proof.spk_pq_signature }),
      },
      one_time_prekeys: Array.from({ length: oneTimeCount }, (_, index) => ({
        key_id: index + 1,
        public_key: toBase64(this.oneTimePreKeyPair(index + 1).pub),
      })),
      ...(pqPreKey && { pq_signed_prekey: pqPreKey }),
      ...(proof && { pq_signing_key: proof.pq_signing_key }),
    };
  }

  private ownDeviceSeed(): Uint8Array {
    if (!this.deviceSeed) throw new Error("no device seed");
    return this.deviceSeed;
  }
}

export function deviceKeysOf(seed: Uint8Array): DeviceKeySet {
  return {
    dik: deviceIdentityPair(seed).pub,
    dspk: deviceSignedPair(seed).pub,
    kemSeed: deviceKemSeedOf(seed),
  };
}

function deviceIdentityPair(seed: Uint8Array): KeyPair {
  return x25519Pair(hkdf(seed, "velmura/dev-ik/v1"));
}

function deviceSignedPair(seed: Uint8Array): KeyPair {
  return x25519Pair(hkdf(seed, "velmura/dev-spk/1/v1"));
}

function deviceKemSeedOf(seed: Uint8Array): Uint8Array {
  return hkdf(seed, "velmura/dev-pq-spk/1/v1", 64);
}

function fingerprintOf(pub: Uint8Array): string {
  const text = b64u(sha256(pub));
  return `velmura:${text.slice(0, 4)}…${text.slice(-3)}`;
}

function lengthOf(label: string): number {
  if (label.startsWith("velmura/pq-spk/")) return 64;
  if (label === "velmura/pin-salt/v1") return 16;
  return label === "velmura/lost-device/v1" ? 15 : 32;
}
