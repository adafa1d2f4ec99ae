import { JsonObject } from "#core/json-object.ts";
import { fromBase64, toBase64, utf8 } from "../primitives/encoding.ts";
import { aesGcmOpen, aesGcmSeal, concatBytes, hkdf, randomBytes } from "../primitives/primitives.ts";

const tagSize = 16;
/** An honest header is smaller. One that a peer has padded isn't kept in memory. */
const maxKeptHeader = 4_096;
const aeadLabel = utf8("velmura/ratchet/aead/v1");

/** Says which key opens a message. It travels in the open, but a changed one opens nothing. Keys are base64. */
export interface RatchetHeader {
  /** The sender's ratchet key, which names the chain. */
  readonly dh: string;
  /** How many messages the sender's previous chain had. */
  readonly pn: number;
  /** The message's place in its chain. */
  readonly n: number;
  /** The sender's ML-KEM key, for the answer. */
  readonly pqk?: string | undefined;
  /** The ML-KEM ciphertext for the peer's latest key. */
  readonly pqct?: string | undefined;
}

/** In the form that travels: `n` is the nonce, `mac` the tag, all of them base64. */
export interface RatchetMessage {
  readonly h: RatchetHeader;
  readonly n: string;
  readonly ct: string;
  readonly mac: string;
}

export function readRatchetMessage(value: unknown): RatchetMessage {
  const json = new JsonObject(value);
  const h = json.object("h");
  return {
    h: {
      dh: h.text("dh"),
      pn: h.integer("pn"),
      n: h.integer("n"),
      pqk: h.textOrNone("pqk"),
      pqct: h.textOrNone("pqct"),
    },
    n: json.text("n"),
    ct: json.text("ct"),
    mac: json.text("mac"),
  };
}

/** Seals or opens the messages that go in one direction. Each has its own key, and its header as additional data. */
export class MessageCipher {
  /** The last header as additional data. It has 3 kB, of which only the number changes along a chain. */
  #last: { h: RatchetHeader; bytes: Uint8Array; number: Uint8Array } | undefined;

  seal(messageKey: Uint8Array, h: RatchetHeader, plain: Uint8Array): RatchetMessage {
    const nonce = randomBytes(12);
    const sealed = aesGcmSeal(hkdf(messageKey, aeadLabel), nonce, plain, this.#aad(h));
    const ct = sealed.subarray(0, -tagSize);
    const mac = sealed.subarray(-tagSize);
    return { h, n: toBase64(nonce), ct: toBase64(ct), mac: toBase64(mac) };
  }

  open(messageKey: Uint8Array, { h, n, ct, mac }: RatchetMessage): Uint8Array {
    const tag = fromBase64(mac);
    if (tag.length !== tagSize) throw new Error("tag size");
    const sealed = concatBytes(fromBase64(ct), tag);
    return aesGcmOpen(hkdf(messageKey, aeadLabel), fromBase64(n), sealed, this.#aad(h));
  }

  /** The header's fields, joined by "|". The next call may overwrite the result. */
  #aad(h: RatchetHeader): Uint8Array {
    const number = utf8(String(h.n));
    const last = this.#last;
    if (last && sameChain(last.h, h) && last.number.length === number.length) {
      last.number.set(number);
      return last.bytes;
    }
    const before = utf8(`${h.dh}|${h.pn}|`);
    const after = [h.pqk, h.pqct].map((field) => (field === undefined ? "" : `|${field}`)).join("");
    const bytes = concatBytes(before, number, utf8(after));
    const place = bytes.subarray(before.length, before.length + number.length);
    this.#last = bytes.length <= maxKeptHeader ? { h, bytes, number: place } : undefined;
    return bytes;
  }
}

function sameChain(a: RatchetHeader, b: RatchetHeader): boolean {
  return a.dh === b.dh && a.pn === b.pn && a.pqk === b.pqk && a.pqct === b.pqct;
}
