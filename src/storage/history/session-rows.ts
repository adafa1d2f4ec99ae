import type { Database } from "#platform/database.ts";
import { keepLetter, type LetterRow } from "./letter-rows.ts";

/** Texts by key: the ratchet with each device of a peer, and the keys of groups. What a key means is its owner's concern. */
export function saveSession(db: Database, address: string, state: string): void {
  db.run("INSERT OR REPLACE INTO sessions (account_id, state) VALUES (?, ?)", address, state);
}

/** A session that a peer began, by the key with which they did. */
export interface AnsweredSession {
  readonly address: string;
  readonly ek: string;
}

/** What an envelope has brought that was opened. */
export interface OpenedEnvelope {
  readonly letter?: LetterRow | undefined;
  readonly hash?: string | undefined;
  /** It was the first one of a session. */
  readonly answered?: AnsweredSession | undefined;
}

/** So many are remembered of each address. */
const mostAnswered = 1000;
/** So many envelopes are known again. */
const mostOpened = 5000;

/**
 * Writes several at once; null takes one away. A session never moves on without the letter that it opened, and the envelope is
 * remembered for longer than the session lasts: the relay can keep it for as long as it likes, and bring it again.
 */
export function saveSessions(
  db: Database,
  changes: ReadonlyMap<string, string | null>,
  { answered, hash, letter }: OpenedEnvelope = {},
): void {
  if (letter) keepLetter(db, letter);
  if (answered) noteAnswered(db, answered);
  if (hash) {
    const { lastId } = db.run("INSERT INTO opened_envelopes (hash) VALUES (?)", hash);
    db.run("DELETE FROM opened_envelopes WHERE seq <= ?", lastId - mostOpened);
  }
  for (const [address, state] of changes) {
    if (state === null) deleteSession(db, address);
    else saveSession(db, address, state);
  }
}

function noteAnswered(db: Database, { address, ek }: AnsweredSession): void {
  db.run("INSERT OR IGNORE INTO answered_sessions (address, ek) VALUES (?, ?)", address, ek);
  db.run(
    `DELETE FROM answered_sessions WHERE address = ? AND rowid <= (SELECT rowid FROM answered_sessions
      WHERE address = ? ORDER BY rowid DESC LIMIT 1 OFFSET ?)`,
    address,
    address,
    mostAnswered,
  );
}

/** The hashes of envelopes that were opened, the last one at the end. */
export function loadOpened(db: Database): string[] {
  return db.lists("SELECT hash FROM opened_envelopes ORDER BY seq").map(([hash]) => String(hash));
}

/**
 * Whether a session was answered, also under the address of another device: which one has begun a session is only written beside what it
 * has sealed.
 */
export function wasAnswered(db: Database, { address, ek }: AnsweredSession): boolean {
  const [peer = ""] = address.split("|");
  const sql = "SELECT 1 FROM answered_sessions WHERE ek = ? AND (address = ? OR address BETWEEN ? AND ?)";
  return db.get(sql, ek, peer, `${peer}|`, `${peer}|\u{10FFFF}`) !== undefined;
}

export function loadSession(db: Database, address: string): string | undefined {
  return db.get<{ state: string }>("SELECT state FROM sessions WHERE account_id = ?", address)?.state;
}

/** In the order in which they were last written. */
export function loadSessionsByPrefix(db: Database, prefix: string): Map<string, string> {
  const rows = db.all<{ account_id: string; state: string }>(
    "SELECT * FROM sessions WHERE account_id >= ? AND account_id < ? || char(0x10FFFF) ORDER BY rowid",
    prefix,
    prefix,
  );
  return new Map(rows.map(({ account_id, state }) => [account_id, state]));
}

export function deleteSession(db: Database, address: string): void {
  db.run("DELETE FROM sessions WHERE account_id = ?", address);
}
