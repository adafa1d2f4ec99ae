import { velmuraConfirm } from "#ui/over/dialogs/dialogs.tsx";
import type { Place } from "#ui/over/place.ts";

/** True when the user wants it to end for everybody. */
export async function confirmTakeDown(here: Place): Promise<boolean> {
  return velmuraConfirm(here, {
    icon: "visibilityOff",
    title: "Take this Vazad down?",
    body: "It comes down for everyone as soon as their apps hear of it. Your Flashbacks keep it, with its stats.",
    confirmLabel: "Take it down",
    danger: true,
  });
}
