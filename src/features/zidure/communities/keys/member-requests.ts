import { Family } from "#core/family.ts";
import type { CommunityCaller } from "#crypto/zidure/community-statements.ts";
import { EchoPublicCrypto } from "#crypto/zidure/public-statements.ts";
import { pathOf } from "#net/address.ts";
import { Membership } from "#records/zidure/communities/membership.ts";
import type { Answer } from "../../service/asked.ts";
import { EchoApiError } from "../../service/echo-api-error.ts";
import { errText } from "../../service/error-texts.ts";
import { notOnline, refusalText, usedUp, wrongDay } from "../../service/refusal-texts.ts";
import type { MemberKeys } from "./my-marks.ts";

/** What happens to a member, or to a post. */
type Moderation = "mute" | "unmute" | "remove" | "restore";

interface Asking {
  readonly community: string;
  /** What is asked, as the end of its path: "decide" or "staff/members". */
  readonly to: string;
  readonly keys: MemberKeys;
  /** Under which name the service takes the mark. */
  readonly as?: "by" | "member";
  /** What the mark signs. */
  readonly text: (caller: CommunityCaller) => string;
}

interface Posting extends Asking {
  readonly body?: object;
  /** It costs a proof of work. */
  readonly proved?: boolean;
}

/** What somebody has to be for what they want to do, and what they read otherwise. */
const roles = {
  /** Also whoever has only asked to come in. */
  anybody: { has: (_: Membership) => true, refusal: undefined },
  member: { has: Membership.isActive, refusal: "Join the community first." },
  staff: { has: Membership.isStaff, refusal: "Only the Conductor and co-Conductors can do that." },
  conductor: { has: Membership.isConductor, refusal: "Only the Conductor can change this." },
} as const;

interface Acting {
  /** What the user reads when they aren't that. */
  readonly refusal?: string;
  /** What they read when whoever or whatever they decide about isn't there any more. */
  readonly gone?: string;
}

/** By these the service says that somebody isn't what they were: the user themselves, or whom they decide about. */
const outdated: readonly (string | undefined)[] = ["not_member", "bad_state", "forbidden"];

/** What members ask of a community. Their mark signs it for the day, and the community's token lets it in. */
export class MemberRequests extends Family {
  /** `more` goes along unsigned. */
  get(asking: Asking, more: Readonly<Record<string, string>> = {}): Promise<Answer> {
    const { access, tokens } = this.app.zidure;
    const q = { ...this.#signed(asking), ...more };
    return tokens.withAttune(asking.community, (attune) =>
      access.echoApi.v4Get(pathTo(asking), { attune, q }),
    );
  }

  post(asking: Posting): Promise<Answer> {
    const { body, community, proved = false, to } = asking;
    return this.send(community, to, { ...this.#signed(asking), ...body }, { proved });
  }

  /** A body that has its signatures already. */
  send(community: string, to: string, body: object, { proved = false } = {}): Promise<Answer> {
    const { access, tokens } = this.app.zidure;
    const path = pathTo({ community, to });
    const request = (pow?: object) =>
      tokens.withAttune(community, (attune) =>
        access.echoApi.v4Post(path, { ...body, ...(pow && { pow }) }, { attune }),
      );
    return proved ? access.echoProved(request) : request();
  }

  /** What shows that something comes from a member, where the user is one. */
  asMember(community: string, text: Asking["text"]): Record<string, string> | undefined {
    const { marks, memberships } = this.app.zidure.communities;
    const membership = memberships.mine.get(community);
    const keys = membership && Membership.isActive(membership) && marks.keysOf(community, membership.r);
    return keys ? this.#signed({ community, keys, text }) : undefined;
  }

  /** Without the token: the signature is all that counts here. `extra` is when it ends, where it does. */
  async moderate(
    { community, keys }: Pick<Asking, "community" | "keys">,
    op: Moderation,
    target: string,
    extra?: string,
  ): Promise<void> {
    const sig = EchoPublicCrypto.sign(keys.mark, EchoPublicCrypto.modMessage(community, op, target, extra));
    const body = { op, target, by: keys.mark64, sig, ...(extra && { until: extra }) };
    await this.app.zidure.access.echoApi.v4Post(pathTo({ community, to: "mod" }), body);
  }

  callerOf(community: string, { mark64 }: MemberKeys): CommunityCaller {
    return { community, mark: mark64, day: EchoPublicCrypto.utcDay(this.app.connection.toldByRelay) };
  }

  /**
   * Does what the user wants in one of their communities, if they are what it takes. It is done once more when they have taken
   * another mark meanwhile. Gives the text of what went wrong, if anything did.
   *
   *     return requests.as("staff", id, async (keys) => { … });
   */
  async as(
    role: keyof typeof roles,
    community: string,
    work: (keys: MemberKeys, membership: Membership) => Promise<string | undefined>,
    { gone, refusal = roles[role].refusal }: Acting = {},
  ): Promise<string | undefined> {
    const { marks, memberships, reading } = this.app.zidure.communities;
    const membership = memberships.mine.get(community);
    if (!membership || !roles[role].has(membership)) return refusal;
    return this.attempt(marks.keysOf(community, membership.r), async (keys) => {
      try {
        return await work(keys, membership);
      } catch (error) {
        if (!outdated.includes(codeOf(error))) throw error;
        const outside = await reading.refreshStanding(community, { anew: true });
        const present = marks.keysOf(community, membership.r);
        if (present && present.mark64 !== keys.mark64) return await work(present, membership);
        if (membership.state === "removed" && outside) return outside;
        if (gone === undefined || codeOf(error) === "forbidden") throw error;
        return gone;
      }
    });
  }

  /**
   * Does what the user wants with the keys of their mark, and gives the text of what went wrong, if anything did.
   *
   *     return requests.attempt(keys, async (keys) => { … });
   */
  async attempt(
    keys: MemberKeys | undefined,
    work: (keys: MemberKeys) => Promise<string | undefined>,
  ): Promise<string | undefined> {
    if (!keys) return notOnline;
    try {
      return await work(keys);
    } catch (error) {
      return this.refusal(error);
    }
  }

  refusal(error: unknown): string {
    return refusalText(this.app, error, { stale: wrongDay, attune_budget: usedUp }, errText);
  }

  #signed({ as = "by", community, keys, text }: Omit<Asking, "to">): Record<string, string> {
    this.app.zidure.communities.marks.noteShown(community);
    const caller = this.callerOf(community, keys);
    const sig = EchoPublicCrypto.sign(keys.mark, text(caller));
    return { [as]: keys.mark64, day: caller.day, sig };
  }
}

/**
 * The service's word for why it refused. Nothing when it may have done what was asked: there was no answer, or only one that
 * something on the way gave in its place.
 */
export function codeOf(error: unknown): string | undefined {
  return error instanceof EchoApiError && error.status < 500 ? error.code : undefined;
}

function pathTo({ community, to }: Pick<Asking, "community" | "to">): string {
  return `${pathOf`/api/echo/${community}`}/${to}`;
}
