import { type DisplayRow, rowKey } from "#records/media/media-album.ts";
import type { Visit } from "../visit.ts";

/** The rows that the user has picked, to do one thing with all of them. */
export class Selection {
  /** Each by its key, which an album keeps while its items come and go. */
  readonly picked = new Set<string>();

  constructor(private readonly visit: Visit) {}

  get selecting(): boolean {
    return this.picked.size > 0;
  }

  /** In the order of the list. */
  get pickedRows(): DisplayRow[] {
    return this.visit.list.rows.filter((row) => this.picked.has(rowKey(row)));
  }

  toggleRow(row: DisplayRow): void {
    const key = rowKey(row);
    if (!this.picked.delete(key)) this.picked.add(key);
    this.visit.changed();
  }

  /** Keeps only these rows picked, since others have gone. */
  keepAmong(rows: readonly DisplayRow[]): void {
    if (!this.selecting) return;
    const there = new Set(rows.map(rowKey));
    const gone = [...this.picked].filter((key) => !there.has(key));
    for (const key of gone) this.picked.delete(key);
    if (gone.length > 0) this.visit.changed();
  }

  clearPicks(): void {
    if (!this.selecting) return;
    this.picked.clear();
    this.visit.changed();
  }
}
