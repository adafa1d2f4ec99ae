import type { Words } from "#ui/language/lang.ts";
import { tellOutcome } from "#ui/over/notices/snacks.ts";
import type { Place } from "#ui/over/place.ts";
import { bioMismatch } from "./biometric-auth.ts";

/** Asks for the face or finger of an account's owner, and says so when it isn't theirs. `reason` is what they allow with it. */
export async function confirmByBiometrics(here: Place, reason: Words, slot?: string): Promise<boolean> {
  const confirmed = await here.app.biometrics.authenticate(reason, slot);
  if (!confirmed && !here.gone) tellOutcome(here, bioMismatch);
  return confirmed;
}
