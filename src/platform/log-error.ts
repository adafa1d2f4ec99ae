import { errorPlaces, errorText } from "./log-text.ts";
import type { Fields, Platform } from "./platform.ts";

/** Writes down what went wrong, and where in the code. */
export function logError(log: Platform["log"], event: string, error: unknown, fields: Fields = {}): void {
  const at = errorPlaces(error);
  log("error", event, { err: errorText(error), ...(at.length > 0 && { at }), ...fields });
}
