import { PlatformError, type PlatformErrorCode } from "#platform/platform.ts";
import { isRefusal, RelayException } from "./relay-errors.ts";

/** With these, there was no connection that a request could have left on. */
const neverLeft: ReadonlySet<PlatformErrorCode> = new Set(["lookup", "refused", "tls"]);

/** No answer came, and the relay may have done what it was asked. */
export function mayBeDone(error: unknown): boolean {
  if (error instanceof RelayException) return false;
  return !(error instanceof PlatformError && neverLeft.has(error.code));
}

/**
 * Asks the relay again when nothing came back, or only word that it is in trouble. It may have done what it was asked all the same, and
 * the user would read that nothing has changed. For whatever may be done twice; it hears whether it is asked `again`.
 */
export async function insist<Result>(ask: (again: boolean) => Promise<Result>): Promise<Result> {
  try {
    return await ask(false);
  } catch (first) {
    if (isRefusal(first)) throw first;
    return ask(true).catch((error) => {
      // Mostly there is no line any more, which says nothing about the first try.
      throw mayBeDone(first) && !isRefusal(error) ? first : error;
    });
  }
}
