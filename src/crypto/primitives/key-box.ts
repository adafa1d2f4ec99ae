import { tagFirstBox } from "./aes-box.ts";
import { utf8 } from "./encoding.ts";
import { concatBytes, hkdf, type KeyPair, x25519Pair, x25519Shared } from "./primitives.ts";

/**
 * Seals to whoever holds an X25519 key; nobody can tell from whom it comes. The label says what it is for, and
 * keeps it from opening as anything else.
 */
export const keyBox = { seal, open };

function seal(plain: Uint8Array, to: Uint8Array, label: string): Uint8Array {
  const ephemeral = x25519Pair();
  const key = hkdf(x25519Shared(ephemeral.secret, to), label, 32, concatBytes(ephemeral.pub, to));
  return concatBytes(ephemeral.pub, tagFirstBox.seal(key, plain, utf8(label)));
}

/** Fails on whatever wasn't sealed to this key under this label. */
function open(box: Uint8Array, { secret, pub }: KeyPair, label: string): Uint8Array {
  const ephemeral = box.subarray(0, 32);
  const key = hkdf(x25519Shared(secret, ephemeral), label, 32, concatBytes(ephemeral, pub));
  return tagFirstBox.open(key, box.subarray(32), utf8(label));
}
