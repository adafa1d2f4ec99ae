import { RelayBusy, RelayException } from "./relay-errors.ts";

/**
 * Asks the relay again when nothing came back, or only word that it is in trouble. It may have done what it was asked all the same, and
 * the user would read that nothing has changed. For whatever may be done twice.
 */
export function insist<Result>(ask: () => Promise<Result>): Promise<Result> {
  return ask().catch((error) => {
    if (error instanceof RelayException && !(error instanceof RelayBusy)) throw error;
    return ask();
  });
}
