import { Family } from "#core/family.ts";
import type { EchoDraft } from "../../state/v4-records.ts";

/** A post for a community whose composer is open. */
export interface OpenDraft {
  /** What it was opened for: a community, or one of its posts. */
  readonly place: string;
  toDraft(): EchoDraft;
}

/** Posts that the user keeps for later, public ones and those for communities, the newest first. */
export class Drafts extends Family {
  readonly #open = new Set<OpenDraft>();
  /** The drafts that the lock or an update has closed, by their places. */
  readonly #interrupted = new Map<string, string>();
  /** They were posted while the lock had taken all drafts away. */
  readonly #posted = new Set<string>();
  #lastId = 0;

  /** The lock is coming. Afterwards nothing can be kept. */
  override hangUp(): void {
    for (const open of this.#open) this.interrupt(open);
  }

  /** The user hasn't left it. Its composer begins with it again. */
  interrupt(open: OpenDraft): void {
    const draft = open.toDraft();
    if (isBlank(draft)) return;
    this.putDraft(draft);
    this.#interrupted.set(open.place, draft.id);
  }

  override storeOpened(): void {
    for (const id of this.#posted) this.dropDraft(id);
    this.#posted.clear();
  }

  get all(): readonly EchoDraft[] {
    return this.app.zidure.holdings.drafts.value;
  }

  /** In microseconds, as other devices name theirs. Two can begin in one tick of the clock. */
  newId(): string {
    this.#lastId = Math.max(this.app.clock.now() * 1000, this.#lastId + 1);
    return `d${this.#lastId}`;
  }

  /** What was closed there. */
  interruptedAt(place: string): EchoDraft | undefined {
    return this.all.find(({ id }) => id === this.#interrupted.get(place));
  }

  /** Keeps it when the lock comes. Gives a function that ends this. */
  follow(open: OpenDraft): () => void {
    this.#open.add(open);
    this.#interrupted.delete(open.place);
    return () => void this.#open.delete(open);
  }

  /** One without any words isn't kept. */
  putDraft(draft: EchoDraft): void {
    const others = this.all.filter(({ id }) => id !== draft.id);
    this.#keep(isBlank(draft) ? others : [draft, ...others]);
  }

  dropDraft(id: string): void {
    if (!this.app.zidure.v4Document.isOpen) this.#posted.add(id);
    else if (this.all.some((draft) => draft.id === id))
      this.#keep(this.all.filter((draft) => draft.id !== id));
  }

  #keep(drafts: readonly EchoDraft[]): void {
    this.app.zidure.holdings.drafts.value = [...drafts];
    this.app.changed();
    this.app.zidure.v4Document.save();
  }
}

export function isBlank({ text, title }: Pick<EchoDraft, "text" | "title">): boolean {
  return !text.trim() && !title.trim();
}
