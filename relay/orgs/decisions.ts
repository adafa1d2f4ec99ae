import { orgStatements } from "#crypto/organisations/organisation-statements.ts";
import { Answer, type Calls } from "../server/requests/calls.ts";
import { Refusal } from "../server/requests/refusal.ts";
import type { ActRow } from "./directory.ts";
import { hashIn, malformed } from "./fields.ts";
import type { Roll } from "./roll.ts";
import { keepsArchive } from "./rules.ts";

const mostCodesAtOnce = 100;
/** Of one organisation: codes that nobody has used yet. */
const mostOpenCodes = 10_000;
const longestRules = 20_000;

export interface NewCode {
  readonly hash: string;
  readonly role: string;
  readonly label?: string | undefined;
  readonly box: string;
  readonly member?: string | undefined;
  readonly by: string;
}

/** What admins sign on their own devices. */
export class Decisions {
  constructor(private readonly roll: Roll) {}

  readonly calls: Calls = {
    /** Codes that bring members back. Those by which people join come from the portal. */
    "POST /api/org/{org}/codes": (call) => {
      const codes = call.body.objects("codes", mostCodesAtOnce).map((code) => ({
        hash: hashIn(code, "h"),
        role: code.oneOf("role", ["restore"]),
        member: code.text("for"),
        box: code.text("key", 500),
      }));
      if (call.body.text("op") !== "make" || codes.some(({ role }) => !role)) throw malformed("op");
      const hashes = codes.map(({ hash }) => hash);
      const { org, person } = this.roll.admin(call, (caller) => orgStatements.codesMessage(caller, hashes));
      this.roll.takeRoom(call);
      for (const code of codes) {
        if (this.roll.person(org.id, code.member)?.left_at !== null) throw new Refusal(404, "not_member");
        addCode(this.roll, org.id, { ...code, role: "restore", by: person.mark });
      }
      return {};
    },

    "POST /api/org/{org}/offboard": (call) => {
      const mark = call.body.textOrEmpty("member");
      const { org, person: admin } = this.roll.admin(call, (caller) =>
        orgStatements.offMessage(caller, mark),
      );
      const person = this.roll.person(org.id, mark);
      if (person?.left_at !== null) throw new Refusal(404, "not_member");
      const isOwn = admin.mark === mark;
      if (isOwn && this.roll.admins(org.id).length === 1) throw new Refusal(409, "last_admin");
      this.roll.takeOut(org, person);
      // Admins answer the request for it next, but nobody can who has just taken themselves out.
      if (isOwn) this.roll.forgetRemovals(org.id, mark);
      return {};
    },

    /** Only rules that wait to be signed. Otherwise somebody could send old ones again, which an admin signed before. */
    "POST /api/org/{org}/policy": (call) => {
      const { store } = this.roll;
      const policy = call.body.text("policy", longestRules);
      const { org } = this.roll.admin(call, (caller) => orgStatements.policyMessage(caller, policy));
      const open = "SELECT * FROM acts WHERE org = ? AND kind = 'policy' AND body = ?";
      const act = store.get<ActRow>(open, org.id, policy);
      if (!act) throw new Refusal(404, "no_act");
      store.run("UPDATE orgs SET policy = ? WHERE id = ?", policy, org.id);
      // The act stays until it is answered, which a device may have to try again. Older ones may not hold again.
      store.run("DELETE FROM acts WHERE org = ? AND signed AND id <> ?", org.id, act.id);
      store.run("UPDATE acts SET signed = 1 WHERE id = ?", act.id);
      if (!keepsArchive(policy)) this.roll.forgetDeparted(org.id);
      return {};
    },

    "POST /api/org/{org}/acts/{act}": (call) => {
      const id = call.part(1);
      const state = call.body.oneOf("state", ["done", "declined"] as const);
      if (!state) throw malformed("state");
      const { org } = this.roll.admin(call, (caller) =>
        orgStatements.actMessage(caller.org, id, state, caller.day),
      );
      const { store } = this.roll;
      const act = store.get<ActRow>("SELECT * FROM acts WHERE id = ? AND org = ?", id, org.id);
      store.run("DELETE FROM acts WHERE id = ? AND org = ?", id, org.id);
      // What has been done can't be declined any more, and nobody has to answer it.
      const isLate = !act || (act.signed && state === "declined");
      return isLate ? new Answer(404, { error: "no_act" }) : {};
    },
  };
}

export function addCode({ store }: Roll, org: string, { box, by, hash, label, member, role }: NewCode): void {
  const sql = "SELECT count(*) AS open FROM codes WHERE org = ? AND used_by IS NULL";
  if ((store.get<{ open: number }>(sql, org)?.open ?? 0) >= mostOpenCodes)
    throw new Refusal(409, "too_many_codes");
  const { changes } = store.run(
    `INSERT INTO codes (hash, org, role, label, box, member, made_by)
        VALUES (@hash, @org, @role, @label, @box, @member, @made_by)
      ON CONFLICT DO NOTHING`,
    {
      hash,
      org,
      role,
      label: label ?? null,
      box,
      member: member ?? null,
      made_by: by,
    },
  );
  if (changes === 0) throw new Refusal(409, "taken");
}
