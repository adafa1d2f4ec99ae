import type { Armed, Unsent } from "#records/unsent.ts";
import type { WrittenWords } from "#storage/rows/word-rows.ts";
import type { OneShotOptions } from "../one-shot.ts";
import type { Draft } from "./draft.ts";

/** A text that wasn't sent, with all that was armed for it. */
export interface TakenBack extends Unsent {
  readonly armed?: OneShotOptions;
}

/** What was typed and not sent, by the ids of the chats. */
export class Drafts {
  /** How often a text has changed so far. */
  changes = 0;
  /** The drafts that lie in a field now, which has the last word on them. */
  readonly #inFields = new Map<string, Draft>();

  constructor(private readonly kept: WrittenWords<Unsent>) {}

  get(chat: string): Unsent | undefined {
    return this.kept.get(chat);
  }

  set(chat: string, unsent: Unsent): void {
    if (unsent.text !== this.get(chat)?.text) this.changes++;
    this.kept.set(chat, unsent);
  }

  delete(chat: string): void {
    if (this.get(chat)) this.changes++;
    this.kept.delete(chat);
  }

  clear(): void {
    this.kept.clear();
  }

  /** Notes that a chat's draft lies in a field `until` its chat is closed. */
  showIn(field: Draft, chat: string, until: AbortSignal): void {
    this.#inFields.set(chat, field);
    until.addEventListener("abort", () => {
      if (this.#inFields.get(chat) === field) this.#inFields.delete(chat);
    });
  }

  /** Gives the cursor to the field of an open chat. */
  focus(chat: string): void {
    this.#inFields.get(chat)?.focus();
  }

  /** Takes back a text that wasn't sent. The user may have left its chat since, or come back to it. */
  takeBack(chat: string, unsent: TakenBack): void {
    const field = this.#inFields.get(chat);
    if (field) field.takeBack(unsent);
    else this.#putBefore(chat, unsent);
  }

  /** The one chat has become part of the other. */
  move(from: string, to: string): void {
    const unsent = this.get(from);
    if (unsent) this.#putBefore(to, unsent);
    this.delete(from);
  }

  #putBefore(chat: string, { text, armed, cardless }: Unsent): void {
    const since = this.get(chat);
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
export function eitherOf(one?: Armed, other?: Armed): Armed {
  const timers = [one, other].flatMap((armed) => armed?.msgTtlSec || []);
  const replyTo = one?.replyTo ?? other?.replyTo;
  return {
    viewOnce: one?.viewOnce || other?.viewOnce || false,
    msgTtlSec: timers.length > 0 ? Math.min(...timers) : 0,
    replyTo: replyTo && { id: replyTo.id, ts: replyTo.ts },
  };
}
