import { logError } from "../log-error.ts";
import type { Platform } from "../platform.ts";

/** Writes down what nobody in the page has handled, for as long as there is somebody to write it. */
export function followFaults(log: Platform["log"], signal: AbortSignal): void {
  window.addEventListener("error", ({ error, message }) => logError(log, "uncaught", error ?? message), {
    signal,
  });
  window.addEventListener("unhandledrejection", ({ reason }) => logError(log, "uncaught", reason), {
    signal,
  });
}
