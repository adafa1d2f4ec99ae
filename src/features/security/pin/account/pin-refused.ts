import type { SecureStore } from "#storage/secure-store.ts";

export type PinsKept = Pick<SecureStore, "pinPending" | "pinShare" | "pinVerifier">;

/** Whether the account's PIN was changed elsewhere since it was typed here. The host asks it of an account that isn't open. */
export async function isPinRefused({ pinPending, pinShare, pinVerifier }: PinsKept): Promise<boolean> {
  const known = (await pinPending.read()) ?? (await pinVerifier.read());
  return known === undefined && (await pinShare.read()) !== undefined;
}
