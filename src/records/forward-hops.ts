/** How often the content of a message has been forwarded, as the message itself says. */
export function forwardHopsOfWire({ fwdn, fwd }: Record<string, unknown>): number {
  if (typeof fwdn === "number" && Number.isInteger(fwdn) && fwdn > 0) return Math.min(fwdn, 999);
  return fwd === true ? 1 : 0;
}
