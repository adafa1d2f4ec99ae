const segmenter = new Intl.Segmenter();
/** One character may have many parts. */
const partsOfOne = 10;
/** Looking up the characters of a long text one by one takes far longer than walking through it. */
const muchAtOnce = 1000;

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
      this.#count = charactersIn(text);
      return this.#count;
    }
    const old = segmenter.segment(this.#text);
    const wanted = segmenter.segment(text);
    const { end, start } = changeBetween(this.#text, text);
    // A character may join what comes before it, so begin with one that lies before the change as a whole.
    const begin = start < 2 ? 0 : (old.containing(start - 2)?.index ?? 0);
    const grown = text.length - this.#text.length;
    let before = begin;
    let now = begin;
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
  if (isWithinPair(old, start) || isWithinPair(text, start)) start--;
  let same = 0;
  while (same < shorter - start && old.at(-1 - same) === text.at(-1 - same)) same++;
  if (isWithinPair(old, old.length - same)) same--;
  return { start, end: old.length - same };
}

/** Most emoji are two units, and begin with the same one. */
function isWithinPair(text: string, at: number): boolean {
  return (text.codePointAt(at - 1) ?? 0) > 0xffff;
}

/**
 * What a field that takes so many characters makes of a change: of what was typed or pasted, only as much stays as there is
 * room for. Nothing that stood there before is lost.
 */
export function withRoom(old: string, typed: string, most: number, lengthOf = charactersIn): string {
  const fits = (text: string) => text.length <= most || lengthOf(text) <= most;
  if (fits(typed)) return typed;
  const { end, start } = changeBetween(old, typed);
  const rest = old.slice(end);
  const added = typed.slice(start, typed.length - rest.length);
  const pieces = Array.from(segmenter.segment(added), ({ segment }) => segment);
  const withFirst = (count: number) => typed.slice(0, start) + pieces.slice(0, count).join("") + rest;
  let some = 0;
  let tooMany = Math.min(pieces.length, most + 1);
  while (tooMany - some > 1) {
    const middle = Math.floor((some + tooMany) / 2);
    if (fits(withFirst(middle))) some = middle;
    else tooMany = middle;
  }
  return withFirst(some);
}

/** The length at which the browser itself cuts what is pasted, since to lay out a whole book would take seconds. */
export function unitsFor(characters: number): number {
  return characters * partsOfOne;
}

/** As a reader counts them: a flag or a family of emoji is one. */
export function charactersIn(text: string): number {
  let length = 0;
  for (const _ of segmenter.segment(text)) length++;
  return length;
}
