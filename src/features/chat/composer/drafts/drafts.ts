import type { OneShotOptions } from "../one-shot.ts";
import type { Draft } from "./draft.ts";

/** A text with what the user has chosen for it: one that was to vanish must not go for good later. */
export interface Unsent {
  readonly text: string;
  readonly armed?: Vanishing | undefined;
  /** The address whose card the user has closed. */
  readonly cardless?: string | undefined;
}

/** With all that was armed for it. */
export interface TakenBack extends Unsent {
  readonly armed?: OneShotOptions;
}

type Vanishing = Pick<OneShotOptions, "msgTtlSec" | "viewOnce">;

/** What was typed and not sent, by the ids of the chats. */
export class Drafts extends Map<string, Unsent> {
  /** How often a text has changed so far. */
  changes = 0;
  /** Those that lie in a field now, which has the last word on them. */
  readonly #inFields = new Map<string, Draft>();

  override set(chat: string, unsent: Unsent): this {
    if (unsent.text !== this.get(chat)?.text) this.changes++;
    return super.set(chat, unsent);
  }

  override delete(chat: string): boolean {
    if (this.has(chat)) this.changes++;
    return super.delete(chat);
  }

  /** Until then, the chat is open. */
  showIn(field: Draft, chat: string, until: AbortSignal): void {
    this.#inFields.set(chat, field);
    until.addEventListener("abort", () => {
      if (this.#inFields.get(chat) === field) this.#inFields.delete(chat);
    });
  }

  /** For a text that wasn't sent. The user may have left its chat since, or come back to it. */
  takeBack(chat: string, unsent: TakenBack): void {
    const { text, armed, cardless } = unsent;
    const field = this.#inFields.get(chat);
    const since = this.get(chat);
    if (field) field.takeBack(unsent);
    else
      this.set(chat, {
        text: joined(text, since?.text),
        armed: eitherOf(since?.armed, armed),
        cardless: cardless ?? since?.cardless,
      });
  }
}

/** What was typed since stands after it. */
export function joined(text: string, since = ""): string {
  return /\S/.test(since) ? `${text}\n${since}` : text;
}

/** What holds for two texts that have become one: of two timers, the shorter one. */
export function eitherOf(one?: Vanishing, other?: Vanishing): Vanishing {
  const timers = [one, other].flatMap((armed) => armed?.msgTtlSec || []);
  return {
    viewOnce: one?.viewOnce || other?.viewOnce || false,
    msgTtlSec: timers.length > 0 ? Math.min(...timers) : 0,
  };
}
