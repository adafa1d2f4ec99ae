import { Family } from "#core/family.ts";
import { Serial } from "#core/serial.ts";

/**
 * A history that couldn't be read and was set aside, one whose file was gone, or the same of the keys of others; or what came before
 * this device was linked, or while it was off for so long that only the user's others have it.
 */
export type Loss = "damaged_history" | "missing_history" | "missing_keys" | "missed_chats";

/** What this device has lost. Often nobody is there when it is found, so it is kept until the user has read it. */
export class Losses extends Family {
  #known: ReadonlySet<string> = new Set();
  readonly #turns = new Serial();

  override load(): Promise<void> {
    return this.#turns.run(async () => {
      this.#known = await this.app.secureStore.lostHere.read();
    });
  }

  has(loss: Loss): boolean {
    return this.#known.has(loss) && !this.app.quiet.decoyActive;
  }

  note(loss: Loss): Promise<void> {
    return this.#change((known) => known.add(loss));
  }

  /** The user has read it. */
  close(loss: Loss): Promise<void> {
    return this.#change((known) => known.delete(loss));
  }

  #change(change: (known: Set<string>) => unknown): Promise<void> {
    const { lostHere } = this.app.secureStore;
    return this.#turns.run(async () => {
      const known = new Set(await lostHere.read());
      change(known);
      this.#known = known;
      this.app.changed();
      await lostHere.keep(known);
    });
  }
}
