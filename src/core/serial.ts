/** Runs one piece of work after the other, in the order in which they came. */
export class Serial {
  #last: Promise<unknown> = Promise.resolve();
  #waiting = 0;

  run<T>(work: () => T | Promise<T>): Promise<T> {
    this.#waiting++;
    const result = this.#last.then(work).finally(() => this.#waiting--);
    this.#last = result.catch(() => {});
    // A promise of its own, so that a failure which nobody looks at still counts as one.
    return result.then((value) => value);
  }

  get isEmpty(): boolean {
    return this.#waiting === 0;
  }

  /** When all that has come so far is done. */
  async idle(): Promise<void> {
    await this.#last;
  }
}

/** A queue for each name, for as long as something stands in it. */
export class SerialByName {
  #queues = new Map<string, Serial>();

  async run<T>(name: string, work: () => T | Promise<T>): Promise<T> {
    const queue = this.#queues.get(name) ?? new Serial();
    this.#queues.set(name, queue);
    try {
      return await queue.run(work);
    } finally {
      // Another one may stand in its place by now.
      if (queue.isEmpty && this.#queues.get(name) === queue) this.#queues.delete(name);
    }
  }
}

/**
 * One piece of work, whoever asks for it, and never twice at a time. Who comes while it is being done shares the next
 * round: the present one may have begun before what they know of.
 */
export class Rounds<T> {
  #rounds = new Serial();
  #next: Promise<T> | undefined;

  constructor(private readonly work: () => Promise<T>) {}

  run(): Promise<T> {
    this.#next ??= this.#rounds.run(() => {
      this.#next = undefined;
      return this.work();
    });
    return this.#next;
  }
}
