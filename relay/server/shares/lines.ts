import { isIPv6 } from "node:net";

/** The relay's own machine. */
export const ownMachine = "127.0.0.1";

/**
 * One way into the internet: an IPv4 address, or the first 64 bits of an IPv6 one. Accounts, keys and connections cost
 * nothing, so lines are what limits count. They are never kept.
 */
export function lineOf(address: string): string {
  const [plain = ""] = address.replace(/^::ffff:(?=\d+\.)/i, "").split("%");
  if (plain === "::1" || /^127\.[\d.]+$/.test(plain)) return ownMachine;
  if (!isIPv6(plain)) return plain;
  // A URL spells each address in one way only.
  const [start = "", end] = new URL(`http://[${plain}]`).hostname.slice(1, -1).split("::");
  const groups = start ? start.split(":") : [];
  const after = end ? end.split(":") : [];
  const all = [...groups, ...Array(8 - groups.length - after.length).fill("0"), ...after];
  return `${all.slice(0, 4).join(":")}::`;
}

/** All lines that one customer of a provider may have: thousands of them, where addresses are IPv6 ones. */
export function networkOf(address: string): string {
  return lineOf(address).replace(/^((?:[\da-f]+:){3})[\da-f]+::$/, "$1:");
}
