import type { Place } from "#ui/over/place.ts";
import { confirmOwner, provePinOwner } from "../owner/confirm-owner.tsx";
import { tellSaved } from "./account/pin-setup.ts";
import { appPin } from "./app-pin.ts";
import { showPinSheet } from "./asking/pin-sheet.tsx";

/** Has the user choose a PIN. True once it is theirs. */
export async function runSetPinFlow(here: Place, { replacing = false } = {}): Promise<boolean> {
  const { accountPin, appLock, program } = here.app;
  const { word } = program.platform.device;
  // Another PIN would replace the account's, which a new device may not do.
  if (accountPin.resumePinSetup()) {
    await here.app.until(() => appLock.hasAppPin || accountPin.pinSetupDeferred);
    return appLock.hasAppPin;
  }
  if (!replacing && !(await confirmOwner(here))) return false;
  const isFirst = !accountPin.accountPinSet;
  let first = "";
  const chosen = await showPinSheet(here, replacing ? "Choose a new Velmura PIN" : "Choose a Velmura PIN", {
    message: `Six digits of your own — not your ${word}’s passcode. It opens Velmura, and your account asks for it on a new ${word}.`,
    onSubmit: async (pin) => {
      first = pin;
      return appPin.validate(pin);
    },
  });
  if (!chosen || here.gone) return false;
  const saved = await showPinSheet(here, "Enter it again", {
    message: "Once more, to be sure.",
    acts: true,
    onSubmit: async (pin) =>
      pin === first ? (await accountPin.setVelmuraPin(pin))?.text : "The two didn’t match. Try again.",
  });
  if (!saved || here.gone) return false;
  tellSaved(here, isFirst);
  return true;
}

/** Has somebody choose another PIN who has one, and shows first that it is theirs. True once it is. */
export async function runChangePinFlow(here: Place): Promise<boolean> {
  const isOwner = await provePinOwner(here, "Change your Velmura PIN");
  return isOwner && !here.gone && runSetPinFlow(here, { replacing: true });
}
