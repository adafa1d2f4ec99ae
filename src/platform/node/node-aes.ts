import { type CipherGCM, createCipheriv, createDecipheriv, type DecipherGCM } from "node:crypto";
import type { Aes } from "#crypto/primitives/native-aes.ts";

const tagSize = 16;
/** OpenSSL gets small pieces: allocating a large result costs more than encrypting it. */
const step = 32_768;

/** Synchronous AES-256-GCM, at half the cost of Web Crypto's. A result is valid only until the next call. */
export class NodeAes implements Aes {
  #result = new Uint8Array();

  constructor(private readonly key: Uint8Array) {}

  async seal(nonce: Uint8Array, plain: Uint8Array, aad = new Uint8Array()): Promise<Uint8Array> {
    const cipher = createCipheriv("aes-256-gcm", this.key, nonce).setAAD(aad);
    const sealed = this.#room(plain.length + tagSize);
    run(cipher, plain, sealed);
    sealed.set(cipher.getAuthTag(), plain.length);
    return sealed;
  }

  async open(nonce: Uint8Array, sealed: Uint8Array, aad = new Uint8Array()): Promise<Uint8Array> {
    const cipher = createDecipheriv("aes-256-gcm", this.key, nonce).setAAD(aad);
    cipher.setAuthTag(sealed.subarray(-tagSize));
    const plain = this.#room(sealed.length - tagSize);
    run(cipher, sealed.subarray(0, -tagSize), plain);
    return plain;
  }

  #room(length: number): Uint8Array {
    if (this.#result.length < length) this.#result = new Uint8Array(length);
    return this.#result.subarray(0, length);
  }
}

function run(cipher: CipherGCM | DecipherGCM, from: Uint8Array, to: Uint8Array): void {
  for (let at = 0; at < from.length; at += step) to.set(cipher.update(from.subarray(at, at + step)), at);
  cipher.final();
}
