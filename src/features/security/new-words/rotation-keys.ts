import { utf8 } from "#crypto/primitives/encoding.ts";
import { shaHex } from "#crypto/primitives/primitives.ts";

/** Begins an envelope that brings an own device the account's new keys. */
export const keysPrefix = "rk1.";

/** What the new identity signs for each device that gets its keys. */
export function rotationKeysMessage(account: string, seq: number, device: string, store: string): Uint8Array {
  return utf8(`velmura.rotkeys.v1|${account.toLowerCase()}|${seq}|${device}|${shaHex(store)}`);
}
