/** A record that is changed in place, and that views draw. */
export interface ChangingRecord {
  /** It rises with each change, so a view that reads it misses none. */
  readonly rev: number;
}

/** The only way to change such a record. */
export function change<Kind extends ChangingRecord>(
  record: Kind,
  changes: Partial<Omit<Kind, keyof ChangingRecord>>,
): void {
  const names = Object.keys(changes) as (keyof typeof changes)[];
  if (names.some((name) => !Object.is(record[name], changes[name])))
    Object.assign(record, changes, { rev: record.rev + 1 });
}

/** Rises when any of them changes. */
export function revOf(records: readonly ChangingRecord[]): number {
  return records.reduce((sum, { rev }) => sum + rev, 0);
}
