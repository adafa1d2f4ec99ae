import { Family } from "#core/family.ts";

/**
 * Messages that the user has taken back from the others, by wire id. They must not get there again, nor anything that tells of them. Each is
 * noted here as soon as the outbox has its unsend.
 */
export class TakenBack extends Family {
  readonly #noted = new Set<string>();

  note(wire: string): void {
    this.#noted.add(wire);
  }

  /** For one that stays in its chat: later runs have to know of it too. */
  keep(chat: string, wire: string): void {
    this.note(wire);
    const { isOpen, withdrawn } = this.app.rows;
    if (isOpen && !withdrawn.get(chat)?.has(wire))
      withdrawn.set(chat, new Set(withdrawn.get(chat)).add(wire));
  }

  has(wire: string): boolean {
    return this.#noted.has(wire) || [...this.app.rows.withdrawn.all.values()].some((kept) => kept.has(wire));
  }
}
