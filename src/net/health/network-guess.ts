import type { Net } from "#platform/platform.ts";

/** What kind of network this is, by the names of its interfaces: "wifi", "cellular", "other:eth0", "none". */
export async function currentNetworkGuess(net: Pick<Net, "interfaces">): Promise<string> {
  const found = await net.interfaces().catch(() => undefined);
  if (!found) return "unknown";
  const reachable = found.filter(({ addresses }) => addresses.some((address) => !isLinkLocal(address)));
  const names = [...new Set(reachable.map(({ name }) => name.toLowerCase()))];
  if (names.length === 0) return "none";
  const kinds = [
    names.some((name) => /^wlan|^en0$|wifi/.test(name)) && "wifi",
    names.some((name) => /^(rmnet|pdp_ip|ccmni)|cellular/.test(name)) && "cellular",
  ].filter(Boolean);
  return kinds.join("+") || `other:${names.join(",")}`;
}

/** A link-local address is no sign of a network that leads anywhere. */
export function isLinkLocal(address: string): boolean {
  return /^(169\.254\.|fe[89ab])/i.test(address);
}
