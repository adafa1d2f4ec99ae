import { toHex } from "#crypto/primitives/encoding.ts";
import { randomBytes, shaHex } from "#crypto/primitives/primitives.ts";

export function newCallId(): string {
  return toHex(randomBytes(8));
}

/** What the relay and the notices know a call by. The id itself stays between the two people. */
export function callCid(callId: string): string {
  return shaHex(callId).slice(0, 16);
}

/** As much of it as is logged. */
export function shortCallId(callId: string): string {
  return callId.slice(0, 8);
}
