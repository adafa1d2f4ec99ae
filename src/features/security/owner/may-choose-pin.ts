import type { Place } from "#ui/over/place.ts";
import { confirmOwner } from "./confirm-owner.tsx";

/**
 * Whether whoever sits here may choose a PIN without the old one. It shows from then on that the account is theirs, so where a
 * face or finger does that already, it is asked for.
 */
export async function mayChoosePin(here: Place): Promise<boolean> {
  return !here.app.biometrics.isOn || confirmOwner(here);
}
