import type { Visit } from "#features/chat/visit.ts";
import { logError } from "#platform/log-error.ts";
import { PlatformError } from "#platform/platform.ts";
import { diskIsFull, isOvertaken } from "#ui/attempt.ts";

export const briefly = { duration: 1400 };

/**
 * Runs work that sends media, and tells the user what didn't go: also when they have left the chat, since they believe that
 * it was sent. `event` is for the log.
 */
export async function orTell(
  { app }: Visit,
  event: string,
  failure: string,
  work: () => Promise<unknown>,
): Promise<void> {
  try {
    await work();
    app.media.sending.showSendNotice();
  } catch (error) {
    const code = error instanceof PlatformError ? error.code : undefined;
    if (app.ended.aborted || code === "aborted" || isOvertaken(app, error)) return;
    logError(app.log, event, error);
    if (code === "full") app.snacks.showVelmuraSnack(diskIsFull, { kind: "error" });
    else app.snacks.showVelmuraSnack(failure, briefly);
  }
}
