import { bip39Words } from "#crypto/identity/recovery-words.ts";
import { randomBelow } from "#crypto/primitives/primitives.ts";
import { isReservedName, reservedMessage } from "#records/zidure/reserved-names.ts";

export const handleForm = /^[A-Za-z0-9_]{2,20}$/;
const attempts = 64;
export const longestStatus = 140;

/** A handle is shown with a colon before it, and often typed with one. */
export function plainHandle(text: string): string {
  return text.trim().replace(/^:+/, "");
}

/** How a handle looks to a reader: one text for all that can't be told apart, such as "Bill" and "BiIl", or "Tom" and "Torn". */
export function lookOf(handle: string): string {
  return handle.toLowerCase().replace(/[i1]/g, "l").replaceAll("0", "o").replaceAll("rn", "m");
}

/** Why it can't be the user's own handle. */
export function validateHandle(text: string): string | undefined {
  const handle = plainHandle(text);
  if (!handle) return "Pick a Velmura-Handle so people know who you are.";
  if (!handleForm.test(handle))
    return "A Velmura-Handle is 2–20 letters, numbers, or _ (no spaces or symbols).";
  return isReservedName(handle) ? reservedMessage("handle") : undefined;
}

/** For those who would rather begin than choose. */
export function autoHandle(): string {
  const words = bip39Words.all();
  for (let attempt = 0; attempt < attempts; attempt++) {
    const word = words[randomBelow(words.length)] as string;
    const handle = word.charAt(0).toUpperCase() + word.slice(1) + twoDigits();
    if (!validateHandle(handle)) return handle;
  }
  return `Friend${twoDigits()}`;
}

/** A status line without blanks around it. An empty one is none. */
export function plainStatus(text: string | undefined): string | undefined {
  return text?.trim().slice(0, longestStatus) || undefined;
}

function twoDigits(): number {
  return 10 + randomBelow(90);
}
