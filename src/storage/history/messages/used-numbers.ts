import type { Database } from "#platform/database.ts";

/**
 * Larger numbers, which only ids from elsewhere can have, are ignored: counting on from them would lose precision.
 */
export const countable = Number.MAX_SAFE_INTEGER / 2;

/**
 * A pin, a quote or an entry of a notebook may still name a message that is gone, and must not mean the next one. So a
 * temporary trigger keeps the largest number of those that were deleted, for each word before it.
 */
export function keepUsedNumbers(db: Database): void {
  const word = "rtrim(old.id, '0123456789')";
  const number = "CAST(substr(old.id, length(rtrim(old.id, '0123456789')) + 1) AS INTEGER)";
  const largest = `COALESCE((SELECT number FROM used_numbers WHERE word = ${word}), 0)`;
  db.run(
    `CREATE TEMP TRIGGER number_used AFTER DELETE ON messages
    WHEN old.id GLOB '[a-z]*[0-9]' AND ${word} NOT GLOB '*[^a-z]*' AND ${number} > ${largest} AND ${number} < ${countable}
    BEGIN INSERT OR REPLACE INTO used_numbers (word, number) VALUES (${word}, ${number}); END`,
  );
}

export function largestUsed(db: Database, word: string): number {
  return db.get<{ number: number }>("SELECT number FROM used_numbers WHERE word = ?", word)?.number ?? 0;
}
