import { asInteger, asObject } from "#core/json.ts";
import { b64u } from "#crypto/primitives/encoding.ts";
import { randomBytes } from "#crypto/primitives/primitives.ts";
import type { Json } from "./message.ts";

/** What makes a group a private Varo. */
export interface EchoMeta {
  /** Its handle. */
  hd: string;
  /** The key of its invitations. */
  k: string;
  /** The group through which this device came to follow it. Never leaves the device. */
  v?: string | undefined;
  /** Its topics. */
  tp: string[];
}

/** Where the relay keeps a group's sealed photo, and the key that opens it. */
export interface GroupPhoto {
  readonly blobId: string;
  readonly key: string;
}

/** A group's whole state as its author signed it, so that any member can pass it on. */
export interface SignedState {
  /** The epoch that it begins. */
  readonly e: number;
  readonly meta: Json;
  readonly sig: string;
}

/** How the user has gone from a group. */
export interface GroupExit {
  /** The epoch in which they went. */
  readonly e: number;
  /** Who ran the group then. */
  readonly admins: readonly string[];
  /** They left by themselves, and weren't removed. */
  readonly hasLeft: boolean;
  /** When the relay took the message that says so. */
  readonly at?: number | undefined;
}

/** Somebody who isn't in a group any more. */
export interface FormerMember {
  /** They wrote to the group once more, or asked for its keys, and this device has told them again that they are out. It does so only once. */
  readonly isTold: boolean;
  /** The state that took them out, to be sent to them again. None where it names people whom they don't know. */
  readonly out?: SignedState | undefined;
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
  photo?: GroupPhoto | undefined;
  /** The sealed copy of the photo on this device. */
  avatarPath?: string | undefined;
  ended: boolean;
  /** Wire ids of pinned messages, oldest pin first. */
  pins: string[];
  flags: number;
  echo?: EchoMeta | undefined;
  /** The latest state that came with a signature. */
  signed?: SignedState | undefined;
  /** Since when each member has been in it, as this device has heard, by the relay's clock. */
  joined?: Readonly<Record<string, number>> | undefined;
}

/** The user included. */
export const mostMembers = 64;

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

/** Nothing for a chat that is no group's. */
export function groupIdOf(chat: string): string | undefined {
  return chat.startsWith("g:") ? chat.slice(2) : undefined;
}

export function isMember(group: Group | undefined, account: string | undefined): boolean {
  return account !== undefined && group?.members.includes(account) === true;
}

export function isAdmin(group: Group | undefined, account: string | undefined): boolean {
  return account !== undefined && group?.admins.includes(account) === true;
}

/** Whether the group was made for a call, and `peer` takes part in that. */
export function isCallWith(group: Group | undefined, peer: string): boolean {
  return group !== undefined && (group.flags & callOnly) !== 0 && isMember(group, peer);
}

export function membersExcept({ members }: Group, account: string | undefined): string[] {
  return members.filter((member) => member !== account);
}

/** The last admin leaves the group to the first of its members. */
export function peopleWithout(group: Group, account: string): Pick<Group, "members" | "admins"> {
  const members = membersExcept(group, account);
  const admins = group.admins.filter((admin) => admin !== account);
  return { members, admins: admins.length > 0 ? admins : members.slice(0, 1) };
}

export function groupExitFromJson(value: unknown): GroupExit | undefined {
  const { admins, at, e, hasLeft } = (value ?? {}) as Record<string, unknown>;
  if (typeof e !== "number" || !Array.isArray(admins)) return undefined;
  return { e, admins: admins.map(String), hasLeft: hasLeft === true, at: asInteger(at) };
}

export function formerMemberFromJson(value: unknown): FormerMember | undefined {
  const { isTold, out } = asObject(value) ?? {};
  const state = signedStateFromJson(out);
  return { isTold: isTold === true, ...(state && { out: state }) };
}

export function signedStateFromJson(value: unknown): SignedState | undefined {
  const { e, meta, sig } = asObject(value) ?? {};
  const state = asObject(meta);
  return typeof e === "number" && typeof sig === "string" && state ? { e, meta: state, sig } : undefined;
}

export function echoMetaToJson({ hd, k, v, tp }: EchoMeta) {
  return { hd, k, ...(v !== undefined && { v }), ...(tp.length > 0 && { tp }) };
}

/** The form that members get. */
export function echoMetaToWire({ hd, k, tp }: EchoMeta) {
  return { hd, k, ...(tp.length > 0 && { tp }) };
}

/** Reads the stored form and the one that members get. Gives nothing for anything else. */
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
