/*
 * Founds an organisation, looks up the code that somebody was given, and takes them in by it.
 * Founding and joining check the caller's signature through the roll, and whoever is new or
 * returns is written by #let. A code's used_by column binds it to the one mark that used it. The
 * handlers can still throw after their first write, so they must run inside store.whole, as Orgs
 * runs them.
 */
import { orgStatements } from "#crypto/organisations/organisation-statements.ts";
import { Answer, type Calls } from "../server/requests/calls.ts";
import type { Given } from "../server/requests/given.ts";
import { Refusal } from "../server/requests/refusal.ts";
import { keyIn, longestSealed } from "./fields.ts";
import { expectRunning, type Roll } from "./roll.ts";

const sectors = ["enterprise", "healthcare", "finance", "government", "media", "ngo", "whitelabel"];
const longestName = 80;

/**
 * A row with a member is for that mark alone; null there lets in whoever comes first. While
 * used_by is null, the code is still open.
 */
export interface CodeRow {
  readonly hash: string;
  readonly org: string;
  readonly role: string;
  readonly label: string | null;
  readonly box: string;
  readonly member: string | null;
  readonly used_by: string | null;
}

/** How organisations begin, and how people come in. */
export class Joining {
  constructor(
    private readonly roll: Roll,
    private readonly takesNew: boolean,
  ) {}

  readonly calls: Calls = {
    "POST /api/org": (call) => {
      const { body } = call;
      const { now, store } = this.roll;
      if (!this.takesNew) throw new Refusal(503, "orgs_closed");
      this.roll.limitTries("create", call.address);
      const id = keyIn(body, "id", 16);
      const name = body.text("name", longestName);
      const sector = body.oneOf("sector", sectors);
      if (name.trim() !== name || name.length < 2) throw new Refusal(400, "bad_name");
      if (!sector) throw new Refusal(400, "bad_sector");
      // The signed message covers name and sector, so both are read before. The route has no org
      // part, hence the id from the body.
      const { mark } = this.roll.signer(call, (caller) => orgStatements.createMessage(caller, name, sector), {
        org: id,
      });
      // The same mark, if still in, gets 201 again without a write; another mark, or one who left,
      // gets 409.
      if (this.roll.org(id)) {
        // The answer to the first request got lost.
        if (this.roll.person(id, mark)?.left_at === null) return new Answer(201);
        throw new Refusal(409, "taken");
      }
      this.roll.takeRoom(call);
      store.run("INSERT INTO orgs (id, name, sector, made) VALUES (?, ?, ?, ?)", id, name, sector, now);
      this.#let(id, mark, "admin", body.text("label", longestSealed), body);
      return new Answer(201);
    },

    "GET /api/org/code/{hash}": (call) => {
      this.roll.limitTries("code", call.address);
      const code = this.#code(call.part(0));
      const org = code && this.roll.org(code.org);
      // Unknown and used codes get the same answer.
      if (!org || code.used_by !== null) throw new Refusal(404, "no_code");
      expectRunning(org);
      const { box: key, label, role } = code;
      return { id: org.id, name: org.name, sector: org.sector, role, ...(label !== null && { label }), key };
    },

    "POST /api/org/{org}/join": (call) => {
      const { body } = call;
      const { store } = this.roll;
      const hash = body.text("hash");
      const { mark, org: id } = this.roll.signer(call, (caller) => orgStatements.joinMessage(caller, hash));
      const code = this.#code(hash);
      const org = this.roll.org(id);
      const person = this.roll.person(id, mark);
      // A null falls back to the caller's own mark and so passes. With member null and used_by B,
      // caller A fails on B === A, while B may repeat the request.
      const isTheirs = code?.org === id && (code.member ?? mark) === mark && (code.used_by ?? mark) === mark;
      if (!org || !isTheirs) throw new Refusal(404, "no_code");
      expectRunning(org);
      const isIn = person?.left_at === null;
      // Whoever was removed doesn't come back by a code that they have used before, or that was to restore them.
      if (person && !isIn && (code.used_by !== null || code.member !== null))
        throw new Refusal(403, "offboarded");
      if (isIn && code.used_by !== null) return { role: person.role };
      // Otherwise a member would need a second account to run the organisation.
      const isRaised = isIn && code.role === "admin" && person.role !== "admin";
      // A restore code gets past this for somebody who is still in, and so does an admin code for
      // a plain member.
      if (isIn && code.member === null && !isRaised) throw new Refusal(409, "already");

      // The code's box has lasting keys, and a code is much easier to guess than those.
      store.run("UPDATE codes SET used_by = ?, box = '' WHERE hash = ?", mark, hash);
      // A plain member with an admin code becomes admin; an admin whose restore code says member
      // stays admin.
      const role = isIn && !isRaised ? person.role : code.role;
      if (isIn) {
        const entry = body.text("entry", longestSealed);
        store.run("UPDATE people SET entry = ?, role = ? WHERE org = ? AND mark = ?", entry, role, id, mark);
      } else {
        // Somebody who is already in skips this check, since their row is only updated.
        this.roll.takeRoom(call);
        this.#let(id, mark, role, code.label, body);
      }
      this.roll.dropCodes(id);
      return { role };
    },
  };

  #code(hash: string): CodeRow | undefined {
    return this.roll.store.get("SELECT * FROM codes WHERE hash = ?", hash);
  }

  /** Who comes back keeps the escrow that they left, since it opens the backups that they made. */
  #let(org: string, mark: string, role: string, label: string | null, body: Given): void {
    // What was asked about them before is over.
    this.roll.forgetRemovals(org, mark);
    // Setting left_at back to NULL is what makes a returning person a member again.
    this.roll.store.run(
      `INSERT INTO people (org, mark, role, label, entry, joined) VALUES (?, ?, ?, ?, ?, ?)
        ON CONFLICT DO UPDATE SET role = excluded.role, label = excluded.label, entry = excluded.entry,
          joined = excluded.joined, left_at = NULL`,
      org,
      mark,
      role,
      label,
      body.text("entry", longestSealed),
      this.roll.now,
    );
  }
}
