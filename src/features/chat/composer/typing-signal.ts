import type { Timer } from "#platform/clock.ts";
import type { Visit } from "../visit.ts";

const longestPause = 1500;

/** Makes of key presses the word that the user is writing, and one that they have stopped. */
export class TypingSignal {
  /** There for as long as the other side thinks that they write. */
  #idle: Timer | undefined;

  constructor(private readonly visit: Visit) {}

  goOn(): void {
    const { app, conversation } = this.visit;
    if (this.#idle) app.typing.keepTyping(conversation);
    else app.typing.sendTyping(conversation, true);
    this.#idle?.stop();
    // It outlives the visit, or whoever leaves in the middle of a word would still seem to write.
    this.#idle = app.clock.after(longestPause, () => this.stop());
  }

  stop(): void {
    if (!this.#idle) return;
    this.#idle.stop();
    this.#idle = undefined;
    this.visit.app.typing.sendTyping(this.visit.conversation, false);
  }
}
