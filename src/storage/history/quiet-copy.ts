import type { Database, Databases, SqlValue } from "#platform/database.ts";
import type { Message } from "#records/message.ts";
import { accountIdOfContact, ofAccount, setUnread } from "./contact-rows.ts";
import { deleteGroup } from "./group-rows.ts";
import { insertMessage } from "./messages/message-changes.ts";
import { openFile, openHistory } from "./schema/opening.ts";

/**
 * The second history, which the quiet session shows: chosen chats are copied into it as they go on. Whatever fails
 * here fails silently, so that it neither holds up the real one nor gives itself away. Only somebody who takes a chat out
 * learns that it is still there.
 */
export class QuietCopy {
  #db: Database | undefined;
  #chosen = new Set<string>();

  constructor(
    private readonly databases: Databases,
    readonly name: string,
  ) {}

  /** Begins the file, unless there is one that opens with the key. True when it did. */
  ensure(key: string, now: number): boolean {
    if (key.length < 32 || this.#db) return false;
    return silently(() => {
      const { db, opening } = openHistory(this.databases, this.name, key, now, () => {});
      db.close();
      return opening.open && (!opening.existed || opening.reset);
    });
  }

  /**
   * From now on these chats are copied. One that was chosen before and isn't any more leaves the quiet history; when it
   * can't, this fails, and all goes on as before.
   */
  choose(real: Database, key: string, chosen: Set<string>): void {
    const leaving = [...this.#chosen].filter((chat) => !chosen.has(chat));
    if (leaving.length > 0) {
      const db = this.#open(key);
      db?.transaction(() => {
        for (const chat of leaving) dropChat(db, chat);
      });
    }
    if (chosen.size > 0) silently(() => this.#open(key));
    for (const chat of chosen) this.follow((db) => copyChat(real, db, chat));
    this.#chosen = chosen;
    if (chosen.size === 0) this.stop();
  }

  /** Nothing where the file was never begun. */
  #open(key: string): Database | undefined {
    if (!this.#db && this.databases.size(this.name) !== undefined)
      this.#db = openFile(this.databases, this.name, key, () => {});
    return this.#db;
  }

  bringUpToDate(): void {
    silently(() => this.#db?.bringUpToDate());
  }

  stop(): void {
    const db = this.#db;
    this.#db = undefined;
    silently(() => db?.close());
  }

  add(real: Database, conversation: string, message: Message): void {
    if (!this.#chosen.has(conversation)) return;
    this.follow((db) => {
      copyChat(real, db, conversation);
      insertMessage(db, conversation, message);
    });
  }

  /** Repeats a change of one chat, if that chat is here. Of any other chat, not even the id may be written. */
  followChat(chat: string, change: (db: Database) => void): void {
    this.follow((db) => hasChat(db, chat) && change(db));
  }

  /** Repeats a change that names no chat. */
  follow(change: (db: Database) => void): void {
    const db = this.#db;
    if (db) silently(() => db.transaction(() => change(db)));
  }
}

function silently<T>(work: () => T): T | false {
  try {
    return work();
  } catch {
    return false;
  }
}

function hasChat(db: Database, chat: string): boolean {
  return db.get("SELECT 1 FROM contacts WHERE id = ?", chat) !== undefined;
}

/** The rows without which the quiet session wouldn't show the chat. */
function copyChat(from: Database, to: Database, chat: string): void {
  if (hasChat(to, chat)) return;
  // An account has one chat, and somebody may have begun another with it in the quiet session.
  const account = accountIdOfContact(from, chat) ?? "";
  const begunThere = to.get<{ id: string }>(`SELECT id FROM contacts WHERE ${ofAccount}`, account);
  if (begunThere) dropChat(to, begunThere.id);
  copyRows(from, to, "contacts", "id", chat);
  // The quiet history doesn't inherit the unread count.
  setUnread(to, chat, 0);
  if (!chat.startsWith("g:")) return;
  copyRows(from, to, "groups", "gid", chat.slice(2));
  copyRows(from, to, "group_members", "gid", chat.slice(2));
}

function copyRows(from: Database, to: Database, table: string, column: string, value: string): void {
  for (const row of from.all<Record<string, SqlValue>>(`SELECT * FROM ${table} WHERE ${column} = ?`, value)) {
    const names = Object.keys(row);
    const marks = names.map(() => "?");
    to.run(`INSERT OR IGNORE INTO ${table} (${names}) VALUES (${marks})`, ...Object.values(row));
  }
}

function dropChat(db: Database, chat: string): void {
  db.run("DELETE FROM messages WHERE contact_id = ?", chat);
  db.run("DELETE FROM contacts WHERE id = ?", chat);
  if (chat.startsWith("g:")) deleteGroup(db, chat.slice(2));
}
