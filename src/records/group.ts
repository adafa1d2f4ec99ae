import { b64u } from "#crypto/primitives/encoding.ts";
import { randomBytes } from "#crypto/primitives/primitives.ts";

/** What makes a group a private Varo: its handle, the key of its invitations, how it came here, its topics. */
export interface EchoMeta {
  hd: string;
  k: string;
  /** The group through which this device came to follow it. Never leaves the device. */
  v?: string | undefined;
  tp: string[];
}

export interface Group {
  id: string;
  name: string;
  /** Account ids. */
  members: string[];
  admins: string[];
  /** Rises with every change; 0 before the first signed one arrived. */
  epoch: number;
  createdBy: string;
  description: string;
  avatarPath?: string | undefined;
  ended: boolean;
  /** Wire ids of pinned messages, oldest pin first. */
  pins: string[];
  flags: number;
  echo?: EchoMeta | undefined;
}

/** Bits of `flags`. */
export const pollsAdminsOnly = 1;
export const noExplicitMedia = 2;
export const callOnly = 4;

export function newGroup(
  id: string,
  name: string,
  members: string[],
  admins: string[],
  epoch: number,
  createdBy: string,
  more: Partial<Group> = {},
): Group {
  return {
    id,
    name,
    members,
    admins,
    epoch,
    createdBy,
    description: "",
    ended: false,
    pins: [],
    flags: 0,
    ...more,
  };
}

export function newGid(): string {
  return b64u(randomBytes(16));
}

export function groupConversationId(groupId: string): string {
  return `g:${groupId}`;
}

export function echoMetaToJson({ hd, k, v, tp }: EchoMeta) {
  return { hd, k, ...(v !== undefined && { v }), ...(tp.length > 0 && { tp }) };
}

/** The form that members get. */
export function echoMetaToWire({ hd, k, tp }: EchoMeta) {
  return { hd, k, ...(tp.length > 0 && { tp }) };
}

/** Nothing for whatever isn't that form. */
export function echoMetaFromJson(value: unknown): EchoMeta | undefined {
  if (typeof value !== "object" || value === null) return undefined;
  const { hd, k, v, tp } = value as Record<string, unknown>;
  if (typeof hd !== "string" || typeof k !== "string" || !hd || !k) return undefined;
  if (v !== undefined && v !== null && typeof v !== "string") return undefined;
  const topics = Array.isArray(tp) ? tp.filter((topic) => typeof topic === "string") : [];
  return { hd, k, v: v ?? undefined, tp: topics };
}

/** The handle of a Varo as people type it, in the one form that it's kept in. */
export function normalizeHandle(text: string): string | undefined {
  const handle = text.trim().toLowerCase().replace(/^:+/, "");
  return /^[a-z0-9_]{3,24}$/.test(handle) ? handle : undefined;
}
