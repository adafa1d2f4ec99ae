import { errorPlaces, errorText } from "./log-text.ts";
import { isOver } from "./over.ts";
import type { Fields, Platform } from "./platform.ts";

/** Writes down what went wrong, and where in the code. What its end has overtaken didn't go wrong. */
export function logError(log: Platform["log"], event: string, error: unknown, fields: Fields = {}): void {
  if (isOver(error)) return;
  const at = errorPlaces(error);
  log("error", event, { err: errorText(error), ...(at.length > 0 && { at }), ...fields });
}
