import type { StoredValue } from "./stored-value.ts";

/** Ids that are kept in the key store and at hand without waiting. */
export class KeptSet {
  #ids = new Set<string>();

  constructor(private readonly stored: StoredValue<ReadonlySet<string>>) {}

  async load(): Promise<void> {
    this.#ids = new Set(await this.stored.read());
  }

  has(id: string | undefined): boolean {
    return id !== undefined && this.#ids.has(id);
  }

  [Symbol.iterator](): Iterator<string> {
    return this.#ids.values();
  }

  /** Gives whether that changed anything, once it is stored. What can't be stored is undone. */
  put(id: string, on: boolean): Promise<boolean> {
    return this.putAll([id], on);
  }

  async putAll(ids: readonly string[], on: boolean): Promise<boolean> {
    const changed = ids.filter((id) => this.#ids.has(id) !== on);
    if (changed.length === 0) return false;
    this.#turn(changed, on);
    try {
      await this.stored.save(this.#ids);
    } catch (error) {
      this.#turn(changed, !on);
      throw error;
    }
    return true;
  }

  #turn(ids: readonly string[], on: boolean): void {
    for (const id of ids) {
      if (on) this.#ids.add(id);
      else this.#ids.delete(id);
    }
  }
}
