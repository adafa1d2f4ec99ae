import { asObject } from "#core/json.ts";
import { JsonObject } from "#core/json-object.ts";
import { orNone } from "#core/or-none.ts";
import { b64u, unb64u } from "#crypto/primitives/encoding.ts";
import { isOnlyThing, type OnlyThing } from "./only-with.ts";
import type { OrgRules } from "./rules.ts";

/** That an account belongs to an organisation, which makes it a work account. Each change is a new record. */
export interface OrgMembership {
  readonly id: string;
  readonly name: string;
  readonly sector: string;
  /** "admin" or "member". */
  readonly role: string;
  /** Shared by all members; opens the directory. */
  readonly dirKey: Uint8Array;
  /** "active", or "offboarded" for somebody who was removed. */
  readonly state: string;
  /** When the organisation last answered this device. */
  readonly seen: number;
  /** For so many days this device may do without the organisation. */
  readonly leaseDays: number;
  /** As the organisation last told them. */
  readonly rules?: OrgRules | undefined;
  /** The accounts of the people in the organisation. */
  readonly peers: readonly string[];
  /** The organisation holds the key of this account's backups. */
  readonly escrowed: boolean;
  /** The organisation's public key for backups, as an admin last vouched for it. */
  readonly backupPub?: string | undefined;
  /** What the organisation has from this account alone. */
  readonly only: readonly OnlyThing[];
}

type Joined = Pick<OrgMembership, "id" | "name" | "sector" | "role" | "dirKey">;

export function newMembership(joined: Joined, now: number): OrgMembership {
  return { ...joined, state: "active", seen: now, leaseDays: 14, peers: [], escrowed: false, only: [] };
}

export function encodeMembership(membership: OrgMembership): string {
  const { backupPub, dirKey, escrowed, id, leaseDays, name, only, peers, role, rules, sector, seen, state } =
    membership;
  return JSON.stringify({
    id,
    name,
    sector,
    role,
    dk: b64u(dirKey),
    state,
    seen,
    lease: leaseDays,
    rules,
    ...(peers.length > 0 && { peers }),
    ...(escrowed && { escrowed }),
    ...(backupPub && { bk: backupPub }),
    ...(only.length > 0 && { only }),
  });
}

/** Nothing for a text that can't be read. */
export function decodeMembership(text: string | undefined, now: number): OrgMembership | undefined {
  return text ? orNone(() => decode(new JsonObject(JSON.parse(text)), now)) : undefined;
}

function decode(stored: JsonObject, now: number): OrgMembership {
  const only = stored.get("only");
  const peers = stored.get("peers");
  return {
    id: stored.text("id"),
    name: stored.text("name"),
    sector: stored.text("sector"),
    role: stored.text("role"),
    dirKey: unb64u(stored.text("dk")),
    state: stored.textOrNone("state") ?? "active",
    seen: Math.trunc(stored.numberOrNone("seen") ?? now),
    leaseDays: Math.trunc(stored.numberOrNone("lease") ?? 14),
    rules: asObject(stored.get("rules")),
    peers: Array.isArray(peers) ? peers.filter((peer) => typeof peer === "string") : [],
    escrowed: stored.get("escrowed") === true,
    backupPub: stored.textOrNone("bk"),
    only: Array.isArray(only) ? only.filter(isOnlyThing) : [],
  };
}
