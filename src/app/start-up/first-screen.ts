import { signedOut } from "#storage/account-slots.ts";
import type { AppState } from "../app-state.ts";

export type FirstScreenName =
  "splash" | "home" | "keysOutOfReach" | "chooser" | "welcomeBack" | "restoreOffer" | "terms";

/** The screen below all pages. Until the account is loaded, it goes by the hint that the last start left. */
export function firstScreenOf({ backups, onboarding, program, slot, start }: AppState): FirstScreenName {
  const { accountSlots, bootHint } = program;
  if (!start.bootstrapped) return bootHint.onboarded && !bootHint.locked ? "home" : "splash";
  if (start.keysOutOfReach) return "keysOutOfReach";
  // An account that is being left isn't closed yet.
  if (slot === signedOut && accountSlots.showChooser) return "chooser";
  if (start.reinstallRecovery && (onboarding.onboarded || onboarding.eulaAccepted)) return "welcomeBack";
  if (!onboarding.onboarded) return "terms";
  return backups.offer.restoreOfferDue ? "restoreOffer" : "home";
}
