import type { AppState } from "../app-state.ts";

export type FirstScreenName = "splash" | "home" | "keysOutOfReach" | "chooser" | "welcomeBack" | "terms";

/** What lies below all pages. Before the start has come so far, only the last one can tell. */
export function firstScreenOf({ onboarding, program, start }: AppState): FirstScreenName {
  const { accountSlots, bootHint } = program;
  if (!start.bootstrapped) return bootHint.onboarded && !bootHint.locked ? "home" : "splash";
  if (start.keysOutOfReach) return "keysOutOfReach";
  if (accountSlots.showChooser) return "chooser";
  if (start.reinstallRecovery && (onboarding.onboarded || onboarding.eulaAccepted)) return "welcomeBack";
  return onboarding.onboarded ? "home" : "terms";
}
