import type { Database } from "#platform/database.ts";

/** A file that another message has as well stays: two chats may have been joined. */
const isNamed = "EXISTS (SELECT 1 FROM messages WHERE media_path = gone_files.path)";

/**
 * Keeps the paths of files whose messages are deleted, in the transaction that deletes those, until the files are gone too. A
 * trigger does it, so that no operation has to remember. It is temporary, and never part of the file.
 */
export function noteGoneFiles(db: Database): void {
  db.run(
    `CREATE TEMP TRIGGER file_gone AFTER DELETE ON messages
      WHEN old.media_path IS NOT NULL AND old.ref_wire IS NULL
      BEGIN INSERT OR IGNORE INTO gone_files VALUES (old.media_path); END`,
  );
}

/** Some of the files that are still to be deleted. It writes nothing, since a full disk needs them gone. */
export function loadGoneFiles(db: Database): string[] {
  const rows = db.all<{ path: string }>(`SELECT path FROM gone_files WHERE NOT ${isNamed} LIMIT 200`);
  return rows.map(({ path }) => path);
}

export function forgetGoneFiles(db: Database, paths: string[]): void {
  for (const path of paths) db.run("DELETE FROM gone_files WHERE path = ?", path);
  db.run(`DELETE FROM gone_files WHERE ${isNamed}`);
}
