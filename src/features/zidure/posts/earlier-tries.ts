import { RecentMap } from "#core/recent-map.ts";
import { EchoPublicCrypto } from "#crypto/zidure/public-statements.ts";
import type { Clock } from "#platform/clock.ts";

const mostTries = 20;
/** After that, the same words are meant as another post. */
const longestTry = 3_600_000;

/**
 * The ids of posts that may have arrived though nobody said so, by what is in them. The lock leaves them, as it leaves the words
 * for the next try.
 */
export class EarlierTries {
  readonly #tries = new RecentMap<{ readonly id: string; readonly at: number }>(mostTries);

  constructor(private readonly clock: Pick<Clock, "now">) {}

  /** The id of a post with this content: that of an earlier try, so that it doesn't come twice, or a new one. */
  idFor(content: string): { readonly id: string; readonly isRepeated: boolean } {
    const now = this.clock.now();
    const known = this.#tries.get(content);
    if (known && now - known.at < longestTry) return { id: known.id, isRepeated: true };
    const id = EchoPublicCrypto.newId();
    this.#tries.set(content, { id, at: now });
    return { id, isRepeated: false };
  }

  /** What became of this post is known. */
  forget(id: string): void {
    for (const [content, known] of this.#tries) if (known.id === id) this.#tries.delete(content);
  }
}
