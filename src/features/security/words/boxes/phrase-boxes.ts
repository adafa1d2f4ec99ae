import { recoveryQr } from "#crypto/identity/recovery-qr.ts";
import { bip39Words } from "#crypto/identity/recovery-words.ts";

export const phraseLength = 12;

export const emptyBoxes: readonly string[] = Array.from({ length: phraseLength }, () => "");

/** The words of a text, whatever stands between them: numbers, commas, lines. */
export function wordsIn(text: string): string[] {
  return recoveryQr.normalise(text).split(" ").filter(Boolean);
}

/** Puts the words of a text into the boxes from this one on, and gives the box that comes after them. */
export function spreadWords(
  boxes: readonly string[],
  text: string,
  start: number,
): { boxes: string[]; next: number } {
  const words = wordsIn(text).slice(0, phraseLength - start);
  return { boxes: boxes.toSpliced(start, words.length, ...words), next: start + words.length };
}

/** The typed words as they are compared, without the boxes that are empty. */
export function phraseIn(boxes: readonly string[]): string[] {
  return boxes.map((text) => text.trim().toLowerCase()).filter(Boolean);
}

/** Why these boxes can't be a recovery phrase yet. */
export function problemOf(boxes: readonly string[]): string | undefined {
  const filled = phraseIn(boxes).length;
  if (filled < phraseLength) {
    return `That is ${filled} of ${phraseLength} words. Fill every box — a recovery phrase only works complete.`;
  }
  const wrong = boxes.flatMap((text, index) => (bip39Words.isWord(text) ? [] : [index + 1]));
  if (wrong.length === 0) return undefined;
  return wrong.length === 1
    ? `Word ${wrong[0]} is not a recovery word. Check its spelling.`
    : `Words ${wrong.join(", ")} are not recovery words. Check their spelling.`;
}
