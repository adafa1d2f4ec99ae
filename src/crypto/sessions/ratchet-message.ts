import { JsonObject } from "#core/json-object.ts";
import { fromBase64, toBase64, utf8 } from "../primitives/encoding.ts";
import { aesGcmOpen, aesGcmSeal, concatBytes, hkdf, randomBytes } from "../primitives/primitives.ts";

const tagSize = 16;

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
  /** What this chain encapsulates to the peer's last one. */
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

export function sealRatchetMessage(
  messageKey: Uint8Array,
  h: RatchetHeader,
  plain: Uint8Array,
): RatchetMessage {
  const nonce = randomBytes(12);
  const sealed = aesGcmSeal(aeadKey(messageKey), nonce, plain, aad(h));
  const [ct, mac] = [sealed.subarray(0, -tagSize), sealed.subarray(-tagSize)];
  return { h, n: toBase64(nonce), ct: toBase64(ct), mac: toBase64(mac) };
}

export function openRatchetMessage(messageKey: Uint8Array, { h, n, ct, mac }: RatchetMessage): Uint8Array {
  const tag = fromBase64(mac);
  if (tag.length !== tagSize) throw new Error("tag size");
  return aesGcmOpen(aeadKey(messageKey), fromBase64(n), concatBytes(fromBase64(ct), tag), aad(h));
}

function aeadKey(messageKey: Uint8Array): Uint8Array {
  return hkdf(messageKey, "velmura/ratchet/aead/v1");
}

function aad({ dh, pn, n, pqk, pqct }: RatchetHeader): Uint8Array {
  return utf8([dh, pn, n, pqk, pqct].filter((field) => field !== undefined).join("|"));
}
