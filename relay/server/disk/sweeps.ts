import { hour } from "#core/durations.ts";
import type { Relay } from "../../relay.ts";
import type { Store } from "./store.ts";

/** Long work in small pieces. Others may get their turn after each, and are to get it after one that gives true. */
export type Pieces = Iterable<boolean>;

interface Swept {
  /** Deletes what is no longer needed. It may be left off after any piece, and begins anew an hour later. */
  sweep(): Pieces;
}

/** After so many milliseconds of work the others get their turn. */
const longestTurn = 10;

/** Every hour, deletes what nobody needs any more and gives its room back. However much it is, nobody has to wait for it. */
export class Sweeps {
  readonly #timer;
  #running: Promise<void> | undefined;
  #stopped = false;

  constructor(
    private readonly relay: Relay,
    private readonly groups: readonly Swept[],
    private readonly stores: readonly Store[],
  ) {
    this.#timer = relay.clock.every(hour, () => {
      this.#running ??= this.#sweep().finally(() => {
        this.#running = undefined;
      });
      return this.#running;
    });
  }

  /** Leaves off a sweep that has begun. */
  async stop(): Promise<void> {
    this.#stopped = true;
    this.#timer.stop();
    await this.#running;
  }

  async #sweep(): Promise<void> {
    for (const group of this.groups) await this.#work(() => group.sweep());
    for (const store of this.stores) await this.#work(() => store.shrink());
  }

  /** What fails, such as on a damaged page, keeps nothing else from being swept. */
  async #work(begin: () => Pieces): Promise<void> {
    if (this.#stopped) return;
    try {
      let began = performance.now();
      for (const isLarge of begin()) {
        if (!isLarge && performance.now() - began < longestTurn) continue;
        // On a full disk nothing stays deleted, and the same would be found again for ever.
        await this.#onDisk();
        await this.relay.clock.breathe();
        if (this.#stopped) return;
        began = performance.now();
      }
      // Otherwise a failure of the next group would take this back, every hour.
      await this.#onDisk();
    } catch (error) {
      this.relay.failed("sweep", error);
    }
  }

  async #onDisk(): Promise<void> {
    await Promise.all(this.stores.map((store) => store.onDisk()));
  }
}
