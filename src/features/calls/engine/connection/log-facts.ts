import type { Fields } from "#platform/platform.ts";
import type { IceServer } from "#platform/rtc.ts";

/** What kind of path a candidate is. Only a relay's address is named, since the others are people's. */
export function candidateFacts(line: string): Fields {
  const typ = /\btyp (\w+)/.exec(line)?.[1] ?? "?";
  const address = line.split(" ")[4];
  const fam = address === undefined ? "?" : address.includes(":") ? "v6" : "v4";
  return { typ, mdns: line.includes(".local"), fam, ...(typ === "relay" && address && { srv_ip: address }) };
}

/** Enough of a description's certificate to compare the logs of both sides. */
export function fingerprintOf(sdp: string): string | undefined {
  return /a=fingerprint:[\w-]+ ([\dA-Fa-f:]{1,11})/.exec(sdp)?.[1];
}

export function turnUrlsOf(servers: readonly IceServer[]): string[] {
  return servers.flatMap(({ urls }) => urls).filter((url) => /^turns?:/.test(url));
}
