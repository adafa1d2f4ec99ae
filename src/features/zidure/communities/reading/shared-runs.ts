/**
 * Callers that come while the same work runs share that run. Whoever has changed something that it reads asks for one that
 * begins anew: all of those share the next.
 */
export class SharedRuns<Result> {
  readonly #running = new Map<string, Promise<Result>>();
  readonly #next = new Map<string, Promise<Result>>();

  constructor(private readonly work: (name: string) => Promise<Result>) {}

  run(name: string, { anew = false } = {}): Promise<Result> {
    const running = this.#running.get(name);
    if (!running) return this.#begin(name);
    if (!anew) return running;
    const after = () => {
      this.#next.delete(name);
      return this.run(name);
    };
    const next = this.#next.get(name) ?? running.then(after, after);
    this.#next.set(name, next);
    return next;
  }

  #begin(name: string): Promise<Result> {
    const run = this.work(name).finally(() => this.#running.delete(name));
    this.#running.set(name, run);
    return run;
  }
}
