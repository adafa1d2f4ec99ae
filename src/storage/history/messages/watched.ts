import type { Database } from "#platform/database.ts";

/** A message by the id of its chat and its own. */
export type MessagePlace = readonly [chat: string, id: string];

/**
 * For whoever quotes messages outside the history. Triggers note when a watched one is deleted or taken back, so that no
 * operation has to remember. They and their table are temporary: the watch ends when the file is closed.
 */
export function prepareWatch(db: Database): void {
  db.run("CREATE TEMP TABLE watched (chat TEXT, message TEXT, gone INTEGER, PRIMARY KEY (chat, message))");
  db.run("CREATE INDEX temp.watched_gone ON watched (gone)");
  const note = "BEGIN UPDATE watched SET gone = 1 WHERE chat = old.contact_id AND message = old.id; END";
  db.run(`CREATE TEMP TRIGGER watched_deleted AFTER DELETE ON messages ${note}`);
  db.run(
    `CREATE TEMP TRIGGER watched_unsent AFTER UPDATE OF deleted ON messages WHEN new.deleted = 1 ${note}`,
  );
}

/** Watches these messages, so that `takeGone` gives them once they go. It gives one that is gone already at once. */
export function watchMessages(db: Database, places: readonly MessagePlace[]): void {
  const isGone = "NOT EXISTS (SELECT 1 FROM messages WHERE contact_id = ? AND id = ? AND deleted = 0)";
  for (const place of places)
    db.run(
      `INSERT OR REPLACE INTO watched (chat, message, gone) VALUES (?, ?, ${isGone})`,
      ...place,
      ...place,
    );
}

/** Gives each once. */
export function takeGone(db: Database): MessagePlace[] {
  const rows = db.lists("SELECT chat, message FROM watched WHERE gone = 1");
  if (rows.length > 0) db.run("DELETE FROM watched WHERE gone = 1");
  return rows.map(([chat, id]) => [String(chat), String(id)]);
}
