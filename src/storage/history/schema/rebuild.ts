import { orNone } from "#core/or-none.ts";
import type { Database, Databases, SqlValue } from "#platform/database.ts";
import { isDamage, type Report } from "../report.ts";
import { openFile } from "./opening.ts";
import { steps, stepsDue } from "./steps.ts";

/** In the list of steps, so that a file with a row that can't be read isn't copied again with each start. */
const inVain = "can't be rebuilt";

/**
 * What people have said and done. All else is on its way, or remembered so that nothing comes twice. A row of that which can't be read
 * is left out: it would keep all others from coming and going.
 */
const lasting = new Set(["call_log", "contacts", "group_members", "groups", "messages", "stories"]);

/** Where the list itself is damaged, nobody can tell. */
export function wasRebuiltInVain(db: Database): boolean {
  return orNone(() => db.get("SELECT 1 FROM schema_steps WHERE name = ?", inVain)) !== undefined;
}

/** The file with a listener, which is told when a page of it can't be read. */
export function heeded(db: Database, damaged: () => void): Database {
  const heed = <Arguments extends unknown[], Result>(call: (...args: Arguments) => Result) => {
    return (...args: Arguments): Result => {
      try {
        return call(...args);
      } catch (error) {
        if (isDamage(error)) damaged();
        throw error;
      }
    };
  };
  const { all, get, lists, run, walk } = db;
  return {
    ...db,
    all: heed(all) as typeof all,
    get: heed(get) as typeof get,
    lists: heed(lists),
    run: heed(run),
    walk: heed(walk),
  };
}

/**
 * For a closed history of which a page is damaged: all rows go into a new file, whose indexes are built anew, and that takes the
 * place of the old one. When a row with people's words can't be read, all stays as it is.
 */
export function rebuild(databases: Databases, name: string, key: string, report: Report): boolean {
  // Named like what SQLite lays beside it, so that it goes with the history if the program ends here.
  const copy = `${name}-new`;
  databases.remove(copy);
  const old = databases.open(name, key);
  try {
    if (wasRebuiltInVain(old)) return false;
    const fresh = openFile(databases, copy, key, report);
    try {
      fresh.transaction(() => copyRows(old, fresh));
    } finally {
      fresh.close();
    }
  } catch (error) {
    databases.remove(copy);
    if (isDamage(error))
      orNone(() => old.run("INSERT OR IGNORE INTO schema_steps (name) VALUES (?)", inVain));
    report("rebuild", error instanceof Error ? error.message : String(error));
    return false;
  } finally {
    old.close();
  }
  // Somebody else has the file open, such as a backup, and what they write would be lost. Their journal may still be empty.
  if (databases.size(`${name}-wal`) !== undefined) {
    databases.remove(copy);
    return false;
  }
  databases.rename(copy, name);
  report("rebuild", "a page was damaged: the indexes were built anew");
  return true;
}

function copyRows(old: Database, fresh: Database): void {
  const tablesOf = (db: Database) =>
    db
      .lists("SELECT name FROM sqlite_master WHERE type = 'table' AND name NOT LIKE 'sqlite_%'")
      .map(([table]) => String(table));
  const columnsOf = (db: Database, table: string) =>
    db.lists("SELECT name FROM pragma_table_info(?)", table).map(([column]) => String(column));
  const known = new Set(tablesOf(fresh));
  for (const table of tablesOf(old)) {
    if (!known.has(table) || table === "schema_steps") continue;
    const there = new Set(columnsOf(fresh, table));
    const columns = columnsOf(old, table).filter((column) => there.has(column));
    const insert = `INSERT OR REPLACE INTO ${table} (${columns}) VALUES (${columns.map(() => "?")})`;
    const all = `SELECT ${columns} FROM ${table} NOT INDEXED ORDER BY rowid`;
    try {
      old.walk(all, [], (row) => {
        fresh.run(insert, ...row);
        return true;
      });
    } catch (error) {
      if (!isDamage(error) || lasting.has(table)) throw error;
      for (const row of lastRows(old, `${all} DESC`)) fresh.run(insert, ...row);
    }
  }
  // The new file has taken all steps, and these rows may not have.
  for (const step of stepsDue(old, steps)) fresh.run("DELETE FROM schema_steps WHERE name = ?", step);
}

/** The rows behind the damaged page, in their order. */
function lastRows(old: Database, fromTheEnd: string): SqlValue[][] {
  const rows: SqlValue[][] = [];
  orNone(() => old.walk(fromTheEnd, [], (row) => rows.push(row) > 0));
  return rows.reverse();
}
