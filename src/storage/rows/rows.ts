import { type RowForm, textOf } from "./row-forms.ts";

/** The way from one table to the disk. Values are JSON. */
export interface RowKeeper {
  /** Null deletes the row. Throws when no change can be taken. */
  keep(id: string, text: string | null): void;
  fetch(id: string): Promise<string | undefined>;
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
    readonly form: RowForm<Value>,
    private readonly keeper: RowKeeper,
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
    const text = textOf(this.form, value);
    if (text === textOf(this.form, this.#values.get(id))) return false;
    this.keeper.keep(id, text);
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
  restore(id: string, json: unknown): void {
    const value = this.form.read(json);
    if (value !== undefined) this.#values.set(id, value);
  }
}
