import type { DisplayRow } from "#records/media/media-album.ts";
import type { Visit } from "../visit.ts";

/** The rows that the user has picked, to do one thing with all of them. */
export class Selection {
  /** Each by the id of its first message. */
  readonly picked = new Set<string>();

  constructor(private readonly visit: Visit) {}

  get selecting(): boolean {
    return this.picked.size > 0;
  }

  /** In the order of the list. */
  get pickedRows(): DisplayRow[] {
    return this.visit.list.rows.filter(({ message }) => this.picked.has(message.id));
  }

  toggleRow({ message: { id } }: DisplayRow): void {
    if (!this.picked.delete(id)) this.picked.add(id);
    this.visit.changed();
  }

  /** Rows that have gone are no longer picked. */
  keepAmong(rows: readonly DisplayRow[]): void {
    if (!this.selecting) return;
    const there = new Set(rows.map(({ message }) => message.id));
    const gone = [...this.picked].filter((id) => !there.has(id));
    for (const id of gone) this.picked.delete(id);
    if (gone.length > 0) this.visit.changed();
  }

  clearPicks(): void {
    if (!this.selecting) return;
    this.picked.clear();
    this.visit.changed();
  }
}
