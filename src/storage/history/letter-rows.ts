import type { Database } from "#platform/database.ts";

/** An opened envelope that doesn't lie where it belongs yet. */
export interface LetterRow {
  /** The relay's id of the envelope. */
  readonly relayId: string;
  readonly letter: string;
}

/** Of so many placed letters the ids are remembered. */
const mostPlaced = 500;

/** Keeps a letter. One that is there already keeps its place among the others. */
export function keepLetter(db: Database, { relayId, letter }: LetterRow): void {
  db.run(
    "INSERT INTO letters (relay_id, letter) VALUES (?, ?) ON CONFLICT DO UPDATE SET letter = excluded.letter",
    relayId,
    letter,
  );
}

/** In the order in which they were opened. */
export function loadLetters(db: Database): LetterRow[] {
  return db.all<LetterRow>("SELECT relay_id AS relayId, letter FROM letters ORDER BY seq");
}

export function hasLetter(db: Database, relayId: string): boolean {
  return db.get("SELECT 1 FROM letters WHERE relay_id = ?", relayId) !== undefined;
}

/** Takes the letters away and remembers their ids, since the relay may bring their envelopes again. */
export function settleLetters(db: Database, relayIds: readonly string[]): void {
  for (const relayId of relayIds) {
    db.run("DELETE FROM letters WHERE relay_id = ?", relayId);
    const { lastId } = db.run("INSERT INTO placed_letters (relay_id) VALUES (?)", relayId);
    db.run("DELETE FROM placed_letters WHERE seq <= ?", lastId - mostPlaced);
  }
}

export function loadPlacedLetters(db: Database): string[] {
  return db.lists("SELECT relay_id FROM placed_letters ORDER BY seq").map(([id]) => String(id));
}
