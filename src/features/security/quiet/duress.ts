import { fromHex, toHex, utf8 } from "#crypto/primitives/encoding.ts";
import { hkdf, hmacSha256, randomBytes, sameBytes } from "#crypto/primitives/primitives.ts";

const label = "velmura.duress.v1";

/** Taps in a row on one spot of the screen. */
export interface DuressStep {
  readonly surface: string;
  readonly column: number;
  readonly row: number;
  readonly taps: number;
}

/** All that is kept of the secret, both in hex. */
export interface DuressCheck {
  readonly salt: string;
  readonly value: string;
}

/**
 * The word or the taps that open the quiet session, for somebody who is made to unlock. Only a check value is kept,
 * which is always there, so nobody can see whether there is such a secret.
 */
export const duress = { check, matches, patternSecret, plausible, unreachableSecret };

/** With the account's salt, in hex. */
function check(salt: string, secret: string): string {
  const key = hkdf(utf8(secret), label, 32, fromHex(salt));
  return toHex(hmacSha256(key, utf8(label)));
}

function matches({ salt, value }: DuressCheck, candidate: string): boolean {
  return sameBytes(utf8(check(salt, candidate)), utf8(value));
}

/** What a pattern of taps is checked as. */
function patternSecret(steps: readonly DuressStep[]): string {
  return `seq:${steps.map(({ surface, column, row, taps }) => `${surface}/${column},${row}*${taps}`).join("|")}`;
}

function plausible(answer: string): boolean {
  const { length } = answer.trim();
  return length >= 4 && length <= 128;
}

/** A random secret that nobody can enter, so that a check value exists even when no secret is set. */
function unreachableSecret(): string {
  return toHex(randomBytes(32));
}
