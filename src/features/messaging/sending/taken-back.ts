import { Family } from "#core/family.ts";

/** Messages that the user has taken back from the others, by wire id. They must not get there again, nor anything that tells of them. */
export class TakenBack extends Family {
  /** Those that have gone from here as well. No later run has anything left to say of them. */
  readonly #unsent = new Set<string>();

  noteUnsent(wire: string): void {
    this.#unsent.add(wire);
  }

  /** For one that stays here. */
  keep(chat: string, wire: string): void {
    const { withdrawn } = this.app.rows;
    if (!withdrawn.get(chat)?.has(wire)) withdrawn.set(chat, new Set(withdrawn.get(chat)).add(wire));
  }

  has(chat: string, wire: string): boolean {
    return this.#unsent.has(wire) || this.app.rows.withdrawn.get(chat)?.has(wire) === true;
  }
}
