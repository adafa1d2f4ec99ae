import type { AppState } from "../hall.ts";

/** A choice of the user's that shows at once, and goes back to what is on the disk when it can't be stored. */
export class StoredChoice<Value> {
  #shown: Value;
  #stored: Value;
  #chosen = false;

  constructor(
    private readonly app: Pick<AppState, "changed">,
    usual: Value,
    private readonly save: (value: Value) => Promise<void>,
  ) {
    this.#shown = usual;
    this.#stored = usual;
  }

  get shown(): Value {
    return this.#shown;
  }

  /** What the next start would find. */
  get stored(): Value {
    return this.#stored;
  }

  /** Takes what was read at the start, unless the user has chosen meanwhile. */
  loaded(value: Value): void {
    if (this.#chosen) return;
    this.#stored = value;
    this.#show(value);
  }

  /** Makes a choice, which is done once it is stored. */
  async choose(value: Value): Promise<void> {
    this.#chosen = true;
    this.#show(value);
    try {
      await this.save(value);
      this.#stored = value;
    } catch (error) {
      // A later choice that is still being written decides for itself.
      if (this.#shown === value) this.#show(this.#stored);
      throw error;
    }
  }

  #show(value: Value): void {
    if (value === this.#shown) return;
    this.#shown = value;
    this.app.changed();
  }
}
