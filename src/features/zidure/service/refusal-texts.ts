import type { AppState } from "#core/hall.ts";
import { logError } from "#platform/log-error.ts";
import { isFullDisk, PlatformError } from "#platform/platform.ts";
import { diskIsFull } from "#ui/attempt.ts";
import { EchoApiError } from "./echo-api-error.ts";

export const noAnswer = "Could not reach the relay — try again.";
export const notOnline = "Connect to the relay first.";
export const switchedOff = "Public Zidure are switched off on this rail right now.";
export const notForWork = "Zidure is on your own account";
export const notAvailable = "This is no longer available.";
export const noVoice = "Create your profile first.";
export const noProfile = "This profile is not available.";
export const usedUp = "Today's follow allowance is used up — try again tomorrow.";
export const slowDown = "Slow down — try again in a little while.";
export const unproved = "Could not prove the send — try again.";
export const wrongDay = "The date on this device does not match the relay's — check the clock and try again.";
export const needsNewWords = "Type your new 12 words first.";
export const isMoving =
  "Your profile is moving to your new recovery words. It is yours again within about three days; until then you cannot post as it or read its message requests.";

type Texts = Readonly<Record<string, string>>;

/** For whoever does something with a profile that may have been deleted. */
export const profileRefusals: Texts = { no_echo: noProfile, gone: noProfile, not_voice: noProfile };

/** For whoever opens or follows an echo. */
export const readingRefusals: Texts = {
  offline: notOnline,
  attune_budget: usedUp,
  no_echo: notAvailable,
  gone: notAvailable,
  echoes_closed: switchedOff,
};

/** What the user reads of a failure: a text by the service's code, or `other` for a code that has none. */
export function refusalText(
  { ended, log }: Pick<AppState, "ended" | "log">,
  error: unknown,
  texts: Texts,
  other: (code: string) => string,
): string {
  if (error instanceof EchoApiError) return textFor(error.code, texts) ?? other(error.code);
  if (isFullDisk(error)) return diskIsFull;
  // Trouble on the way is nothing to look into.
  if (!(error instanceof PlatformError) && !ended.aborted) logError(log, "zidure_call_fail", error);
  return noAnswer;
}

/** The codes come from outside, and may be called like a method of every object. */
export function textFor(code: string, texts: Texts): string | undefined {
  return Object.hasOwn(texts, code) ? texts[code] : undefined;
}
