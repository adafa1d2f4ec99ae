import { Family } from "#core/family.ts";
import { RecentMap } from "#core/recent-map.ts";
import type { VelmuraIdentity } from "#crypto/identity/identity.ts";
import { ed25519Pair } from "#crypto/primitives/ed25519.ts";
import { b64u, fromBase64 } from "#crypto/primitives/encoding.ts";
import { type KeyPair, x25519Pair } from "#crypto/primitives/primitives.ts";
import { communityBoxPair, communityMarkPair } from "#crypto/zidure/zidure-keys.ts";
import type { Membership } from "#records/zidure/communities/membership.ts";

/** Who the user is in one community: the mark signs what they do there, and the community's keys are sealed to the box. */
export interface MemberKeys {
  readonly mark: KeyPair;
  readonly mark64: string;
  readonly box: KeyPair;
  readonly box64: string;
}

const mostRemembered = 500;
const mostEarlier = 20;
/** With "#1" at the end of an id, the service could make up a place where the user has the later mark of a community. */
const plainId = /^[\w-]+$/;

/** The user's marks in communities. Nobody can link them to each other, or to the user's @handle. */
export class MyMarks extends Family {
  readonly #rings = new WeakMap<VelmuraIdentity, RecentMap<MemberKeys>>();
  /** Member keys that come of stored keys: whoever leaves and comes again may have others under the same number. */
  readonly #kept = new WeakMap<object, MemberKeys>();
  /** The marks before those, once somebody has asked for them. */
  readonly #had = new WeakMap<object, ReadonlyMap<string, MemberKeys>>();

  /** With `r`, the mark after so many changes. Nothing without an identity. */
  keysOf(community: string, r = 0): MemberKeys | undefined {
    const { identity, zidure } = this.app;
    const secret = zidure.keys.echoSecret;
    if (!identity || !secret || !plainId.test(community) || this.isElsewhere(community)) return undefined;
    // The user may have come in before their account moved to other words.
    const own = this.app.zidure.communities.memberships.mine.get(community)?.own;
    if (own?.r === r) {
      const kept = this.#kept.get(own) ?? memberKeys(ed25519Pair(own.mark), x25519Pair(own.box));
      this.#kept.set(own, kept);
      return kept;
    }
    const ring = this.#rings.get(identity) ?? new RecentMap<MemberKeys>(mostRemembered);
    this.#rings.set(identity, ring);
    const name = `${r} ${community}`;
    const keys = ring.get(name) ?? keysFrom(secret, community, r);
    ring.set(name, keys);
    return keys;
  }

  /**
   * All that the user may have after so many changes: also those that came of words which the account has left. Fails behind the
   * lock, where nobody can tell.
   */
  allOf(community: string, r: number): MemberKeys[] {
    const { formerKeys, zidure } = this.app;
    const secret = zidure.keys.echoSecret;
    if (!secret) throw new Error("there is no identity any more");
    const secrets = [secret, ...formerKeys.all.map(({ echo }) => fromBase64(echo))];
    return secrets.map((one) => keysFrom(one, community, r));
  }

  /** All that the user may have had before so many changes, the latest first. */
  before(community: string, r: number): MemberKeys[] {
    const count = Math.min(r, mostEarlier);
    return Array.from({ length: count }, (_, index) => this.allOf(community, r - 1 - index)).flat();
  }

  /**
   * Whether this is the id of a profile or another place where the user may have answered as their mark. That comes of the id
   * alone, so a made-up community with the same one would learn who they are there.
   */
  isElsewhere(id: string): boolean {
    const { communities, follows } = this.app.zidure;
    return follows.hasFollowed(id) && !communities.memberships.mine.has(id);
  }

  /** Whether a community may have seen the mark that comes of this id, so that the user mustn't answer under it elsewhere. */
  hasShown(id: string): boolean {
    const { communities, holdings } = this.app.zidure;
    return !plainId.test(id) || communities.memberships.mine.has(id) || holdings.marksShown.value.has(id);
  }

  /** Before a community sees the user's mark. */
  noteShown(id: string): void {
    const { holdings, v4Document } = this.app.zidure;
    if (holdings.marksShown.value.has(id)) return;
    holdings.marksShown.value.add(id);
    v4Document.save();
  }

  /** The mark that the user has in a community which they joined. */
  in(community: string): string | undefined {
    const membership = this.app.zidure.communities.memberships.mine.get(community);
    return membership && this.keysOf(community, membership.r)?.mark64;
  }

  /** Whether a post of this mark is the user's own. */
  isMine(community: string, pn: string): boolean {
    return this.behind(community, pn) !== undefined;
  }

  /** The user's keys of this mark, which may be an earlier one of theirs. Nothing for anybody else's. */
  behind(community: string, pn: string): MemberKeys | undefined {
    const membership = this.app.zidure.communities.memberships.mine.get(community);
    const keys = membership && this.keysOf(community, membership.r);
    if (!keys || keys.mark64 === pn) return keys;
    const { own } = membership;
    if (!own) return undefined;
    const had = this.#had.get(own) ?? new Map(this.before(community, own.r).map((one) => [one.mark64, one]));
    this.#had.set(own, had);
    return had.get(pn);
  }

  /** Whether the user is known there by words that the account has left. Whoever has seen those could go on as them. */
  isOfFormerWords({ id, r }: Pick<Membership, "id" | "r">): boolean {
    const mark = this.keysOf(id, r)?.mark64;
    const [present, ...former] = this.allOf(id, r);
    return present?.mark64 !== mark && former.some(({ mark64 }) => mark64 === mark);
  }
}

function keysFrom(secret: Uint8Array, community: string, r: number): MemberKeys {
  return memberKeys(communityMarkPair(secret, community, r), communityBoxPair(secret, community, r));
}

function memberKeys(mark: KeyPair, box: KeyPair): MemberKeys {
  return { mark, mark64: b64u(mark.pub), box, box64: b64u(box.pub) };
}
