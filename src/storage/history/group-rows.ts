/*
 * Turns a group into one row of `groups` and a row of `group_members` for each member, and back
 * again. Writing replaces the stored group and its members, so it takes the complete group and not
 * a change to it. Loading builds the groups first, then fills in their members, and lastly their
 * admins. A group's course has a table of its own, which `writeGroup` leaves alone and
 * `deleteGroup` clears along with the rest.
 */
import { readJsonObject } from "#core/json.ts";
import type { Database } from "#platform/database.ts";
import { groupContact } from "#records/conversation.ts";
import {
  echoMetaFromJson,
  echoMetaToJson,
  type Group,
  type GroupPhoto,
  signedStateFromJson,
} from "#records/group.ts";
import type { Json } from "#records/message.ts";
import { flag, listOf, listText } from "./columns.ts";
import { writeContact } from "./contact-rows.ts";

interface GroupRow {
  gid: string;
  name: string | null;
  epoch: number | null;
  created_by: string | null;
  description: string | null;
  avatar_path: string | null;
  ended: number | null;
  pins: string | null;
  flags: number | null;
  echo: string | null;
  photo: string | null;
  signed: string | null;
}

interface MemberRow {
  gid: string;
  account_id: string;
  is_admin: number;
  /** Among the admins, whose order counts when two of them change a group at once. */
  admin_place: number | null;
  joined_ts: number | null;
}

export function writeGroup(db: Database, group: Group): void {
  db.run(
    `INSERT OR REPLACE INTO groups
      (gid, name, epoch, created_by, description, avatar_path, ended, pins, flags, echo, photo, signed)
      VALUES (@gid, @name, @epoch, @created_by, @description, @avatar_path, @ended, @pins, @flags, @echo, @photo, @signed)`,
    {
      gid: group.id,
      name: group.name,
      epoch: group.epoch,
      created_by: group.createdBy,
      description: group.description,
      avatar_path: group.avatarPath ?? null,
      ended: flag(group.ended),
      pins: listText(group.pins),
      flags: group.flags,
      echo: group.echo ? JSON.stringify(echoMetaToJson(group.echo)) : null,
      photo: group.photo ? JSON.stringify(group.photo) : null,
      signed: group.signed ? JSON.stringify(group.signed) : null,
    },
  );
  // Without this, those who have left would keep their rows, since the inserts below touch present
  // members only.
  db.run("DELETE FROM group_members WHERE gid = ?", group.id);
  for (const member of group.members) {
    // The index in `group.admins`: with admins b and a, b gets 0 and a gets 1, whatever their
    // order as members. It is -1 for others, who get NULL. Only members are walked, so an admin
    // must be among them to be stored.
    const place = group.admins.indexOf(member);
    db.run(
      `INSERT OR REPLACE INTO group_members (gid, account_id, is_admin, admin_place, joined_ts)
        VALUES (?, ?, ?, ?, ?)`,
      group.id,
      member,
      flag(place >= 0),
      place >= 0 ? place : null,
      group.joined?.[member] ?? null,
    );
  }
}

/** Writes a group, and names its chat after it, or begins the chat. Without `sortTs`, the chat keeps its place in the list. */
export function writeGroupChat(db: Database, group: Group, sortTs: number | undefined): void {
  writeGroup(db, group);
  writeContact(db, groupContact(group), { sortTs });
}

export function loadGroups(db: Database): Map<string, Group> {
  const groups = new Map<string, Group>();
  for (const row of db.all<GroupRow>("SELECT * FROM groups")) {
    // Columns that are NULL get a default here, such as epoch 0. Both lists start empty and are
    // filled by the loops below.
    groups.set(row.gid, {
      id: row.gid,
      name: row.name ?? "Group",
      members: [],
      admins: [],
      epoch: row.epoch ?? 0,
      createdBy: row.created_by ?? "",
      description: row.description ?? "",
      avatarPath: row.avatar_path ?? undefined,
      ended: row.ended === 1,
      pins: listOf(row.pins),
      flags: row.flags ?? 0,
      echo: row.echo ? echoMetaFromJson(readJsonObject(row.echo)) : undefined,
      photo: photoOf(row.photo),
      signed: signedStateFromJson(readJsonObject(row.signed ?? "")),
    });
  }
  // `writeGroup` inserts members in their order, so sorting by rowid gives that order back.
  const members = db.all<MemberRow>("SELECT * FROM group_members ORDER BY rowid");
  for (const { account_id, gid, joined_ts } of members) {
    const group = groups.get(gid);
    group?.members.push(account_id);
    // `joined` stays undefined until one member has a time. The test is for null, so a time of 0
    // counts.
    if (group && joined_ts !== null) group.joined = { ...group.joined, [account_id]: joined_ts };
  }
  // Filtering makes a new array, so the sort doesn't disturb `members`. A missing place counts as
  // 0, and equal places keep the order of the rows.
  for (const { account_id, gid } of members
    .filter(({ is_admin }) => is_admin === 1)
    .sort((one, other) => (one.admin_place ?? 0) - (other.admin_place ?? 0)))
    groups.get(gid)?.admins.push(account_id);
  return groups;
}

/** What has led to a group since its last settled state, as its owner writes it. */
export function writeCourse(db: Database, group: string, course: Json | undefined): void {
  // An empty course is still an object and is stored; only undefined removes the row.
  if (course)
    db.run("INSERT OR REPLACE INTO group_courses (gid, course) VALUES (?, ?)", group, JSON.stringify(course));
  else db.run("DELETE FROM group_courses WHERE gid = ?", group);
}

export function loadCourses(db: Database): Map<string, Json> {
  const rows = db.all<{ gid: string; course: string }>("SELECT gid, course FROM group_courses");
  return new Map(rows.map(({ course, gid }) => [gid, readJsonObject(course) ?? {}]));
}

/**
 * Gives a photo only when both fields are strings. NULL ends up as an empty object here, and so as
 * no photo.
 */
function photoOf(column: string | null): GroupPhoto | undefined {
  const { blobId, key } = (column && readJsonObject(column)) || {};
  return typeof blobId === "string" && typeof key === "string" ? { blobId, key } : undefined;
}

/**
 * Takes the bare group id: for the chat "g:abc", `deleteContact` passes "abc". The chat's own row
 * in `contacts` isn't touched here.
 */
export function deleteGroup(db: Database, group: string): void {
  db.run("DELETE FROM groups WHERE gid = ?", group);
  db.run("DELETE FROM group_courses WHERE gid = ?", group);
  db.run("DELETE FROM group_members WHERE gid = ?", group);
}
