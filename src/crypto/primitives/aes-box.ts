import { aesGcmOpen, aesGcmSeal, concatBytes, randomBytes } from "./primitives.ts";

const nonceSize = 12;
const tagSize = 16;

/** AES-256-GCM under a fresh nonce, which goes before the ciphertext. The tag comes last. */
export const aesBox = {
  seal(key: Uint8Array, plain: Uint8Array, aad?: Uint8Array): Uint8Array {
    const nonce = randomBytes(nonceSize);
    return concatBytes(nonce, aesGcmSeal(key, nonce, plain, aad));
  },
  open(key: Uint8Array, box: Uint8Array, aad?: Uint8Array): Uint8Array {
    return aesGcmOpen(key, box.subarray(0, nonceSize), box.subarray(nonceSize), aad);
  },
};

/** AES-256-GCM under a fresh nonce, with the tag between nonce and ciphertext, as the public side has it. */
export const tagFirstBox = {
  seal(key: Uint8Array, plain: Uint8Array, aad?: Uint8Array): Uint8Array {
    return tagToFront(aesBox.seal(key, plain, aad));
  },
  open(key: Uint8Array, box: Uint8Array, aad?: Uint8Array): Uint8Array {
    return aesBox.open(key, tagToEnd(box), aad);
  },
};

export function tagToFront(box: Uint8Array): Uint8Array {
  return concatBytes(box.subarray(0, nonceSize), box.subarray(-tagSize), box.subarray(nonceSize, -tagSize));
}

export function tagToEnd(box: Uint8Array): Uint8Array {
  const body = nonceSize + tagSize;
  return concatBytes(box.subarray(0, nonceSize), box.subarray(body), box.subarray(nonceSize, body));
}
