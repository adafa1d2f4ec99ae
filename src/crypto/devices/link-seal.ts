import { aesBox } from "../primitives/aes-box.ts";
import { fromBase64, toBase64, utf8 } from "../primitives/encoding.ts";
import { concatBytes, hkdf, randomBytes, x25519Pair, x25519Shared } from "../primitives/primitives.ts";

const keySize = 32;

/** Carries the account's secrets to a new device, sealed to a key that it made for this one request. */
export const linkSeal = { newKeyPair, publicOf, sealTo, open };

function newKeyPair(): { pubB64: string; seedB64: string } {
  const seedB64 = toBase64(randomBytes(keySize));
  return { pubB64: publicOf(seedB64), seedB64 };
}

function publicOf(seedB64: string): string {
  return toBase64(x25519Pair(fromBase64(seedB64)).pub);
}

function sealTo(linkPub: string, rid: string, plain: Uint8Array): Uint8Array {
  const pub = fromBase64(linkPub);
  if (pub.length !== keySize) throw new Error("link key is not an X25519 public key");
  const ephemeral = x25519Pair();
  return concatBytes(ephemeral.pub, aesBox.seal(linkKey(ephemeral.secret, pub, rid), plain));
}

/** Fails on whatever wasn't sealed to this key for this request. */
function open(blob: Uint8Array, seedB64: string, rid: string): Uint8Array {
  if (blob.length <= keySize) throw new Error("link blob too short");
  const key = linkKey(fromBase64(seedB64), blob.subarray(0, keySize), rid);
  return aesBox.open(key, blob.subarray(keySize));
}

function linkKey(secret: Uint8Array, pub: Uint8Array, rid: string): Uint8Array {
  return hkdf(x25519Shared(secret, pub), "velmura/link/v2", 32, utf8(rid));
}
