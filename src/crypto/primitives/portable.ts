import { gcm } from "@noble/ciphers/aes.js";
import { sha256 } from "@noble/hashes/sha2.js";
import { base64 } from "@scure/base";

const encoder = new TextEncoder();

/**
 * The operations that every message passes through and that Node.js has quicker ones for. `#machine-primitives` names
 * this file in the page, and `platform/node/node-primitives.ts` in Node.js. Both give the same answers.
 */
export interface MachinePrimitives {
  utf8(text: string): Uint8Array<ArrayBuffer>;
  toBase64(bytes: Uint8Array): string;
  /** Fails on every text that `toBase64` wouldn't write. */
  fromBase64(text: string): Uint8Array;
  sha256(data: Uint8Array): Uint8Array;
  aesGcmSeal(key: Uint8Array, nonce: Uint8Array, plain: Uint8Array, aad?: Uint8Array): Uint8Array;
  aesGcmOpen(key: Uint8Array, nonce: Uint8Array, sealed: Uint8Array, aad?: Uint8Array): Uint8Array;
}

/** Not WebCrypto, since a browser's own ciphers are asynchronous. Base64 is the browser's where it has one. */
export const machine: MachinePrimitives = {
  utf8: (text) => encoder.encode(text),
  toBase64: (bytes) => base64.encode(bytes),
  fromBase64: (text) => base64.decode(text),
  sha256: (data) => sha256(data),
  aesGcmSeal: (key, nonce, plain, aad) => gcm(key, nonce, aad).encrypt(plain),
  aesGcmOpen: (key, nonce, sealed, aad) => gcm(key, nonce, aad).decrypt(sealed),
};
