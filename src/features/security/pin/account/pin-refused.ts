import type { SecureStore } from "#storage/secure-store.ts";

export type PinsKept = Pick<SecureStore, "pinMissed" | "pinPending" | "pinShare" | "pinVerifier">;

/**
 * Whether the account's PIN was changed elsewhere since it was typed here, or since this device joined without it. The host asks it of an
 * account that isn't open.
 */
export async function isPinRefused({
  pinMissed,
  pinPending,
  pinShare,
  pinVerifier,
}: PinsKept): Promise<boolean> {
  const known = (await pinPending.read()) ?? (await pinVerifier.read());
  return known === undefined && ((await pinShare.read()) !== undefined || (await pinMissed.read()));
}
