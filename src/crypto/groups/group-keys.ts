/*
 * Makes a sender's chain, seals messages with it and opens them with a receiver's chain. `seal`
 * takes a message key from the chain, encrypts, signs, and then moves the chain on. On the other
 * side, `parse` splits the text, the caller finds the index, and `open` checks the signature
 * before it decrypts. The two tags travel in front and are bound into both the encryption and the
 * signature.
 */
import { orNone } from "#core/or-none.ts";
import { aesBox } from "../primitives/aes-box.ts";
import { ed25519Pair, ed25519Sign, ed25519Verify } from "../primitives/ed25519.ts";
import { b64u, readBase64, toBase64, utf8 } from "../primitives/encoding.ts";
import { concatBytes, randomBytes } from "../primitives/primitives.ts";
import {
  ctag,
  type EndedChain,
  type GroupChainIn,
  type GroupChainOut,
  gtag,
  messageKey,
  nextChain,
  tagKey,
} from "./group-chain.ts";

const prefix = "gs1.";
const binding = utf8("gs1");
const tagsSize = 16;
const signatureSize = 64;
/**
 * Tags, nonce, GCM tag and signature: 16 + 12 + 16 + 64 = 108 bytes, the size of an envelope
 * around an empty message.
 */
const overhead = tagsSize + 12 + 16 + signatureSize;

/** A group envelope, taken apart. */
export interface GroupWire {
  readonly groupTag: Uint8Array;
  readonly counterTag: Uint8Array;
  readonly nonce: Uint8Array;
  readonly body: Uint8Array;
  readonly signature: Uint8Array;
}

/** Seals a message once for a whole group. */
export const groupKeys = { newChain, seal, isGroupSealed, parse, isSignedBy, open };

function newChain(
  gid: string,
  roster: string,
  now: number,
  earlier: readonly EndedChain[] = [],
): GroupChainOut {
  // Drawn apart from `ck0`, so members who are handed `ck0` and `spk` can open and verify but
  // can't sign as the sender.
  const sk = randomBytes(32);
  const ck0 = randomBytes(32);
  const kid = b64u(randomBytes(9));
  const { pub: spk } = ed25519Pair(sk);
  return { gid, kid, ck0, ck: ck0, n: 0, sk, spk, roster, at: now, to: new Set(), earlier };
}

/** Moves the chain on: save it before the envelope leaves, or two messages may get the same key. */
function seal(chain: GroupChainOut, plain: Uint8Array): string {
  const tags = concatBytes(gtag(chain.gid), ctag(tagKey(chain.ck0), chain.n));
  const bound = concatBytes(binding, tags);
  const box = aesBox.seal(messageKey(chain.ck), plain, bound);
  const signature = ed25519Sign(concatBytes(bound, box), chain.sk);
  // Only after the message key was taken from the old `ck`. `n` must move with it, or the tag
  // would name another index than the key belongs to.
  chain.ck = nextChain(chain.ck);
  chain.n++;
  return prefix + toBase64(concatBytes(tags, box, signature));
}

function isGroupSealed(text: string): boolean {
  return text.startsWith(prefix);
}

function parse(text: string): GroupWire | undefined {
  const bytes = isGroupSealed(text) ? readBase64(text.slice(prefix.length)) : undefined;
  if (!bytes || bytes.length < overhead) return undefined;
  return {
    groupTag: bytes.subarray(0, 8),
    counterTag: bytes.subarray(8, 16),
    nonce: bytes.subarray(16, 28),
    body: bytes.subarray(28, -signatureSize),
    signature: bytes.subarray(-signatureSize),
  };
}

function isSignedBy(
  { spk }: GroupChainIn,
  { body, counterTag, groupTag, nonce, signature }: GroupWire,
): boolean {
  return ed25519Verify(signature, concatBytes(binding, groupTag, counterTag, nonce, body), spk);
}

/** Leaves the chain as it is: note with `consume` that it was opened. */
function open(chain: GroupChainIn, index: number, wire: GroupWire): Uint8Array | undefined {
  const bound = concatBytes(binding, wire.groupTag, wire.counterTag);
  const box = concatBytes(wire.nonce, wire.body);
  // The signature comes first, so `keyFor` doesn't walk the chain for an envelope that the sender
  // didn't sign.
  const key = isSignedBy(chain, wire) && chain.keyFor(index);
  if (!key) return undefined;
  return orNone(() => aesBox.open(key, box, bound));
}
