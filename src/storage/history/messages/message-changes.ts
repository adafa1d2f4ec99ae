import type { Database } from "#platform/database.ts";
import { type LinkPreview, linkPreviewToJson } from "#records/cards/link-preview.ts";
import {
  changeable,
  type Message,
  type MessageStatus,
  messageStatuses,
  noSave,
  putReaction,
  unsaid,
} from "#records/message.ts";
import { flag, listText, mapOf, mapText } from "../columns.ts";
import { ofAccount, setUnread } from "../contact-rows.ts";
import { byWire } from "./authors.ts";
import { changeMessages, writeMessage } from "./message-rows.ts";
import { dropFranks, dropProofs } from "./proofs.ts";
import { undelivered } from "./undelivered.ts";

/** One message of a chat, or several that change alike. */
type Ids = string | string[];

const one = "contact_id = ? AND id = ?";

/** Replaces one of the same id. It moves its chat up the list, never down. */
export function insertMessage(db: Database, conversation: string, message: Message, unread?: number): void {
  writeMessage(db, conversation, message);
  db.run("UPDATE contacts SET sort_ts = MAX(sort_ts, ?) WHERE id = ?", message.ts, conversation);
  if (unread !== undefined) setUnread(db, conversation, unread);
}

export function updateMessageStatus(
  db: Database,
  conversation: string,
  ids: Ids,
  status: MessageStatus,
): void {
  changeMessages(db, conversation, ids, { status: messageStatuses.indexOf(status) });
}

/** See `beginTime` of a message. */
export function beginTime(db: Database, conversation: string, id: string, now: number): void {
  db.run(`${begin} AND ${one}`, now, conversation, id);
}

/** A setting of a chat's timer, as it holds for what was written by somebody who hadn't heard of it. */
export interface TimerInForce {
  /** Milliseconds; 0 for "off". */
  readonly lasts: number;
  readonly setAt: number;
  /** What was written between these goes by it. */
  readonly since: number;
  readonly until: number;
}

/**
 * Has messages go by a setting of their chat's timer, and gives their ids. Those that haven't left yet last so long from then on. One that
 * is `unsaid` got its timer from this device alone, so "off" gives it back however late that comes.
 */
export function followTimer(
  db: Database,
  conversation: string,
  { lasts, setAt, since, until }: TimerInForce,
  now: number,
): string[] {
  return db
    .all<{ id: string }>(
      `UPDATE messages SET
        expires_at = CASE WHEN lasts = 0 THEN 0 WHEN mine AND status = 0 THEN -lasts ELSE now + lasts END,
        timer_set_at = IIF(timer_set_at = unsaid, unsaid, at)
      FROM (SELECT ? AS lasts, ? AS at, ? AS since, ? AS until, ? AS now, ? AS unsaid)
      WHERE contact_id = ? AND sent_ts > at AND sent_ts <= until AND timer_set_at < at
        AND (sent_ts > since OR (lasts = 0 AND timer_set_at = unsaid)) AND (lasts > 0 OR expires_at <> 0) RETURNING id`,
      lasts,
      setAt,
      since,
      until,
      now,
      unsaid,
      conversation,
    )
    .map(({ id }) => id);
}

/** Own ones that haven't left go by no setting that was made until now. */
export function keepTimersOfWaiting(db: Database, conversations: readonly string[], now: number): void {
  db.run(
    `UPDATE messages SET timer_set_at = ? WHERE ${undelivered} AND status = 0 AND timer_set_at IS NOT NULL
      AND +contact_id IN (SELECT value FROM json_each(?))`,
    now,
    JSON.stringify(conversations),
  );
}

const begin = "UPDATE messages SET expires_at = ? - expires_at WHERE expires_at < 0";

/**
 * Raises the status of own messages, loaded or not, and notes the time. With `from`, only in chats with that account:
 * others may guess a wire id.
 */
export function upgradeStatusByWire(
  db: Database,
  wires: string | string[],
  status: MessageStatus,
  now: number,
  from?: string,
): void {
  const index = messageStatuses.indexOf(status);
  const times: string[] = [];
  if (status === "delivered" || status === "read") times.push("delivered_ts");
  if (status === "read") times.push("read_ts");
  const chats = `SELECT id FROM contacts WHERE ${ofAccount}
    UNION ALL SELECT 'g:' || gid FROM group_members WHERE account_id = ?`;
  const which = `wire_id IN (SELECT value FROM json_each(?)) AND mine = 1
    ${from === undefined ? "" : `AND +contact_id IN (${chats})`}`;
  const values = [JSON.stringify([wires].flat()), ...(from === undefined ? [] : [from, from])];
  // On its own, or each new status would have the entries of notebooks follow a change that there isn't.
  db.run(`${begin} AND ${which}`, now, ...values);
  db.run(
    `UPDATE messages SET status = ?${times.map((time) => `, ${time} = COALESCE(${time}, ?)`).join("")}
    WHERE ${which} AND status < ?`,
    index,
    ...times.map(() => now),
    ...values,
    index,
  );
}

export interface ReceiptTimes {
  delivered?: number | undefined;
  read?: number | undefined;
  seen?: number | undefined;
}

/** A message that is dated anew. */
export interface Dated {
  chat: string;
  id: string;
  sentAt: number;
}

/**
 * What is dated later than now counts as sent when it came here, but stays below what stood above it by the same wrong clock. `lead` is
 * that of the clock here over the one by which all date. Mostly there is no such text, and no chat is read.
 */
export function dateNoLater(db: Database, now: number, lead: number): Dated[] {
  const latest = now - Math.min(lead, 0);
  return db.all<Dated>(
    `UPDATE messages SET sent_ts = at FROM (
      SELECT "row", MAX(at - place) OVER (PARTITION BY chat ORDER BY place) + place AS at FROM (
        SELECT rowid AS "row", contact_id AS chat, IIF(sent_ts > ?, MIN(ts, ?) - ?, sent_ts) AS at,
          ROW_NUMBER() OVER (ORDER BY contact_id, sent_ts, id) AS place
        FROM messages WHERE sent_ts > ts - ? AND contact_id IN (
          SELECT id FROM contacts WHERE EXISTS (SELECT 1 FROM messages WHERE contact_id = contacts.id AND sent_ts > ?)
        )
      )
    ) WHERE messages.rowid = "row" AND sent_ts > ? RETURNING contact_id AS chat, id, sent_ts AS "sentAt"`,
    latest,
    now,
    lead,
    lead,
    latest,
    latest,
  );
}

/** Sets those that are given. */
export function setReceiptTimes(db: Database, conversation: string, ids: Ids, times: ReceiptTimes): void {
  changeMessages(db, conversation, ids, {
    delivered_ts: times.delivered,
    read_ts: times.read,
    seen_ts: times.seen,
  });
}

export function setReadBy(db: Database, conversation: string, id: string, members: Set<string>): void {
  changeMessages(db, conversation, id, { read_by: listText(members) });
}

/**
 * For own messages in the member's groups, before their status rises. Where some members had them already and it isn't known which, a list of
 * those who tell it again would have all others pass for lacking them.
 */
export function addDeliveredBy(db: Database, wires: readonly string[], member: string): void {
  db.run(
    `UPDATE messages SET delivered_by = json_insert(COALESCE(delivered_by, '[]'), '$[#]', ?)
    WHERE wire_id IN (SELECT value FROM json_each(?)) AND mine = 1 AND (status < 2 OR delivered_by IS NOT NULL)
      AND +contact_id IN (SELECT 'g:' || gid FROM group_members WHERE account_id = ?)
      AND NOT EXISTS (SELECT 1 FROM json_each(delivered_by) WHERE value = ?)`,
    member,
    JSON.stringify(wires),
    member,
    member,
  );
}

/** When something of a message was changed last, by its name in `changeable`. */
export interface NamedChange {
  name: string;
  at: number;
}

/** Leaves the times of its other changes as they are. */
function noteTime(db: Database, conversation: string, id: string, { at, name }: NamedChange): void {
  db.run(
    `UPDATE messages SET changed_at = json_patch(COALESCE(changed_at, '{}'), ?) WHERE ${one}`,
    JSON.stringify({ [name]: at }),
    conversation,
    id,
  );
}

/** Leaves those of the other members as they are. */
export function setReactionBy(
  db: Database,
  conversation: string,
  id: string,
  member: string,
  reaction?: string,
  at = 0,
): void {
  const row = db.get<{ all: string | null }>(
    `SELECT reactions_by AS "all" FROM messages WHERE ${one}`,
    conversation,
    id,
  );
  const reactions = mapOf(row?.all ?? undefined);
  putReaction(reactions, member, reaction);
  changeMessages(db, conversation, id, { reactions_by: mapText(reactions) });
  noteTime(db, conversation, id, { name: changeable.reactionBy(member), at });
}

export function setReaction(db: Database, conversation: string, id: string, reaction?: string, at = 0): void {
  changeMessages(db, conversation, id, { reaction: reaction ?? null });
  noteTime(db, conversation, id, { name: changeable.reaction, at });
}

export function markReadReceiptSent(db: Database, conversation: string, ids: Ids): void {
  changeMessages(db, conversation, ids, { read_receipt_sent: 1 });
}

/** The author changed it. */
export function updateMessageText(
  db: Database,
  conversation: string,
  id: string,
  text: string,
  { at = 0, keepsCard = true } = {},
): void {
  dropFranks(db, one, conversation, id);
  changeMessages(db, conversation, id, { body: text, edited: 1, preview: keepsCard ? undefined : null });
  noteTime(db, conversation, id, { name: changeable.text, at });
}

/** What the application itself keeps in a text changed, such as a live location, or the votes of a poll. */
export function updateMessageBody(
  db: Database,
  conversation: string,
  id: string,
  body: string,
  change?: NamedChange,
): void {
  dropFranks(db, one, conversation, id);
  changeMessages(db, conversation, id, { body });
  if (change) noteTime(db, conversation, id, change);
}

/** The author took it back; its place stays. */
export function markDeleted(db: Database, conversation: string, id: string): void {
  dropProofs(db, one, conversation, id);
  changeMessages(db, conversation, id, { deleted: 1, body: "", reaction: null });
}

/** A view-once message has been seen. */
export function burnMessage(db: Database, conversation: string, id: string): void {
  dropFranks(db, one, conversation, id);
  changeMessages(db, conversation, id, { viewed: 1, body: "", media_path: null, media_key: null });
}

export function setPreview(db: Database, conversation: string, id: string, preview: LinkPreview): void {
  changeMessages(db, conversation, id, { preview: JSON.stringify(linkPreviewToJson(preview)) });
}

export interface MediaPlace {
  path?: string | undefined;
  blobId?: string | undefined;
  mediaKey?: string | undefined;
}

/** Sets those that are given. */
export function updateMediaPath(db: Database, conversation: string, id: string, place: MediaPlace): void {
  const { path, blobId, mediaKey } = place;
  changeMessages(db, conversation, id, { media_path: path, blob_id: blobId, media_key: mediaKey });
}

export function updateMediaName(db: Database, conversation: string, id: string, name: string): void {
  changeMessages(db, conversation, id, { media_name: name });
}

export function setMediaGone(db: Database, conversation: string, id: string, gone: boolean): void {
  changeMessages(db, conversation, id, { media_gone: flag(gone) });
}

/** Adds to what its author doesn't want done with a message. */
export function addMessagePerms(
  db: Database,
  conversation: string,
  wire: string,
  author: string,
  perms: number,
): void {
  const [which, ...values] = byWire(conversation, wire, author);
  db.run(`UPDATE messages SET perms = perms | ? WHERE ${which}`, perms, ...values);
}

/** Gives how many messages were marked. */
export function migrateNoSaveWires(db: Database, wires: string[]): number {
  return db.run(
    "UPDATE messages SET perms = perms | ? WHERE wire_id IN (SELECT value FROM json_each(?)) AND perms & ? = 0",
    noSave,
    JSON.stringify(wires),
    noSave,
  ).changes;
}
