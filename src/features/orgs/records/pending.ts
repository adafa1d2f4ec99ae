import { JsonObject } from "#core/json-object.ts";
import { orNone } from "#core/or-none.ts";

/** What the service tells of a code that somebody was given. */
export interface OrgCodeInfo {
  readonly id: string;
  readonly name: string;
  readonly sector: string;
  /** "restore" for one that brings a member back. */
  readonly role: string;
  readonly label?: string | undefined;
  /** The organisation's keys, which the code opens. */
  readonly key?: string | undefined;
}

/** What is to be done once the account in a new slot has been set up. */
export interface OrgPending {
  readonly slot: string;
  readonly mode: string;
  readonly code?: string | undefined;
  readonly name?: string | undefined;
  readonly sector?: string | undefined;
  readonly info?: OrgCodeInfo | undefined;
  /** The account in that slot was there before. */
  readonly isOld?: boolean | undefined;
}

/** Fails when it can't be read. */
export function readCodeInfo(value: unknown): OrgCodeInfo {
  const info = new JsonObject(value);
  return {
    id: info.text("id"),
    name: info.textOrNone("name") ?? "",
    sector: info.textOrNone("sector") ?? "enterprise",
    role: info.textOrNone("role") ?? "member",
    label: info.textOrNone("label"),
    key: info.textOrNone("key"),
  };
}

export function encodePending({ code, info, isOld, mode, name, sector, slot }: OrgPending): string {
  return JSON.stringify({ slot, mode, code, name, sector, info, old: isOld || undefined });
}

export function decodePending(text: string | undefined): OrgPending | undefined {
  if (!text) return undefined;
  return orNone(() => {
    const stored = new JsonObject(JSON.parse(text));
    const info = stored.get("info");
    return {
      slot: stored.text("slot"),
      mode: stored.text("mode"),
      code: stored.textOrNone("code"),
      name: stored.textOrNone("name"),
      sector: stored.textOrNone("sector"),
      info: info === undefined ? undefined : readCodeInfo(info),
      isOld: stored.get("old") === true || undefined,
    };
  });
}
