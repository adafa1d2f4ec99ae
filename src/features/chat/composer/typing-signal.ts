import type { Timer } from "#platform/clock.ts";
import type { Visit } from "../visit.ts";

const longestPause = 1500;

/** Turns key presses into "is typing" and "has stopped" signals for the other side. */
export class TypingSignal {
  /** Set for as long as the other side shows the user as typing. */
  #idle: Timer | undefined;

  constructor(private readonly visit: Visit) {}

  goOn(): void {
    const { app, conversation } = this.visit;
    if (this.#idle) app.typing.keepTyping(conversation);
    else app.typing.sendTyping(conversation, true);
    this.#idle?.stop();
    // On the account's clock, not the visit's: a user who leaves in the middle of a word would otherwise seem to
    // type on.
    this.#idle = app.clock.after(longestPause, () => this.stop());
  }

  stop(): void {
    if (!this.#idle) return;
    this.#idle.stop();
    this.#idle = undefined;
    this.visit.app.typing.sendTyping(this.visit.conversation, false);
  }
}
