/** The library as it is compiled, without its wrappers: C functions over one block of memory. */
declare module "libsodium" {
  export interface Libsodium {
    /** Replaced when the memory grows, so it is never kept across a `_malloc`. */
    readonly HEAPU8: Uint8Array;
    _malloc(size: number): number;
    _free(address: number): void;
    _sodium_init(): number;
    [name: `_crypto_${string}`]: (...args: number[]) => number;
  }

  export default function load(options: { getRandomValue(): number }): Promise<Libsodium>;
}
