import { Family } from "#core/family.ts";
import { RecentMap } from "#core/recent-map.ts";
import { Serial } from "#core/serial.ts";
import { communityStatements } from "#crypto/zidure/community-statements.ts";
import { EchoPublicCrypto } from "#crypto/zidure/public-statements.ts";
import { change } from "#records/zidure/communities/changing-record.ts";
import type { CommunityPost } from "#records/zidure/communities/community-post.ts";
import type { HandleClaim } from "./opening.ts";

const mostKeys = 1000;

/** Whose key it is, as the service told. */
interface Author {
  /** Nothing when nobody posts as an @handle under it. */
  readonly handle?: string;
  readonly profile?: string;
  /** The profile has another key now, and whoever still has this one may not be its owner. */
  readonly isFormer?: boolean;
  readonly askedAt: number;
}

/**
 * Finds out whether posts come from the @handles that their authors claim. Until then they show under the author's mark, so
 * that nobody waits for it. When somebody moves to new words, their handle gets another key. What they had posted until then keeps
 * its name, and nothing that comes later gets it by the former key.
 */
export class ClaimedHandles extends Family {
  readonly #authors = this.untilLock(new RecentMap<Author>(mostKeys));
  /** What nobody could look up yet. */
  #claims = new WeakMap<CommunityPost, HandleClaim>();
  readonly #lookUps = new Serial();

  override storeClosed(): void {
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
    const { handle, profile } = (isSigned && (await this.#authorAt(claim.key, post.created))) || {};
    this.#claims.delete(post);
    if (handle !== claim.handle) return;
    change(post, { asHandle: handle, asKey: claim.key, asProfile: profile });
    this.app.changed();
    const { marks, memberships } = this.app.zidure.communities;
    const membership = memberships.mine.get(post.community);
    if (!membership || membership.named === handle || post.pn !== marks.in(post.community)) return;
    change(membership, { named: handle });
    memberships.keep();
  }

  /** Looks up who had the key when the post was made. */
  async #authorAt(key: string, created: number): Promise<Author | undefined> {
    const { provenVoices } = this.app.rows;
    const known = this.#authors.get(key);
    // Since then, the key may have been left.
    const isRecent = known && (known.isFormer || created <= known.askedAt);
    const author = isRecent ? known : await this.#authorOf(key);
    const { askedAt, isFormer, profile } = author;
    const until = provenVoices.get(key)?.until ?? 0;
    if (isFormer) return created <= until ? author : undefined;
    if (profile && created > until && created <= askedAt) provenVoices.set(key, { profile, until: created });
    return author;
  }

  async #authorOf(key: string): Promise<Author> {
    const { connection, rows, zidure } = this.app;
    const { access, keys } = zidure;
    const askedAt = connection.sharedNow;
    const api = keys.isVoices(key) ? access.voiceApi : access.keysApi;
    const profile = await api.voiceOfKey(key);
    let author: Author = { askedAt };
    if (profile?.conductor === key) author = { askedAt, handle: profile.handle, profile: profile.id };
    else {
      const proven = rows.provenVoices.get(key);
      const moved = proven && (await api.show(proven.profile));
      // The profile's own statements have to lead on from this key.
      if (moved && EchoPublicCrypto.voiceKeyOf(moved) && moved.line.some((link) => link.old === key))
        author = { askedAt, handle: moved.handle, profile: moved.id, isFormer: true };
    }
    this.#authors.set(key, author);
    return author;
  }
}
