import { asInteger, asMap, asObject, asText, readInteger } from "#core/json.ts";
import { JsonObject } from "#core/json-object.ts";
import { orNone } from "#core/or-none.ts";
import { b64u, unb64u } from "#crypto/primitives/encoding.ts";
import { type ChangingRecord, change } from "./changing-record.ts";
import { CommunityInfo } from "./community-info.ts";
import type { CommunityPost } from "./community-post.ts";

/** The secret keys of the user's mark and box, and after how many changes of the mark they are these. */
interface OwnKeys {
  readonly r: number;
  readonly mark: Uint8Array;
  readonly box: Uint8Array;
}

/** The user's place in a community, the keys that open its posts, and the posts that were fetched last. */
export interface Membership extends ChangingRecord {
  readonly id: string;
  /** How often the user has taken a new mark there. */
  readonly r: number;
  /** The user's keys there. They are kept, since an account that moves to new words would be a stranger with the keys that come of those. */
  readonly own: OwnKeys | undefined;
  /** "conductor" for the owner, "co" for a co-Conductor, or "member". */
  readonly role: string;
  /**
   * "requested", "paying" or "founding" (they ask to join or found it, and nobody knows yet whether that arrived), "paid" (and to
   * be let in), "active", "declined", "removed", or "visitor" of one that was only looked at.
   */
  readonly state: string;
  /** "once", "month", "year", or "code" for time that an invite code gave. */
  readonly plan: string | undefined;
  /** When the paid time ends. */
  readonly until: number | undefined;
  /** The paid time is over. */
  readonly lapsed: boolean;
  /** What was paid can still be taken back, and how much that is where the service says so. */
  readonly refundable: boolean;
  readonly paid: number | undefined;
  readonly muted: boolean;
  /** When the newest post was made that the user has read. */
  readonly seen: number;
  readonly info: CommunityInfo;
  /** By their epochs. */
  readonly keys: Map<number, Uint8Array>;
  /** In the order of the service. They aren't stored. */
  readonly posts: readonly CommunityPost[];
  /** All posts from then on are here: those of all times where it is 0. */
  readonly since: number;
  /** How many wait to be let in, as far as the user may decide that. */
  readonly pendingRequests: number;
  /** The user's @handle, once they have posted under it: their mark has told the members that it is theirs. */
  readonly named: string | undefined;
}

const keyLength = 32;

export const Membership = {
  of(info: CommunityInfo, { id = info.id, r = 0 } = {}): Membership {
    return {
      id,
      r,
      own: undefined,
      info,
      role: "member",
      state: "requested",
      plan: undefined,
      until: undefined,
      lapsed: false,
      refundable: false,
      paid: undefined,
      muted: false,
      seen: 0,
      keys: new Map(),
      posts: [],
      since: Number.POSITIVE_INFINITY,
      pendingRequests: 0,
      named: undefined,
      rev: 0,
    };
  },

  /** Nothing for whatever isn't one. Its keys can't be had again, so an odd value elsewhere doesn't lose them. */
  fromJson(stored: unknown): Membership | undefined {
    const json = asObject(stored);
    const id = asText(json?.id);
    const info = asObject(json?.info);
    if (!json || !id || !info) return undefined;
    const description = orNone(() => CommunityInfo.fromJson(info)) ?? CommunityInfo.fromJson({ id });
    const membership = Membership.of(description, { id, r: asInteger(json.r) ?? 0 });
    for (const [name, text] of asMap(json.keys, asText)) {
      const epoch = readInteger(name);
      const key = orNone(() => unb64u(text));
      if (epoch !== undefined && key?.length === keyLength) membership.keys.set(epoch, key);
    }
    return Object.assign(membership, {
      own: orNone(() => ownOf(json.own)),
      role: asText(json.role) ?? "member",
      state: asText(json.state) ?? "requested",
      plan: asText(json.plan),
      until: asInteger(json.until),
      muted: json.muted === true,
      seen: asInteger(json.seen) ?? 0,
      named: asText(json.named),
    });
  },

  /** The form that is stored. */
  toJson(membership: Membership): Record<string, unknown> {
    const { id, info, keys, muted, named, own, plan, r, role, seen, state, until } = membership;
    return {
      id,
      r,
      role,
      state,
      ...(plan !== undefined && { plan }),
      ...(until !== undefined && { until }),
      muted,
      seen,
      info: CommunityInfo.toJson(info),
      keys: Object.fromEntries([...keys].map(([epoch, key]) => [epoch, b64u(key)])),
      ...(named !== undefined && { named }),
      ...(own && { own: { r: own.r, mark: b64u(own.mark), box: b64u(own.box) } }),
    };
  },

  /** Takes what only another device or a backup has: keys, and a later mark. */
  addKeysOf(present: Membership, other: Membership): void {
    for (const [epoch, key] of other.keys) present.keys.set(epoch, key);
    const isLater = other.r > present.r || !present.own;
    change(present, {
      own: isLater ? (other.own ?? present.own) : present.own,
      r: Math.max(present.r, other.r),
      named: (other.r > present.r ? other : present).named,
    });
  },

  isActive: ({ state }: Pick<Membership, "state">) => state === "active",
  /** Somebody may let the user in at any moment. */
  waits: ({ state }: Pick<Membership, "state">) => ["requested", "paying", "paid"].includes(state),
  /** The user owns the community. */
  isConductor: ({ role, state }: Pick<Membership, "role" | "state">) =>
    state === "active" && role === "conductor",
  /** The user helps to run it, or owns it. */
  isStaff: ({ role, state }: Pick<Membership, "role" | "state">) =>
    state === "active" && (role === "conductor" || role === "co"),
  /** The user came in with an invite code. */
  isByCode: ({ plan }: Pick<Membership, "plan">) => plan === "code",
  /** The user may read all that members read. */
  reads: ({ lapsed, state }: Pick<Membership, "lapsed" | "state">) => state === "active" && !lapsed,
};

/** Fails for whatever isn't one. */
function ownOf(stored: unknown): OwnKeys | undefined {
  if (stored === undefined) return undefined;
  const json = new JsonObject(stored);
  const mark = unb64u(json.text("mark"));
  const box = unb64u(json.text("box"));
  return mark.length === keyLength && box.length === keyLength
    ? { r: json.integer("r"), mark, box }
    : undefined;
}
