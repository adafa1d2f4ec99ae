import type { Words } from "#ui/language/lang.ts";
import type { Place } from "#ui/over/place.ts";
import { showPinSheet } from "../pin/asking/pin-sheet.tsx";

/** Asks for the PIN that opens Velmura here. Wrong ones count towards its wait. */
export function askOwnPin(here: Place, message?: Words): Promise<boolean> {
  const { app } = here;
  const { appLock } = app;
  return showPinSheet(here, "Your Velmura PIN", {
    ...(message !== undefined && { message }),
    length: appLock.pinDigits,
    lockoutMs: () => appLock.pinLockoutRemainingMs,
    onSubmit: async (pin) => {
      if (!(await appLock.verifyAppPin(pin))) return "That PIN doesn’t match.";
      app.aside("pin_typed_unsaved", appLock.pinTyped());
      return undefined;
    },
  });
}
