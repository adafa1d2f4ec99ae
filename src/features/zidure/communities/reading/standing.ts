import { minute } from "#core/durations.ts";
import { Family } from "#core/family.ts";
import { OncePer } from "#core/once-per.ts";
import { communityStatements } from "#crypto/zidure/community-statements.ts";
import { change } from "#records/zidure/communities/changing-record.ts";
import type { Membership } from "#records/zidure/communities/membership.ts";
import type { Answer } from "../../service/asked.ts";
import { codeOf } from "../keys/member-requests.ts";
import type { MemberKeys } from "../keys/my-marks.ts";

/** Where the service has the user in a community. */
export interface Standing {
  /** Under which of their marks: the one after so many changes. */
  readonly r: number;
  readonly keys: MemberKeys;
  /** What it tells them: the community, what they are there, its keys and posts. */
  readonly answer: Answer;
}

interface Search {
  /** Whether the posts are fetched too. They are unless this says false. */
  readonly posts?: boolean;
  /** Where the user was nowhere to be found a moment ago, their other marks aren't asked for again. */
  readonly byItself?: boolean;
}

const mostOthers = 20;
/** In milliseconds. */
const betweenSearches = 10 * minute;

/** Finds out where the user stands in communities. */
export class Standings extends Family {
  /** Communities that knew none of the user's marks. */
  readonly #nowhere = this.untilLock(new OncePer(this.app.clock, betweenSearches));

  /**
   * Where the service has the user, and under which of their marks. Each reset on another device makes a new one, and whoever
   * leaves and comes again begins with the first. Only "not_member" for all of them means that they aren't in; any other
   * trouble says nothing, and fails.
   */
  async find(
    community: string,
    { byItself = false, posts = true }: Search = {},
  ): Promise<Standing | undefined> {
    const { marks, memberships } = this.app.zidure.communities;
    const mine = memberships.mine.get(community);
    const known = mine?.r ?? 0;
    const keys = marks.keysOf(community, known);
    if (!keys) throw new Error("there is no identity any more");
    const ask = (r: number, keys: MemberKeys) =>
      this.#ask(community, r, keys, posts ? {} : { posts: "none" });
    const found = await ask(known, keys);
    if (found) return found;
    const isLost = mine?.state === "removed" || this.app.newWords.keysOutdated;
    if (byItself && isLost && !this.#nowhere.isDue(community)) return undefined;
    const later = Array.from({ length: mostOthers }, (_, index) => known + 1 + index);
    const earlier = Array.from({ length: Math.min(known, mostOthers) }, (_, r) => r);
    const others = [known, ...later, ...earlier].flatMap((r) =>
      marks
        .allOf(community, r)
        .filter(({ mark64 }) => mark64 !== keys.mark64)
        .map((keys) => ask(r, keys)),
    );
    const standing = (await Promise.all(others)).find((standing) => standing !== undefined);
    if (!standing) this.#nowhere.note(community);
    return standing;
  }

  /** From now on the user acts there under this mark. Its keys are kept: those of an account that moves to new words are others. */
  settle(membership: Membership, r: number, keys = this.#keysOf(membership, r)): void {
    const isSettled = membership.own && this.#keysOf(membership, membership.r)?.mark64 === keys?.mark64;
    if (keys && !isSettled)
      change(membership, { r, own: { r, mark: keys.mark.secret, box: keys.box.secret }, named: undefined });
  }

  #keysOf({ id }: Membership, r: number): MemberKeys | undefined {
    return this.app.zidure.communities.marks.keysOf(id, r);
  }

  async #ask(
    community: string,
    r: number,
    keys: MemberKeys,
    more: Readonly<Record<string, string>>,
  ): Promise<Standing | undefined> {
    const { requests } = this.app.zidure.communities;
    const text = communityStatements.readMessage;
    try {
      const answer = await requests.get({ community, to: "sealed", keys, as: "member", text }, more);
      return { r, keys, answer };
    } catch (error) {
      if (codeOf(error) !== "not_member") throw error;
      return undefined;
    }
  }
}
