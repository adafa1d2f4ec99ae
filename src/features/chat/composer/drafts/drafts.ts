import type { OneShotOptions } from "../one-shot.ts";
import type { Draft } from "./draft.ts";

/** What was typed and not sent, by the ids of the chats. */
export class Drafts extends Map<string, string> {
  /** Those that lie in a field now, which has the last word on them. */
  readonly #inFields = new Map<string, Draft>();

  /** Until then, the chat is open. */
  showIn(field: Draft, chat: string, until: AbortSignal): void {
    this.#inFields.set(chat, field);
    until.addEventListener("abort", () => {
      if (this.#inFields.get(chat) === field) this.#inFields.delete(chat);
    });
  }

  /** For a text that wasn't sent. The user may have left its chat since, or come back to it. */
  takeBack(chat: string, text: string, armed?: OneShotOptions): void {
    const field = this.#inFields.get(chat);
    if (field) field.takeBack(text, armed);
    else this.set(chat, joined(text, this.get(chat)));
  }
}

/** What was typed since stands after it. */
export function joined(text: string, since = ""): string {
  return /\S/.test(since) ? `${text}\n${since}` : text;
}
