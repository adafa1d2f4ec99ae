import { logError } from "../log-error.ts";
import type { Platform } from "../platform.ts";

/** Logs the page's uncaught errors and unhandled rejections, until `signal` aborts. */
export function followFaults(log: Platform["log"], signal: AbortSignal): void {
  window.addEventListener("error", ({ error, message }) => logError(log, "uncaught", error ?? message), {
    signal,
  });
  window.addEventListener("unhandledrejection", ({ reason }) => logError(log, "uncaught", reason), {
    signal,
  });
}
