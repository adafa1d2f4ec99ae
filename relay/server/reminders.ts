import { day } from "#core/durations.ts";
import type { Clock } from "#platform/clock.ts";

/** What whoever runs the relay has to see to: said at once, once a day while it lasts, and again after a restart. */
export class Reminders {
  readonly #said = new Map<string, { text: string; at: number }>();

  constructor(
    private readonly clock: Clock,
    private readonly say: (text: string) => void,
  ) {}

  /** Reminds whoever runs the relay of something. Without a text, it is over. */
  remind(about: "room" | "older copy" | "closed", text: string | undefined): void {
    const now = this.clock.steady();
    const last = this.#said.get(about);
    if (text === undefined) this.#said.delete(about);
    else if (last?.text !== text || now - last.at >= day) {
      this.#said.set(about, { text, at: now });
      this.say(text);
    }
  }
}
