import { fromUtf8, toHex, utf8 } from "#crypto/primitives/encoding.ts";
import { randomBytes } from "#crypto/primitives/primitives.ts";

/** What coins there are, in Velm. */
export const denominations = [5000, 2000, 1000, 500, 200, 100, 50, 20, 10, 5, 2, 1] as const;

/** More than this is no price, and no request needs more coins. Whoever has more moves it in parts. */
export const mostVelm = 400_000;
export const mostCoins = 100;

/** The coins for an amount, the largest first. None for what isn't one. */
export function changeFor(amount: number): number[] {
  const coins: number[] = [];
  let rest = amount <= mostVelm ? amount : 0;
  for (const coin of denominations) for (; rest >= coin; rest -= coin) coins.push(coin);
  return coins;
}

/** What a new coin says. Nobody else has the same one, and whoever signs it doesn't see it. */
export function newCoin(velm: number): Uint8Array {
  return utf8(`velmura-velm-coin-v1:${velm}:${toHex(randomBytes(32))}`);
}

/** What a coin says that it is worth. Fails when the bytes are no text. */
export function worthOf(coin: Uint8Array): number | undefined {
  const [, worth] = /^velmura-velm-coin-v1:(\d+):[\da-f]{64}$/.exec(fromUtf8(coin)) ?? [];
  return denominations.find((velm) => `${velm}` === worth);
}
