import { sha512 } from "@noble/hashes/sha2.js";
import { utf8 } from "../primitives/encoding.ts";
import { concatBytes } from "../primitives/primitives.ts";

/** What one of the two people adds to the number. */
interface SafetyParty {
  readonly id: string;
  readonly key: Uint8Array;
  readonly pqKey?: Uint8Array | undefined;
}

/** The 60 digits that two people compare to know that nobody sits between them. */
export const safetyNumber = { compute, format };

/** The safety number of two people. Both get the same, whoever is named first. */
function compute(own: SafetyParty, peer: SafetyParty): string {
  const withPq = own.pqKey && peer.pqKey;
  return [own, peer]
    .map(({ id, key, pqKey }) => partyDigits(id, key, withPq ? pqKey : undefined))
    .sort()
    .join("");
}

/** Groups of five digits, four on a line. */
function format(digits: string): string {
  return digits.replace(/.{5}(?=.)/g, (group, at: number) => group + ((at + 5) % 20 === 0 ? "\n" : "  "));
}

function partyDigits(id: string, key: Uint8Array, pqKey: Uint8Array | undefined): string {
  const keys = pqKey ? concatBytes(key, pqKey) : key;
  const label = `velmura/safety-number/v${pqKey ? 2 : 1}`;
  let hash = sha512(concatBytes(utf8(label), keys, utf8(id)));
  // Many rounds, since an attacker may look for a key whose digits are alike.
  for (let round = 1; round < 1024; round++) hash = sha512(concatBytes(hash, keys));
  return Array.from({ length: 6 }, (_, group) => fiveDigits(hash, group * 5)).join("");
}

function fiveDigits(hash: Uint8Array, at: number): string {
  const number = hash.subarray(at, at + 5).reduce((value, byte) => value * 256 + byte, 0);
  return String(number % 100_000).padStart(5, "0");
}
