import type { AppState } from "#core/hall.ts";
import type { RowStore } from "./row-store.ts";
import type { Rows } from "./rows.ts";

/** What the user is writing, by where it stands. A `Map` will do where it needn't last. */
export interface WrittenWords<Value> {
  get(id: string): Value | undefined;
  set(id: string, value: Value): void;
  delete(id: string): void;
  clear(): void;
}

/** What the user is writing, as rows. While those can't be read, it stays in memory: nobody should have to wait with a text. */
export class WordRows<Value> implements WrittenWords<Value> {
  readonly #inMemory = new Map<string, Value>();

  constructor(
    private readonly app: AppState,
    private readonly rowsOf: (store: RowStore) => Rows<Value>,
  ) {}

  get(id: string): Value | undefined {
    return this.#inMemory.get(id) ?? this.#rows.get(id);
  }

  set(id: string, value: Value): void {
    if (!this.app.rows.isOpen) return void this.#inMemory.set(id, value);
    this.#inMemory.delete(id);
    this.#rows.set(id, value);
  }

  delete(id: string): void {
    this.#inMemory.delete(id);
    if (this.app.rows.isOpen) this.#rows.delete(id);
  }

  clear(): void {
    for (const id of [...this.#inMemory.keys(), ...this.#rows.all.keys()]) this.delete(id);
  }

  get #rows(): Rows<Value> {
    return this.rowsOf(this.app.rows);
  }
}
