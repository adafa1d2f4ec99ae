import { orNone } from "#core/or-none.ts";
import { plainHandle, validateHandle } from "../handles/handle-rules.ts";

/** A link that names an account, and lets whoever has it write and call without asking first. */
export interface VelmuraInvite {
  accountId: string;
  handle?: string | undefined;
  preAuth?: string | undefined;
  referral?: string | undefined;
}

const bareId = /^[0-9a-fA-F][0-9a-fA-F-]{5,63}$/;
const startsLikeId = /^[0-9a-fA-F]{6}/;
const referralForm = /^[A-Za-z0-9_-]{8,32}$/;

/** Reads a link, or an account id by itself; nothing for any other text. */
export function parseInvite(text: string): VelmuraInvite | undefined {
  const trimmed = text.trim();
  const link = orNone(() => new URL(trimmed));
  if (link && isInviteLink(link)) return inviteOfQuery(link.searchParams);
  // Ids are compared everywhere, so they have one form.
  return startsLikeId.test(trimmed) && bareId.test(trimmed)
    ? { accountId: trimmed.toLowerCase() }
    : undefined;
}

/** The form that opens Velmura. */
export function inviteUri(invite: VelmuraInvite): string {
  return `velmura://add?${queryOf(invite)}`;
}

/** The form that any browser opens. */
export function inviteWebUri(invite: VelmuraInvite, webHost: string): string {
  return `https://${webHost}/i?${queryOf(invite)}`;
}

function isInviteLink({ protocol, pathname }: URL): boolean {
  return protocol === "velmura:" || (/^https?:$/.test(protocol) && pathname.endsWith("/i"));
}

function inviteOfQuery(query: URLSearchParams): VelmuraInvite | undefined {
  const accountId = query.get("a")?.trim().toLowerCase();
  if (!accountId) return undefined;
  const referral = query.get("r") ?? "";
  const handle = plainHandle(query.get("h") ?? "");
  return {
    accountId,
    // Anybody can write a link, and Velmura's own notices name whom it leads to.
    handle: validateHandle(handle) ? undefined : handle,
    preAuth: query.get("p") || undefined,
    referral: referralForm.test(referral) ? referral : undefined,
  };
}

function queryOf({ accountId, handle, preAuth, referral }: VelmuraInvite): string {
  const given = Object.entries({ a: accountId, h: handle, p: preAuth, r: referral }).filter(
    ([, value]) => value,
  );
  return given.map(([key, value]) => `${key}=${encodeURIComponent(value as string)}`).join("&");
}
