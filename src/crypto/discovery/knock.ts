import { asInteger, asText, asTexts, readJsonObject } from "#core/json.ts";
import { orNone } from "#core/or-none.ts";
import { b64u, fromUtf8, unb64u, utf8 } from "../primitives/encoding.ts";
import {
  aesGcmOpen,
  aesGcmSeal,
  concatBytes,
  hkdf,
  hmacSha256,
  type KeyPair,
  randomBytes,
  sameBytes,
  x25519Pair,
  x25519Shared,
} from "../primitives/primitives.ts";
import type { Box3 } from "./number-box.ts";

export const knockPrefix = "kn1.";
const authLabel = "velmura-knock-auth-v1";

/** A hello to somebody who was found by their number. */
export interface Hello {
  /** The sender's account. */
  readonly a: string;
  /** The tokens of the sender's own numbers. */
  readonly t: readonly string[];
  /** The greeting. */
  readonly h: string | undefined;
  /** Lets the answer in without a request. */
  readonly pa: string | undefined;
  readonly ts: number;
}

export interface OpenedKnock extends Hello {
  /** The hash of the box that the sender found. */
  readonly k: string;
  /** Proves the sender to whoever knows their knock key. */
  readonly m: string;
}

export function sealKnock(hello: Hello, own: KeyPair, { hash, knockPub }: Box3): string {
  const k = b64u(hash);
  const body = { v: 1, ...hello, k, m: b64u(macOf({ ...hello, k }, own, knockPub)) };
  const ephemeral = x25519Pair();
  const nonce = randomBytes(12);
  const key = envelopeKey(x25519Shared(ephemeral.secret, knockPub), ephemeral.pub);
  return (
    knockPrefix + b64u(concatBytes(ephemeral.pub, nonce, aesGcmSeal(key, nonce, utf8(JSON.stringify(body)))))
  );
}

/** Anybody who knows the reader's number can have written what this gives: ask `knockAuthentic` next. */
export function openKnock(own: KeyPair, text: string): OpenedKnock | undefined {
  const body = orNone(() => {
    const bytes = unb64u(text.slice(knockPrefix.length));
    // One spelling only, since repeats are told by their text.
    if (text !== knockPrefix + b64u(bytes) || bytes.length < 62) return undefined;
    const ephemeral = bytes.subarray(0, 32);
    const key = envelopeKey(x25519Shared(own.secret, ephemeral), ephemeral);
    return readJsonObject(fromUtf8(aesGcmOpen(key, bytes.subarray(32, 44), bytes.subarray(44))));
  });
  const [a, k, m, h, pa] = [body?.a, body?.k, body?.m, body?.h, body?.pa].map(asText);
  const ts = asInteger(body?.ts);
  if (a === undefined || k === undefined || m === undefined || ts === undefined || !Array.isArray(body?.t))
    return undefined;
  return { a, t: asTexts(body.t), h, pa, ts, k, m };
}

export function knockAuthentic(knock: OpenedKnock, own: KeyPair, senderKnockPub: Uint8Array): boolean {
  return orNone(() => sameBytes(unb64u(knock.m), macOf(knock, own, senderKnockPub))) ?? false;
}

function macOf(
  { a, k, ts }: Pick<OpenedKnock, "a" | "k" | "ts">,
  own: KeyPair,
  other: Uint8Array,
): Uint8Array {
  return hmacSha256(hkdf(x25519Shared(own.secret, other), authLabel), utf8([authLabel, a, k, ts].join("|")));
}

function envelopeKey(shared: Uint8Array, ephemeralPub: Uint8Array): Uint8Array {
  return hkdf(shared, "velmura-knock-v1", 32, ephemeralPub);
}
