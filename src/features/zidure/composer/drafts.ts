import { sameData } from "#core/same-data.ts";
import { Keeper } from "../state/kept-document.ts";
import { allRecords } from "../state/merging-forms.ts";
import { draftOf, type EchoDraft } from "../state/v4-records.ts";

/** Posts that the user hasn't posted yet, public ones and those for communities, the newest first. They are kept from the first word on. */
export class Drafts extends Keeper {
  readonly #kept = this.document.keep(
    "drafts",
    allRecords((one) => one.id, draftOf),
  );
  /** The drafts whose composers are on the screen. */
  readonly #open = new Set<string>();
  /** The drafts that were posted while the lock had taken all drafts away. */
  readonly #posted = new Set<string>();
  #lastId = 0;

  override async storeOpened(): Promise<void> {
    for (const id of this.#posted) this.dropDraft(id);
    this.#posted.clear();
    // Otherwise nobody can tell which files are still needed.
    if (!this.document.isWritable) return;
    const files = this.#kept.value.flatMap(({ media = [] }) => media.map(({ id }) => id));
    await this.app.storage.keepOnly("drafts", new Set(files));
  }

  /** The kept drafts, without those that are being written. */
  get all(): readonly EchoDraft[] {
    return this.allWith(undefined);
  }

  /** The same drafts as `all`, with `opened` among them also while it is being written. */
  allWith(opened: string | undefined): readonly EchoDraft[] {
    return this.#kept.value.filter(({ id }) => id === opened || !this.#open.has(id));
  }

  get(id: string): EchoDraft | undefined {
    return this.#kept.value.find((draft) => draft.id === id);
  }

  /** For backups and other devices: what is attached stays here. */
  get words(): readonly EchoDraft[] {
    return this.#kept.value
      .filter((draft) => wordsOf(draft) !== "")
      .map(({ media: _, place: __, ...words }) => words);
  }

  /** In microseconds, as other devices name theirs. Two can begin in one tick of the clock. */
  newId(): string {
    this.#lastId = Math.max(this.app.clock.now() * 1000, this.#lastId + 1);
    return `d${this.#lastId}`;
  }

  /** What was being written there when the lock came or the program ended, or a reply that the user has left. */
  begunAt(place: string): EchoDraft | undefined {
    return this.all.find((draft) => draft.place === place);
  }

  /** Notes that a draft's composer is on the screen, until the function that this gives is called. */
  open(id: string): () => void {
    this.#open.add(id);
    this.app.changed();
    return () => {
      this.#open.delete(id);
      this.app.changed();
    };
  }

  /** Keeps a draft. One with nothing in it isn't kept. */
  putDraft(draft: EchoDraft): void {
    const known = this.get(draft.id);
    if (isBlank(draft)) this.dropDraft(draft.id);
    else if (this.document.isOpen && !sameData({ ...known, at: 0 }, { ...draft, at: 0 })) {
      this.#keep([draft, ...this.#kept.value.filter((one) => one !== known)]);
      // Nobody sees each letter of what is being written but its own composer.
      if (!this.#open.has(draft.id)) this.app.changed();
    }
  }

  dropDraft(id: string): void {
    if (!this.document.isOpen) this.#posted.add(id);
    else if (this.get(id)) {
      this.#keep(this.#kept.value.filter((draft) => draft.id !== id));
      this.app.changed();
    }
  }

  /** Settles when all of them are on the disk, with what is attached. */
  async saved(): Promise<void> {
    await this.app.zidure.draftFiles.saved();
    await this.document.saved();
  }

  #keep(drafts: readonly EchoDraft[]): void {
    this.#kept.value = [...drafts];
    this.document.save();
  }
}

export function isBlank(draft: EchoDraft): boolean {
  return !wordsOf(draft) && !draft.media?.length;
}

/** The title and the text, as one. */
export function wordsOf({ text, title }: Pick<EchoDraft, "text" | "title">): string {
  return [title, text].filter((part) => part.trim()).join("\n\n");
}
