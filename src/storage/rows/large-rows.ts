import { orNone } from "#core/or-none.ts";
import { RecentMap } from "#core/recent-map.ts";
import { PlatformError } from "#platform/platform.ts";
import { type RowForm, textOf } from "./row-forms.ts";
import type { RowKeeper } from "./rows.ts";

const mostAtHand = 500;

/**
 * Like `Rows`, for values of a kilobyte and more, which would slow the start if all were read. Which rows there are is
 * known without waiting; a value comes from the disk when it is needed.
 */
export class LargeRows<Value> {
  readonly #ids = new Set<string>();
  readonly #recent = new RecentMap<Value>(mostAtHand);

  constructor(
    readonly form: RowForm<Value>,
    private readonly keeper: RowKeeper,
  ) {}

  has(id: string): boolean {
    return this.#ids.has(id);
  }

  /** Nothing only when there is no such row: one that can't be read is a failure. */
  async read(id: string): Promise<Value | undefined> {
    if (!this.has(id) || this.#recent.has(id)) return this.#recent.get(id);
    const text = await this.keeper.fetch(id);
    // The row may have been changed meanwhile.
    if (!this.has(id) || this.#recent.has(id)) return this.#recent.get(id);
    const value = text === undefined ? undefined : this.form.read(orNone(() => JSON.parse(text)));
    if (value === undefined) throw new PlatformError("damaged", "a row can't be read");
    this.#recent.set(id, value);
    return value;
  }

  set(id: string, value: Value): void {
    const text = textOf(this.form, value);
    if (text === textOf(this.form, this.#recent.get(id))) return;
    this.keeper.keep(id, text);
    this.#ids.add(id);
    this.#recent.set(id, value);
  }

  delete(id: string): void {
    if (!this.has(id)) return;
    this.keeper.keep(id, null);
    this.#ids.delete(id);
    this.#recent.delete(id);
  }

  /** For the store: this row is on the disk. */
  restore(id: string): void {
    this.#ids.add(id);
  }
}
