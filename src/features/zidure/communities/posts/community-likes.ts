import { Family } from "#core/family.ts";
import { SerialByName } from "#core/serial.ts";
import { EchoPublicCrypto } from "#crypto/zidure/public-statements.ts";
import { change } from "#records/zidure/communities/changing-record.ts";
import type { CommunityPost } from "#records/zidure/communities/community-post.ts";

/** Likes in communities: the service counts a mark that is always the same for one member and post. */
export class CommunityLikes extends Family {
  /** What the service was told last. */
  #told = new WeakMap<CommunityPost, boolean>();
  readonly #turns = new SerialByName();

  /** Likes a post, or no longer. It shows at once, and goes back when the service doesn't take it. */
  async likeCommunityPost(post: CommunityPost): Promise<void> {
    const { marks } = this.app.zidure.communities;
    if (post.removed || !marks.in(post.community)) return;
    if (!this.#told.has(post)) this.#told.set(post, post.liked);
    this.#show(post, !post.liked);
    // One after the other, or a like and its withdrawal could overtake each other.
    await this.#turns.run(`${post.community}/${post.id}`, () => this.#tell(post));
  }

  async #tell(post: CommunityPost): Promise<void> {
    const { access, communities, tokens } = this.app.zidure;
    const { community, id, liked } = post;
    const keys = communities.marks.keysOf(community, communities.memberships.mine.get(community)?.r);
    // The lock has come.
    if (!keys) return;
    const vote = EchoPublicCrypto.blindToken(keys.mark, id);
    try {
      const amp = await tokens.withAttune(community, (token) =>
        access.echoApi.amplify(community, id, token, vote, !liked),
      );
      this.#told.set(post, liked);
      // A later tap has changed the number that is shown, and brings one of its own.
      if (amp === undefined || post.liked !== liked) return;
      change(post, { amp });
      this.app.changed();
    } catch {
      if (post.liked === liked && liked !== this.#told.get(post)) this.#show(post, !liked);
    }
  }

  #show(post: CommunityPost, liked: boolean): void {
    change(post, { liked, amp: Math.max(0, post.amp + (liked ? 1 : -1)) });
    this.app.changed();
  }
}
