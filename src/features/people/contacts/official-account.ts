import { isReservedName } from "../handles/reserved-names.ts";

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

/** What the official chat begins with. */
export const welcomeText = [
  "Welcome to Velmura — the messenger that never asks who you are.",
  "",
  "This is the official Velmura channel. It is key-verified: your app ships with our public key built in, so nobody can impersonate this chat — not even someone who controls the network.",
  "",
  "A few things worth knowing:",
  "• Every chat is end-to-end encrypted. We run the relay and still cannot read your messages — that is the point.",
  "• We hold no phone number, email, or name for you. Your recovery phrase IS your account: written on paper it is safe, lost it is gone, and nobody — including us — can reset it.",
  "• Links you receive are never fetched in the background, so nobody learns when or where you read.",
  "",
  "Ask me anything about Velmura, right here — how a feature works, what we can and cannot see, how to stay safe. Answers come from a guide built into the app, computed on YOUR device: your questions are not sent anywhere to be read. And anything claiming to be Velmura anywhere else is not us.",
].join("\n");
