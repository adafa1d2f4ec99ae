import { orNone } from "#core/or-none.ts";
import { orgStatements } from "#crypto/organisations/organisation-statements.ts";
import { unb64u } from "#crypto/primitives/encoding.ts";
import type { Calls } from "../server/requests/calls.ts";
import { Refusal } from "../server/requests/refusal.ts";
import { keyIn, malformed } from "./fields.ts";
import type { OrgRow, Roll } from "./roll.ts";

const mostWraps = 1000;

/**
 * The keys by which an organisation can open its members' backups. The relay opens none of them, and keeps signatures so
 * that members can check each other's keys.
 */
export class BackupKeys {
  constructor(private readonly roll: Roll) {}

  readonly calls: Calls = {
    "POST /api/org/{org}/box": (call) => {
      const box = keyIn(call.body, "box", 32);
      const { org, person } = this.roll.member(
        call,
        (caller) => orgStatements.boxMessage(caller.org, caller.mark, box),
        { dated: false },
      );
      const sql = "UPDATE people SET box = ?, box_sig = ? WHERE org = ? AND mark = ?";
      this.roll.store.run(sql, box, call.body.text("sig"), org.id, person.mark);
      return {};
    },

    "POST /api/org/{org}/backup_key": (call) => {
      const pub = keyIn(call.body, "pub", 32);
      const { org, person } = this.roll.admin(
        call,
        (caller) => orgStatements.bkeyMessage(caller.org, caller.mark, pub),
        { dated: false },
      );
      // Members believe the signature of a present admin alone. So when the one who made the key is out, another signs it.
      if (org.backup_pub !== null && org.backup_pub !== pub) {
        if (!this.#isLost(org)) throw new Refusal(409, "exists");
        // What was sealed to it can't be opened any more, so members hand their keys over again.
        this.roll.store.run("UPDATE people SET escrow = NULL WHERE org = ?", org.id);
      }
      this.roll.store.run(
        "UPDATE orgs SET backup_pub = ?, backup_by = ?, backup_sig = ? WHERE id = ?",
        pub,
        person.mark,
        call.body.text("sig"),
        org.id,
      );
      return {};
    },

    "POST /api/org/{org}/backup_wraps": (call) => {
      const wraps = new Map(
        call.body
          .objects("wraps", mostWraps)
          .map((wrap) => [wrap.text("m"), wrap.textOrEmpty("w") && wrap.text("w", 500)]),
      );
      const { org, person } = this.roll.admin(call, (caller) => orgStatements.bwrapMessage(caller, wraps));
      for (const [mark, wrap] of wraps) {
        const to = this.roll.person(org.id, mark);
        if (to?.left_at !== null || to.role !== "admin") throw new Refusal(403, "not_member");
        // Nobody can take the key from another admin by wrapping something else for them. Who was given none says so themselves.
        if (to.bwrap !== null && mark !== person.mark) continue;
        const sql = "UPDATE people SET bwrap = ? WHERE org = ? AND mark = ?";
        this.roll.store.run(sql, wrap || null, org.id, mark);
      }
      return {};
    },

    "POST /api/org/{org}/escrow": (call) => {
      const escrow = call.body.text("escrow", 500);
      const bytes = orNone(() => unb64u(escrow));
      if (!bytes) throw malformed("escrow");
      const { org, person } = this.roll.member(call, (caller) => orgStatements.escrowMessage(caller, bytes));
      // With another key in its place, the backups that were made so far could never be opened again.
      if (person.escrow !== null) throw new Refusal(409, "exists");
      this.roll.store.run(
        "UPDATE people SET escrow = ? WHERE org = ? AND mark = ?",
        escrow,
        org.id,
        person.mark,
      );
      return {};
    },
  };

  /** Whether the key for backups is lost, since its maker was taken out before they could hand it to another admin. */
  #isLost({ backup_by, id }: OrgRow): boolean {
    return !this.roll.members(id).some(({ bwrap, mark }) => bwrap !== null || mark === backup_by);
  }
}
