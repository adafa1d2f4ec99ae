import { asInteger, asObject } from "#core/json.ts";
import { withoutBidi } from "../../without-bidi.ts";
import { PublicFields } from "../public-fields.ts";

/** How long a paid membership lasts: without end, a month or a year. */
export type PaidPlan = "once" | "month" | "year";

export const paidPlans: readonly PaidPlan[] = ["once", "month", "year"];

/** What the service says of a community to everybody who may find it. A change makes a new record. */
export interface CommunityInfo {
  readonly id: string;
  /** Shown after ":::". */
  readonly handle: string;
  readonly title: string;
  readonly blurb: string;
  /** In the form that `CommunityRule` reads. */
  readonly rules: string;
  /** "hidden" for an Exclusive one, which is found by its links alone. Any other is open to all. */
  readonly listing: string;
  /** "free" or "paid". */
  readonly join: string;
  /** Kept as the service sends it. */
  readonly conductor: string;
  /** The versions of its pictures. */
  readonly avatar: string;
  readonly banner: string;
  /** What each plan costs in Velm, where it is offered. */
  readonly prices: Readonly<Record<PaidPlan, number | undefined>>;
  readonly members: number;
  /** Which of its keys new posts use. */
  readonly keyEpoch: number;
  /** Its staff have to make a new key. */
  readonly rekey: boolean;
  readonly adult: boolean;
  /** Nobody can post any more. */
  readonly closed: boolean;
  /** The pinned posts, the first on top. */
  readonly pins: readonly string[];
  readonly topics: readonly string[];
  /** How long an invite code lets somebody in, where one was asked about; 0 for no end. It isn't stored. */
  readonly codeDays: number | undefined;
  /** How many members it may have, where the service says so; below 0 for any number. It isn't stored. */
  readonly memberCap: number | undefined;
  /** The service's name for just this description. Whoever changes it says on top of which. It isn't stored. */
  readonly version: string | undefined;
}

const longestText = 20_000;

export const CommunityInfo = {
  /** Fails for whatever isn't one. */
  fromJson(value: unknown): CommunityInfo {
    const json = new PublicFields(value);
    const short = (name: string, usual = "") => json.short(name) ?? usual;
    const whole = (name: string) => asInteger(json.get(name));
    const prices = asObject(json.get("prices"));
    return {
      id: short("id"),
      handle: short("handle"),
      title: withoutBidi(short("title")) ?? "",
      blurb: json.short("blurb", longestText) ?? "",
      rules: json.short("rules", longestText) ?? "",
      listing: short("listing", "open"),
      join: short("join", "free"),
      conductor: short("conductor"),
      avatar: short("avatar"),
      banner: short("banner"),
      prices: {
        once: asInteger(prices?.once),
        month: asInteger(prices?.month),
        year: asInteger(prices?.year),
      },
      members: whole("members") ?? 0,
      keyEpoch: whole("key_epoch") ?? 0,
      rekey: json.flag("rekey"),
      adult: json.flag("adult"),
      closed: json.flag("closed"),
      pins: json.texts("pins"),
      topics: json.texts("topics"),
      codeDays: whole("code_days"),
      memberCap: whole("member_cap"),
      version: json.short("version"),
    };
  },

  /** The form that is stored. */
  toJson(info: CommunityInfo): Record<string, unknown> {
    const { once = null, month = null, year = null } = info.prices;
    return {
      id: info.id,
      handle: info.handle,
      title: info.title,
      blurb: info.blurb,
      rules: info.rules,
      listing: info.listing,
      join: info.join,
      conductor: info.conductor,
      avatar: info.avatar,
      banner: info.banner,
      prices: { once, month, year },
      members: info.members,
      key_epoch: info.keyEpoch,
      rekey: info.rekey,
      adult: info.adult,
      closed: info.closed,
      pins: info.pins,
      topics: info.topics,
    };
  },

  /** Whether a community is Exclusive: found by its links alone, and read by its members alone. */
  isHidden: ({ listing }: Pick<CommunityInfo, "listing">) => listing === "hidden",
  isPaid: ({ join }: Pick<CommunityInfo, "join">) => join === "paid",
  /** ":::gardeners" */
  display: ({ handle }: Pick<CommunityInfo, "handle">) => `:::${handle}`,
};
