/*
 * Builds signed group states as a phone would tell them, and hands out copies of a group from
 * which a test can make up such states.
 */
import { toBase64, utf8 } from "#crypto/primitives/encoding.ts";
import { type GroupOp, signedTextOf, writeState } from "#features/groups/state/state-form.ts";
import type { Group } from "#records/group.ts";
import type { Json } from "#records/message.ts";
import { groupChat } from "./groups.ts";
import { idOf } from "./letters.ts";
import type { Phone } from "./phone.ts";

/** The body with which `by` would tell of this group. `more` is signed too. */
export function stateBody(by: Phone, group: Group, op: GroupOp, more: Json = {}): Json {
  // `more` comes last and so replaces fields of the same name. The round trip through JSON drops
  // undefined fields before the text to sign is taken.
  const meta = JSON.parse(JSON.stringify({ ...writeState(group, op, idOf(by), new Map()), ...more }));
  const sig = toBase64(by.app.identity?.sign(utf8(signedTextOf(meta) ?? "")) ?? new Uint8Array());
  return { grp: { id: group.id, e: group.epoch }, grp_meta: meta, sig };
}

export function groupAt(phone: Phone, gid: string): Group {
  // A deep copy, so that changes to it don't reach the phone's own group.
  return structuredClone(groupChat(phone, gid).group);
}
