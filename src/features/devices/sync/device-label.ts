/** What a device is called where nobody knows better. */
export const otherDevice = "your other device";

/** The same in a sentence that has "your" already. */
export function afterYour(label: string): string {
  return label.replace(/^your /, "");
}
