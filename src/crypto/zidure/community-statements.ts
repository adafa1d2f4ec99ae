import { inviteCode } from "../identity/invite-code.ts";
import { toHex } from "../primitives/encoding.ts";
import { shaHex } from "../primitives/primitives.ts";
import type { PostPlace, SealedPost } from "./community-seal.ts";

/** Who asks a community for something: by the mark they have there, on a UTC day such as "2026-12-26". */
export interface CommunityCaller {
  readonly community: string;
  readonly mark: string;
  readonly day: string;
}

/** How a community presents itself, and what it costs. */
export interface CommunityTerms {
  readonly title: string;
  readonly blurb: string;
  readonly rules: string;
  readonly listing: "open" | "hidden";
  readonly join: "free" | "paid";
  readonly once?: number | undefined;
  readonly month?: number | undefined;
  readonly year?: number | undefined;
  readonly adult: boolean;
  readonly topics: readonly string[];
}

/** The texts that members sign, one for each kind of request. */
export const communityStatements = {
  createMessage: (community: string, handle: string, terms: CommunityTerms, box: string) =>
    ["velmura-community-create-v1", community, handle, ...fieldsOf(terms), box].join("|"),
  settingsMessage: (caller: CommunityCaller, terms: CommunityTerms) =>
    asked("settings", caller, ...fieldsOf(terms)),
  /** For a new key, with the digest of its wraps. */
  keysMessage: (caller: CommunityCaller, epoch: number, wraps: string) => asked("keys", caller, epoch, wraps),
  /** An open community publishes its key as well. */
  keysOpenMessage: (caller: CommunityCaller, epoch: number, wraps: string, openKey: string) =>
    `${asked("keys", caller, epoch, wraps)}|${shaHex(openKey)}`,
  /** A decision is a word such as "approve", "admit" or "unban". */
  decideMessage: (caller: CommunityCaller, decision: string, member: string) =>
    asked("decide", caller, decision, member),
  /** What the staff may see: "requests", "members", "reports", "banned", "earnings"… */
  staffMessage: (caller: CommunityCaller, what: string) => asked("staff", caller, what),
  readMessage: (caller: CommunityCaller) => asked("read", caller),
  /** With a plan when it is paid for, and a code when somebody invited. */
  joinMessage: (caller: CommunityCaller, box: string, { plan = "", code = "", note = "" }) =>
    asked("join", caller, box, plan, code && inviteCode.inviteHex(code), shaHex(note.trim())),
  /** The plan is one that is paid for, or "code:" and the hash of an invite code. */
  renewMessage: (caller: CommunityCaller, plan: string) => asked("renew", caller, plan),
  leaveMessage: (caller: CommunityCaller, deletesPosts: boolean) =>
    asked("leave", caller, flag(deletesPosts)),
  reportMessage: (caller: CommunityCaller, post: string) => asked("report", caller, post),
  pinMessage: (caller: CommunityCaller, posts: readonly string[]) => asked("pin", caller, posts.join(",")),
  /** `hash` is that of the code to revoke, or the digest of those that are made. */
  codesMessage: (caller: CommunityCaller, op: "list" | "revoke" | "make", { days = 0, hash = "" } = {}) =>
    asked("codes", caller, op, days, hash),
  inviteMessage: (caller: CommunityCaller, code: string) =>
    asked("invite", caller, inviteCode.inviteHex(code)),
  refundMessage: (caller: CommunityCaller) => asked("refund", caller),
  /** Signed by both marks; the caller has the old one. */
  remarkMessage: (caller: CommunityCaller, newMark: string, newBox: string) =>
    asked("remark", caller, newMark, newBox),
  /** Signed by the public profile of whoever wants to join. */
  whoMessage: (community: string, mark: string) => ["velmura-community-who-v1", community, mark].join("|"),
  /** Signed by the public profile under which a member posts. */
  asMessage: (community: string, post: string, mark: string) =>
    ["velmura-community-as-v1", community, post, mark].join("|"),
  /** `hash` is that of the picture, or empty when there is none any more. */
  avatarMessage: (community: string, hash: string) => ["velmura-echo-avatar-v1", community, hash].join("|"),
  bannerMessage: (community: string, hash: string) => ["velmura-echo-banner-v1", community, hash].join("|"),
  sealedPostMessage: (
    { community, post, epoch }: PostPlace,
    { sealed64, fc }: Pick<SealedPost, "sealed64" | "fc">,
    { parent = "", media = [] }: { parent?: string; media?: readonly string[] },
  ) =>
    [
      "velmura-echo-sealed-v1",
      community,
      post,
      parent,
      epoch,
      shaHex(sealed64),
      toHex(fc),
      media.join(","),
    ].join("|"),
};

/** One hash over what each member was handed, in whatever order. */
export function wrapsDigest(wraps: Iterable<readonly [member: string, wrapped: string]>): string {
  return shaHex(
    [...wraps]
      .map((wrap) => wrap.join(":"))
      .sort()
      .join(","),
  );
}

function asked(
  what: string,
  { community, mark, day }: CommunityCaller,
  ...fields: (string | number)[]
): string {
  return [`velmura-community-${what}-v1`, community, mark, ...fields, day].join("|");
}

function fieldsOf({ title, blurb, rules, listing, join, once, month, year, adult, topics }: CommunityTerms) {
  const texts = [title, blurb, rules].map(shaHex);
  const prices = [once, month, year].map((price) => price ?? "");
  return [...texts, listing, join, ...prices, flag(adult), topics.join(",")];
}

function flag(on: boolean): string {
  return on ? "1" : "0";
}
