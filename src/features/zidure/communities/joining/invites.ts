import { Family } from "#core/family.ts";
import { asInteger, asObjects } from "#core/json.ts";
import { inviteCode } from "#crypto/identity/invite-code.ts";
import { b64u } from "#crypto/primitives/encoding.ts";
import { randomBytes } from "#crypto/primitives/primitives.ts";
import { communityStatements } from "#crypto/zidure/community-statements.ts";
import { PublicFields } from "#records/zidure/public-fields.ts";
import type { Answer } from "../../service/asked.ts";
import { codeOf } from "../keys/member-requests.ts";
import type { MemberKeys } from "../keys/my-marks.ts";

/** A code that lets one person in, as the service lists it. */
export interface InviteCodeRow {
  /** Its hash, by which the service knows it. */
  readonly h: string;
  /** The code itself, where this device has made it. */
  readonly code: string | undefined;
  /** How long it lets somebody in; 0 for no end. */
  readonly days: number;
  /** "new", "used" or "revoked". */
  readonly state: string;
  readonly usedAt: number | undefined;
  /** The mark of whoever used it. */
  readonly usedBy: string | undefined;
}

interface CodeList {
  readonly error?: string;
  /** How many unused ones there may be; 0 where the service doesn't say. */
  readonly max: number;
  readonly rows: readonly InviteCodeRow[];
}

const linkLength = 12;
const mostAtOnce = 100;

/** The staff's link, by which others find a community, and the Conductor's codes, by which they get in. */
export class Invites extends Family {
  readonly #links = this.untilLock(new Map<string, string>());

  /** The value of the link that was made in this run. */
  linkOf(id: string): string | undefined {
    return this.#links.get(id);
  }

  /** Forgets the link if it leads nowhere any more: others of the staff may have made a new one. */
  async checkLink(id: string): Promise<string | undefined> {
    const link = this.#links.get(id);
    if (!link) return undefined;
    const { error, info } = await this.app.zidure.communities.joining.byInvite(link);
    if (info || error || this.#links.get(id) !== link) return error;
    this.#links.delete(id);
    this.app.changed();
    return undefined;
  }

  /** A new link ends the one before it. */
  async newInvite(id: string): Promise<{ readonly link?: string; readonly error?: string }> {
    const link = b64u(randomBytes(linkLength));
    const { requests } = this.app.zidure.communities;
    const error = await requests.as("staff", id, async (keys) => {
      try {
        await requests.post({
          community: id,
          to: "invite",
          keys,
          body: { code: link },
          text: (caller) => communityStatements.inviteMessage(caller, link),
        });
        this.#links.set(id, link);
      } catch (error) {
        // The new link may have arrived, and then the former one leads nowhere.
        if (codeOf(error) === undefined) this.#links.delete(id);
        throw error;
      } finally {
        this.app.changed();
      }
      return undefined;
    });
    return error ? { error } : { link };
  }

  async listCodes(id: string): Promise<CodeList> {
    let list: CodeList = { max: 0, rows: [] };
    const work = async (keys: MemberKeys) => {
      const answer = await this.#askCodes(id, keys, "list");
      const made = this.app.zidure.holdings.codes.value.get(id);
      list = {
        max: asInteger(answer.max) ?? 0,
        rows: asObjects(answer.items).map((item) => rowOf(item, made)),
      };
      return undefined;
    };
    const refusal = "Only the Conductor can see the codes.";
    const error = await this.app.zidure.communities.requests.as("conductor", id, work, { refusal });
    return error ? { ...list, error } : list;
  }

  /** The service gets their hashes alone. */
  async makeCodes(
    id: string,
    days: number,
    count: number,
  ): Promise<{ readonly codes: readonly string[]; readonly error?: string }> {
    const wanted = Math.min(Math.max(count, 1), mostAtOnce);
    const codes = new Set<string>();
    while (codes.size < wanted) codes.add(inviteCode.newCode());
    const made = new Map(Array.from(codes, (code) => [inviteCode.inviteHex(code), code]));
    const { communities, holdings, v4Document } = this.app.zidure;
    const work = async (keys: MemberKeys) => {
      const hashes = [...made.keys()];
      const kept = () => holdings.codes.value.get(id) ?? new Map<string, string>();
      holdings.codes.value.set(id, new Map([...kept(), ...made]));
      // On the disk before anybody is asked: if the answer is lost, the codes are good all the same.
      await v4Document.stored();
      try {
        await this.#askCodes(id, keys, "make", {
          days,
          hash: inviteCode.codesDigest(hashes),
          body: { days, hashes },
        });
      } catch (error) {
        // Without an answer, the list tells whether they are there.
        if (codeOf(error) === undefined && (await this.#areListed(id, keys, hashes))) return undefined;
        // Other codes may have been made meanwhile.
        if (codeOf(error) !== undefined)
          holdings.codes.value.set(id, new Map([...kept()].filter(([hash]) => !made.has(hash))));
        throw error;
      } finally {
        communities.memberships.keep();
      }
      return undefined;
    };
    const refusal = "Only the Conductor can make codes.";
    const error = await communities.requests.as("conductor", id, work, { refusal });
    return error ? { codes: [], error } : { codes: [...codes] };
  }

  /** Gives what went wrong, if anything did. */
  revokeCode(id: string, hash: string): Promise<string | undefined> {
    const work = async (keys: MemberKeys) => {
      await this.#askCodes(id, keys, "revoke", { hash, body: { hash } });
      return undefined;
    };
    const refusal = "Only the Conductor can revoke codes.";
    return this.app.zidure.communities.requests.as("conductor", id, work, { refusal });
  }

  async #areListed(id: string, keys: MemberKeys, hashes: readonly string[]): Promise<boolean> {
    const answer = await this.#askCodes(id, keys, "list").catch(() => undefined);
    const listed = new Set(asObjects(answer?.items).map(({ h }) => h));
    return hashes.every((hash) => listed.has(hash));
  }

  #askCodes(
    id: string,
    keys: MemberKeys,
    op: "list" | "make" | "revoke",
    { body = {}, ...signed }: { days?: number; hash?: string; body?: object } = {},
  ): Promise<Answer> {
    return this.app.zidure.communities.requests.post({
      community: id,
      to: "codes",
      keys,
      body: { op, ...body },
      text: (caller) => communityStatements.codesMessage(caller, op, signed),
    });
  }
}

/** Fails for whatever isn't one. */
function rowOf(item: Answer, made: ReadonlyMap<string, string> | undefined): InviteCodeRow {
  const json = new PublicFields(item);
  const h = json.short("h") ?? "";
  return {
    h,
    code: made?.get(h),
    days: json.whole("days", 0),
    state: json.short("state") ?? "new",
    usedAt: json.wholeOrNone("used_at"),
    usedBy: json.short("used_by"),
  };
}
