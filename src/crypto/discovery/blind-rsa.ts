import { invert, pow } from "@noble/curves/abstract/modular.js";
import { bitLen, bytesToNumberBE, numberToBytesBE } from "@noble/curves/utils.js";
import { sha384 } from "@noble/hashes/sha2.js";
import { asObject, asText } from "#core/json.ts";
import { orNone } from "#core/or-none.ts";
import { b64u, unb64u } from "../primitives/encoding.ts";
import { concatBytes, randomBytes } from "../primitives/primitives.ts";

export interface RsaKey {
  readonly n: bigint;
  readonly e: bigint;
}

/** What turns a blind signature into one, to be kept while its answer may still come. */
export interface KeptBlinding {
  readonly n: string;
  readonly e: string;
  readonly m: string;
  readonly r: string;
}

/** Reads a blinding that was stored. Gives nothing where there is none. */
export function keptBlindingOf(stored: unknown): KeptBlinding | undefined {
  const kept = asObject(stored);
  if (!kept) return undefined;
  const [n = "", e = "", m = "", r = ""] = [kept.n, kept.e, kept.m, kept.r].map(asText);
  return { n, e, m, r };
}

const hashLength = 48;

/** The client's side of one RSA blind signature (RFC 9474, SHA-384): a server signs a message that it never sees. */
export class RsaBssaBlinding {
  private constructor(
    private readonly key: RsaKey,
    private readonly encoded: bigint,
    private readonly unblinder: bigint,
  ) {}

  /** `deterministic` leaves out the salt, so that one message always gets the same signature under one key. */
  static blind(
    key: RsaKey,
    message: Uint8Array,
    { deterministic = false } = {},
  ): { blindedB64: string; ctx: RsaBssaBlinding } {
    const { e, n } = key;
    const encoded = bytesToNumberBE(emsaPssEncode(message, bitLen(n) - 1, deterministic ? 0 : hashLength));
    if (encoded >= n) throw new RangeError("encoded message out of range");
    for (;;) {
      const r = bytesToNumberBE(randomBytes(lengthOf(n))) % n;
      const unblinder = orNone(() => invert(r, n));
      if (unblinder === undefined) continue;
      const blinded = numberToBytesBE((encoded * pow(r, e, n)) % n, lengthOf(n));
      return { blindedB64: b64u(blinded), ctx: new RsaBssaBlinding(key, encoded, unblinder) };
    }
  }

  /** Fails on what `toJson` hasn't written. */
  static fromJson({ e, m, n, r }: KeptBlinding): RsaBssaBlinding {
    const [modulus, exponent, encoded, unblinder] = [n, e, m, r].map((text) => bytesToNumberBE(unb64u(text)));
    if (!modulus || !exponent || !encoded || !unblinder) throw new Error("no blinding");
    return new RsaBssaBlinding({ n: modulus, e: exponent }, encoded, unblinder);
  }

  toJson(): KeptBlinding {
    const { e, n } = this.key;
    const written = (number: bigint) => b64u(numberToBytesBE(number, lengthOf(n)));
    return { n: written(n), e: written(e), m: written(this.encoded), r: written(this.unblinder) };
  }

  /** The ordinary RSASSA-PSS signature, or nothing unless it is the key's signature of exactly this message. */
  finalize(blindSignature: string): Uint8Array | undefined {
    const { e, n } = this.key;
    const answer = orNone(() => unb64u(blindSignature));
    if (!answer?.length || answer.length > lengthOf(n)) return undefined;
    const signature = (bytesToNumberBE(answer) * this.unblinder) % n;
    return pow(signature, e, n) === this.encoded ? numberToBytesBE(signature, lengthOf(n)) : undefined;
  }
}

/**
 * A key as a server tells it; nothing for one that can't be used. A huge modulus would stop the window with the first message,
 * and a tiny one could be factored by anybody.
 */
export function readRsaKey({ e, n }: { readonly e?: unknown; readonly n?: unknown }): RsaKey | undefined {
  const isReadable = typeof n === "string" && /^[\w-]{1,1400}={0,2}$/.test(n);
  const modulus = isReadable ? orNone(() => bytesToNumberBE(unb64u(n))) : undefined;
  if (!modulus || bitLen(modulus) < 2048 || !Number.isSafeInteger(e) || (e as number) < 3) return undefined;
  return { n: modulus, e: BigInt(e as number) };
}

/** Tells keys apart, since what was made under one is worthless under the next. */
export function keyFingerprint({ n }: RsaKey): string {
  return `${bitLen(n)}:${n.toString(16).slice(-24)}`;
}

function lengthOf(modulus: bigint): number {
  return Math.ceil(bitLen(modulus) / 8);
}

/** RFC 8017, section 9.1.1. */
function emsaPssEncode(message: Uint8Array, bits: number, saltLength: number): Uint8Array {
  const length = Math.ceil(bits / 8);
  const padding = length - saltLength - hashLength - 2;
  if (padding < 0) throw new RangeError("the modulus is too short");
  const salt = randomBytes(saltLength);
  const hash = sha384(concatBytes(new Uint8Array(8), sha384(message), salt));
  const block = concatBytes(new Uint8Array(padding), Uint8Array.of(1), salt);
  const mask = mgf1(hash, block.length);
  const masked = block.map(
    (byte, at) => (byte ^ (mask[at] ?? 0)) & (at === 0 ? 0xff >> (8 * length - bits) : 0xff),
  );
  return concatBytes(masked, hash, Uint8Array.of(0xbc));
}

function mgf1(seed: Uint8Array, length: number): Uint8Array {
  const blocks = Array.from({ length: Math.ceil(length / hashLength) }, (_, counter) =>
    sha384(concatBytes(seed, numberToBytesBE(counter, 4))),
  );
  return concatBytes(...blocks);
}
