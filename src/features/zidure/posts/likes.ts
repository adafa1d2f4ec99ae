import { Family } from "#core/family.ts";
import { SerialByName } from "#core/serial.ts";
import { EchoPublicCrypto } from "#crypto/zidure/public-statements.ts";
import type { EchoPost, WaveCard } from "#records/zidure/public-post.ts";
import { refusalText } from "../service/refusal-texts.ts";
import { carriedBy } from "./carried.ts";

/**
 * Anonymous likes. The service counts a mark that is always the same for one user and post, and only this run knows what the
 * user likes.
 */
export class Likes extends Family {
  /** By echo, the posts that the user likes. */
  readonly #ampedIds = this.untilLock(new Map<string, Set<string>>());
  /** What the service was told last, by post. A like and its withdrawal must not overtake each other. */
  readonly #told = this.untilLock(new Map<string, boolean>());
  /** Posts that wait for their echo to be followed. */
  readonly #waiting = this.untilLock(new Set<string>());
  readonly #turns = new SerialByName();

  likedByMe(echo: string, post: string): boolean {
    return this.#ampedIds.get(echo)?.has(post) ?? false;
  }

  /** What views show: a like counts from the tap on, also while the echo is still being followed. */
  showsLike(echo: string, post: string): boolean {
    return this.likedByMe(echo, post) || this.#waiting.has(`${echo}/${post}`);
  }

  /** The card that stands for a post: a repost stands for what it reposts. */
  carriedOf(card: WaveCard): WaveCard {
    const carried = carriedBy(card);
    if (carried !== card) carried.post.liked = this.likedByMe(carried.echo.id, carried.post.id);
    return carried;
  }

  /** Likes a post, or no longer. It shows at once, and goes back when the service doesn't take it. */
  async amplifyPublic(echo: string, post: EchoPost): Promise<void> {
    if (post.removed || !this.app.zidure.keys.in(echo)) return;
    const name = `${echo}/${post.id}`;
    const was = this.likedByMe(echo, post.id);
    if (!this.#told.has(name)) this.#told.set(name, was);
    this.#show(echo, post, !was, (amp) => amp + (was ? -1 : 1));
    await this.#turns.run(name, () => this.#tell(echo, post, name));
  }

  /**
   * Likes a "wave", which is a post in a feed, or no longer. Whoever likes one follows its author. Gives what went wrong, if
   * anything did.
   */
  async amplifyWave(card: WaveCard): Promise<string | undefined> {
    const { follows, posts } = this.app.zidure;
    const carried = this.carriedOf(card);
    const { echo, post } = carried;
    const refusal = await this.amplifyFollowing(echo.id, post, () => follows.attuneForWave(carried));
    post.amp = posts.find(echo.id, post.id)?.amp ?? post.amp;
    post.liked = this.likedByMe(echo.id, post.id);
    this.app.changed();
    return refusal;
  }

  /**
   * Likes a post of an echo that has to be followed first, which can take long. A second tap meanwhile takes the first one back. Gives what
   * went wrong, if anything did.
   */
  async amplifyFollowing(
    echo: string,
    post: EchoPost,
    follow: () => Promise<string | undefined>,
  ): Promise<string | undefined> {
    const { follows, posts } = this.app.zidure;
    const name = `${echo}/${post.id}`;
    if (this.#waiting.delete(name)) {
      this.app.changed();
      return undefined;
    }
    if (!follows.attuned.has(echo)) {
      this.#waiting.add(name);
      this.app.changed();
      let isWanted = false;
      const refusal = await follow().finally(() => {
        isWanted = this.#waiting.delete(name);
        this.app.changed();
      });
      if (!isWanted) return undefined;
      if (refusal) return refusal;
    }
    await this.amplifyPublic(echo, posts.find(echo, post.id) ?? post);
    return undefined;
  }

  async #tell(echo: string, post: EchoPost, name: string): Promise<void> {
    const liked = this.likedByMe(echo, post.id);
    const told = this.#told.get(name) ?? !liked;
    const mark = this.app.zidure.as(echo, { voice: false });
    // The lock has come.
    if (!mark) return;
    const vote = EchoPublicCrypto.blindToken(mark.pair, post.id);
    try {
      const amp = await mark.ask((api, token) => api.amplify(echo, post.id, token, vote, !liked));
      this.#told.set(name, liked);
      // A later tap has changed the number that is shown, and brings one of its own.
      if (amp !== undefined && this.likedByMe(echo, post.id) === liked)
        this.#show(echo, post, liked, () => amp);
    } catch (error) {
      refusalText(this.app, error, {}, String);
      if (liked !== told && this.likedByMe(echo, post.id) === liked)
        this.#show(echo, post, told, (amp) => amp + (told ? 1 : -1));
    }
  }

  /** On the object that the caller holds, and on the one that a refresh may have put in its place. */
  #show(echo: string, post: EchoPost, liked: boolean, count: (amp: number) => number): void {
    const amped = this.#ampedIds.get(echo) ?? new Set();
    if (liked) amped.add(post.id);
    else amped.delete(post.id);
    this.#ampedIds.set(echo, amped);
    for (const one of new Set([post, this.app.zidure.posts.find(echo, post.id) ?? post])) {
      one.liked = liked;
      one.amp = Math.max(0, count(one.amp));
    }
    this.app.changed();
  }
}
