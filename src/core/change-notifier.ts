/** Calls its listeners, in the order in which they came, whenever something that a view may show has changed. */
export class ChangeNotifier {
  #listeners = new Set<() => void>();

  /** Gives what ends it. */
  listen(listener: () => void): () => void {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  }

  /** Settles as soon as it holds. Whoever brings that about announces it. */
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

  /** The one way to announce a change. A record counts its own, so that a row knows when to draw itself again. */
  changed(record?: { rev: number }): void {
    if (record) record.rev++;
    for (const listener of this.#listeners) listener();
  }
}
