import { concatBytes, hkdf, type KeyPair, x25519Shared } from "../primitives/primitives.ts";

const zeros = new Uint8Array(32);
const prefix = new Uint8Array(32).fill(0xff);

/** What a session is agreed with: a long-lived key, a signed prekey, and perhaps one that is used once. */
interface Prekeys<Key> {
  readonly identity: Key;
  readonly signed: Key;
  readonly oneTime?: Key | undefined;
}

/** The key that the starting side computes with the peer's published keys. */
export function startAgreement(
  label: string,
  identity: KeyPair,
  ephemeral: KeyPair,
  theirs: Prekeys<Uint8Array>,
): Uint8Array {
  return derive(label, [
    x25519Shared(identity.secret, theirs.signed),
    x25519Shared(ephemeral.secret, theirs.identity),
    x25519Shared(ephemeral.secret, theirs.signed),
    ...(theirs.oneTime ? [x25519Shared(ephemeral.secret, theirs.oneTime)] : []),
  ]);
}

/** The key that both sides of a new session share, as the answering side computes it. */
export function answerAgreement(
  label: string,
  own: Prekeys<KeyPair>,
  identity: Uint8Array,
  ephemeral: Uint8Array,
): Uint8Array {
  // X25519 passes over the last bit. With it, the same session would begin under another name, and its first message come again.
  if ((ephemeral[31] ?? 0) > 127) throw new Error("ephemeral key");
  return derive(label, [
    x25519Shared(own.signed.secret, identity),
    x25519Shared(own.identity.secret, ephemeral),
    x25519Shared(own.signed.secret, ephemeral),
    ...(own.oneTime ? [x25519Shared(own.oneTime.secret, ephemeral)] : []),
  ]);
}

/** Mixes an ML-KEM secret into the session key, so that breaking X25519 alone doesn't reveal it. */
export function mixKemSecret(label: string, key: Uint8Array, secret: Uint8Array): Uint8Array {
  return hkdf(concatBytes(key, secret), label, 32, zeros);
}

function derive(label: string, secrets: Uint8Array[]): Uint8Array {
  return hkdf(concatBytes(prefix, ...secrets), label, 32, zeros);
}
