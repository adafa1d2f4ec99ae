/** Where relays of development were reached: on the machine itself, from an emulator, through a tunnel. */
const passing = ["localhost", "127.0.0.1", "10.0.2.2", "ngrok", "trycloudflare"];

/** Paths are put behind it. Copied from a browser, it ends with a slash, and a relay knows no path that begins with two. */
export function plainRelayUrl(text: string): string {
  return text.trim().replace(/\/+$/, "");
}

/** The relay that an account was left with; the build's own one when that was none to stay. */
export function effectiveRelayUrl(stored: string | undefined, usual: string): string {
  const url = plainRelayUrl(stored ?? "");
  const lower = url.toLowerCase();
  return !url || passing.some((part) => lower.includes(part)) ? usual : url;
}

/** Whether the relay turned the connection itself away, as it does with an account that is gone or has moved. */
export function handshakeRefused(error: string | undefined): boolean {
  if (!error?.includes("not upgraded to websocket")) return false;
  const status = /status code:?\s*(\d{3})/.exec(error)?.[1];
  return status === undefined || status === "401" || status === "403";
}
