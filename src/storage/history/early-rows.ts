/*
 * Stores early arrivals as rows of `early_arrivals`, with the text beside the fields of the
 * record. Loading gives the records alone, and a text is fetched singly by its id.
 */
import type { Database } from "#platform/database.ts";
import type { EarlyArrival } from "#records/early-arrival.ts";

/** Keeps one, in one write with making room for it. */
export function keepEarly(
  db: Database,
  arrival: EarlyArrival,
  text: string,
  givingWay: readonly string[],
): void {
  const { id, lacks, group, sender, tag, relayAt, keptAt, size } = arrival;
  // Goes before the insert: were the new id in `givingWay` too, the other order would delete the
  // row just written.
  dropEarly(db, givingWay);
  db.run(
    `INSERT OR IGNORE INTO early_arrivals (id, lacks, grp, sender, tag, relay_at, kept_at, size, content)
        VALUES (@id, @lacks, @grp, @sender, @tag, @relay_at, @kept_at, @size, @content)`,
    {
      id,
      lacks,
      grp: group,
      sender,
      tag,
      relay_at: relayAt ?? null,
      kept_at: keptAt,
      size,
      content: text,
    },
  );
}

export function dropEarly(db: Database, ids: readonly string[]): void {
  // The ids are bound as one JSON array, so a single statement serves a list of any length, and an
  // empty list deletes nothing.
  db.run("DELETE FROM early_arrivals WHERE id IN (SELECT value FROM json_each(?))", JSON.stringify(ids));
}

/** In the order in which they came, without their texts. */
export function loadEarly(db: Database): EarlyArrival[] {
  return db
    .all<Omit<EarlyArrival, "relayAt"> & { relayAt: number | null }>(
      `SELECT id, lacks, grp AS "group", sender, tag, relay_at AS relayAt, kept_at AS keptAt, size
      FROM early_arrivals ORDER BY seq`,
    )
    .map((row) => ({ ...row, relayAt: row.relayAt ?? undefined }));
}

export function loadEarlyText(db: Database, id: string): string | undefined {
  return db.get<{ content: string }>("SELECT content FROM early_arrivals WHERE id = ?", id)?.content;
}
