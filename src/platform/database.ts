import { Over } from "./over.ts";

export type SqlValue = string | number | bigint | Uint8Array | null;
/** One for each question mark, or all of them by their names in the statement. */
type SqlValues = SqlValue[] | [Readonly<Record<string, SqlValue>>];

/** A synchronous handle of an encrypted SQLite file. Only the thread beside the file holds one. */
export interface Database {
  /** The disk had no room for what others need to share the file, so until `share`, nobody else can open it. */
  readonly isCramped: boolean;
  run(sql: string, ...values: SqlValues): { changes: number; lastId: number };
  get<Row>(sql: string, ...values: SqlValue[]): Row | undefined;
  all<Row>(sql: string, ...values: SqlValue[]): Row[];
  /** Rows as lists, in the order of the columns: for wide tables twice as fast. */
  lists(sql: string, ...values: SqlValue[]): SqlValue[][];
  /** Gives rows as lists one at a time, for as long as `take` gives true. It must not ask the file anything. */
  walk(sql: string, values: SqlValue[], take: (row: SqlValue[]) => boolean): void;
  /** All of the work is kept, or none of it. */
  transaction<T>(work: () => T): T;
  /** Runs reads in one transaction: they see the same state, and many small ones are quicker. */
  snapshot<T>(work: () => T): T;
  /** Writes into the file what still lies beside it. False when somebody reads there: it doesn't wait for them. */
  bringUpToDate(): boolean;
  /** Lets others open the file too. False when the disk has no room for that. */
  share(): boolean;
  close(): void;
}

/** Stands in for a file that isn't open. Nobody may take what it can't tell for "there is none", or what it drops for kept. */
export const closed: Database = {
  isCramped: false,
  run: refuse,
  get: refuse,
  all: refuse,
  lists: refuse,
  walk: refuse,
  transaction: refuse,
  snapshot: refuse,
  bringUpToDate: refuse,
  share: refuse,
  close() {},
};

function refuse(): never {
  throw new Over("the file is closed");
}

/** The file beside them that takes some of the disk until a deletion needs it. */
export const keptRoom = "velmura_room";

/** The folder in which the encrypted files lie. */
export interface Databases {
  readonly folder: string;
  /** Opens or creates a file. Fails with "damaged" when there is one that this key can't read. */
  open(name: string, key: string): Database;
  /** Nothing when there is no such file. */
  size(name: string): number | undefined;
  rename(name: string, to: string): void;
  /** With what lies beside it. */
  remove(name: string): void;
  /** Takes some of the disk, so that there is room for deleting once it is full. Nothing where it already is. */
  keepRoom(): void;
  /** Gives it back to the disk. */
  giveRoom(): void;
}
