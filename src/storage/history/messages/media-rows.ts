import type { Database, SqlValue } from "#platform/database.ts";
import type { Message } from "#records/message.ts";
import { type MediaRoots, resolveMedia } from "../../moved-paths.ts";
import { unfetched } from "../schema/schema.ts";
import { expired } from "./deletions.ts";
import { findMessages, findPage } from "./message-rows.ts";
import type { Found } from "./message-search.ts";

/** The last message of a page. The next page begins after it. */
export interface PageEnd {
  readonly ts: number;
  readonly conversation: string;
  readonly id: string;
}

export interface MediaPage {
  readonly found: Found[];
  /** None on the last page. */
  readonly next: PageEnd | undefined;
}

/** A reference in a notebook shows the file of another message. */
const ownFile = "media_path IS NOT NULL AND ref_wire IS NULL";

/** The messages whose files are still to be fetched, the newest first. */
export function loadMediaToFetch(db: Database, after?: PageEnd): MediaPage {
  return newestFirst(db, `${unfetched} AND media_gone = 0`, 200, after);
}

/** The messages whose files lie in this folder, the newest first. */
export function loadMediaIn(db: Database, folder: string, after?: PageEnd): MediaPage {
  return newestFirst(db, `${ownFile} AND media_path >= ? AND media_path < ?`, 200, after, ...pathsIn(folder));
}

/** Runs at every start, so it asks the index for the paths outside the root, of which there are usually none. */
export function repairMediaPaths(db: Database, roots: MediaRoots): void {
  const outside = db.all<{ path: string }>(
    `SELECT media_path AS path FROM messages WHERE media_path < ?
     UNION ALL SELECT media_path FROM messages WHERE media_path >= ?`,
    ...pathsIn(roots.root),
  );
  for (const { path } of outside) {
    const now = resolveMedia(path, roots);
    if (now !== path) db.run("UPDATE messages SET media_path = ? WHERE media_path = ?", now, path);
  }
}

/** The paths below a folder sort from the first of these up to the second: "0" follows "/". */
function pathsIn(folder: string): [string, string] {
  return [`${folder}/`, `${folder}0`];
}

/** Messages of a chat that have no file yet, but may have a download, a part file or a poster. */
export function unfetchedMediaFor(db: Database, conversation: string): Message[] {
  return findMessages(db, `WHERE ${unfetched} AND +contact_id = ?`, conversation);
}

/** Messages without a file that `purgeExpiredMessages` takes away next, and that may have a download, a part file or a poster. */
export function unfetchedMediaExpired(db: Database, now: number): Message[] {
  return findMessages(db, `WHERE ${unfetched} AND ${expired}`, now);
}

/** Gives a message its file. False when it was deleted or burnt meanwhile. */
export function keepDownload(db: Database, conversation: string, id: string, path: string): boolean {
  const wanted = "contact_id = ? AND id = ? AND deleted = 0 AND media_key IS NOT NULL";
  db.run(`UPDATE messages SET media_path = ?, media_gone = 0 WHERE ${wanted}`, path, conversation, id);
  return db.get(`SELECT 1 FROM messages WHERE ${wanted}`, conversation, id) !== undefined;
}

export function newestFirst(
  db: Database,
  which: string,
  most: number,
  after: PageEnd | undefined,
  ...values: SqlValue[]
): MediaPage {
  const { ts, conversation, id } = after ?? { ts: Number.MAX_SAFE_INTEGER, conversation: "", id: "" };
  const { complete, found } = findPage(
    db,
    { most },
    `WHERE ${which} AND ts <= ? AND (ts, contact_id, id) < (?, ?, ?) ORDER BY ts DESC, contact_id DESC, id DESC`,
    ...values,
    ts,
    ts,
    conversation,
    id,
  );
  const last = complete ? undefined : found.at(-1);
  return { found, next: last && { ts: last[1].ts, conversation: last[0], id: last[1].id } };
}
