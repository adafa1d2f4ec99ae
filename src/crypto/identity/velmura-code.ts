import { utf8 } from "../primitives/encoding.ts";
import { sha256 } from "../primitives/primitives.ts";

/** Leaves out letters that are easily misread, and has 31 characters, a prime, for the check character. */
const alphabet = "0123456789ABCDEFGHJKMNPQRSTVWXY";
const digits = 9;
const base = BigInt(alphabet.length);

/** The short code of an account, which follows from its id and a number that the relay gives. */
export function deriveCode(accountId: string, number: number): string {
  const digest = sha256(utf8(`velmura-code-v1\0${accountId.toLowerCase()}\0${number}`));
  let rest = new DataView(digest.buffer, digest.byteOffset).getBigUint64(0) % base ** BigInt(digits);
  let code = "";
  for (let place = 0; place < digits; place++) {
    code = alphabet.charAt(Number(rest % base)) + code;
    rest /= base;
  }
  return code + checkChar(code);
}

/** The check character, which exposes a mistyped code. */
export function checkChar(text: string): string {
  const sum = Array.from(text).reduce(
    (sum, character, at) => sum + (at + 1) * alphabet.indexOf(character),
    0,
  );
  const { length } = alphabet;
  return alphabet.charAt(((sum % length) + length) % length);
}

export function displayCode(code: string): string {
  return code.length === digits + 1 ? `${code.slice(0, 5)}-${code.slice(5)}` : code;
}
