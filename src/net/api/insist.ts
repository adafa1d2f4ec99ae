import { isRefusal } from "./relay-errors.ts";

/**
 * Asks the relay again when nothing came back, or only word that it is in trouble. It may have done what it was asked all the same, and
 * the user would read that nothing has changed. For whatever may be done twice; it hears whether it is asked `again`.
 */
export function insist<Result>(ask: (again: boolean) => Promise<Result>): Promise<Result> {
  return ask(false).catch((error) => {
    if (isRefusal(error)) throw error;
    return ask(true);
  });
}
