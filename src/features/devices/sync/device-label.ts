import { quotedName } from "#records/shown-name.ts";
import type { Slot } from "#ui/language/lang.ts";

/** What a device is called where nobody knows better. */
export const otherDevice = "your other device";

/** For a sentence. Only the word that stands in for a name is translated. */
export function deviceInSentence(label: string): Slot {
  return label === otherDevice ? [otherDevice] : label;
}

/** The same where the sentence has "your" already. */
export function afterYour(label: string): Slot {
  return (label !== otherDevice && quotedName(label)) || ["other device"];
}
