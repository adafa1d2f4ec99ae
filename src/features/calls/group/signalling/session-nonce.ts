import { b64u } from "#crypto/primitives/encoding.ts";
import { randomBytes } from "#crypto/primitives/primitives.ts";

export function newGroupCallId(): string {
  return b64u(randomBytes(12));
}

/**
 * Names one stay in a call, and says when it began. So the others tell an account that has come back, or that has moved to
 * another device, from a message that was late.
 */
export function newNonce(now: number): string {
  return `${now}.${newGroupCallId()}`;
}

/** When the stay began; -1 when it doesn't say. */
export function nonceMs(nonce: string): number {
  const [time = ""] = nonce.split(".", 1);
  return /^-?\d+$/.test(time) ? Number(time) : -1;
}

/** Whether a session began before another. One that says no time is never late. */
export function isOlderNonce(nonce: string, known: string): boolean {
  const then = nonceMs(nonce);
  const now = nonceMs(known);
  return then !== -1 && now !== -1 && then < now;
}
