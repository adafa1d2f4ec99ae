import { entropyToMnemonic, mnemonicToEntropy } from "@scure/bip39";
import { wordlist } from "@scure/bip39/wordlists/english.js";
import * as v from "valibot";
import { orNone } from "#core/or-none.ts";
import { VelmuraIdentity } from "#crypto/identity/identity.ts";
import { seedOf } from "#crypto/identity/word-keys.ts";
import { aesBox } from "#crypto/primitives/aes-box.ts";
import { fromBase64, fromUtf8, toBase64, unb64u, utf8 } from "#crypto/primitives/encoding.ts";
import { hkdf } from "#crypto/primitives/primitives.ts";
import { shamir } from "#crypto/primitives/shamir.ts";

const magic = "VLMS1.";

const count = v.pipe(v.number(), v.safeInteger());

/** A piece as it travels and is kept. Real ones are far below the limits. */
export const shareFields = v.object({
  /** The short fingerprint of the account whose key it is a piece of. */
  fp: v.pipe(v.string(), v.maxLength(64)),
  /** Any `t` of the `n` pieces give the words back; this is number `i`. */
  t: count,
  n: count,
  i: count,
  /** The Shamir share, in URL-safe base64 with padding. */
  d: v.pipe(
    v.string(),
    v.maxLength(128),
    v.check((text) => bytesOf(text) !== undefined),
  ),
});

export type RecoveryShare = Readonly<v.InferOutput<typeof shareFields>>;

/** Two of three people, and three of four or five. */
export function thresholdFor(holders: number): number {
  return holders <= 3 ? 2 : 3;
}

export function shareFp({ fingerprint }: VelmuraIdentity): string {
  return fingerprint.replace("velmura:", "").replace("…", "");
}

/** Fails when these are no recovery words. */
export function sharesOf(words: string, n: number, t: number): RecoveryShare[] {
  const secret = mnemonicToEntropy(words, wordlist);
  const fp = shareFp(VelmuraIdentity.fromMnemonic(words));
  return shamir.split(secret, n, t).map((share, index) => {
    const d = toBase64(share).replaceAll("+", "-").replaceAll("/", "_");
    return { fp, t, n, i: index + 1, d };
  });
}

/**
 * All devices of the user learn who has a piece. Only those that keep the words can open it, and only for the account that it was made
 * for: any of the others could name people of its own choice, and enough pieces would give it the words.
 */
export function sealShare(piece: RecoveryShare, holder: string, words: string): string {
  return toBase64(aesBox.seal(sealingKey(holder, words), utf8(JSON.stringify(piece))));
}

/** Nothing when it was sealed with other words, or for somebody else. */
export function openShare(sealed: string, holder: string, words: string): RecoveryShare | undefined {
  return orNone(() =>
    v.parse(shareFields, JSON.parse(fromUtf8(aesBox.open(sealingKey(holder, words), fromBase64(sealed))))),
  );
}

function sealingKey(holder: string, words: string): Uint8Array {
  return hkdf(seedOf(words), `velmura/recovery-pieces/v1/${holder}`);
}

/**
 * Nothing unless enough pieces of the first one's key give the very words that they were made from. Pieces of a set that was replaced
 * may be among them.
 */
export function mnemonicFromShares(pieces: readonly RecoveryShare[]): string | undefined {
  const fp = pieces[0]?.fp;
  for (const chosen of choicesOf(pieces.filter((piece) => piece.fp === fp))) {
    const words = orNone(() => entropyToMnemonic(shamir.combine(chosen.map(({ d }) => unb64u(d))), wordlist));
    // Any 16 bytes are valid words, so pieces of two different sets would give a stranger's.
    if (words && shareFp(VelmuraIdentity.fromMnemonic(words)) === fp) return words;
  }
  return undefined;
}

/** Each way to take as many of them as their set needs. */
function* choicesOf(pieces: readonly RecoveryShare[], missing?: number): Generator<RecoveryShare[]> {
  if (missing === 0) return yield [];
  for (const [place, piece] of pieces.entries()) {
    const fitting = pieces.slice(place + 1).filter(({ i, t }) => i !== piece.i && t === piece.t);
    for (const others of choicesOf(fitting, (missing ?? piece.t) - 1)) yield [piece, ...others];
  }
}

export function encodeShare({ fp, t, n, i, d }: RecoveryShare): string {
  return magic + [fp, t, n, i, d].join(".");
}

export function decodeShare(text: string): RecoveryShare | undefined {
  const found = /^VLMS1\.([^.]*)\.(\d+)\.(\d+)\.(\d+)\.([^.]+)$/.exec(text.trim());
  if (!found) return undefined;
  const [, fp = "", t, n, i, d = ""] = found;
  const piece = { fp, t: Number(t), n: Number(n), i: Number(i), d };
  const bytes = bytesOf(d);
  const isSound = bytes && bytes.length >= 2 && bytes[0] === piece.i && piece.t >= 2 && piece.n >= piece.t;
  return isSound ? piece : undefined;
}

function bytesOf(text: string): Uint8Array | undefined {
  try {
    return unb64u(text);
  } catch {
    return undefined;
  }
}
