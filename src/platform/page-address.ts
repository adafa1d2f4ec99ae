/** An address that may be handed to a browser. Any other kind runs a script, reads a file or starts a program. */
export function pageAddress(address: string): string | undefined {
  if (!URL.canParse(address)) return undefined;
  const { href, protocol } = new URL(address);
  return protocol === "http:" || protocol === "https:" ? href : undefined;
}

/** The one other kind: an SMS to a number, with its text. */
export function smsAddress(address: string): string | undefined {
  return /^sms:\+?\d{3,15}\?body=[\w%.-]*$/.test(address) ? address : undefined;
}
