import { Family } from "#core/family.ts";
import { asText } from "#core/json.ts";
import { b64u, toHex } from "#crypto/primitives/encoding.ts";
import { sha256 } from "#crypto/primitives/primitives.ts";
import { communitySeal } from "#crypto/zidure/community-seal.ts";
import { type CommunityTerms, communityStatements } from "#crypto/zidure/community-statements.ts";
import { EchoPublicCrypto } from "#crypto/zidure/public-statements.ts";
import { pathOf } from "#net/address.ts";
import { change } from "#records/zidure/communities/changing-record.ts";
import { CommunityInfo, type PaidPlan } from "#records/zidure/communities/community-info.ts";
import { Membership } from "#records/zidure/communities/membership.ts";
import { codeOf } from "../keys/member-requests.ts";

/** What the Conductor decides about their community. */
export interface CommunityForm {
  readonly title: string;
  readonly blurb: string;
  readonly rules: string;
  readonly topics: readonly string[];
  /** In Velm. Without any, it is free. */
  readonly prices: Readonly<Partial<Record<PaidPlan, number | undefined>>>;
  /** Exclusive. */
  readonly hidden: boolean;
  readonly adult: boolean;
}

const mostTopics = 3;
/** Somebody else has the name, or nobody may have it. */
const noName: readonly (string | undefined)[] = ["taken", "reserved"];
export const communityName = /^[a-z\d_]{3,24}$/;

/** Founds communities, and changes how they present themselves. */
export class CommunitySettings extends Family {
  /** What a founding whose answer was lost has used, by its name. The next try is the same community. */
  readonly #begun = this.untilLock(new Map<string, { readonly id: string; readonly key: Uint8Array }>());

  /** A founding under this name may have worked, though nobody said so. Its next try is the same community. */
  hasBegun(handle: string): boolean {
    return this.#begun.has(handle);
  }

  async createCommunity(
    form: CommunityForm & { readonly handle: string },
  ): Promise<{ readonly id?: string; readonly error?: string }> {
    const { marks, memberships, reading, requests } = this.app.zidure.communities;
    const { access, v4Document } = this.app.zidure;
    const handle = form.handle.trim().toLowerCase().replace(/^:+/, "");
    if (!communityName.test(handle))
      return { error: "A name is 3–24 lowercase letters, digits or _ (shown as :::name)." };
    if (!form.title.trim()) return { error: "Give the community a title." };
    if (form.topics.length === 0) return { error: "Pick at least one topic." };
    const begun = this.#begun.get(handle) ?? { id: EchoPublicCrypto.newId(), key: communitySeal.newKey() };
    const { id, key } = begun;
    const isRepeated = this.hasBegun(handle);
    const wanted = { ...form, topics: form.topics.slice(0, mostTopics) };
    const terms = termsOf(wanted);
    const error = await requests.attempt(marks.keysOf(id), async ({ box, box64, mark, mark64 }) => {
      this.#begun.set(handle, begun);
      const body = {
        kind: "community",
        id,
        handle,
        ...bodyOf(terms),
        conductor_pub: mark64,
        box: box64,
        wrapped: b64u(communitySeal.wrap(key, box.pub)),
        sig: EchoPublicCrypto.sign(mark, communityStatements.createMessage(id, handle, terms, box64)),
      };
      const membership =
        memberships.mine.get(id) ?? Membership.of(CommunityInfo.fromJson({ id, handle, ...bodyOf(terms) }));
      if (!memberships.mine.has(id)) {
        change(membership, { state: "founding" });
        membership.keys.set(0, key);
        memberships.add(membership);
      }
      // On the disk before anybody is asked: whoever is cut off then would find the name taken, and the community nobody's.
      await v4Document.stored();
      try {
        const answer = await reading.changeStanding(membership, () =>
          access.echoProved((pow) =>
            access.echoApi.v4Post("/api/echo", { ...body, ...(pow && { pow }) }, { ok: [201] }),
          ),
        );
        change(membership, { role: "conductor", state: "active" });
        reading.describe(membership, { ...CommunityInfo.fromJson(answer), id });
        memberships.add(membership);
      } catch (error) {
        if (codeOf(error) !== undefined && membership.state === "founding") memberships.remove(id);
        if (noName.includes(codeOf(error))) this.#begun.delete(handle);
        throw error;
      }
      this.app.log("echo", "v4_community_created", { paid: terms.join === "paid", hidden: form.hidden });
      // The earlier try may have founded it otherwise, such as open to all.
      const refusal = isRepeated ? await this.updateSettings(id, wanted) : undefined;
      if (refusal) return refusal;
      this.#begun.delete(handle);
      // This publishes the community's first key.
      if (!form.hidden) await reading.refreshStanding(id);
      return undefined;
    });
    return error ? { error } : { id };
  }

  /**
   * Changes this much of how the service describes the community now, which another device may have changed too. Gives what
   * went wrong, if anything did.
   */
  async updateSettings(id: string, changes: Partial<CommunityForm>): Promise<string | undefined> {
    const { memberships, reading, requests } = this.app.zidure.communities;
    return requests.as("conductor", id, async (keys, membership) => {
      let turned = false;
      const refusal = await reading.changePresent(membership, async (basis) => {
        const before = formOf(membership.info);
        const form = { ...before, ...changes };
        const terms = termsOf(form);
        const answer = await requests.post({
          community: id,
          to: "settings",
          keys,
          body: { ...bodyOf(terms), ...basis },
          text: (caller) => communityStatements.settingsMessage(caller, terms),
        });
        reading.describe(membership, { ...CommunityInfo.fromJson(answer), id });
        turned = before.hidden !== form.hidden;
      });
      if (refusal) return refusal;
      memberships.keep();
      // Until there is a new key, what is posted in an Exclusive one could be read with the published key.
      if (turned) await reading.refreshStanding(id, { anew: true });
      return undefined;
    });
  }

  /** A JPEG, or nothing to have none any more. Gives what went wrong, if anything did. */
  async setCommunityPicture(
    id: string,
    which: "avatar" | "banner",
    jpeg: Uint8Array | undefined,
  ): Promise<string | undefined> {
    const { memberships, reading, requests } = this.app.zidure.communities;
    return requests.as("conductor", id, async ({ mark, mark64 }, membership) => {
      const hash = jpeg ? toHex(sha256(jpeg)) : "";
      const statement = which === "banner" ? "bannerMessage" : "avatarMessage";
      const sig = EchoPublicCrypto.sign(mark, communityStatements[statement](id, hash));
      const path = which === "banner" ? pathOf`/api/echo/${id}/banner` : pathOf`/api/echo/${id}/avatar`;
      const body = { b64: jpeg ? b64u(jpeg) : "", by: mark64, sig };
      const answer = await this.app.zidure.access.echoApi.v4Post(path, body);
      reading.describe(membership, { ...membership.info, [which]: asText(answer[which]) ?? "" });
      memberships.keep();
      return undefined;
    });
  }
}

function formOf(info: CommunityInfo): CommunityForm {
  const { adult, blurb, rules, title, topics } = info;
  const prices = CommunityInfo.isPaid(info) ? info.prices : {};
  return { adult, blurb, rules, title, topics, prices, hidden: CommunityInfo.isHidden(info) };
}

function termsOf({ adult, blurb, hidden, prices, rules, title, topics }: CommunityForm): CommunityTerms {
  const isPaid = [prices.once, prices.month, prices.year].some((price) => price !== undefined);
  return {
    title: title.trim(),
    blurb: blurb.trim(),
    rules: rules.trim(),
    adult,
    topics,
    once: prices.once,
    month: prices.month,
    year: prices.year,
    listing: hidden ? "hidden" : "open",
    join: isPaid ? "paid" : "free",
  };
}

function bodyOf({ month, once, year, ...terms }: CommunityTerms) {
  return { ...terms, prices: { once: once ?? null, month: month ?? null, year: year ?? null } };
}
