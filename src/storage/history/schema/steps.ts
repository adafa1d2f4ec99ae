import { day } from "#core/durations.ts";
import type { Database } from "#platform/database.ts";
import { mediaKinds, unsaid, withChatTimer } from "#records/message.ts";
import { isDamage, orIfDamaged } from "../report.ts";
import { keyByAuthor } from "./key-by-author.ts";
import { forgetFirstKeys } from "./received-chains.ts";

export type Steps = Readonly<Record<string, (db: Database) => void>>;

/**
 * Changes to a history that adding what is missing can't make: moved rows, another key, a changed index. Each file takes
 * each step once, in this order, and remembers its name. So a name is never changed or used again.
 *
 * One that meets a damaged page is tried again with each opening. By then, later steps and newer rows are there already.
 *
 * A step finds every table and column of today's schema, also in a file that was only just begun. An index that it drops
 * is built anew afterwards.
 */
export const steps: Steps = {
  "key-by-author": keyByAuthor,
  "queue-tables": queueUnsent,
  "answered-sessions": noteAnswered,
  "received-chains": forgetFirstKeys,
  "albums-gone": endOldAlbums,
  "timer-set-at": noteNoTimer,
};

const month = 30 * day;

/** What had not left yet was known by its status alone. */
function queueUnsent(db: Database): void {
  db.run(
    `INSERT OR IGNORE INTO outbox (id, kind, contact_id, recipient, wire, content)
      SELECT c.id || '|' || m.id, 'message', c.id, account_id, wire_id, '{}'
      FROM messages m JOIN contacts c ON c.id = contact_id
      WHERE mine = 1 AND status < 2 AND status = 0 AND deleted = 0 AND wire_id <> '' AND account_id <> ''
      ORDER BY ts, m.rowid`,
  );
}

/** Of an album from long ago, nothing is still to come. Those of its items that are here are shown all the same. */
function endOldAlbums(db: Database): void {
  db.run(
    `UPDATE messages SET album_gone = (1 << album_n) - 1
      WHERE album_id IS NOT NULL AND album_n BETWEEN 2 AND 30 AND ts < (SELECT MAX(ts) FROM messages) - ?`,
    month,
  );
}

/** A setting that comes now may have been made before the latest texts were written. Older ones stay. */
function noteNoTimer(db: Database): void {
  db.run(
    `UPDATE messages SET timer_set_at = ? WHERE expires_at = 0 AND NOT system AND ts > (SELECT MAX(ts) FROM messages) - ?
      AND media_kind IN (SELECT value FROM json_each(?))`,
    unsaid,
    month,
    JSON.stringify([...withChatTimer].map((kind) => mediaKinds.indexOf(kind))),
  );
}

/** Of sessions that peers began, only those in use were known. */
function noteAnswered(db: Database): void {
  db.run(
    `INSERT OR IGNORE INTO answered_sessions (address, ek)
      SELECT * FROM (SELECT replace(account_id, '#prev', ''),
        CASE WHEN json_valid(state) THEN json_extract(state, '$.origin_ek') END AS ek FROM sessions)
      WHERE ek IS NOT NULL`,
  );
}

export function stepsDue(db: Database, all: Steps): string[] {
  const names = Object.keys(all);
  try {
    const taken = new Set(db.all<{ name: string }>("SELECT name FROM schema_steps").map(({ name }) => name));
    return names.filter((name) => !taken.has(name));
  } catch (error) {
    if (!isDamage(error)) throw error;
    // The header of the file has their number as well.
    return names.slice(db.get<{ application_id: number }>("PRAGMA application_id")?.application_id);
  }
}

/** A step and its name are kept together or not at all. */
export function takeSteps(db: Database, all: Steps): void {
  for (const name of stepsDue(db, all)) orIfDamaged(() => db.transaction(() => takeStep(db, all, name)));
}

function takeStep(db: Database, all: Steps, name: string): void {
  // Another process may have taken it while we waited for the write lock.
  if (!stepsDue(db, all).includes(name)) return;
  all[name]?.(db);
  db.run("INSERT INTO schema_steps (name) VALUES (?)", name);
  db.run(`PRAGMA application_id = ${Object.keys(all).indexOf(name) + 1}`);
}
