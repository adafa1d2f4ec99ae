import { asBytes } from "./encoding.ts";

/** Hashes of 64 bits that two devices compute alike. */
export const U64 = { fnv1a64, fnv32Wide, low63, hex };

function fnv1a64(data: string | Uint8Array): bigint {
  return fnv(asBytes(data), 0xcbf29ce484222325n, 0x100000001b3n);
}

/** The constants of the short hash, but all 64 bits kept, over the UTF-16 units of a text. */
function fnv32Wide(text: string): bigint {
  const units = Array.from({ length: text.length }, (_, index) => text.charCodeAt(index));
  return fnv(units, 0x811c9dc5n, 0x01000193n);
}

function low63(value: bigint): bigint {
  return BigInt.asUintN(63, value);
}

function hex(value: bigint): string {
  return value.toString(16).padStart(16, "0");
}

function fnv(units: Iterable<number>, basis: bigint, prime: bigint): bigint {
  let hash = basis;
  for (const unit of units) hash = BigInt.asUintN(64, (hash ^ BigInt(unit)) * prime);
  return hash;
}
