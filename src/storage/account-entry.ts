import { JsonObject } from "#core/json-object.ts";
import { shownName } from "#records/shown-name.ts";

/** An account that this computer remembers. */
export interface AccountEntry {
  /** Empty for the first account. */
  readonly slot: string;
  readonly handle?: string | undefined;
  readonly accountId?: string | undefined;
  /** When it was first remembered; 0 when that isn't known. */
  readonly at: number;
  /** The organisation of a work account. */
  readonly orgId?: string | undefined;
  readonly orgName?: string | undefined;
}

/** How people tell their accounts apart. */
export function accountLabel({ handle, accountId, orgName }: Partial<AccountEntry>): string {
  const named = accountId && accountId.length >= 6 ? `Account ${accountId.slice(0, 6)}` : "Account";
  const own = handle ? `:${handle}` : named;
  const org = shownName(orgName);
  return org ? `${org} · ${own}` : own;
}

export function encodeAccounts(entries: readonly AccountEntry[]): string {
  return JSON.stringify(
    entries.map(({ slot, handle, accountId, at, orgId, orgName }) => ({
      s: slot,
      h: handle,
      a: accountId,
      at,
      o: orgId,
      on: orgName,
    })),
  );
}

/** Fails on what isn't a list of accounts. */
export function decodeAccounts(text: string): AccountEntry[] {
  const stored: unknown = JSON.parse(text);
  if (!Array.isArray(stored)) throw new Error("not a list of accounts");
  return stored
    .filter((item) => typeof item === "object" && item !== null && !Array.isArray(item))
    .map(decode);
}

function decode(item: unknown): AccountEntry {
  const entry = new JsonObject(item);
  const at = entry.get("at") ?? 0;
  if (typeof at !== "number") throw new Error("not a time");
  return {
    slot: entry.textOrNone("s") ?? "",
    handle: entry.textOrNone("h"),
    accountId: entry.textOrNone("a"),
    at: Math.trunc(at),
    orgId: entry.textOrNone("o"),
    orgName: entry.textOrNone("on"),
  };
}
