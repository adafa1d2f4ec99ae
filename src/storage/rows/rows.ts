import { asObject, asTexts } from "#core/json.ts";

/** How the value of a row is kept as JSON. */
export interface RowForm<Value> {
  /** Nothing for what isn't such a value. */
  read(json: unknown): Value | undefined;
  /** Only for a value that isn't JSON as it stands. */
  write?(value: Value): unknown;
  /**
   * Splits into rows what an earlier version kept in the key store. Only where that was neither an object by id nor a
   * list of ids.
   */
  split?(json: unknown): [id: string, json: unknown][];
}

/** What may be known of a table by those who don't own it. */
export type ById<Value> = Pick<ReadonlyMap<string, Value>, "get" | "has">;

/**
 * One value for each person or chat, at hand without waiting. A change counts at once and is written soon after, in
 * one transaction with the others of its turn; `await app.rows.saved()` waits for that. Values are replaced, never
 * changed in place.
 */
export class Rows<Value> {
  readonly #values = new Map<string, Value>();

  constructor(
    private readonly form: RowForm<Value>,
    /** Throws when no change can be taken. */
    private readonly keep: (id: string, text: string | null) => void,
  ) {}

  /** For the owner to show to others. It follows all changes. */
  get all(): ReadonlyMap<string, Value> {
    return this.#values;
  }

  get(id: string): Value | undefined {
    return this.#values.get(id);
  }

  has(id: string): boolean {
    return this.#values.has(id);
  }

  /** `undefined` deletes the row. Returns whether anything changed. */
  set(id: string, value: Value | undefined): boolean {
    const text = this.#textOf(value);
    if (text === this.#textOf(this.#values.get(id))) return false;
    this.keep(id, text);
    if (value === undefined) this.#values.delete(id);
    else this.#values.set(id, value);
    return true;
  }

  delete(id: string): boolean {
    return this.set(id, undefined);
  }

  /** One part of each row, as if it were a table of its own. */
  part<Part>(partOf: (value: Value) => Part): ById<Part> {
    const get = (id: string) => {
      const value = this.get(id);
      return value === undefined ? undefined : partOf(value);
    };
    return { get, has: (id) => this.has(id) };
  }

  /** For the store: a row as it lies on the disk. */
  restore(id: string, text: string): void {
    const value = this.form.read(JSON.parse(text));
    if (value !== undefined) this.#values.set(id, value);
  }

  /** For the store: the rows in what the key store has under this table's name. */
  split(json: unknown): [id: string, json: unknown][] {
    if (this.form.split) return this.form.split(json);
    return Array.isArray(json) ? asTexts(json).map((id) => [id, true]) : Object.entries(asObject(json) ?? {});
  }

  #textOf(value: Value | undefined): string | null {
    return value === undefined ? null : JSON.stringify(this.form.write?.(value) ?? value);
  }
}
