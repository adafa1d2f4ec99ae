import { validateMnemonic } from "@scure/bip39";
import { wordlist } from "@scure/bip39/wordlists/english.js";

const mostSuggested = 6;
const known = new Set(wordlist);

/** The words that recovery words are made of, for whoever types them. */
export const bip39Words = { all: (): readonly string[] => wordlist, isWord, suggest };

/** Whether this is a BIP-39 phrase of any standard length, with a valid checksum. */
export function isValidMnemonic(words: string): boolean {
  const phrase = words.trim();
  // Other spellings of the same letters would give other keys.
  return phrase === phrase.normalize("NFKD") && validateMnemonic(phrase, wordlist);
}

/** An empty field counts as valid, so that it isn't marked as wrong. */
function isWord(text: string): boolean {
  const word = text.trim().toLowerCase();
  return word === "" || known.has(word);
}

function suggest(text: string): string[] {
  const start = text.trim().toLowerCase();
  if (start.length < 2) return [];
  const found = wordlist.filter((word) => word.startsWith(start)).slice(0, mostSuggested);
  return found.length === 1 && found[0] === start ? [] : found;
}
