/*
 * Gives a browser page a session in an organisation and takes its requests. The page posts a
 * public key and gets a token, while its row waits under a code made from that key. An admin's
 * signed call finds the row by the code and ties it to the organisation and to that admin. From
 * then on the page's calls go from token to row and from row to admin before they do anything.
 * Removals and rules end up as unsigned acts, whereas invite codes are added directly.
 */
import { hour, minute } from "#core/durations.ts";
import { orgSeal } from "#crypto/organisations/organisation-seal.ts";
import { orgStatements } from "#crypto/organisations/organisation-statements.ts";
import { b64u, unb64u } from "#crypto/primitives/encoding.ts";
import { randomBytes } from "#crypto/primitives/primitives.ts";
import { digestOf } from "../server/digest.ts";
import type { Pieces } from "../server/disk/sweeps.ts";
import { Answer, type Call, type Calls } from "../server/requests/calls.ts";
import { Refusal } from "../server/requests/refusal.ts";
import { addCode } from "./decisions.ts";
import { hashIn, keyIn, longestSealed, malformed, present } from "./fields.ts";
import { type Asker, expectRunning, type Roll } from "./roll.ts";
import { readRules, rulesOf } from "./rules.ts";

const codeLife = 10 * minute;
/**
 * Counted from the moment an admin lets the page in, and replaces what was left of the code's ten
 * minutes.
 */
const sessionLife = 12 * hour;

/**
 * A row of the portals table. The last four fields are null while the page waits, and one UPDATE
 * sets them together.
 */
interface PortalRow {
  /**
   * The digest of the token. The token itself goes to the page once and isn't stored.
   */
  readonly token: Uint8Array;
  readonly code: string;
  readonly pub: string;
  readonly origin: string;
  readonly until: number;
  readonly org: string | null;
  readonly admin: string | null;
  readonly box: string | null;
  readonly eph: string | null;
}

/**
 * The page on which admins run their organisation. One of their devices lets it in, by the code that it shows. What
 * changes an organisation, the page can only ask for; an admin's device signs it.
 */
export class Portals {
  constructor(private readonly roll: Roll) {}

  readonly calls: Calls = {
    "GET /api/org/portal/pending/{code}": (call) => {
      // Nobody signs this request, so guesses at codes are counted by address.
      this.roll.limitTries("portal code", call.address);
      const { origin, pub } = this.#waiting(call.part(0));
      return { pub, origin };
    },

    "POST /api/org/{org}/portal": (call) => {
      const code = call.body.text("code");
      const box = call.body.text("box", 500);
      const eph = keyIn(call.body, "eph", 32);
      // Comes before the signature check, because the signed text has to name the origin recorded
      // with this code. A signature made for another origin fails.
      const { token, origin } = this.#waiting(code);
      const { org, person } = this.roll.admin(call, ({ day, org }) =>
        orgStatements.portalMessage(org, code, origin, day),
      );
      // Once org is set, #waiting no longer finds the row, so a code lets a page in once.
      this.roll.store.run(
        "UPDATE portals SET org = ?, admin = ?, box = ?, eph = ?, until = ? WHERE token = ?",
        org.id,
        person.mark,
        box,
        eph,
        this.roll.now + sessionLife,
        token,
      );
      return {};
    },

    // What follows is for the page itself. Its token is in a header, which pages of other origins can't send.

    "POST /api/portal": (call) => {
      this.roll.limitTries("portal", call.address);
      const { origin = "" } = call.headers;
      // A scheme and a host, with no path. A missing header is refused, and so is the "null" that
      // browsers send for opaque origins.
      if (!/^https?:\/\/[^\s/]{1,200}$/.test(origin)) throw new Refusal(403, "not_portal");
      const pub = keyIn(call.body, "pub", 32);
      const code = orgSeal.portalCode(unb64u(pub));
      const token = b64u(randomBytes(32));
      const { store } = this.roll;
      // Codes are unique in the table, so a row that has run out but isn't swept yet would block
      // the same key. A row that still runs stays, and leads to the 409 below.
      store.run("DELETE FROM portals WHERE code = ? AND until <= ?", code, this.roll.now);
      const { changes } = store.run(
        "INSERT INTO portals (token, code, pub, origin, until) VALUES (?, ?, ?, ?, ?) ON CONFLICT DO NOTHING",
        digestOf(token),
        code,
        pub,
        origin,
        this.roll.now + codeLife,
      );
      if (changes === 0) throw new Refusal(409, "taken");
      return new Answer(201, { token });
    },

    "GET /api/portal": (call) => {
      const portal = this.#portal(call);
      // The page asks again and again, and takes the key "waiting" as the sign to go on asking.
      if (portal.org === null) return { waiting: true };
      const { org } = this.#admin(portal);
      const { box, eph, until } = portal;
      return { ...present({ box, eph }), id: org.id, name: org.name, until };
    },

    "DELETE /api/portal": (call) => {
      // Needs a running session but no admin check, so a page can also sign out while its
      // organisation is paused.
      this.roll.store.run("DELETE FROM portals WHERE token = ?", this.#portal(call).token);
      return {};
    },

    "GET /api/portal/people": (call) => {
      const { org } = this.#admin(this.#portal(call));
      const acts = this.roll.store.all<{ kind: string; member: string | null }>(
        "SELECT kind, body ->> 'member' AS member FROM acts WHERE org = ? AND NOT signed",
        org.id,
      );
      // Acts of kind "policy" have no member and add a null, which equals no mark.
      const leaving = new Set(acts.map(({ member }) => member));
      return {
        ...rulesOf(org.policy),
        people: this.roll.members(org.id).map(({ entry, joined, label, mark, role }) => ({
          ...present({ label, entry }),
          m: mark,
          role,
          joined,
          leaving: leaving.has(mark),
        })),
        proposed: acts.some(({ kind }) => kind === "policy"),
      };
    },

    "POST /api/portal/codes": (call) => {
      const { org, person } = this.#admin(this.#portal(call));
      const { body } = call;
      const role = body.oneOf("role", ["member", "admin"]);
      if (!role) throw malformed("role");
      this.roll.takeRoom(call);
      // The page has no mark of its own, so the code is made in the name of the admin who let it
      // in.
      addCode(this.roll, org.id, {
        hash: hashIn(body, "h"),
        role,
        box: body.text("key", 500),
        by: person.mark,
        label: body.maybeText("label", longestSealed),
      });
      return new Answer(201);
    },

    "POST /api/portal/removals": (call) => {
      const { org } = this.#admin(this.#portal(call));
      const member = call.body.text("member");
      // One comparison for two cases: an unknown mark gives undefined, and somebody who has left
      // has a time here.
      if (this.roll.person(org.id, member)?.left_at !== null) throw new Refusal(404, "not_member");
      const asked =
        "SELECT 1 FROM acts WHERE org = ? AND kind = 'offboard' AND NOT signed AND body ->> 'member' = ?";
      // Asking twice for the same member leaves one open act, and both requests get 201.
      if (!this.roll.store.get(asked, org.id, member)) this.#ask(org.id, "offboard", () => ({ member }));
      return new Answer(201);
    },

    "POST /api/portal/rules": (call) => {
      const { org } = this.#admin(this.#portal(call));
      // Read before the DELETE below, so that a malformed proposal doesn't cost the one that is
      // waiting.
      const rules = readRules(call.body);
      // The newest proposal counts.
      this.roll.store.run("DELETE FROM acts WHERE org = ? AND kind = 'policy' AND NOT signed", org.id);
      // With its own id in each, an admin's signature is for this proposal alone, and not for the same rules later on.
      this.#ask(org.id, "policy", (act) => ({ ...rules, act }));
      return new Answer(201);
    },
  };

  /**
   * Only frees room: the lookups by code and by token refuse rows past their end already.
   */
  sweep(): Pieces {
    const { now, store } = this.roll;
    const sql = "DELETE FROM portals WHERE until <= ? LIMIT ?";
    return store.inPieces((most) => store.run(sql, now, most).changes);
  }

  /** A page that shows this code, and that nobody has let in yet. */
  #waiting(code: string): PortalRow {
    const sql = "SELECT * FROM portals WHERE code = ? AND org IS NULL AND until > ?";
    const portal = this.roll.store.get<PortalRow>(sql, code, this.roll.now);
    if (!portal) throw new Refusal(404, "no_code");
    return portal;
  }

  /**
   * Also finds pages that still wait. Calls that need an organisation pass the row on to #admin.
   */
  #portal({ headers }: Call): PortalRow {
    const token = digestOf(`${headers["x-velmura-portal"] ?? ""}`);
    const sql = "SELECT * FROM portals WHERE token = ? AND until > ?";
    const portal = this.roll.store.get<PortalRow>(sql, token, this.roll.now);
    if (!portal) throw new Refusal(401, "signed_out");
    return portal;
  }

  /** The session ends with the admin who has let the page in. */
  #admin({ admin, org }: PortalRow): Asker {
    // Read anew with each call, so an admin who has left or lost the role ends the session at the
    // next one. A row that still waits has no admin and gets the same 401.
    const person = org !== null && admin !== null ? this.roll.person(org, admin) : undefined;
    if (person?.left_at !== null || person.role !== "admin") throw new Refusal(401, "signed_out");
    const asker = this.roll.current(person);
    // A pause answers 403 and keeps the row, so the session works again if the organisation is
    // resumed before it ends.
    expectRunning(asker.org);
    return asker;
  }

  /**
   * The id is made first so that the body can carry it. The signed column keeps its default of 0,
   * which marks the act as open.
   */
  #ask(org: string, kind: string, bodyOf: (id: string) => object): void {
    const id = b64u(randomBytes(16));
    this.roll.store.run(
      "INSERT INTO acts (id, org, kind, body, at) VALUES (?, ?, ?, ?, ?)",
      id,
      org,
      kind,
      JSON.stringify(bodyOf(id)),
      this.roll.now,
    );
  }
}
