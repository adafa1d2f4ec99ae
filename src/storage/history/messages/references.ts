import type { Database } from "#platform/database.ts";
import { noteGoneFiles } from "./gone-files.ts";
import { keepUsedNumbers } from "./used-numbers.ts";
import { type MessagePlace, prepareWatch, takeGone } from "./watched.ts";

/** An entry of a notebook whose source has changed or gone. */
export interface TouchedEntry {
  readonly notebook: string;
  readonly id: string;
  readonly gone: boolean;
}

/** Who hears of a transaction once it is kept, if it concerns them. */
export interface Listeners {
  references(entries: TouchedEntry[]): void;
  watched(gone: MessagePlace[]): void;
}

/** The columns that a reference keeps a copy of. Text and link card aren't among them: see `shown`. */
const mirrored = [
  "edited",
  "media_kind",
  "media_path",
  "media_key",
  "media_name",
  "media_size",
  "content_type",
  "media_gone",
  "blob_id",
  "perms",
  "expires_at",
];

/** Wire ids can be guessed, so a reference means only the message of the author that it was filed from. */
function sameAuthor(entry: string, source: string): string {
  return `CASE WHEN ${entry}.filed_from_account IS NULL THEN ${source}.mine = 1
    ELSE ${source}.mine = 0 AND COALESCE(${source}.sender_id = ${entry}.filed_from_account, 1) END`;
}

/** The rowid of the message that a row of `messages` refers to; NULL when that is gone or was taken back. */
export const sourceRow = `COALESCE(
  (SELECT s.rowid FROM messages s INDEXED BY idx_messages_wire WHERE s.wire_id = messages.ref_wire
    AND s.contact_id = messages.filed_from_chat AND s.deleted = 0 AND ${sameAuthor("messages", "s")}),
  (SELECT s.rowid FROM messages s WHERE messages.ref_wire GLOB 'local:*'
    AND s.contact_id = messages.filed_from_chat AND s.id = substr(messages.ref_wire, 7) AND s.deleted = 0))`;

/** A column as it is read. What a message says is stored once, and a reference gets it from its source. */
export function shown(column: "body" | "preview"): string {
  return `CASE WHEN ref_wire IS NULL THEN ${column}
    ELSE COALESCE((SELECT source.${column} FROM messages source WHERE source.rowid = ${sourceRow}), ${column}) END`;
}

/** Copies the mirrored columns into one reference of a notebook, or into all. Gives the ids of those that differed. */
export function mirrorIntoRefs(db: Database, notebook: string, id?: string): string[] {
  const ofSource = `(SELECT ${mirrored.map((column) => `source.${column}`)} FROM messages source
    WHERE source.rowid = ${sourceRow})`;
  const rows = db.lists(
    `UPDATE messages SET (${mirrored}) = ${ofSource}, body = '', preview = NULL
    WHERE contact_id = ? ${id === undefined ? "" : "AND id = ?"} AND ref_wire IS NOT NULL AND ${sourceRow} IS NOT NULL
      AND (body <> '' OR preview IS NOT NULL OR (${mirrored}) IS NOT ${ofSource}) RETURNING id`,
    ...(id === undefined ? [notebook] : [notebook, id]),
  );
  return rows.map(([changed]) => String(changed));
}

/**
 * Makes references follow their sources until the file is closed, loaded or not, and within the transaction that changes the
 * source. Triggers do it, so that no operation has to remember. They are temporary, and never part of the file.
 *
 * Gives the same file, which tells of each transaction that touched a reference or took a watched message away.
 */
export function withReferencesInStep(db: Database, tell: Listeners): Database {
  const refsTo = `filed_from_chat = old.contact_id AND ref_wire IN (old.wire_id, 'local:' || old.id)
    AND (ref_wire = 'local:' || old.id OR ${sameAuthor("messages", "old")})`;
  const trigger = (name: string, event: string, when: string, gone: 0 | 1, change: string) =>
    db.run(
      `CREATE TEMP TRIGGER ${name} AFTER ${event} ON messages
      WHEN ${when} AND EXISTS (SELECT 1 FROM messages WHERE ${refsTo}) BEGIN
        INSERT INTO touched_entries SELECT contact_id, id, ${gone} FROM messages WHERE ${refsTo};
        ${change} WHERE ${refsTo};
      END`,
    );
  const mirror = `UPDATE messages SET ${mirrored.map((column) => `${column} = new.${column}`)}`;
  db.run("CREATE TEMP TABLE touched_entries (notebook TEXT, entry TEXT, gone INTEGER)");
  trigger("focus_source_changed", `UPDATE OF body, preview, ${mirrored}`, "new.deleted = 0", 0, mirror);
  trigger("focus_source_unsent", "UPDATE OF deleted", "new.deleted = 1", 1, "DELETE FROM messages");
  trigger("focus_source_gone", "DELETE", "1", 1, "DELETE FROM messages");
  prepareWatch(db);
  keepUsedNumbers(db);
  noteGoneFiles(db);

  let depth = 0;
  return {
    ...db,
    transaction(work) {
      let touched: TouchedEntry[] = [];
      let gone: MessagePlace[] = [];
      const result = db.transaction(() => {
        depth++;
        try {
          const done = work();
          if (depth === 1) {
            touched = takeTouched(db);
            gone = takeGone(db);
          }
          return done;
        } finally {
          depth--;
        }
      });
      if (touched.length > 0) tell.references(touched);
      if (gone.length > 0) tell.watched(gone);
      return result;
    },
  };
}

function takeTouched(db: Database): TouchedEntry[] {
  const rows = db.lists("SELECT notebook, entry, gone FROM touched_entries");
  if (rows.length > 0) db.run("DELETE FROM touched_entries");
  return rows.map(([notebook, id, gone]) => ({
    notebook: String(notebook),
    id: String(id),
    gone: gone === 1,
  }));
}
