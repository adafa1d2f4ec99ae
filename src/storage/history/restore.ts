import { shaHex } from "#crypto/primitives/primitives.ts";
import type { PlacedChat } from "#platform/archives.ts";
import type { Database } from "#platform/database.ts";
import { type Contact, type Conversation, isSaved } from "#records/conversation.ts";
import { beginningId, byUser, greetingId, type Message } from "#records/message.ts";
import { followReactions } from "#records/reactions.ts";
import { mapText } from "./columns.ts";
import { accountIdOfContact, otherChatOf, writeContact } from "./contact-rows.ts";
import { changeMessages, findMessages, writeMessage } from "./messages/message-rows.ts";
import { knownWire } from "./messages/message-search.ts";
import { foldContactRows } from "./schema/fold-chats.ts";

/** Earlier versions kept notes to oneself in a chat of their own. Now they are this notebook. */
const savedNotes = "f:legacy-saved";

/** Fills an empty history with the chats that are in memory. */
export function seedAll(db: Database, conversations: Conversation[]): void {
  for (const { contact, unread, messages } of conversations) {
    const chat = writeContact(db, contact, { unread, sortTs: messages.at(-1)?.ts });
    for (const message of messages) writeMessage(db, chat, message);
  }
}

/** The ids under which a backup's chats and messages are kept here, by those that they had in it. */
export interface RestoredIds {
  chats: Map<string, string>;
  /** By the chat's id in the backup; only those that differ. */
  messages: Map<string, Map<string, string>>;
}

/**
 * Adds what isn't there. What is there stays as it is, so restoring twice changes nothing, and what is too much for
 * one call may come in several.
 */
export function restoreBackup(
  db: Database,
  contacts: Contact[],
  messages: Map<string, Message[]>,
): RestoredIds {
  const places = writeChats(db, contacts);
  const ids: RestoredIds = { chats: new Map(), messages: new Map() };
  for (const [from, { id }] of places) ids.chats.set(from, id);
  for (const [from, list] of messages) {
    const chat = ids.chats.get(from) ?? from;
    const renamed = new Map<string, string>();
    for (const message of list) {
      const { missing } = findMissing(db, chat, message, from);
      if (missing && missing.id !== message.id) renamed.set(message.id, missing.id);
      if (missing) restoreMessages(db, chat, [missing]);
    }
    ids.messages.set(from, renamed);
  }
  return ids;
}

/** Finds each chat of a backup here, or the id that it will get. Changes nothing. */
export function placeChats(db: Database, contacts: Contact[]): Map<string, PlacedChat> {
  const places = new Map<string, PlacedChat>();
  const byAccount = new Map<string, string>();
  for (const contact of contacts) {
    const { accountId = "", id } = contact;
    const known = otherChatOf(db, contact) ?? byAccount.get(accountId);
    const place = known === undefined ? placeOf(db, contact) : { id: known, isNew: false };
    places.set(id, place);
    if (accountId) byAccount.set(accountId, place.id);
  }
  return places;
}

/**
 * Early versions counted chats, so each installation had a "c1000", and here it may be somebody else's. Then the chat gets
 * another id, which is the same each time.
 */
function placeOf(db: Database, contact: Contact): PlacedChat {
  const { accountId, id, nickname } = contact;
  if (isSaved(contact)) return { id: savedNotes, isNew: !personUnder(db, savedNotes) };
  const there = personUnder(db, id);
  if (!there || isSamePerson(there, contact)) return { id, isNew: !there };
  const digits = BigInt(`0x${shaHex(JSON.stringify([id, accountId ?? nickname])).slice(0, 16)}`) % 10n ** 17n;
  const other = `c9${String(digits).padStart(17, "0")}`;
  return { id: other, isNew: !personUnder(db, other) };
}

interface Person {
  accountId: string | null;
  nickname: string;
}

function personUnder(db: Database, id: string): Person | undefined {
  return db.get<Person>("SELECT account_id AS accountId, nickname FROM contacts WHERE id = ?", id);
}

/** Groups and notebooks have ids of their own everywhere. Somebody without an account goes by their name. */
function isSamePerson(there: Person, { accountId, id, nickname }: Contact): boolean {
  if (!/^c\d+$/.test(id)) return true;
  return there.accountId && accountId ? there.accountId === accountId : there.nickname === nickname;
}

/**
 * Finds the chats of these contacts, and begins those that aren't here. To be called in a transaction, since somebody may write meanwhile,
 * and begin one of them.
 */
export function writeChats(db: Database, contacts: Contact[]): Map<string, PlacedChat> {
  const places = placeChats(db, contacts);
  for (const contact of contacts) {
    const { id = contact.id } = places.get(contact.id) ?? {};
    const nickname = isSaved(contact) ? "Saved" : contact.nickname;
    if (!personUnder(db, id)) writeContact(db, { ...contact, id, nickname }, {});
  }
  return places;
}

/**
 * A message as it has to be added, or the id under which it is there. Every installation numbers its messages the same way,
 * so another one may have its id. `from` is the id that its chat had in the backup.
 */
export function findMissing(
  db: Database,
  chat: string,
  message: Message,
  from: string,
): { missing?: Message; there?: string } {
  const { id, mine, senderId, ts, viewOnce, wireId } = message;
  const known =
    wireId &&
    db.get<{ id: string }>(
      `SELECT id FROM messages WHERE +contact_id = ? AND wire_id = ? AND mine = ? AND COALESCE(sender_id = ?, 1)`,
      chat,
      wireId,
      Number(mine),
      senderId ?? null,
    );
  if (known) return { there: known.id };
  // Whoever has deleted one that may be looked at once has mostly seen it.
  const author = mine ? byUser : (senderId ?? accountIdOfContact(db, chat) ?? "");
  if (viewOnce && wireId && knownWire(db, chat, wireId, author) === "deleted") return {};
  const under = (one: string) =>
    db.get<{ ts: number }>("SELECT ts FROM messages WHERE contact_id = ? AND id = ?", chat, one);
  let free = id;
  for (let there = under(free); there; there = under(free)) {
    // Each installation has written its own greeting, and only the times differ.
    if (there.ts === ts || id === greetingId) return { there: free };
    // So with the beginning of a group, where the earliest one is right.
    if (id === beginningId) return there.ts < ts ? { there: free } : { missing: message };
    free = `${from}~${free}`;
  }
  return { missing: free === id ? message : { ...message, id: free } };
}

/** The message under an id that is free in its chat, where it is known to be missing. */
export function underFreeId(db: Database, chat: string, message: Message, from: string): Message {
  let { id } = message;
  while (db.get("SELECT 1 FROM messages WHERE contact_id = ? AND id = ?", chat, id)) id = `${from}~${id}`;
  return id === message.id ? message : { ...message, id };
}

/** Adds messages that are missing. False when their chat has gone meanwhile. */
export function restoreMessages(db: Database, chat: string, missing: Message[]): boolean {
  if (!personUnder(db, chat)) return false;
  for (const message of missing)
    writeMessage(db, chat, message, message.id === beginningId ? "REPLACE" : "IGNORE");
  // A new device has begun the chats before it gets their messages. Those decide where the beginning stands, and the chat in the list.
  const first = missing.reduce((least, { sentAt, ts }) => Math.min(least, ts, sentAt ?? ts), Infinity);
  db.run(
    "UPDATE messages SET ts = MIN(ts, ?), sent_ts = MIN(sent_ts, ?) WHERE contact_id = ? AND id = ?",
    first,
    first,
    chat,
    beginningId,
  );
  const latest = "SELECT MAX(ts) FROM messages WHERE contact_id = contacts.id";
  db.run(`UPDATE contacts SET sort_ts = COALESCE((${latest}), sort_ts) WHERE id = ?`, chat);
  return true;
}

/** For a message that is here under this id: gives whether people have reacted to it since, as its copy says. */
export function restoreReactions(db: Database, chat: string, id: string, copy: Message): boolean {
  const [message] = findMessages(db, "WHERE contact_id = ? AND id = ?", chat, id);
  if (!message || message.deleted || !followReactions(message, copy)) return false;
  const { changedAt, reaction = null, reactionsBy } = message;
  changeMessages(db, chat, id, {
    reaction,
    reactions_by: mapText(reactionsBy),
    changed_at: mapText(changedAt),
  });
  return true;
}

export function migrateLegacySavedToFocus(db: Database): void {
  if (!db.get("SELECT 1 FROM contacts WHERE id = 'saved-self'")) return;
  db.run(
    `INSERT OR IGNORE INTO contacts (id, nickname, handle, online, unread, sort_ts)
      SELECT ?, 'Saved', handle, online, unread, sort_ts FROM contacts WHERE id = 'saved-self'`,
    savedNotes,
  );
  foldContactRows(db, "saved-self", savedNotes);
}
