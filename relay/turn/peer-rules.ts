import { networkInterfaces } from "node:os";
import { inOwnNetwork } from "#platform/node/own-network.ts";

export function machineAddresses(): string[] {
  const found = Object.values(networkInterfaces()).flatMap((addresses) => addresses ?? []);
  return found.filter(({ family }) => family === "IPv4").map(({ address }) => address);
}

export function isLoopback(address: string): boolean {
  return address.startsWith("127.");
}

/**
 * Whether a server at the address `own` may send packets out to `peer`. Otherwise any account could reach what a
 * firewall hides: the services of this machine, and the private network behind it. Only a server that itself stands
 * in a private network serves callers there.
 */
export function mayForward(peer: string, own: string, machine: readonly string[]): boolean {
  if (peer === own || machine.includes(peer) || isLoopback(own)) return false;
  const isMulticastOrAbove = Number.parseInt(peer, 10) >= 224;
  if (isMulticastOrAbove || /^(0|127|169\.254)\./.test(peer)) return false;
  return inOwnNetwork(own) || !inOwnNetwork(peer);
}
