import { Clock, type Timer } from "#platform/clock.ts";
import { nodeIsWorking } from "./node-work.ts";

export const seconds = (count: number): number => count * 1000;
export const minutes = (count: number): number => count * 60_000;
export const hours = (count: number): number => count * 3_600_000;
export const days = (count: number): number => hours(24 * count);

/** How many turns of Node's loop in a row must bring nothing new before all counts as done. */
const quietTurns = 30;

/** Time that stands still until a test moves it. Phones and relay of one test share it. */
export class TestClock extends Clock {
  #now: number;
  #timers: { due: number; run: () => unknown }[] = [];
  #working = 0;
  #moves = 0;
  protected override readonly longestSleep = Number.POSITIVE_INFINITY;

  /** Usually the real time, since that is what files on disk carry. */
  constructor(now = Date.now()) {
    super();
    this.#now = now;
  }

  now(): number {
    return this.#now;
  }

  steady(): number {
    return this.#now;
  }

  after(ms: number, run: () => unknown): Timer {
    const timer = { due: this.#now + Math.max(0, ms), run };
    this.#timers.push(timer);
    this.#moves++;
    return {
      stop: () => {
        this.#timers = this.#timers.filter((one) => one !== timer);
      },
    };
  }

  override breathe(): Promise<void> {
    return new Promise(setImmediate);
  }

  /** Runs what falls due on the way, in order, and waits for what comes of it. */
  async skip(ms: number): Promise<void> {
    const end = this.#now + ms;
    for (;;) {
      await this.settle();
      const next = this.#take(end);
      if (!next) break;
      this.#now = next.due;
      this.#run(next);
    }
    this.#now = end;
  }

  /** A computer that slept: the time has passed at once, and each timer that fell due runs a single time. */
  async jump(ms: number): Promise<void> {
    await this.settle();
    this.#now += ms;
    const due = this.#timers.length;
    for (let count = 0; count < due; count++) {
      const next = this.#take(this.#now);
      if (next) this.#run(next);
    }
    await this.settle();
  }

  /** Waits until all work is done, except what waits for this clock's own timers. */
  async settle(): Promise<void> {
    for (let quiet = 0; quiet < quietTurns; quiet++) {
      const before = this.#moves;
      const working = this.#working > 0 || nodeIsWorking();
      // Turning the loop while other threads work would take the processor from them.
      await new Promise((resolve) => (working ? setTimeout(resolve, 1) : setImmediate(resolve)));
      if (working || this.#moves !== before) quiet = 0;
    }
  }

  /** Tells `settle` that something has happened of which more may come. */
  stir(): void {
    this.#moves++;
  }

  /** Gives the object with its calls counted as work that the clock waits for. */
  watch<T extends object>(object: T): T {
    return new Proxy(object, {
      get: (target, name) => {
        const member: unknown = Reflect.get(target, name);
        if (typeof member !== "function") return member;
        return (...args: unknown[]) => {
          const result: unknown = member.apply(target, args);
          if (result instanceof Promise) this.#count(result);
          return result;
        };
      },
    });
  }

  #take(end: number) {
    const [next] = this.#timers.filter(({ due }) => due <= end).sort((a, b) => a.due - b.due);
    this.#timers = this.#timers.filter((one) => one !== next);
    return next;
  }

  /** What it throws fails the test, as an error that nobody handled. */
  async #run({ run }: { run: () => unknown }): Promise<void> {
    await run();
  }

  async #count(work: Promise<unknown>): Promise<void> {
    this.#working++;
    await work.catch(() => {});
    this.#working--;
    this.#moves++;
  }
}

/** The time of a machine whose wall clock is ahead, with timers that don't fire once the machine is dead. */
export class OwnClock extends Clock {
  protected override readonly longestSleep = Number.POSITIVE_INFINITY;
  /** While the machine sleeps, what has fallen due. */
  #due: Set<() => unknown> | undefined;

  constructor(
    private readonly shared: Clock,
    private readonly lead: () => number,
    private readonly ended: () => boolean = () => false,
  ) {
    super();
  }

  now(): number {
    return this.shared.now() + this.lead();
  }

  steady(): number {
    return this.shared.steady();
  }

  after(ms: number, run: () => unknown): Timer {
    const fire = () => this.ended() || run();
    const timer = this.shared.after(ms, () => (this.#due ? this.#due.add(fire) : fire()));
    return {
      stop: () => {
        timer.stop();
        this.#due?.delete(fire);
      },
    };
  }

  /** No timer fires until the function that this gives is called. */
  freeze(): () => void {
    const due = new Set<() => unknown>();
    this.#due = due;
    return () => {
      for (const fire of due) fire();
      this.#due = undefined;
    };
  }

  override breathe(): Promise<void> {
    return this.shared.breathe();
  }
}
