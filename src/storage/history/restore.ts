import type { Database } from "#platform/database.ts";
import type { Contact, Conversation } from "#records/conversation.ts";
import type { Message } from "#records/message.ts";
import { otherChatOf, writeContact } from "./contact-rows.ts";
import { writeMessage } from "./messages/message-rows.ts";
import { foldContactRows } from "./schema/fold-chats.ts";

/** Fills an empty history with the chats that are in memory. */
export function seedAll(db: Database, conversations: Conversation[]): void {
  for (const { contact, unread, messages } of conversations) {
    const chat = writeContact(db, contact, { unread, sortTs: messages.at(-1)?.ts });
    for (const message of messages) writeMessage(db, chat, message);
  }
}

/**
 * Adds what isn't there. What is there stays as it is, so restoring twice changes nothing, and what is too much for
 * one call may come in several.
 */
export function restoreBackup(db: Database, contacts: Contact[], messages: Map<string, Message[]>): void {
  const kept = new Map<string, string>();
  for (const contact of contacts) {
    const chat = otherChatOf(db, contact) ?? contact.id;
    kept.set(contact.id, chat);
    if (!db.get("SELECT 1 FROM contacts WHERE id = ?", chat)) writeContact(db, contact, {});
    const latest = (messages.get(contact.id) ?? []).reduce((last, { ts }) => Math.max(last, ts), 0);
    db.run("UPDATE contacts SET sort_ts = MAX(sort_ts, ?) WHERE id = ?", latest, chat);
  }
  for (const [from, list] of messages) {
    for (const message of list) restoreMessage(db, kept.get(from) ?? from, message, from);
  }
}

/** Every installation numbers its messages the same way, so another message may already have this id. */
function restoreMessage(db: Database, chat: string, message: Message, from: string): void {
  const { id, ts, wireId } = message;
  if (wireId && db.get("SELECT 1 FROM messages WHERE +contact_id = ? AND wire_id = ?", chat, wireId)) return;
  const taken = db.get("SELECT 1 FROM messages WHERE contact_id = ? AND id = ? AND ts <> ?", chat, id, ts);
  writeMessage(db, chat, taken ? { ...message, id: `${from}~${id}` } : message, "IGNORE");
}

/** Notes to oneself are a notebook now. */
export function migrateLegacySavedToFocus(db: Database): void {
  if (!db.get("SELECT 1 FROM contacts WHERE id = 'saved-self'")) return;
  const notebook = "f:legacy-saved";
  db.run(
    `INSERT OR IGNORE INTO contacts (id, nickname, handle, online, unread, sort_ts)
      SELECT ?, 'Saved', handle, online, unread, sort_ts FROM contacts WHERE id = 'saved-self'`,
    notebook,
  );
  foldContactRows(db, "saved-self", notebook);
}
