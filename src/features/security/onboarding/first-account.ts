import type { AppState } from "#core/hall.ts";
import { logError } from "#platform/log-error.ts";
import { PlatformError } from "#platform/platform.ts";
import { diskIsFull } from "#ui/attempt.ts";

/** How long to wait for the new account before telling the user that it is taking long. */
const patience = 25_000;

/**
 * Makes the account of somebody who has accepted the terms. Gives why they don't have it yet. Its making may go on, and
 * then asking again waits for the same one.
 */
export async function createFirstAccount(app: AppState): Promise<string | undefined> {
  const { clock, log, onboarding } = app;
  try {
    await clock.within(patience, () => onboarding.quickStart({ atLeast: 700 }));
    return undefined;
  } catch (error) {
    if (app.ended.aborted) return undefined;
    logError(log, "quick_start_fail", error);
    const code = error instanceof PlatformError ? error.code : undefined;
    if (code === "full") return diskIsFull;
    if (code !== "timeout") return (error as Error).message;
    return app.identity
      ? "Your keys are ready, but the relay has not answered yet. Check your connection and try again."
      : "Key generation did not finish. This is usually secure storage refusing to open on this device.";
  }
}
