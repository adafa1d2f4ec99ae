import type { AppState } from "#core/hall.ts";
import {
  type Fails,
  isRefused,
  isStuck,
  isUnreached,
  mostFails,
  refused,
  unreached,
} from "./outbox/stuck.ts";

/** Remembers by wire id which messages have failed to leave, and which of them only the user can have tried again. */
export class NotSent {
  #fails = new Map<string, Fails>();

  constructor(private readonly app: AppState) {}

  async load(): Promise<void> {
    this.#fails = await this.app.secureStore.outboxFails.read();
  }

  isStuck(wire: string): boolean {
    return isStuck(this.#fails.get(wire), this.app.clock.now());
  }

  wasRefused(wire: string): boolean {
    return isRefused(this.#fails.get(wire));
  }

  /** Counts a try that has failed although there was a connection. */
  countFailure(wires: readonly string[]): void {
    const now = this.app.clock.now();
    // Beyond that number only the time counts, and there is nothing new to write.
    const counted = wires.filter((wire) => (this.#fails.get(wire)?.[0] ?? 0) < mostFails);
    for (const wire of counted) {
      const [count, first] = this.#fails.get(wire) ?? [0, now];
      this.#fails.set(wire, [count + 1, first]);
    }
    if (counted.length > 0) this.app.aside("outbox_fails_fail", this.#save());
  }

  /** The relay will never take it. */
  refuse(wire: string): Promise<void> {
    return this.refuseAll([wire]);
  }

  /** Marks messages as not sent that nothing tries to send any more. */
  refuseAll(wires: readonly string[]): Promise<void> {
    for (const wire of wires) this.#fails.set(wire, refused);
    return this.#save();
  }

  /** Notes that there was nobody to get a message. */
  noteUnreached(wire: string): Promise<void> {
    this.#fails.set(wire, unreached);
    return this.#save();
  }

  /** In the order in which they were written. */
  get unreached(): string[] {
    return [...this.#fails].flatMap(([wire, fails]) => (isUnreached(fails) ? wire : []));
  }

  forget(wire: string): void {
    if (this.#fails.delete(wire)) this.app.aside("outbox_fails_fail", this.#save());
  }

  #save(): Promise<void> {
    this.app.changed();
    return this.app.secureStore.outboxFails.keep(this.#fails);
  }
}
