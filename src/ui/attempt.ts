import { logError } from "#platform/log-error.ts";
import type { Place } from "./over/place.ts";
import { showVelmuraSnack } from "./over/snacks.ts";

/**
 * Does what the user asked for. When it fails, that is written down and the user is told, so whatever a tap starts
 * runs in here. Gives whether it went well.
 */
export async function attempt(here: Place, work: () => unknown): Promise<boolean> {
  try {
    await work();
    return true;
  } catch (error) {
    showFailure(here, "user_action", error);
    return false;
  }
}

export function showFailure(here: Place, event: string, error: unknown): void {
  logError(here.app.program.platform.log, event, error);
  showVelmuraSnack(here, "Something went wrong. Try again.", { kind: "error" });
}
