/** An address that may be handed to a browser. Any other kind runs a script, reads a file or starts a program. */
export function pageAddress(address: string): string | undefined {
  if (!URL.canParse(address)) return undefined;
  const { href, protocol } = new URL(address);
  return protocol === "http:" || protocol === "https:" ? href : undefined;
}
