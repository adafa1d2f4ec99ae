/*
 * Turns a group into plain JSON for a backup, and rebuilds one from JSON that nobody has checked.
 * The groups section writes each group through the first function, and hands what the second
 * returns to `groups.known.restore`, skipping the entries that give nothing.
 */
import { asInteger, asMap, asObject, asText, asTexts } from "#core/json.ts";
import type { Json } from "#platform/platform.ts";
import { echoMetaFromJson, echoMetaToJson, type Group, newGroup } from "#records/group.ts";
import { isAccountName } from "#records/wire-names.ts";

/** Writes a group for a backup. Without it, a restored group would be a chat of nobody: its members tell newcomers only. */
export function groupToBackup({ avatarPath: _, echo, ...group }: Group): Json {
  // The round trip through text drops fields that are undefined, so a group without `echo` gets no
  // such key.
  return JSON.parse(JSON.stringify({ ...group, echo: echo && echoMetaToJson(echo) }));
}

/** Nothing for whatever can't be a group. */
export function groupFromBackup(value: unknown): Group | undefined {
  const record = asObject(value);
  const id = asText(record?.id);
  const createdBy = asText(record?.createdBy);
  const epoch = asInteger(record?.epoch);
  // A bad account name costs only that entry, not the whole group.
  const [members, admins] = [record?.members, record?.admins].map((list) =>
    asTexts(list).filter(isAccountName),
  );
  // An epoch of 0 is valid, hence the comparison with undefined; an empty id is refused.
  if (!record || !id || createdBy === undefined || epoch === undefined || !members || !admins)
    return undefined;
  const { description, echo, ended, flags, joined, name, photo, pins, signed } = record;
  const { blobId, key } = asObject(photo) ?? {};
  const { e, meta, sig } = asObject(signed) ?? {};
  const state = asObject(meta);
  // Optional fields fall back one by one: a photo with `blobId` but no `key` becomes undefined,
  // and the group is still restored.
  return newGroup(id, asText(name) ?? "Group", members, admins, epoch, createdBy, {
    description: asText(description) ?? "",
    photo: typeof blobId === "string" && typeof key === "string" ? { blobId, key } : undefined,
    ended: ended === true,
    pins: asTexts(pins),
    flags: asInteger(flags) ?? 0,
    echo: echoMetaFromJson(echo),
    signed: typeof e === "number" && state && typeof sig === "string" ? { e, meta: state, sig } : undefined,
    joined: Object.fromEntries(asMap(joined, asInteger)),
  });
}
