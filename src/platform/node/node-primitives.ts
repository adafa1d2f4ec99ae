import { createCipheriv, createDecipheriv, createHash } from "node:crypto";
import { type MachinePrimitives, machine as portable } from "#crypto/primitives/portable.ts";

const nonceSize = 12;
const tagSize = 16;

/** What `#machine-primitives` names in Node.js. */
export const machine: MachinePrimitives = {
  utf8: (text) => joined(Buffer.from(text)),
  toBase64: (bytes) => Buffer.from(bytes.buffer, bytes.byteOffset, bytes.length).toString("base64"),

  fromBase64(text) {
    // Node.js skips what it can't read and never fails, so the text has to come out again as it went in.
    const bytes = Buffer.from(text, "base64");
    if (bytes.toString("base64") !== text) throw new Error("invalid base64");
    return joined(bytes);
  },

  sha256: (data) => joined(createHash("sha256").update(data).digest()),

  aesGcmSeal(key, nonce, plain, aad) {
    // The two libraries differ in which unusual nonces they accept.
    if (nonce.length !== nonceSize) return portable.aesGcmSeal(key, nonce, plain, aad);
    const cipher = createCipheriv("aes-256-gcm", key, nonce);
    if (aad) cipher.setAAD(aad);
    return joined(cipher.update(plain), cipher.final(), cipher.getAuthTag());
  },

  aesGcmOpen(key, nonce, sealed, aad) {
    if (nonce.length !== nonceSize) return portable.aesGcmOpen(key, nonce, sealed, aad);
    // Without the length, Node.js would accept a shortened tag.
    const cipher = createDecipheriv("aes-256-gcm", key, nonce, { authTagLength: tagSize });
    cipher.setAuthTag(sealed.subarray(-tagSize));
    if (aad) cipher.setAAD(aad);
    const plain = cipher.update(sealed.subarray(0, -tagSize));
    try {
      return joined(plain, cipher.final());
    } catch (cause) {
      throw new Error("aes-gcm: invalid tag", { cause });
    }
  },
};

/** Copies into plain bytes. A small `Buffer` shares its memory with others, and its `slice` makes no copy. */
function joined(...parts: Buffer[]): Uint8Array<ArrayBuffer> {
  const bytes = new Uint8Array(parts.reduce((length, part) => length + part.length, 0));
  let at = 0;
  for (const part of parts) {
    bytes.set(part, at);
    at += part.length;
  }
  return bytes;
}
