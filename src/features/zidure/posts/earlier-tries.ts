import { hour } from "#core/durations.ts";
import type { AppState } from "#core/hall.ts";
import { EchoPublicCrypto } from "#crypto/zidure/public-statements.ts";
import type { EarlierTry } from "#records/earlier-try.ts";
import { WordRows } from "#storage/rows/word-rows.ts";

/** How long a try is remembered. After that, the same words are meant as another post. */
const longestTry = hour;

/**
 * The ids of posts that may have arrived though nobody said so, by what is in them. They outlive the lock and the program, as do the
 * words for the next try.
 */
export class EarlierTries {
  readonly #rows: WordRows<ReadonlyMap<string, EarlierTry>>;

  constructor(private readonly app: AppState) {
    this.#rows = new WordRows(app, ({ earlierTries }) => earlierTries);
  }

  /** The id of a post with this content: that of an earlier try, so that it doesn't come twice, or a new one. */
  idFor(content: string): { readonly id: string; readonly isRepeated: boolean } {
    const now = this.app.clock.now();
    const known = this.#all.get(content);
    if (known && now - known.at < longestTry) return { id: known.id, isRepeated: true };
    const id = EchoPublicCrypto.newId();
    const others = [...this.#all].filter(([, { at }]) => now - at < longestTry);
    this.#rows.set("", new Map([...others, [content, { id, at: now }]]));
    return { id, isRepeated: false };
  }

  /** What became of this post is known. */
  forget(id: string): void {
    this.#rows.set("", new Map([...this.#all].filter(([, known]) => known.id !== id)));
  }

  get #all(): ReadonlyMap<string, EarlierTry> {
    return this.#rows.get("") ?? new Map();
  }
}
