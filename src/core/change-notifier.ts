/** Calls its listeners, in the order in which they came, whenever something that a view may show has changed. */
export class ChangeNotifier {
  #listeners = new Set<() => void>();

  /** Returns a function that removes the listener. */
  listen(listener: () => void): () => void {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  }

  /** Settles as soon as `holds` is true. It is checked again at each `changed`. */
  until(holds: () => boolean): Promise<void> {
    if (holds()) return Promise.resolve();
    return new Promise((resolve) => {
      const end = this.listen(() => {
        if (!holds()) return;
        end();
        resolve();
      });
    });
  }

  /** The one way to announce a change. It raises the record's `rev`, so that a row knows when to draw itself again. */
  changed(record?: { rev: number }): void {
    if (record) record.rev++;
    for (const listener of this.#listeners) listener();
  }
}
