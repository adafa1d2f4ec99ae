import type { AppState } from "#core/hall.ts";
import { logError } from "#platform/log-error.ts";
import { isOver } from "#platform/over.ts";
import { isFullDisk } from "#platform/platform.ts";
import { showVelmuraSnack } from "./over/notices/snacks.ts";
import type { Place } from "./over/place.ts";

export const diskIsFull = "The disk is full. Make some room and try again.";

/** What the user reads of a failure. */
export function whyFailed(error: unknown, otherwise = "Something went wrong. Try again."): string {
  return isFullDisk(error) ? diskIsFull : otherwise;
}

/**
 * Does what the user asked for. When it fails, that is written down and the user is told, so whatever a tap starts
 * runs in here. Gives whether it went well. With `isUnlogged` only the user learns of it.
 */
export async function attempt(
  here: Place,
  work: () => unknown,
  { isUnlogged = false } = {},
): Promise<boolean> {
  try {
    await work();
    return true;
  } catch (error) {
    showFailure(here, isUnlogged ? undefined : "user_action", error);
    return false;
  }
}

/** The lock has overtaken it, so there is nothing to tell. A history that can't be read is closed too, but nothing has overtaken that. */
export function isOvertaken({ storeBoot }: AppState, error: unknown): boolean {
  return isOver(error) && !storeBoot.unreadable;
}

/** Logs it as this event, if it may be logged, and tells the user. */
export function showFailure(here: Place, event: string | undefined, error: unknown): void {
  if (isOvertaken(here.app, error)) return;
  if (event) logError(here.app.program.platform.log, event, error);
  showVelmuraSnack(here, whyFailed(error), { kind: "error" });
}
