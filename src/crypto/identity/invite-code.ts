import { fromHex, toHex } from "../primitives/encoding.ts";
import { randomLetters, sha256, shaHex } from "../primitives/primitives.ts";

/** No letter or digit that could be read as another. */
export const codeAlphabet = "ABCDEFGHJKMNPQRSTVWXYZ23456789";

const normal = new RegExp(`^(?:[${codeAlphabet}]{4}-){2}[${codeAlphabet}]{4}$`);
const bare = new RegExp(`^[${codeAlphabet}]{12}$`);

/** The codes that let people into communities and organisations. Servers only ever see their hashes. */
export const inviteCode = { newCode, codeOf, looksLikeCode, inviteHex, codesDigest };

function newCode(): string {
  return grouped(randomLetters(codeAlphabet, 12));
}

/** What somebody typed, as the code that it means. Any other text stays as it is. */
function codeOf(text: string): string {
  const letters = text.toUpperCase().replace(/[\s-]/g, "");
  return bare.test(letters) ? grouped(letters) : text.trim();
}

function looksLikeCode(text: string): boolean {
  return normal.test(codeOf(text));
}

function inviteHex(code: string): string {
  return shaHex(`velmura-community-invite-v1|${code.trim()}`);
}

/** One hash over the hashes of many codes. */
function codesDigest(hashes: readonly string[]): string {
  return toHex(sha256(...hashes.map(fromHex)));
}

function grouped(code: string): string {
  return `${code.slice(0, 4)}-${code.slice(4, 8)}-${code.slice(8)}`;
}
