/*
 * Turns messages into rows of the `messages` table and back, and holds the queries that the rest
 * of the history reads and changes them with. `columnsOf` is the one list of columns: the SQL for
 * reading and inserting, the types and the positions in a row are derived from it once, when the
 * module loads. Rows come back as plain arrays, so reading relies on that order. Readers add their
 * own conditions after a shared SELECT, and `findPage` also bounds how much one answer may hold.
 */
import { readJsonObject } from "#core/json.ts";
import type { Database, SqlValue } from "#platform/database.ts";
import { linkPreviewFromJson, linkPreviewToJson } from "#records/cards/link-preview.ts";
import {
  type Message,
  mediaKindOfIndex,
  mediaKinds,
  messageStatuses,
  newMessage,
  statusOfIndex,
} from "#records/message.ts";
import { flag, listOf, listText, mapOf, mapText, timesOf } from "../columns.ts";
import { shown } from "./references.ts";

/** What a message fills the columns of its row with. */
function columnsOf(conversation: string, message: Message) {
  // The keys are the column names, and their order is that of every row read or inserted here.
  // What is absent is written as null, not undefined, so that the keys are the same for any
  // message. `sent_ts` is always filled, with `ts` if need be. A new column needs its counterpart
  // in `messageOf`, or it is stored and never read.
  return {
    id: message.id,
    contact_id: conversation,
    body: message.text,
    mine: flag(message.mine),
    ts: message.ts,
    view_once: flag(message.viewOnce),
    viewed: flag(message.viewed),
    status: messageStatuses.indexOf(message.status),
    wire_id: message.wireId ?? null,
    sender_id: message.senderId ?? null,
    read_receipt_sent: flag(message.readReceiptSent),
    reply_text: message.replyToText ?? null,
    reply_wire: message.replyToWire ?? null,
    forwarded: message.forwardHops,
    deleted: flag(message.deleted),
    edited: flag(message.edited),
    reaction: message.reaction ?? null,
    media_kind: mediaKinds.indexOf(message.mediaKind),
    blob_id: message.blobId ?? null,
    content_type: message.contentType ?? null,
    media_name: message.mediaName ?? null,
    media_size: message.mediaSize ?? null,
    media_path: message.mediaPath ?? null,
    media_key: message.mediaKey ?? null,
    media_gone: flag(message.mediaGone),
    expires_at: message.expiresAt,
    system: flag(message.system),
    read_by: listText(message.readBy),
    delivered_by: listText(message.deliveredBy),
    reactions_by: mapText(message.reactionsBy),
    perms: message.perms,
    labels: listText(message.labels),
    preview: message.linkPreview ? JSON.stringify(linkPreviewToJson(message.linkPreview)) : null,
    echo_pn: message.echoTag ?? null,
    parent_wire: message.parentWire ?? null,
    filed_from_label: message.filedFromLabel ?? null,
    filed_from_account: message.filedFromAccount ?? null,
    filed_from_chat: message.filedFromChat ?? null,
    ref_wire: message.refWire ?? null,
    sent_ts: message.sentAt ?? message.ts,
    album_id: message.albumId ?? null,
    album_idx: message.albumIdx ?? null,
    album_n: message.albumN ?? null,
    album_gone: message.albumGone ?? null,
    delivered_ts: message.deliveredAt ?? null,
    read_ts: message.readAt ?? null,
    seen_ts: message.seenAt ?? null,
    changed_at: mapText(message.changedAt),
    timer_set_at: message.timerSetAt ?? null,
  };
}

type Columns = ReturnType<typeof columnsOf>;
type Column = keyof Columns;

/**
 * The empty message only serves to get at the keys; none of its values is used.
 */
const columns = Object.keys(columnsOf("", newMessage("", false, "", 0))) as Column[];
/**
 * `body` and `preview` are read through the SQL of `shown`, while writing goes to the columns
 * themselves. Each entry has to yield exactly one value, or all positions after it would shift.
 */
const read = columns.map((column) => (column === "body" || column === "preview" ? shown(column) : column));
/**
 * An array in a template is joined by commas, which is just what the lists of SQL need, here and
 * in `aMessage`.
 */
const everything = `SELECT ${read} FROM messages`;
const aMessage = `messages (${columns}) VALUES (${columns.map(() => "?")})`;
/**
 * Where each column stands in a row: `id` at 0, `contact_id` at 1, `body` at 2.
 */
const place = Object.fromEntries(columns.map((column, index) => [column, index])) as Record<Column, number>;

/** Whatever isn't what it should be counts as absent, so that one odd row doesn't hide a whole chat. */
function messageOf(row: SqlValue[]): Message {
  // SQLite lets a column hold a value of another type than declared, so the type is looked at on
  // each reading. Null becomes undefined here too.
  const text = (column: Column) => {
    const value = row[place[column]];
    return typeof value === "string" ? value : undefined;
  };
  const number = (column: Column) => {
    const value = row[place[column]];
    return typeof value === "number" ? value : undefined;
  };
  // Anything but the number 1 is false, be it null, 2 or a text.
  const is = (column: Column) => row[place[column]] === 1;
  const ts = number("ts") ?? 0;
  const preview = text("preview");
  // Each field has its own fallback, so an odd value costs that field and not the message. `rev`
  // has no column and begins at 0 whenever a message is read.
  return {
    id: text("id") ?? "",
    text: text("body") ?? "",
    mine: is("mine"),
    ts,
    viewOnce: is("view_once"),
    viewed: is("viewed"),
    status: statusOfIndex(number("status") ?? 3),
    wireId: text("wire_id"),
    senderId: text("sender_id"),
    readReceiptSent: is("read_receipt_sent"),
    replyToText: text("reply_text"),
    replyToWire: text("reply_wire"),
    forwardHops: number("forwarded") ?? 0,
    deleted: is("deleted"),
    edited: is("edited"),
    changedAt: timesOf(text("changed_at")),
    reaction: text("reaction"),
    mediaKind: mediaKindOfIndex(number("media_kind") ?? 0),
    blobId: text("blob_id"),
    contentType: text("content_type"),
    mediaName: text("media_name"),
    mediaSize: number("media_size"),
    mediaPath: text("media_path"),
    mediaKey: text("media_key"),
    mediaGone: is("media_gone"),
    expiresAt: number("expires_at") ?? 0,
    timerSetAt: number("timer_set_at"),
    system: is("system"),
    readBy: new Set(listOf(text("read_by"))),
    deliveredBy: new Set(listOf(text("delivered_by"))),
    reactionsBy: mapOf(text("reactions_by")),
    perms: number("perms") ?? 0,
    labels: listOf(text("labels")),
    linkPreview: preview ? linkPreviewFromJson(readJsonObject(preview)) : undefined,
    echoTag: text("echo_pn"),
    parentWire: text("parent_wire"),
    filedFromLabel: text("filed_from_label"),
    filedFromAccount: text("filed_from_account"),
    filedFromChat: text("filed_from_chat"),
    refWire: text("ref_wire"),
    sentAt: number("sent_ts") ?? ts,
    albumId: text("album_id"),
    albumIdx: number("album_idx"),
    albumN: number("album_n"),
    albumGone: number("album_gone"),
    deliveredAt: number("delivered_ts"),
    readAt: number("read_ts"),
    seenAt: number("seen_ts"),
    rev: 0,
  };
}

/** `rest` is the SQL after "FROM messages". It must never hold text from outside. */
export function findMessages(db: Database, rest: string, ...values: SqlValue[]): Message[] {
  // Reads every match at once; where the number or length of messages isn't bounded by `rest`,
  // `findPage` is the one with a limit. The values are bound to the question marks in `rest`, in
  // their order.
  return db.lists(`${everything} ${rest}`, ...values).map(messageOf);
}

/** Messages with the ids of their chats. `rest` is the SQL after "FROM messages", and must never hold text from outside. */
export function findInChats(db: Database, rest: string, ...values: SqlValue[]): [string, Message][] {
  // A message doesn't know its chat, so the id is taken from the row beside it.
  return db
    .lists(`${everything} ${rest}`, ...values)
    .map((row) => [String(row[place.contact_id]), messageOf(row)]);
}

export interface Page {
  /** Each with the id of its chat. */
  found: [string, Message][];
  /** No further message would have been found. */
  complete: boolean;
  /** In characters, with the one that was too much. */
  weight: number;
}

/** In characters. Others choose how long their messages are, and an answer has to fit through the bridge. */
const heaviestPage = 2_000_000;

/** Finds up to `most` messages, and up to a weight. The first is given whatever it weighs. `rest` must never hold text from outside. */
export function findPage(
  db: Database,
  { most, heaviest = heaviestPage }: { most: number; heaviest?: number },
  rest: string,
  ...values: SqlValue[]
): Page {
  // Stays like this if nothing matches: an empty page is complete.
  const page: Page = { found: [], complete: true, weight: 0 };
  // One row more than wanted is asked for, to learn whether there is more. With `most` at 80, the
  // 81st row finds 80 already taken, is left out and makes the page incomplete; if only 80 exist,
  // it stays complete.
  db.walk(`${everything} ${rest} LIMIT ${most + 1}`, values, (row) => {
    // Counts the texts of all columns, ids included, and does so before deciding, so the row that
    // is refused weighs in as well.
    for (const value of row) if (typeof value === "string") page.weight += value.length;
    const { length } = page.found;
    // With `heaviest` at 10 and rows of 6 and 5, the first is taken and the second, which makes
    // 11, is refused. A first row of 50 is taken nevertheless, and the next one refused. As the
    // weight never falls, nothing can follow a refused row.
    page.complete = length === 0 || (length < most && page.weight <= heaviest);
    if (page.complete) page.found.push([String(row[place.contact_id]), messageOf(row)]);
    return page.complete;
  });
  return page;
}

export function messagesOf({ found }: Page): Message[] {
  return found.map(([, message]) => message);
}

/**
 * "REPLACE" puts the new row in place of one it conflicts with, so nothing of the old one
 * survives; "IGNORE" keeps the old one and drops the new.
 */
export function writeMessage(
  db: Database,
  conversation: string,
  message: Message,
  onConflict: "REPLACE" | "IGNORE" = "REPLACE",
): void {
  const row = columnsOf(conversation, message);
  // Goes by `columns` again, so that the values meet the question marks of `aMessage` in the same
  // order.
  db.run(`INSERT OR ${onConflict} INTO ${aMessage}`, ...columns.map((column) => row[column]));
}

/** Changes what is given of one message of a chat, or of several. */
export function changeMessages(
  db: Database,
  conversation: string,
  ids: string | string[],
  changes: { [K in Column]?: Columns[K] | undefined },
): void {
  // Undefined means "leave it", null means "clear it". Names are taken from `columns` and not from
  // `changes`, so no other name can get into the SQL.
  const names = columns.filter((name) => changes[name] !== undefined);
  // An UPDATE with nothing to set would be a syntax error. Callers may thus pass only undefined
  // values.
  if (names.length === 0) return;
  // The ids travel as one JSON parameter, so their number doesn't run into SQLite's limit on bound
  // values. A single "one" becomes ["one"], and an empty list changes nothing.
  db.run(
    `UPDATE messages SET ${names.map((name) => `${name} = ?`)}
    WHERE contact_id = ? AND id IN (SELECT value FROM json_each(?))`,
    ...names.map((name) => changes[name] ?? null),
    conversation,
    JSON.stringify([ids].flat()),
  );
}
