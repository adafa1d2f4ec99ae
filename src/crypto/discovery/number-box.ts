import { orNone } from "#core/or-none.ts";
import { b64u, utf8 } from "../primitives/encoding.ts";
import {
  aesGcmOpen,
  aesGcmSeal,
  concatBytes,
  hkdf,
  randomBytes,
  sameBytes,
  sha256,
} from "../primitives/primitives.ts";

const magic = utf8("b3");
export const boxLength = 110;

/** What follows from the relay's signature of a phone number. Only those who know the number can have it. */
export interface DiscSecret {
  /** The token by which its beacon is recognised. */
  readonly token: string;
  readonly boxKey: Uint8Array;
}

/** What a beacon tells those who know its number. It never names the account, but lets them test one. */
export interface Box3 {
  readonly knockPub: Uint8Array;
  readonly salt: Uint8Array;
  readonly commit: Uint8Array;
  /** Of the whole sealed box. A knock is addressed by it. */
  readonly hash: Uint8Array;
}

export function signedMessageOf(number: string): Uint8Array {
  return utf8(`velmura-discovery-v1:${number}`);
}

export function secretOf(signature: Uint8Array): DiscSecret {
  return { token: b64u(sha256(signature)), boxKey: hkdf(signature, "velmura-discovery-box-v2") };
}

/** Enough of a token to find its beacons. */
export function tagOf(token: string): string {
  return token.slice(0, 16);
}

export function sealBox3(boxKey: Uint8Array, knockPub: Uint8Array, account: string): Uint8Array {
  const salt = randomBytes(16);
  const nonce = randomBytes(12);
  return concatBytes(
    magic,
    nonce,
    aesGcmSeal(boxKey, nonce, concatBytes(knockPub, salt, commitOf(salt, account))),
  );
}

/** Nothing for a damaged box, and for that of another number. */
export function openBox3(boxKey: Uint8Array, box: Uint8Array): Box3 | undefined {
  if (box.length !== boxLength || !sameBytes(box.subarray(0, 2), magic)) return undefined;
  const plain = orNone(() => aesGcmOpen(boxKey, box.subarray(2, 14), box.subarray(14)));
  if (!plain) return undefined;
  return {
    knockPub: plain.subarray(0, 32),
    salt: plain.subarray(32, 48),
    commit: plain.subarray(48),
    hash: boxHash(box),
  };
}

export function boxHash(box: Uint8Array): Uint8Array {
  return sha256(box).subarray(0, 16);
}

export function isAccount({ commit, salt }: Pick<Box3, "commit" | "salt">, account: string): boolean {
  return sameBytes(commitOf(salt, account), commit);
}

function commitOf(salt: Uint8Array, account: string): Uint8Array {
  return sha256(salt, utf8(account));
}
