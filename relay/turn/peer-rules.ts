import { lookup } from "node:dns/promises";
import { networkInterfaces } from "node:os";
import { inOwnNetwork } from "#platform/node/net/own-network.ts";

export function machineAddresses(): string[] {
  const found = Object.values(networkInterfaces()).flatMap((addresses) => addresses ?? []);
  return found.filter(({ family }) => family === "IPv4").map(({ address }) => address);
}

export function isLoopback(address: string): boolean {
  return address.startsWith("127.");
}

/** Where callers reach this machine. A relay that listens everywhere is taken to be reached on its first way outside. */
export async function addressOf(host: string): Promise<string> {
  const [address] = await addressesOf(host);
  return address;
}

/** A name may have several. */
export async function addressesOf(host: string): Promise<[string, ...string[]]> {
  if (host === "0.0.0.0" || host === "::") return [outsideAddress() ?? "127.0.0.1"];
  const found = await lookup(host, { family: 4, all: true });
  const [first, ...others] = found.filter(({ family }) => family === 4).map(({ address }) => address);
  if (!first) throw new Error(`${host} is no IPv4 address`);
  return [first, ...others];
}

export function outsideAddress(): string | undefined {
  return machineAddresses().find((address) => !isLoopback(address));
}

/** The addresses that decide where a packet may go. */
export interface Whereabouts {
  /** Where callers reach the server. */
  readonly own: string;
  /** All that its machine has. */
  readonly machine: readonly string[];
  readonly client: string;
}

/**
 * Whether the server may send a client's packets out to `peer`. Otherwise any account could reach what a firewall hides:
 * the services of this machine, and the private network behind it. That network is open only to clients who are inside it
 * themselves, since a server with a private address may well be reached from outside through a NAT.
 */
export function mayForward(peer: string, { own, machine, client }: Whereabouts): boolean {
  if (peer === own || machine.includes(peer) || isLoopback(own)) return false;
  const isMulticastOrAbove = Number.parseInt(peer, 10) >= 224;
  if (isMulticastOrAbove || /^(0|127|169\.254)\./.test(peer)) return false;
  return !inOwnNetwork(peer) || (inOwnNetwork(own) && inOwnNetwork(client));
}
