import { BlockList, isIP } from "node:net";
import { PlatformError } from "../../platform.ts";

/** This computer, what is wired to it, and private networks. IPv4 addresses in IPv6 form are found too. */
const own = new BlockList();
for (const [network, bits] of [
  ["0.0.0.0", 8],
  ["10.0.0.0", 8],
  ["100.64.0.0", 10],
  ["127.0.0.0", 8],
  ["169.254.0.0", 16],
  ["172.16.0.0", 12],
  ["192.168.0.0", 16],
] as const)
  own.addSubnet(network, bits);
for (const [network, bits] of [
  ["::", 127],
  ["fc00::", 7],
  ["fe80::", 10],
] as const)
  own.addSubnet(network, bits, "ipv6");

export function inOwnNetwork(address: string): boolean {
  return own.check(address, isIP(address) === 6 ? "ipv6" : "ipv4");
}

export function ownNetwork(host: string): PlatformError {
  return new PlatformError("outside", `in the user's own network: ${host}`);
}
