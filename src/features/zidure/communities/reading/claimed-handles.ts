import { Family } from "#core/family.ts";
import { RecentMap } from "#core/recent-map.ts";
import { Serial } from "#core/serial.ts";
import { communityStatements } from "#crypto/zidure/community-statements.ts";
import { EchoPublicCrypto } from "#crypto/zidure/public-statements.ts";
import type { CommunityPost } from "#records/zidure/communities/community-post.ts";
import type { HandleClaim } from "./opening.ts";

const mostKeys = 1000;

/**
 * Finds out whether posts come from the @handles that their authors claim. Until then they show under the author's mark, so
 * that nobody waits for it.
 */
export class ClaimedHandles extends Family {
  /** Which @handle has a key; empty for none. */
  #handles = new RecentMap<string>(mostKeys);
  /** What nobody could look up yet. */
  #claims = new WeakMap<CommunityPost, HandleClaim>();
  readonly #lookUps = new Serial();

  override storeClosed(): void {
    this.#handles = new RecentMap(mostKeys);
    this.#claims = new WeakMap();
  }

  claim(post: CommunityPost, claim: HandleClaim | undefined): void {
    if (claim) this.#claims.set(post, claim);
  }

  /** One look-up after the other, for those that are still open. */
  prove(posts: readonly CommunityPost[]): void {
    const open = posts.filter((post) => this.#claims.has(post));
    if (open.length > 0)
      this.app.aside(
        "community_handles_fail",
        this.#lookUps.run(() => this.#prove(open)),
      );
  }

  async #prove(posts: readonly CommunityPost[]): Promise<void> {
    try {
      for (const post of posts) await this.#proveOne(post);
    } catch (error) {
      // The others are looked up with the next refresh.
      this.app.zidure.communities.requests.refusal(error);
    }
  }

  async #proveOne(post: CommunityPost): Promise<void> {
    const claim = this.#claims.get(post);
    if (!claim) return;
    const text = communityStatements.asMessage(post.community, post.id, post.pn);
    const isSigned = EchoPublicCrypto.signedBy(claim.key, claim.sig, text);
    const handle = isSigned ? await this.#handleOf(claim.key) : "";
    this.#claims.delete(post);
    if (handle !== claim.handle) return;
    post.asHandle = handle;
    this.app.changed();
  }

  async #handleOf(key: string): Promise<string> {
    const known = this.#handles.get(key);
    if (known !== undefined) return known;
    const profile = await this.app.zidure.access.echoApi.voiceOfKey(key);
    const handle = profile?.conductor === key ? profile.handle : "";
    this.#handles.set(key, handle);
    return handle;
  }
}
