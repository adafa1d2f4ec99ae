const segmenter = new Intl.Segmenter();
/** One character may have many parts. */
const partsOfOne = 10;
/** Looking up the characters of a long text one by one takes far longer than walking through it. */
export const muchAtOnce = 1000;

/**
 * Counts characters as people do, from one key to the next: only what has changed is looked at anew, since a whole long text
 * takes too long for each key.
 */
export class CharacterCount {
  #text = "";
  #count = 0;

  of(text: string): number {
    if (text === this.#text) return this.#count;
    if (Math.abs(text.length - this.#text.length) > muchAtOnce) {
      this.#text = text;
      this.#count = lengthOf(text);
      return this.#count;
    }
    const [old, wanted] = [segmenter.segment(this.#text), segmenter.segment(text)];
    const { end, start } = changeBetween(this.#text, text);
    // A character may join what comes before it, so begin with one that lies before the change as a whole.
    const begin = start < 2 ? 0 : (old.containing(start - 2)?.index ?? 0);
    const grown = text.length - this.#text.length;
    let [before, now] = [begin, begin];
    // From where both have the end of a character at the same place of what hasn't changed, the rest is the same.
    while (before + grown !== now || before < end) {
      if (before + grown <= now) {
        before += old.containing(before)?.segment.length ?? 1;
        this.#count--;
      } else {
        now += wanted.containing(now)?.segment.length ?? 1;
        this.#count++;
      }
    }
    this.#text = text;
    return this.#count;
  }
}

/** The part of the first text that the second one has otherwise. */
function changeBetween(old: string, text: string): { start: number; end: number } {
  const shorter = Math.min(old.length, text.length);
  let start = 0;
  while (start < shorter && old[start] === text[start]) start++;
  let same = 0;
  while (same < shorter - start && old.at(-1 - same) === text.at(-1 - same)) same++;
  return { start, end: old.length - same };
}

/**
 * What a field that takes so many characters makes of a change: of what was typed or pasted, only as much stays as there is
 * room for. Nothing that stood there before is lost.
 */
export function withRoom(
  old: string,
  typed: string,
  most: number,
): { text: string; cursor: number | undefined } {
  if (typed.length <= most) return { text: typed, cursor: undefined };
  const { end, start } = changeBetween(old, typed);
  const [before, rest] = [typed.slice(0, start), typed.slice(typed.length - (old.length - end))];
  // A whole book may have been pasted.
  const added = typed.slice(start, typed.length - rest.length).slice(0, most * partsOfOne);
  const tooMany = lengthOf(before + added + rest) - most;
  if (tooMany <= 0) return { text: before + added + rest, cursor: undefined };
  const pieces = Array.from(segmenter.segment(added), ({ segment }) => segment);
  const head = before + pieces.slice(0, Math.max(0, pieces.length - tooMany)).join("");
  return { text: head + rest, cursor: head.length };
}

function lengthOf(text: string): number {
  let length = 0;
  for (const _ of segmenter.segment(text)) length++;
  return length;
}
