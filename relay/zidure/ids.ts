import { orNone } from "#core/or-none.ts";
import { unb64u } from "#crypto/primitives/encoding.ts";

/** A public key as it travels: 32 bytes, written in the one way that counts. */
export function isKey(text: string): boolean {
  return /^[\w-]{43}$/.test(text) && orNone(() => unb64u(text))?.length === 32;
}

/** An id as clients make them: 16 to 32 letters, digits, "_" and "-". */
export function isId(text: string): boolean {
  return /^[\w-]{16,32}$/.test(text);
}
