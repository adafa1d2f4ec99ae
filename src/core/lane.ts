/** Lets only so many pieces of work run at a time, in the order in which they came, or the last one first. */
export class Lane {
  #running = 0;
  readonly #waiting = new Set<() => void>();

  constructor(
    private readonly most: number,
    private readonly order: "firstCome" | "lastCome" = "firstCome",
  ) {}

  /** When one of the signals fires, the work starts at once, however many others run. */
  async run<T>(work: () => Promise<T>, ...skipQueue: AbortSignal[]): Promise<T> {
    await this.#turn(skipQueue);
    try {
      return await work();
    } finally {
      this.#running--;
      const [next] = this.order === "firstCome" ? this.#waiting : [...this.#waiting].slice(-1);
      if (this.#running < this.most) next?.();
    }
  }

  #turn(skipQueue: AbortSignal[]): Promise<void> {
    return new Promise((resolve) => {
      const start = () => {
        this.#waiting.delete(start);
        for (const signal of skipQueue) signal.removeEventListener("abort", start);
        this.#running++;
        resolve();
      };
      if (this.#running < this.most || skipQueue.some(({ aborted }) => aborted)) return start();
      this.#waiting.add(start);
      for (const signal of skipQueue) signal.addEventListener("abort", start);
    });
  }
}
