import type { AppState } from "#core/hall.ts";
import { isReservedName } from "#records/zidure/reserved-names.ts";

export const officialHandle = "Velmura_Beta";
export const officialContactId = "official-velmura";

const sharedName = /:Velmura(?![A-Za-z0-9_-])/g;

/** Built-in texts speak of ":Velmura", and mean the official account of this build. */
export function ownName(text: string): string {
  return text.replace(sharedName, `:${officialHandle}`);
}

/** Only the official account may have a name like this. */
export function isTakenName(name: string, isOfficial: boolean): boolean {
  return !isOfficial && isReservedName(name);
}

interface Wording {
  indiaWords: boolean;
  inSealCeremony: boolean;
}

/** What the official chat begins with. */
export function welcomeText(wording: Wording): string {
  return [
    "Welcome to Velmura — the messenger that never asks who you are.",
    "",
    "This is the official Velmura channel. It is key-verified: your app ships with our public key built in, so nobody can impersonate this chat — not even someone who controls the network.",
    "",
    "A few things worth knowing:",
    "• Every chat is end-to-end encrypted. We run the relay and still cannot read your messages — that is the point.",
    `• ${whatIsHeld(wording)} Your recovery phrase IS your account: written on paper it is safe, lost it is gone, and nobody — including us — can reset it.`,
    "• Links you receive are never fetched in the background, so nobody learns when or where you read.",
    "",
    "Ask me anything about Velmura, right here — how a feature works, what we can and cannot see, how to stay safe. Answers come from a guide built into the app, computed on YOUR device: your questions are not sent anywhere to be read. And anything claiming to be Velmura anywhere else is not us.",
  ].join("\n");
}

/** In place of a text that says that no phone number is held. Nothing unless the relay asks for one. */
export function withSealedNumber({ discovery: { verify } }: AppState): string | undefined {
  return verify.indiaWords ? whatIsHeld(verify) : undefined;
}

function whatIsHeld({ indiaWords, inSealCeremony }: Wording): string {
  if (!indiaWords) return "We hold no phone number, email, or name for you.";
  return inSealCeremony
    ? "We hold no email or name for you, and the mobile number Indian law asks for is sealed the moment it arrives: not even Velmura can read it without a court order."
    : "We hold no email or name for you, and the mobile number Indian law asks for is sealed the moment it arrives and opened only under a court order (on this beta Velmura holds the key, for testing).";
}
