/** Runs one piece of work after the other, in the order in which they came. */
export class Serial {
  #last: Promise<unknown> = Promise.resolve();
  #waiting = 0;

  run<T>(work: () => T | Promise<T>): Promise<T> {
    this.#waiting++;
    const result = this.#last.then(work).finally(() => this.#waiting--);
    this.#last = result.catch(() => {});
    // A fresh promise, so that a failure which the caller ignores is still reported as an unhandled rejection.
    return result.then((value) => value);
  }

  /** How many pieces of work there are, with the one that is running. */
  get length(): number {
    return this.#waiting;
  }

  get isEmpty(): boolean {
    return this.#waiting === 0;
  }

  /** When all that has come so far is done. */
  async idle(): Promise<void> {
    await this.#last;
  }
}

/** One `Serial` for each name, kept only while it has work. */
export class SerialByName {
  #queues = new Map<string, Serial>();

  lengthOf(name: string): number {
    return this.#queues.get(name)?.length ?? 0;
  }

  /** When none has work any more, also none that came meanwhile. */
  async idle(): Promise<void> {
    for (const queue of this.#queues.values()) while (!queue.isEmpty) await queue.idle();
  }

  async run<T>(name: string, work: () => T | Promise<T>): Promise<T> {
    const queue = this.#queues.get(name) ?? new Serial();
    this.#queues.set(name, queue);
    try {
      return await queue.run(work);
    } finally {
      // A newer queue may have replaced this one meanwhile.
      if (queue.isEmpty && this.#queues.get(name) === queue) this.#queues.delete(name);
    }
  }
}

/**
 * Runs the same work on demand, never twice at a time. Callers that come during a run share the next one, since the
 * present run may have begun before the change that they care about.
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
