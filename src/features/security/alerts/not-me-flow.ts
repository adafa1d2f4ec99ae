/*
 * Leads through a confirmation and three PIN sheets that build on each other: the old PIN, a new
 * one, and the new one again. The two PINs are held in local variables between the sheets, and
 * `accountPin.notMe` is called only from the last one. Whoever leaves before that has blocked
 * nothing and keeps the old PIN.
 */
import { velmuraConfirm } from "#ui/over/dialogs/dialogs.tsx";
import { tellOutcome } from "#ui/over/notices/snacks.ts";
import type { Place } from "#ui/over/place.ts";
import { appPin } from "../pin/app-pin.ts";
import { showPinSheet } from "../pin/asking/pin-sheet.tsx";
import { wordsNote } from "../words/words-note.tsx";

/** Blocks a device that isn't the user's, and has them choose a new PIN. The relay checks the old one, at the end. */
export async function runNotMeFlow(here: Place, deviceId: string, label: string): Promise<void> {
  const { accountPin, appLock } = here.app;
  const sure = await velmuraConfirm(here, {
    icon: "gppMaybe",
    title: ['Not you? Block "{0}"', label],
    body: [
      'In one step: "{0}" erases itself and is blocked from your account for 30 days, every device of yours is signed out, and you choose a new Velmura PIN. Your other devices sign in again with the new PIN. Backups from now on are sealed with a key "{0}" never saw.',
      label,
    ],
    extra: await wordsNote(here, deviceId),
    confirmLabel: "Block it",
    danger: true,
  });
  if (!sure) return;

  let oldPin = "";
  let newPin = "";
  const typed = await showPinSheet(here, "Your Velmura PIN", {
    message: "The PIN you use now.",
    length: appLock.pinDigits,
    // Takes whatever was typed, so a mistake in the old PIN comes out only at the last sheet.
    onSubmit: async (pin) => {
      oldPin = pin;
      return undefined;
    },
  });
  if (!typed || here.gone) return;

  const chosen = await showPinSheet(here, "Choose a new Velmura PIN", {
    message: "Six digits, not the old PIN.",
    // A returned text is shown and the sheet stays open for another try, while undefined accepts
    // the PIN.
    onSubmit: async (pin) => {
      newPin = pin;
      return (
        appPin.validate(pin) ?? (pin === oldPin ? "Choose a PIN different from the old one." : undefined)
      );
    },
  });
  if (!chosen || here.gone) return;

  const blocked = await showPinSheet(here, "Enter it again", {
    message: "Once more, to be sure.",
    acts: true,
    // A mismatch is answered here, without a call to `notMe`.
    onSubmit: async (pin) =>
      pin === newPin ? accountPin.notMe(deviceId, oldPin, newPin) : "The two didn’t match. Try again.",
  });
  // Unlike after the earlier sheets, `here.gone` isn't looked at: the block is done and its
  // outcome is still to be told.
  if (!blocked) return;
  tellOutcome(here, undefined, [
    '"{0}" is blocked and erases itself when it next hears. Your other devices sign in again with the new PIN.',
    label,
  ]);
}
