import { type Build, usualRelay } from "#build";
import type { Platform } from "#platform/platform.ts";

/** The relay's address without a slash at its end. Paths are put behind it, and a relay knows none that begins with two slashes. */
export function plainRelayUrl(text: string): string {
  return text.trim().replace(/\/+$/, "");
}

/** As an account keeps it that is at the relay for new ones. */
export function relayToKeep({ isRelayHere, relay }: Build): string {
  return isRelayHere ? usualRelay : relay;
}

/** Where the relay is that an account keeps, and that for new ones as long as it keeps none. */
export async function effectiveRelayUrl(
  kept: string | undefined,
  { build, platform }: { build: Build; platform: Pick<Platform, "net"> },
): Promise<string> {
  const url = plainRelayUrl(kept ?? "");
  if (!url || url === relayToKeep(build)) return build.relay;
  return url === usualRelay ? platform.net.ownRelay() : url;
}

/** Whether the relay turned the connection itself away, as it does with an account that is gone or has moved. */
export function handshakeRefused(error: string | undefined): boolean {
  if (!error?.includes("not upgraded to websocket")) return false;
  const status = /status code:?\s*(\d{3})/.exec(error)?.[1];
  return status === undefined || status === "401" || status === "403";
}
