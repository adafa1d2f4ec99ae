import type { Database, OpenDatabase } from "../platform/database.ts";

/**
 * The encrypted history of one account. It lives in a thread beside its file; the application calls its
 * operations from wherever it runs. Each is one call, and what it writes is one transaction.
 */
export class MessageStore {
  #db: Database | undefined;

  constructor(
    private readonly folder: string,
    private readonly slot: string,
    private readonly openDatabase: OpenDatabase,
  ) {}

  open(key: string): void {
    if (this.#db) return;
    const db = this.openDatabase(`${this.folder}/velmura_messages${this.slot && `-${this.slot}`}.db`, key);
    db.run("CREATE TABLE IF NOT EXISTS sessions (account_id TEXT PRIMARY KEY, state TEXT NOT NULL)");
    this.#db = db;
  }

  close(): void {
    this.#db?.close();
    this.#db = undefined;
  }

  saveSession(address: string, state: string): void {
    this.#db?.run("INSERT OR REPLACE INTO sessions (account_id, state) VALUES (?, ?)", address, state);
  }

  loadSession(address: string): string | undefined {
    return this.#db?.get<{ state: string }>("SELECT state FROM sessions WHERE account_id = ?", address)
      ?.state;
  }

  /** "ok" for a sound file. */
  quickCheck(): string {
    return this.#db?.get<{ quick_check: string }>("PRAGMA quick_check(1)")?.quick_check ?? "unavailable";
  }
}
