import type { Database } from "#platform/database.ts";
import type { Contact } from "#records/conversation.ts";
import { flag } from "./columns.ts";

/** What isn't given stays as it is, or is 0 in a new row. */
export interface Standing {
  unread?: number | undefined;
  /** The latest activity, by which the chats are ordered. */
  sortTs?: number | undefined;
}

/** Gives the id under which the chat is kept: one with the same account keeps its own id and name. */
export function writeContact(db: Database, contact: Contact, { unread, sortTs }: Standing): string {
  const online = flag(contact.online);
  const there = otherChatOf(db, contact);
  if (there !== undefined) {
    db.run(
      "UPDATE contacts SET handle = ?, online = ?, sort_ts = COALESCE(?, sort_ts) WHERE id = ?",
      contact.handle,
      online,
      sortTs ?? null,
      there,
    );
    return there;
  }
  db.run(
    `INSERT INTO contacts (id, nickname, handle, online, account_id, unread, sort_ts)
    VALUES (@id, @nickname, @handle, @online, @account_id, COALESCE(@unread, 0), COALESCE(@sort_ts, 0))
    ON CONFLICT (id) DO UPDATE SET nickname = excluded.nickname, handle = excluded.handle, online = excluded.online,
      account_id = excluded.account_id, unread = COALESCE(@unread, unread), sort_ts = COALESCE(@sort_ts, sort_ts)`,
    {
      id: contact.id,
      nickname: contact.nickname,
      handle: contact.handle,
      online,
      account_id: contact.accountId ?? null,
      unread: unread ?? null,
      sort_ts: sortTs ?? null,
    },
  );
  return contact.id;
}

/** The second condition is redundant, but lets SQLite use the partial index on accounts. */
export const ofAccount = "account_id = ? AND account_id <> ''";

/** Another chat with the same account. */
export function otherChatOf(db: Database, { id, accountId }: Contact): string | undefined {
  if (!accountId) return undefined;
  return db.get<{ id: string }>(`SELECT id FROM contacts WHERE ${ofAccount} AND id <> ?`, accountId, id)?.id;
}

export function renameContact(db: Database, conversation: string, nickname: string): void {
  db.run("UPDATE contacts SET nickname = ? WHERE id = ?", nickname, conversation);
}

export function setUnread(db: Database, conversation: string, count: number): void {
  db.run("UPDATE contacts SET unread = ? WHERE id = ?", count, conversation);
}

export function accountIdOfContact(db: Database, conversation: string): string | undefined {
  const row = db.get<{ id: string | null }>(
    "SELECT account_id AS id FROM contacts WHERE id = ?",
    conversation,
  );
  return row?.id || undefined;
}

export function isEmpty(db: Database): boolean {
  return db.get("SELECT 1 FROM contacts") === undefined;
}
