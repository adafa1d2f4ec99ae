/*
 * Seals bytes to an X25519 public key so that the holder of the matching secret can open them
 * without a prior exchange. Sealing makes a fresh key pair for each message and puts its public
 * half in front; opening repeats the key agreement from that half. Both directions derive the
 * cipher key through the same helper and bind the context as associated data, so another context
 * makes opening fail.
 */
import { orNone } from "#core/or-none.ts";
import { utf8 } from "../primitives/encoding.ts";
import {
  chachaOpen,
  chachaSeal,
  concatBytes,
  hkdf,
  type KeyPair,
  randomBytes,
  x25519Pair,
  x25519Shared,
} from "../primitives/primitives.ts";

const keySize = 32;
const nonceSize = 12;
const tagSize = 16;

/** Seals a request to the holder of a public profile's inbox. Both sides name the profile as the context. */
export const voiceSeal = { seal, open };

/** Undefined if `to` isn't a usable public key. */
function seal(to: Uint8Array, context: string, plain: Uint8Array): Uint8Array | undefined {
  if (to.length !== keySize) return undefined;
  const ephemeral = x25519Pair();
  const shared = orNone(() => x25519Shared(ephemeral.secret, to));
  if (!shared) return undefined;
  const nonce = randomBytes(nonceSize);
  const sealed = chachaSeal(sealKey(shared, ephemeral.pub, to), nonce, plain, utf8(context));
  // The layout is 32 bytes of ephemeral key, 12 of nonce, then ciphertext with its tag; `open`
  // slices by these offsets.
  return concatBytes(ephemeral.pub, nonce, sealed);
}

function open({ secret, pub }: KeyPair, context: string, sealed: Uint8Array): Uint8Array | undefined {
  // Less than 32 + 12 + 16 = 60 bytes can't even hold an empty message.
  if (sealed.length < keySize + nonceSize + tagSize) return undefined;
  const ephemeral = sealed.subarray(0, keySize);
  const nonce = sealed.subarray(keySize, keySize + nonceSize);
  const body = sealed.subarray(keySize + nonceSize);
  return orNone(() => {
    const key = sealKey(x25519Shared(secret, ephemeral), ephemeral, pub);
    return chachaOpen(key, nonce, body, utf8(context));
  });
}

/**
 * Both public keys go into the derivation, ephemeral first; swapping them on one side would give a
 * different key.
 */
function sealKey(shared: Uint8Array, ephemeral: Uint8Array, to: Uint8Array): Uint8Array {
  return hkdf(shared, "velmura-voice-req-seal-v1", 32, concatBytes(ephemeral, to));
}
