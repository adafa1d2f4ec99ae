import Sqlite from "better-sqlite3-multiple-ciphers";
import type { Database, SqlValue } from "../database.ts";

/** How long a write waits for another process that has the file open. */
const busyMs = 10_000;

/** Opens or creates a file in the format of SQLCipher 4. */
export function openDatabase(path: string, key: string): Database {
  const db = new Sqlite(path, { timeout: busyMs });
  try {
    db.pragma("cipher = 'sqlcipher'");
    db.pragma("legacy = 4");
    db.key(Buffer.from(key));
    db.pragma("journal_mode = WAL");
    db.pragma("synchronous = FULL");
  } catch (error) {
    db.close();
    throw error;
  }
  const statements = new Map<string, Sqlite.Statement<SqlValue[]>>();
  const prepared = (sql: string) => {
    const statement = statements.get(sql) ?? db.prepare<SqlValue[]>(sql);
    statements.set(sql, statement);
    return statement;
  };
  return {
    run(sql, ...values) {
      const { changes, lastInsertRowid } = prepared(sql).run(...values);
      return { changes, lastId: Number(lastInsertRowid) };
    },
    get: <Row>(sql: string, ...values: SqlValue[]) => prepared(sql).get(...values) as Row | undefined,
    all: <Row>(sql: string, ...values: SqlValue[]) => prepared(sql).all(...values) as Row[],
    transaction: (work) => db.transaction(work).immediate(),
    close: () => void db.close(),
  };
}
