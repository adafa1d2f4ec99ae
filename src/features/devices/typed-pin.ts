import type { AppState } from "#core/hall.ts";

/** Signs in so that the PIN has to be typed, although this device knows it: somebody else may sit here. */
export async function withTypedPin<Login>(
  { secureStore: { pinVerifier } }: AppState,
  signIn: () => Promise<Login>,
): Promise<Login> {
  const verifier = await pinVerifier.read();
  try {
    await pinVerifier.remove();
    return await signIn();
  } catch (error) {
    if (verifier !== undefined) await pinVerifier.save(verifier);
    throw error;
  }
}
