import type { Database } from "#platform/database.ts";
import { type DataItem, dataKey, fileItemOf, linkItemOf } from "#records/cards/data-item.ts";
import { mayHoldLink } from "../schema/schema.ts";
import { newestFirst, type PageEnd } from "./media-rows.ts";
import { findPage } from "./message-rows.ts";
import type { Found } from "./message-search.ts";

/** A page may be empty and still have a next one. */
export interface DataPage {
  readonly items: DataItem[];
  readonly next: PageEnd | undefined;
}

export interface DataChanges {
  /** Of all messages that came, went or changed. */
  readonly keys: string[];
  /** What those are now. */
  readonly files: DataItem[];
  readonly links: DataItem[];
}

const hasFile = "media_path IS NOT NULL";
const mostChanges = 5000;

/** The files of all chats that may be browsed, the newest first. */
export function loadAllMediaMessages(db: Database, after?: PageEnd): DataPage {
  const { found, next } = newestFirst(db, hasFile, pageLength(after), after);
  return { items: itemsOf(found, fileItemOf), next };
}

/** The texts of all chats that look as if they held a link, the newest first. */
export function loadAllLinkMessages(db: Database, after?: PageEnd): DataPage {
  const { found, next } = newestFirst(db, mayHoldLink(), pageLength(after), after);
  return { items: itemsOf(found, linkItemOf), next };
}

/** The first page is short, since the user waits for it. */
function pageLength(after: PageEnd | undefined): number {
  return after ? 2000 : 200;
}

/**
 * From now on, and until the history is closed, it notes which files and links change. Triggers do so, so that no
 * operation has to remember it. They and their table are temporary, and never part of the file.
 */
export function noteDataChanges(db: Database): void {
  const isListed = (row: string) => `${row}.${hasFile} OR ${mayHoldLink(`${row}.`)}`;
  const trigger = (name: string, event: string, row: string, when = isListed(row)) =>
    db.run(
      `CREATE TEMP TRIGGER IF NOT EXISTS ${name} AFTER ${event} ON messages WHEN ${when}
       BEGIN INSERT INTO data_changes VALUES (${row}.contact_id, ${row}.id); END`,
    );
  const shown = "body, deleted, view_once, media_path, media_name, perms, preview, ts";
  db.run("CREATE TEMP TABLE IF NOT EXISTS data_changes (chat TEXT, message TEXT)");
  db.run("DELETE FROM data_changes");
  trigger("data_came", "INSERT", "new");
  trigger("data_went", "DELETE", "old");
  trigger("data_changed", `UPDATE OF ${shown}`, "new", `${isListed("old")} OR ${isListed("new")}`);
}

/** The changes since this was last asked. Nothing when they are so many that it is quicker to read all again. */
export function takeDataChanges(db: Database): DataChanges | undefined {
  const noted = db.lists(`SELECT DISTINCT chat, message FROM data_changes LIMIT ${mostChanges + 1}`);
  if (noted.length === 0) return { keys: [], files: [], links: [] };
  if (noted.length > mostChanges) return undefined;
  const changed = "WHERE (contact_id, id) IN (SELECT chat, message FROM data_changes)";
  const files = findPage(db, { most: mostChanges }, `${changed} AND +${hasFile}`);
  const links = findPage(db, { most: mostChanges }, `${changed} AND ${mayHoldLink("+")}`);
  if (!files.complete || !links.complete) return undefined;
  db.run("DELETE FROM data_changes");
  return {
    keys: noted.map(([chat, id]) => dataKey(String(chat), String(id))),
    files: itemsOf(files.found, fileItemOf),
    links: itemsOf(links.found, linkItemOf),
  };
}

function itemsOf(found: Found[], itemOf: typeof fileItemOf): DataItem[] {
  return found.flatMap(([chat, message]) => itemOf(chat, message) ?? []);
}
