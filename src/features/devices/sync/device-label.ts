import { quotedName } from "#records/shown-name.ts";
import type { Slot } from "#ui/language/lang.ts";

/** What a device is called where nobody knows better. */
export const otherDevice = "your other device";

/** For a sentence. Only the word that stands in for a name is translated. */
export function deviceInSentence(label: string): Slot {
  return label === otherDevice ? [otherDevice] : label;
}

/** The name of a device for a sentence that has "your" already. Only the word that stands in for a name is translated. */
export function afterYour(label: string): Slot {
  return (label !== otherDevice && quotedName(label)) || ["other device"];
}
