import { Family } from "#core/family.ts";
import { isFromOthers, type Message } from "#records/message.ts";
import { AbuseGuard } from "./abuse-guard.ts";

/** What follows when a text is judged abusive: it is covered on arrival, and its sender is asked first. */
export class FlaggedTexts extends Family {
  readonly #guard = new AbuseGuard();
  readonly #revealed = new Set<string>();

  /** The guard remembers whole texts, and none may stay behind the lock or outlive its chat. */
  override storeClosed(): void {
    this.#guard.forget();
  }

  override chatDeleted(): void {
    this.#guard.forget();
  }

  shouldBlurAbusive(accountId: string | undefined, message: Message): boolean {
    const { deleted, id, mediaKind, text, viewOnce } = message;
    if (!isFromOthers(message) || deleted || viewOnce || mediaKind !== "none" || this.#revealed.has(id))
      return false;
    return this.app.chatSettings.safetyWarnsIn(accountId) && this.isKeptFromSight(text);
  }

  /** For what an answer quotes. Of a message that isn't loaded, nobody knows whose it was. */
  shouldBlurQuote(accountId: string | undefined, quote: string, answered: Message | undefined): boolean {
    if (answered) return this.shouldBlurAbusive(accountId, answered);
    return this.app.chatSettings.safetyWarnsIn(accountId) && this.isKeptFromSight(quote);
  }

  /** For a text that arrives. */
  isKeptFromSight(text: string): boolean {
    return this.app.settings.safetyReceiverBlur && this.#guard.flags(text);
  }

  /** For a text that is about to be sent. */
  asksFirst(text: string): boolean {
    return this.app.settings.safetySenderNudge && this.#guard.flags(text);
  }

  revealFlagged(messageId: string): void {
    this.#revealed.add(messageId);
    this.app.log("safety", "revealed");
    this.app.changed();
  }
}
