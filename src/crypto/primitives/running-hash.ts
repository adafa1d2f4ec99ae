import { sha256 } from "@noble/hashes/sha2.js";
import { toHex } from "./encoding.ts";

/** The SHA-256 of something that comes in pieces, in hex. */
export class RunningHash {
  readonly #hash = sha256.create();

  add(piece: Uint8Array): void {
    this.#hash.update(piece);
  }

  /** Gives the hash, which takes nothing more afterwards. */
  end(): string {
    return toHex(this.#hash.digest());
  }
}
