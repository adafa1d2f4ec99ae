import * as v from "valibot";
import { asObject } from "#core/json.ts";
import { orNone } from "#core/or-none.ts";
import { canonicalJson } from "#crypto/primitives/canonical-json.ts";
import { cutTo, flag, listOf, maybe, upTo, wireId } from "#features/messaging/kinds/wire-fields.ts";
import { type EchoMeta, echoMetaFromJson, echoMetaToWire, type Group } from "#records/group.ts";
import type { Json } from "#records/message.ts";
import { isAccountName } from "#records/wire-names.ts";
import { isReservedName } from "#records/zidure/reserved-names.ts";

/** What has led to a state. */
export type GroupOp =
  | ("create" | "rename" | "desc" | "avatar" | "dissolve" | "pin" | "unpin" | "media" | "polls")
  | ("add" | "remove" | "leave" | "promote" | "demote" | "claim" | "echo_topics" | "echo_key");

/** Cut the same way where they are written and where they are read, so that all members have the same. */
export const groupName = v.pipe(v.string(), v.trim(), cutTo(256), v.trim());
export const groupDescription = v.pipe(v.string(), v.trim(), cutTo(4096), v.trim());

/** Groups that only hold a call have no limit of their own. */
const mostListed = 1024;
const longestState = 200_000;
const longestEcho = 8192;
/** A full group's state has a fifth of these characters, and three levels. */
const keptState = { longest: 50_000, deepest: 8 };

const accounts = v.pipe(
  v.nullish(listOf(v.custom<string>(isAccountName), mostListed), []),
  v.transform((list) => [...new Set(list)]),
);

function readEcho(value: unknown): EchoMeta | undefined {
  const echo = echoMetaFromJson(value);
  return echo && JSON.stringify(echo).length <= longestEcho ? echo : undefined;
}

const stateForm = v.object({
  op: v.fallback(upTo(32), ""),
  by: v.custom<string>(isAccountName),
  members: accounts,
  admins: accounts,
  name: v.fallback(groupName, ""),
  desc: maybe(groupDescription),
  ended: flag,
  pins: maybe(listOf(wireId, 64)),
  flags: maybe(v.pipe(v.number(), v.safeInteger(), v.minValue(0))),
  av: maybe(v.object({ blobId: upTo(512), key: upTo(512) })),
  echo: v.optional(v.pipe(v.unknown(), v.transform(readEcho))),
  hs: v.optional(v.pipe(v.unknown(), v.transform(asObject))),
  gid: v.optional(v.unknown()),
  e: v.optional(v.unknown()),
});

/** A group's whole state after one change, as a member tells it. */
export type State = v.InferOutput<typeof stateForm> & {
  /** The map as it came. */
  readonly meta: Json;
  /** What its signature covers. */
  readonly signedText: string;
};

export function readState(value: unknown): State | undefined {
  const meta = asObject(value);
  const signedText = meta && signedTextOf(meta);
  if (!meta || signedText === undefined || signedText.length > longestState) return undefined;
  const { success, output } = v.safeParse(stateForm, meta);
  if (!success) return undefined;
  return { ...output, name: isReservedName(output.name) ? "" : output.name, meta, signedText };
}

/**
 * Whether a state may be kept. It is kept as it came, also with fields that mean nothing here, so that it can be passed on. It is read with the
 * list of chats, and one that is too deep for the bridge would fail the whole list.
 */
function mayBeKept({ meta, signedText }: State): boolean {
  return signedText.length <= keptState.longest && isWithin(meta, keptState.deepest);
}

/** The state with nothing but what was read, where it can't be kept as it came. It can't be passed on then. */
export function inKeptForm(state: State): State {
  if (mayBeKept(state)) return state;
  const { hs: _handles, meta: _meta, signedText: _text, ...read } = state;
  return readState(JSON.parse(JSON.stringify(read))) ?? state;
}

function isWithin(value: unknown, levels: number): boolean {
  if (typeof value !== "object" || value === null) return true;
  return levels > 0 && Object.values(value).every((part) => isWithin(part, levels - 1));
}

/** Writes a group's state. It names its group and epoch itself, so that its signature is worth nothing under others. */
export function writeState(
  group: Group,
  op: GroupOp,
  by: string,
  handles: ReadonlyMap<string, string>,
): Json {
  const { admins, description, echo, ended, epoch, flags, id, members, name, photo, pins } = group;
  return {
    gid: id,
    e: epoch,
    name,
    members,
    admins,
    op,
    by,
    desc: description,
    ...(handles.size > 0 && { hs: Object.fromEntries(handles) }),
    ...(ended && { ended }),
    ...(pins.length > 0 && { pins }),
    ...(photo && { av: { blobId: photo.blobId, key: photo.key, contentType: "image/jpeg" } }),
    ...(flags !== 0 && { flags }),
    ...(echo && { echo: echoMetaToWire(echo) }),
  };
}

/** Nothing for a map that is nested too deep to be written. */
export function signedTextOf(meta: Json): string | undefined {
  return orNone(() => canonicalJson(meta as Parameters<typeof canonicalJson>[0]));
}
