/** The rows that are drawn, up to but without `to`, and the room that stands for all others. */
export interface Span {
  from: number;
  to: number;
  above: number;
  below: number;
}

/** The estimated height of a row that hasn't been drawn yet. */
const usualHeight = 56;

/**
 * Where the rows of a list lie, by their keys, oldest first. Everything is measured upwards from the newest end, so
 * that what happens above the reader, such as an older page coming in, moves nothing.
 */
export class RowLayout {
  /** What lies below the newest row. */
  foot = 0;
  readonly #heights = new Map<string, number>();
  /** The rows that the reader had in sight, the one in the middle first, with where their tops were. */
  #marks: { key: string; top: number }[] = [];

  measured(key: string, height: number): void {
    this.#heights.set(key, height);
  }

  heightOf(key: string | undefined): number {
    return this.#heights.get(key ?? "") ?? usualHeight;
  }

  topOf(keys: readonly string[], key: string): number | undefined {
    const index = keys.lastIndexOf(key);
    if (index < 0) return undefined;
    let top = this.foot;
    for (let at = index; at < keys.length; at++) top += this.heightOf(keys[at]);
    return top;
  }

  /** The rows that lie between two heights, also in part. */
  between(keys: readonly string[], low: number, high: number): Span {
    let to = keys.length;
    let below = 0;
    // Keeps at least one row, even if the list has become shorter than the scroll position.
    while (to > 1 && this.foot + below + this.heightOf(keys[to - 1]) <= low)
      below += this.heightOf(keys[--to]);
    let from = to;
    let top = this.foot + below;
    while (from > 0 && top < high) top += this.heightOf(keys[--from]);
    let above = 0;
    for (let at = 0; at < from; at++) above += this.heightOf(keys[at]);
    return { from, to, above, below };
  }

  /** Notes what the reader sees between two heights, and gives the index of the topmost row there. */
  mark(keys: readonly string[], low: number, high: number): number {
    const { from, to, below } = this.between(keys, low, high);
    const middle = (low + high) / 2;
    let top = this.foot + below;
    this.#marks = keys
      .slice(from, to)
      .reverse()
      .map((key) => {
        const bottom = top;
        top += this.heightOf(key);
        return { key, top, away: Math.max(bottom - middle, middle - top) };
      })
      .filter(({ key }) => this.#heights.has(key))
      .sort((a, b) => a.away - b.away);
    return from;
  }

  /** How far the rows that `mark` noted have moved up since. */
  shift(keys: readonly string[]): number {
    for (const { key, top } of this.#marks) {
      const now = this.topOf(keys, key);
      if (now !== undefined) return now - top;
    }
    return 0;
  }
}
