import { orgStatements } from "#crypto/organisations/organisation-statements.ts";
import { isWorkAccount } from "#records/work-account.ts";
import { readProofs } from "../accounts/proofs.ts";
import { Answer, type Call, type Calls, type Fields } from "../server/requests/calls.ts";
import { Refusal } from "../server/requests/refusal.ts";
import { present } from "./fields.ts";
import type { PersonRow, Roll } from "./roll.ts";
import { rulesOf } from "./rules.ts";

export interface ActRow {
  readonly id: string;
  readonly kind: string;
  readonly body: string;
  readonly at: number;
  readonly signed: number;
}

/** What members learn of their organisation, and how they leave it. */
export class Directory {
  constructor(private readonly roll: Roll) {}

  readonly calls: Calls = {
    // Answered also while the organisation is paused: devices that can't ask for too long wipe the work account.
    "POST /api/org/{org}/directory": (call) => {
      const { org, person } = this.roll.current(this.roll.signer(call, orgStatements.dirMessage));
      const isAdmin = person.role === "admin";
      const { backup_by, backup_pub, backup_sig } = org;
      return {
        org: present({ ...rulesOf(org.policy), backup_pub, backup_by, backup_sig }),
        members: this.roll.members(org.id).map((one) => ({
          ...shown(one, isAdmin),
          ...present({ role: one.role, box: one.box, box_sig: one.box_sig }),
          wrapped: one.bwrap !== null,
          escrowed: one.escrow !== null,
          joined: one.joined,
        })),
        left: isAdmin ? this.#left(org.id) : [],
        acts: isAdmin ? this.#acts(org.id) : [],
        me: present({
          box: person.box,
          escrowed: person.escrow !== null,
          ...(isAdmin && { bwrap: person.bwrap }),
        }),
      };
    },

    "POST /api/org/{org}/leave": (call) => {
      const { accounts, tokens } = this.roll.relay;
      const { account } = tokens.caller(call);
      const { joined } = this.leave(call, account);
      // No PIN is asked for here. So a new device could delete its owner's account through an organisation that somebody has just made.
      // Whoever leaves with another account is told the same, or their device would keep what it has of the organisation.
      if (isWorkAccount({ joined, made: accounts.madeAt(account) }))
        accounts.remove(account, readProofs(call.body));
      return new Answer(200);
    },
  };

  /** Takes out whoever has signed that they leave with this account. */
  leave(call: Call, account: string, org = call.part(0)): PersonRow {
    const { mark, org: id } = this.roll.signer(
      call,
      (caller) => orgStatements.leaveMessage(caller, account),
      { org },
    );
    const from = this.roll.org(id);
    const person = this.roll.person(id, mark);
    if (!from || !person) throw new Refusal(403, "not_member");
    if (person.left_at === null) this.roll.takeOut(from, person);
    return person;
  }

  #left(org: string): Fields[] {
    const sql =
      "SELECT * FROM people WHERE org = ? AND left_at IS NOT NULL AND entry IS NOT NULL ORDER BY left_at, mark";
    const left = this.roll.store.all<PersonRow>(sql, org);
    return left.map((one) => ({ ...shown(one, true), left: one.left_at }));
  }

  #acts(org: string): Fields[] {
    const acts = this.roll.store.all<ActRow>("SELECT * FROM acts WHERE org = ? ORDER BY at, id", org);
    return acts.map(({ at, body, id, kind }) => ({ id, kind, body, at }));
  }
}

/** Archive keys are for admins alone. */
function shown({ entry, escrow, label, mark }: PersonRow, isAdmin: boolean): Fields {
  return present({ m: mark, label, entry, ...(isAdmin && { escrow }) });
}
