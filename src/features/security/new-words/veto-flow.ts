/*
 * Lets the user stop a waiting move in two steps: a confirmation, then the Velmura PIN, which goes
 * to vetoRotation. Whoever turns down the first is never asked for the PIN, and nothing is
 * stopped.
 */
import { velmuraConfirm } from "#ui/over/dialogs/dialogs.tsx";
import { showVelmuraSnack } from "#ui/over/notices/snacks.ts";
import type { Place } from "#ui/over/place.ts";
import { showPinSheet } from "../pin/asking/pin-sheet.tsx";

/** Stops a move that another device has asked for, once the user has proven who they are. */
export async function runRotationVetoFlow(here: Place): Promise<void> {
  const sure = await velmuraConfirm(here, {
    icon: "shield",
    title: "Not you? Stop the move",
    body: "Someone asked to move your account to new recovery words. If it was not you, stop it now with your Velmura PIN. They may hold your 12 words: then move to new ones yourself from a device you trust, and tap Not me on any device you do not know.",
    confirmLabel: "Stop it",
    danger: true,
  });
  if (!sure) return;
  const stopped = await showPinSheet(here, "Your Velmura PIN", {
    message: "To stop the move, type your Velmura PIN.",
    acts: true,
    onSubmit: (pin) => here.app.newWords.vetoRotation(pin),
  });
  // The place may have closed while the PIN was asked for. The move stays stopped then, and just
  // the notice is left out.
  if (stopped && !here.gone)
    showVelmuraSnack(here, "The move is stopped. Your 12 words stay as they are.", { kind: "success" });
}
