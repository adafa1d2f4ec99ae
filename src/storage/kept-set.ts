import type { StoredValue } from "./stored-value.ts";

/** Ids that are kept in the key store and at hand without waiting. */
export class KeptSet {
  #ids = new Set<string>();

  constructor(private readonly stored: StoredValue<ReadonlySet<string>>) {}

  async load(): Promise<void> {
    this.#ids = new Set(await this.stored.read());
  }

  /** When the account is taken off this computer. What is stored goes with all else. */
  forget(): void {
    this.#ids.clear();
  }

  has(id: string | undefined): boolean {
    return id !== undefined && this.#ids.has(id);
  }

  [Symbol.iterator](): Iterator<string> {
    return this.#ids.values();
  }

  /** Gives whether that changed anything, once it is stored. What can't be stored is undone. */
  async put(id: string, on: boolean): Promise<boolean> {
    if (this.#ids.has(id) === on) return false;
    this.#turn(id, on);
    try {
      await this.stored.save(this.#ids);
    } catch (error) {
      this.#turn(id, !on);
      throw error;
    }
    return true;
  }

  #turn(id: string, on: boolean): void {
    if (on) this.#ids.add(id);
    else this.#ids.delete(id);
  }
}
