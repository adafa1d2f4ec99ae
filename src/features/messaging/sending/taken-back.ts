import { Family } from "#core/family.ts";

/**
 * Messages that the user has taken back from the others, by wire id. They must not get there again, nor anything that tells of them. Each is
 * noted here as soon as the outbox has its unsend.
 */
export class TakenBack extends Family {
  readonly #noted = new Set<string>();

  /** For one that is gone from its chat too, now or since an earlier `keep`. */
  note(chat: string, wire: string): void {
    this.#noted.add(wire);
    const { withdrawn } = this.app.rows;
    const left = [...(withdrawn.get(chat) ?? [])].filter((one) => one !== wire);
    withdrawn.set(chat, left.length > 0 ? new Set(left) : undefined);
  }

  /** For one that stays in its chat: later runs have to know of it too. */
  keep(chat: string, wire: string): void {
    this.#noted.add(wire);
    const { isOpen, withdrawn } = this.app.rows;
    if (isOpen && !withdrawn.get(chat)?.has(wire))
      withdrawn.set(chat, new Set(withdrawn.get(chat)).add(wire));
  }

  has(wire: string): boolean {
    return this.#noted.has(wire) || [...this.app.rows.withdrawn.all.values()].some((kept) => kept.has(wire));
  }
}
