import type { Fields, Platform } from "./platform.ts";

/** Writes down what went wrong, with the places in the code that it came through. */
export function logError(log: Platform["log"], event: string, error: unknown, fields: Fields = {}): void {
  const frames = error instanceof Error ? error.stack?.split("\n").slice(1, 8) : undefined;
  log("error", event, { ...fields, err: String(error), stack: frames?.map((frame) => frame.trim()) });
}
