import { inviteCode } from "../identity/invite-code.ts";
import { toHex } from "../primitives/encoding.ts";
import { sha256, shaHex } from "../primitives/primitives.ts";
import { wrapsDigest } from "../zidure/community-statements.ts";

/** Who asks an organisation for something: by the mark they have there, on a UTC day such as "2026-12-26". */
export interface OrgCaller {
  readonly org: string;
  readonly mark: string;
  readonly day: string;
}

/** The texts that members of an organisation sign, one for each kind of request. */
export const orgStatements = {
  createMessage: ({ org, mark, day }: OrgCaller, name: string, sector: string) =>
    statement("create", org, name, sector, mark, day),
  /** With the hash of the code that lets them in. */
  joinMessage: (caller: OrgCaller, codeHash: string) => asked("join", caller, codeHash),
  dirMessage: (caller: OrgCaller) => asked("dir", caller),
  /** Publishes the member's own box key. */
  boxMessage: (org: string, mark: string, box: string) => statement("mbox", org, mark, box),
  /** Announces the organisation's backup key. */
  bkeyMessage: (org: string, mark: string, backupPub: string) => statement("bkey", org, mark, backupPub),
  /** Hands the backup key to other administrators, by their marks. */
  bwrapMessage: (caller: OrgCaller, wraps: ReadonlyMap<string, string>) =>
    asked("bwrap", caller, wrapsDigest(wraps)),
  escrowMessage: (caller: OrgCaller, escrow: Uint8Array) => asked("escrow", caller, toHex(sha256(escrow))),
  leaveMessage: (caller: OrgCaller, account: string) => asked("leave", caller, account),
  codesMessage: (caller: OrgCaller, codeHashes: readonly string[]) =>
    asked("codes", caller, "make", inviteCode.codesDigest(codeHashes)),
  actMessage: (org: string, act: string, state: "done" | "declined", day: string) =>
    statement("act", org, act, state, day),
  policyMessage: (caller: OrgCaller, policy: string) => asked("policy", caller, shaHex(policy)),
  /** Some acts name no member. */
  offMessage: (caller: OrgCaller, member = "") => asked("off", caller, member),
  portalMessage: (org: string, code: string, origin: string, day: string) =>
    statement("portal", org, code, origin, day),
};

function asked(what: string, { org, mark, day }: OrgCaller, ...fields: string[]): string {
  return statement(what, org, mark, ...fields, day);
}

function statement(what: string, ...fields: string[]): string {
  return [`velmura-org-${what}-v1`, ...fields].join("|");
}
