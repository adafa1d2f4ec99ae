import type { Lang } from "#ui/language/lang.ts";

/** How long a move waits, for the user to read. */
export function rotationWait(lane: string | undefined, lang: Lang): string {
  if (lane === "fast") return lang.tx("24 hours");
  return lang.tx(lane === "passkey" ? "72 hours" : "7 days");
}
