import type { Database } from "#platform/database.ts";
import { keepLetter, type LetterRow } from "./letter-rows.ts";

/** Texts by key: the ratchet with each device of a peer, and the keys of groups. What a key means is its owner's concern. */
export function saveSession(db: Database, address: string, state: string): void {
  db.run("INSERT OR REPLACE INTO sessions (account_id, state) VALUES (?, ?)", address, state);
}

/** Writes several at once; null takes one away. A session never moves on without the letter that it opened. */
export function saveSessions(
  db: Database,
  changes: ReadonlyMap<string, string | null>,
  opened?: LetterRow,
): void {
  if (opened) keepLetter(db, opened);
  for (const [address, state] of changes) {
    if (state === null) deleteSession(db, address);
    else saveSession(db, address, state);
  }
}

export function loadSession(db: Database, address: string): string | undefined {
  return db.get<{ state: string }>("SELECT state FROM sessions WHERE account_id = ?", address)?.state;
}

/** In the order in which they were last written. */
export function loadSessionsByPrefix(db: Database, prefix: string): Map<string, string> {
  const rows = db.all<{ account_id: string; state: string }>(
    "SELECT * FROM sessions WHERE account_id >= ? AND account_id < ? || char(0x10FFFF) ORDER BY rowid",
    ...[prefix, prefix],
  );
  return new Map(rows.map(({ account_id, state }) => [account_id, state]));
}

export function deleteSession(db: Database, address: string): void {
  db.run("DELETE FROM sessions WHERE account_id = ?", address);
}
