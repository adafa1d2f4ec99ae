import { minute } from "#core/durations.ts";
import type { AppState } from "#core/hall.ts";
import type { Json } from "#records/message.ts";

/** Behind so many, the log says once that something keeps the application from opening them. */
const many = 300;

/** After so long, what couldn't be dealt with is looked at again. */
const laterPause = 5 * minute;

/**
 * Holds what the relay brings until the history is open and the user has unlocked. The relay keeps all of it until
 * then, so nothing is lost with the memory that it lies in.
 */
export class Inbox {
  /** By the relay's id, since it brings everything again at each join. */
  #held = new Map<string, Json>();
  /** What couldn't be dealt with when it came. */
  #later = new Map<string, Json>();
  #overflowLogged = false;

  constructor(
    private readonly app: AppState,
    private readonly isOpen: () => boolean,
  ) {}

  take(payload: Json): void {
    const { id } = payload;
    // What only matters now has no id, and can't wait.
    if (typeof id !== "string") {
      if (this.isOpen()) this.#pass(payload);
      return;
    }
    this.#held.set(id, payload);
    if (this.isOpen()) {
      this.#passAll();
      return;
    }
    this.app.log("msg", "inbound_deferred", { n: this.#held.size });
    if (this.#held.size <= many || this.#overflowLogged) return;
    this.#overflowLogged = true;
    this.app.log("error", "inbox_overflow", { cap: many });
  }

  drain(): void {
    if (this.#held.size === 0 || !this.isOpen()) return;
    this.app.log("msg", "inbox_drain", { n: this.#held.size });
    this.#passAll();
  }

  lookAgain(): void {
    const payloads = [...this.#later.values()];
    this.#later.clear();
    for (const one of payloads) this.take(one);
  }

  #passAll(): void {
    const payloads = [...this.#held.values()];
    this.#held.clear();
    for (const payload of payloads) this.#pass(payload);
  }

  #pass(payload: Json): void {
    this.app.aside("incoming_fail", this.#handle(payload));
  }

  async #handle(payload: Json): Promise<void> {
    let isDealtWith = false;
    try {
      isDealtWith = await this.app.incoming.handleIncoming(payload);
    } finally {
      if (!isDealtWith && typeof payload.id === "string") this.#keepForLater(payload.id, payload);
    }
  }

  /** The relay brings it again too, but only at the next join, and that may be hours away. */
  #keepForLater(id: string, payload: Json): void {
    if (this.#later.size === 0) this.app.clock.after(laterPause, () => this.lookAgain());
    this.#later.set(id, payload);
  }
}
