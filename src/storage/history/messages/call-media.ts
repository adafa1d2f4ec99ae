import type { Database } from "#platform/database.ts";
import { attachable, type Message, mediaKinds } from "#records/message.ts";
import { findInChats, findMessages } from "./message-rows.ts";
import type { Found } from "./message-search.ts";

const attachableKinds = [...attachable].map((kind) => mediaKinds.indexOf(kind));

/** The photos, videos, voice notes and files that were sent in a chat between these times. */
export function mediaSentBetween(db: Database, conversation: string, from: number, to: number): Message[] {
  return findMessages(
    db,
    `WHERE contact_id = ? AND sent_ts BETWEEN ? AND ? AND media_kind IN (${attachableKinds})
     AND deleted = 0 AND system = 0`,
    conversation,
    from,
    to,
  );
}

/** The cards of calls among the newest messages of a chat, the newest first. */
export function callCardsAmong(db: Database, conversation: string, newest: number): Message[] {
  return findMessages(
    db,
    `WHERE contact_id = ? AND media_kind = ${mediaKinds.indexOf("callLog")} AND deleted = 0
     AND sent_ts >= (SELECT min(sent_ts) FROM (SELECT sent_ts FROM messages WHERE contact_id = ?
                                               ORDER BY sent_ts DESC LIMIT ?))
     ORDER BY sent_ts DESC`,
    conversation,
    conversation,
    newest,
  );
}

/** The cards of planned calls in one chat, or in all of them, the oldest first. */
export function loadScheduleCards(db: Database, conversation?: string): Found[] {
  const kind = mediaKinds.indexOf("callSchedule");
  const inChat = conversation === undefined ? "" : "contact_id = ? AND";
  return findInChats(
    db,
    `WHERE ${inChat} media_kind > 0 AND media_kind = ${kind} AND deleted = 0 AND system = 0 ORDER BY ts, id`,
    ...(conversation === undefined ? [] : [conversation]),
  );
}
