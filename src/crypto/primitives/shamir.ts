import { randomBytes } from "./primitives.ts";

/** Splits a secret into pieces: any `t` of them give it back, and fewer tell nothing about it. */
export const shamir = { split, combine };

/** The first byte of a piece is its place, from 1 on. */
function split(secret: Uint8Array, n: number, t: number): Uint8Array[] {
  if (!(2 <= t && t <= n && n <= 255)) throw new Error("need 2 <= t <= n <= 255");
  const curves = Array.from(secret, (byte) => [byte, ...randomBytes(t - 1)]);
  return Array.from({ length: n }, (_, index) => {
    const place = index + 1;
    return Uint8Array.from([place, ...curves.map((curve) => valueAt(place, curve))]);
  });
}

/** Too few pieces give a wrong secret and no error, so the caller has to verify the result. */
function combine(shares: readonly Uint8Array[]): Uint8Array {
  const [first] = shares;
  if (!first) throw new Error("no shares");
  const places = shares.map((share) => share[0] ?? 0);
  // The secret lies at 0, so this piece alone would decide what comes out.
  if (places.includes(0)) throw new Error("a share has no place");
  if (new Set(places).size < places.length) throw new Error("duplicate share");
  if (shares.some((share) => share.length < first.length)) throw new Error("a share is too short");

  const secret = new Uint8Array(first.length - 1);
  for (const [index, share] of shares.entries()) {
    const weight = weightOf(index, places);
    for (const at of secret.keys()) secret[at] = (secret[at] ?? 0) ^ times(weight, share[at + 1] ?? 0);
  }
  return secret;
}

/** The Lagrange coefficient of a piece at 0, where the secret lies. */
function weightOf(index: number, places: readonly number[]): number {
  const others = places.filter((_, other) => other !== index);
  const distances = others.map((place) => place ^ (places[index] ?? 0));
  return times(others.reduce(times, 1), inverse(distances.reduce(times, 1)));
}

function valueAt(place: number, curve: readonly number[]): number {
  return curve.reduceRight((value, coefficient) => times(value, place) ^ coefficient, 0);
}

/** In GF(2^8), with the polynomial 0x11b. */
function times(a: number, b: number): number {
  let product = 0;
  for (let bit = 7; bit >= 0; bit--) {
    product = (product << 1) ^ (product & 0x80 ? 0x11b : 0) ^ ((b >> bit) & 1 ? a : 0);
  }
  return product;
}

function inverse(a: number): number {
  let power = a;
  for (let exponent = 1; exponent < 254; exponent++) power = times(power, a);
  return power;
}
