/** Runs one piece of work after the other, in the order in which they came. */
export class Serial {
  #last: Promise<unknown> = Promise.resolve();

  run<T>(work: () => T | Promise<T>): Promise<T> {
    const result = this.#last.then(work);
    this.#last = result.catch(() => {});
    // A promise of its own, so that a failure which nobody looks at still counts as one.
    return result.then((value) => value);
  }

  /** When all that has come so far is done. */
  async idle(): Promise<void> {
    await this.#last;
  }
}
