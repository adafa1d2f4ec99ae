import type { AppState } from "#core/hall.ts";
import type { Words } from "#ui/language/lang.ts";
import type { Place } from "#ui/over/place.ts";
import { showPinSheet } from "../pin/asking/pin-sheet.tsx";

/** Asks for the PIN that opens Velmura here. Wrong ones count towards its wait. */
export async function askOwnPin(here: Place, reason?: Words): Promise<boolean> {
  const { app } = here;
  const { accountPin, appLock } = app;
  const message = accountPin.isRefused
    ? "If you changed your PIN on another device, type the new one."
    : reason;
  return showPinSheet(here, "Your Velmura PIN", {
    ...(message !== undefined && { message }),
    length: appLock.pinDigits,
    lockoutMs: () => appLock.pinLockoutRemainingMs,
    onSubmit: async (pin) => {
      const refusal = await refusalOfOwn(app, pin);
      if (refusal === undefined) app.aside("pin_typed_unsaved", appLock.pinTyped());
      return refusal;
    },
  });
}

/** Why it isn't the user's PIN. One that was changed on another device proves nothing here any more, and the new one is taken over. */
export async function refusalOfOwn(
  app: AppState,
  pin: string,
  mismatch = "That PIN doesn’t match.",
): Promise<string | undefined> {
  const { accountPin, appLock } = app;
  if (accountPin.isRefused || !appLock.hasAppPin) return (await accountPin.confirmVelmuraPin(pin))?.text;
  return (await appLock.verifyAppPin(pin)) ? undefined : mismatch;
}
