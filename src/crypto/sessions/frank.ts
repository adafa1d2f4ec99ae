import { asObject, readJsonObject } from "#core/json.ts";
import { orNone } from "#core/or-none.ts";
import { readBase64, toBase64, utf8 } from "../primitives/encoding.ts";
import {
  concatBytes,
  hkdf,
  hmacSha256,
  type KeyPair,
  sameBytes,
  x25519Shared,
} from "../primitives/primitives.ts";

const label = "velmura/frank/v2";

/** What the abuse desk needs to see that a message was really sent like this. */
export interface FrankMaterial {
  /** The body that the sender committed to. */
  readonly p: string;
  readonly k: string;
  readonly t: string;
  readonly b: string;
  readonly s: string;
}

/** To whom a commitment is bound. */
interface Parties {
  readonly abuseKeyId: string;
  readonly from: string;
  readonly to: string;
}

/**
 * Lets a recipient prove what a sender wrote, and nobody else. The sender commits to each body with a fresh key, and
 * binds the commitment to both accounts.
 */
export const frank = { bindKey, bindTag, committed, material, holds, proves };

/** The desk derives the same key from its own secret and the sender's identity key. */
function bindKey(identity: KeyPair, abusePub: Uint8Array, abuseKeyId: string): Uint8Array {
  return hkdf(x25519Shared(identity.secret, abusePub), label, 32, utf8(abuseKeyId));
}

function bindTag(key: Uint8Array, { abuseKeyId, from, to }: Parties, commitment: Uint8Array): Uint8Array {
  return hmacSha256(key, concatBytes(utf8(`${label}|${abuseKeyId}|${from}|${to}|`), commitment));
}

/**
 * The text of a body as it was before the sender added "v" and "fr", which come last. It is cut from what arrived,
 * since numbers and the order of keys may change when it is read and written again.
 */
function committed(body: string): string {
  const end = body.lastIndexOf(',"v":');
  const own = `${body.slice(0, end)}}`;
  const stamp = readJsonObject(`{${body.slice(end + 1)}`) ?? {};
  // The cut is only valid if nothing follows "v" and "fr": a later field would be shown but not covered.
  if (Object.keys(stamp).join() === "v,fr" && readJsonObject(own)) return own;
  const { v: _, fr: __, ...rest } = readJsonObject(body) ?? {};
  return JSON.stringify(rest);
}

/** Nothing for a body that can't be reported, since its sender knew no abuse key. */
function material(body: string): FrankMaterial | undefined {
  const { k, t, b, s } = asObject(readJsonObject(body)?.fr) ?? {};
  if (typeof k !== "string" || typeof t !== "string") return undefined;
  if (typeof b !== "string" || typeof s !== "string") return undefined;
  try {
    return { p: committed(body), k, t, b, s };
  } catch {
    // The body had to be written again, and is nested too deeply for `JSON.stringify`.
    return undefined;
  }
}

/** Whether a body is what its sender committed to; nothing for one without a commitment that can be read. */
function holds(body: string): boolean | undefined {
  const { k, t } = asObject(readJsonObject(body)?.fr) ?? {};
  const key = readBase64(k);
  if (!key || typeof t !== "string") return undefined;
  return orNone(() => toBase64(hmacSha256(key, utf8(committed(body)))) === t);
}

/** The desk's check: whether the holder of this bind key has sent this very body to this recipient. */
function proves({ p, k, t, b, s }: FrankMaterial, key: Uint8Array, parties: Parties): boolean {
  const ownKey = readBase64(k);
  const tag = readBase64(s);
  if (!ownKey || !tag || b !== parties.abuseKeyId) return false;
  const commitment = hmacSha256(ownKey, utf8(p));
  return toBase64(commitment) === t && sameBytes(bindTag(key, parties, commitment), tag);
}
