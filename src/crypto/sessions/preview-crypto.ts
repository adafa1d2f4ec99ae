import { orNone } from "#core/or-none.ts";
import { aesBox } from "../primitives/aes-box.ts";
import { fromBase64, fromUtf8, toBase64, utf8 } from "../primitives/encoding.ts";
import { concatBytes, hmacSha256, randomBytes, sha256 } from "../primitives/primitives.ts";

const longest = 120;

/** Short previews of messages, which a notification can show before the message itself is opened. */
export const previewCrypto = { newNpkB64, pairwiseNpk, seal, sealBound, open, openBound };

/** The account's own preview key, from which each peer is given one. */
function newNpkB64(): string {
  return toBase64(randomBytes(32));
}

function pairwiseNpk(npkB64: string, peer: string): string | undefined {
  return orNone(() => toBase64(hmacSha256(fromBase64(npkB64), utf8(`velmura/npk/pair/v1|${peer}`))));
}

function seal(text: string, keyB64: string): string | undefined {
  return sealWith(text, keyB64);
}

/** Seals a text that belongs to a certain envelope or device, and opens with no other. */
function sealBound(text: string, keyB64: string, boundTo: string): string | undefined {
  return sealWith(text, keyB64, boundBy(sha256(utf8(boundTo))));
}

/** `digest` is that of what it is bound to. */
function openBound(box: string, keyB64: string, digest: Uint8Array): string | undefined {
  return orNone(() => fromUtf8(aesBox.open(fromBase64(keyB64), fromBase64(box), boundBy(digest))));
}

function boundBy(digest: Uint8Array): Uint8Array {
  return concatBytes(utf8("velmura/pv3"), digest);
}

function open(box: string, keyB64: string): string | undefined {
  return orNone(() => fromUtf8(aesBox.open(fromBase64(keyB64), fromBase64(box))));
}

function sealWith(text: string, keyB64: string, aad?: Uint8Array): string | undefined {
  // Never ends in half of an emoji.
  const short = text.slice(0, longest).replace(/[\ud800-\udbff]$/, "");
  return orNone(() => toBase64(aesBox.seal(fromBase64(keyB64), utf8(short), aad)));
}
