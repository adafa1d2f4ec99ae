import { day } from "#core/durations.ts";
import type { OrgCaller } from "#crypto/organisations/organisation-statements.ts";
import { EchoPublicCrypto } from "#crypto/zidure/public-statements.ts";
import type { Relay } from "../relay.ts";
import type { Store } from "../server/disk/store.ts";
import type { Call } from "../server/requests/calls.ts";
import { Refusal } from "../server/requests/refusal.ts";
import { keyIn } from "./fields.ts";
import { keepsArchive } from "./rules.ts";

export interface OrgRow {
  readonly id: string;
  readonly name: string;
  readonly sector: string;
  readonly paused: number;
  readonly policy: string | null;
  readonly backup_pub: string | null;
  readonly backup_by: string | null;
  readonly backup_sig: string | null;
}

export interface PersonRow {
  readonly org: string;
  readonly mark: string;
  readonly role: string;
  readonly label: string | null;
  readonly entry: string | null;
  readonly joined: number;
  readonly left_at: number | null;
  readonly box: string | null;
  readonly box_sig: string | null;
  readonly bwrap: string | null;
  readonly escrow: string | null;
}

/** Somebody who has signed their request, and is in the organisation now. */
export interface Asker {
  readonly org: OrgRow;
  readonly person: PersonRow;
}

type Statement = (caller: OrgCaller) => string;

interface How {
  /** The field with the signer's mark. */
  readonly by?: string;
  /** False where the text that they sign names no day. */
  readonly dated?: boolean;
  readonly org?: string;
}

/** Who is in which organisation, and what they may do there. */
export class Roll {
  constructor(
    readonly relay: Relay,
    readonly store: Store,
  ) {}

  get now(): number {
    return this.relay.clock.now();
  }

  org(id: string): OrgRow | undefined {
    return this.store.get("SELECT * FROM orgs WHERE id = ?", id);
  }

  person(org: string, mark: string): PersonRow | undefined {
    return this.store.get("SELECT * FROM people WHERE org = ? AND mark = ?", org, mark);
  }

  /** Who is in the organisation now, in the order in which they came. */
  members(org: string): PersonRow[] {
    return this.store.all(
      "SELECT * FROM people WHERE org = ? AND left_at IS NULL ORDER BY joined, mark",
      org,
    );
  }

  admins(org: string): PersonRow[] {
    return this.members(org).filter(({ role }) => role === "admin");
  }

  /** Whoever has signed this request. Nothing is said yet about what they are in the organisation. */
  signer(call: Call, statement: Statement, how: How = {}): OrgCaller {
    const { by = "mark", dated = true, org = call.part(0) } = how;
    const { body } = call;
    const caller = { org, mark: keyIn(body, by, 32), day: dated ? body.text("day") : "" };
    const { now } = this;
    if (dated && ![now, now - day, now + day].some((at) => EchoPublicCrypto.utcDay(at) === caller.day))
      throw new Refusal(400, "stale");
    if (!EchoPublicCrypto.signedBy(caller.mark, keyIn(body, "sig", 64), statement(caller)))
      throw new Refusal(403, "bad_signature");
    return caller;
  }

  current({ org: id, mark }: { org: string; mark: string }): Asker {
    const org = this.org(id);
    const person = this.person(id, mark);
    if (!org || !person) throw new Refusal(403, "not_member");
    if (person.left_at !== null) throw new Refusal(403, "offboarded");
    return { org, person };
  }

  member(call: Call, statement: Statement, how?: How): Asker {
    const asker = this.current(this.signer(call, statement, how));
    expectRunning(asker.org);
    return asker;
  }

  admin(call: Call, statement: Statement, how?: How): Asker {
    const asker = this.member(call, statement, { by: "by", ...how });
    if (asker.person.role !== "admin") throw new Refusal(403, "forbidden");
    return asker;
  }

  /** Takes somebody out of an organisation. Only the mark stays, by which they are told so, and what an archive needs. */
  takeOut(org: OrgRow, { mark }: PersonRow): void {
    const { store } = this;
    store.run(
      `UPDATE people SET left_at = ?, box = NULL, box_sig = NULL, bwrap = NULL WHERE org = ? AND mark = ?`,
      this.now,
      org.id,
      mark,
    );
    this.dropCodes(org.id);
    const done = "UPDATE acts SET signed = 1 WHERE org = ? AND kind = 'offboard' AND body ->> 'member' = ?";
    store.run(done, org.id, mark);
    if (!keepsArchive(org.policy)) this.forgetDeparted(org.id);
  }

  /**
   * Drops the codes of admins who are out: they could come back by them. While there is no other admin, those may be for the next one.
   * Codes that restore a member work for that member alone.
   */
  dropCodes(org: string): void {
    if (this.admins(org).length === 0) return;
    const sql = `DELETE FROM codes WHERE org = ? AND used_by IS NULL AND member IS NULL
      AND made_by IN (SELECT mark FROM people WHERE org = codes.org AND left_at IS NOT NULL)`;
    this.store.run(sql, org);
  }

  /** The requests to take this member out. */
  forgetRemovals(org: string, mark: string): void {
    const sql = "DELETE FROM acts WHERE org = ? AND kind = 'offboard' AND body ->> 'member' = ?";
    this.store.run(sql, org, mark);
  }

  /** No archive is kept, or not any more. */
  forgetDeparted(org: string): void {
    const sql =
      "UPDATE people SET label = NULL, entry = NULL, escrow = NULL WHERE org = ? AND left_at IS NOT NULL";
    this.store.run(sql, org);
  }

  /** For what stays: anybody can make an organisation, and nothing sweeps it. */
  takeRoom(call: Call): void {
    this.relay.disk.takeBody(call);
  }

  /** By address: whatever strangers may try. */
  limitTries(what: string, address: string): void {
    const { limits, rates } = this.relay;
    rates.count(`org ${what} ${address}`, limits.orgTriesPerMinute);
  }
}

/** Nothing changes in a paused organisation. */
export function expectRunning({ paused }: OrgRow): void {
  if (paused) throw new Refusal(403, "org_suspended");
}
