export type SqlValue = string | number | bigint | Uint8Array | null;

/** A synchronous handle of an encrypted SQLite file. Only the thread beside the file holds one. */
export interface Database {
  run(sql: string, ...values: SqlValue[]): { changes: number; lastId: number };
  get<Row>(sql: string, ...values: SqlValue[]): Row | undefined;
  all<Row>(sql: string, ...values: SqlValue[]): Row[];
  /** All of the work is kept, or none of it. */
  transaction<T>(work: () => T): T;
  close(): void;
}

export type OpenDatabase = (path: string, key: string) => Database;
