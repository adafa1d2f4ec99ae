import type { AppState } from "#core/hall.ts";
import { type Answer, answerOfAll } from "#net/channel/relay-answer.ts";
import type { RelayChannel } from "#net/channel/relay-channel.ts";
import type { RelayItem } from "#net/channel/relay-item.ts";
import { sessionAddress } from "../sessions/session-address.ts";

/**
 * Gives envelopes to the channel. Nobody can read a session without its first envelope, so until the relay has taken
 * that one it goes ahead of every other. A reader who has it already drops the repeat.
 */
export class HandOver {
  /** First envelopes whose answers are awaited, by their text. */
  readonly #opening = new Map<string, Promise<Answer>>();

  constructor(private readonly app: AppState) {}

  /** Now or never. `envelope` is the item's ciphertext as its session wrote it. */
  async deliver(channel: RelayChannel, item: RelayItem, envelope: string): Promise<Answer> {
    const first = this.#firstOf(item);
    if (first === undefined) return channel.deliver(item);
    if (first === envelope) return this.#open(channel, item, first);
    const [opened, own] = await Promise.all([
      this.#open(channel, again(item, first), first),
      channel.deliver(item),
    ]);
    return opened === "later" ? answerOfAll([opened, own]) : own;
  }

  /** Without an answer. The channel keeps it for a while when there is no connection. */
  pass(channel: RelayChannel, item: RelayItem, envelope: string): void {
    const first = this.#firstOf(item);
    if (first !== undefined) {
      const opening = first === envelope ? item : again(item, first);
      if (channel.carries) this.app.aside("session_open_fail", this.#open(channel, opening, first));
      else channel.sendBatch([opening]);
    }
    if (first !== envelope) channel.sendBatch([item]);
  }

  #firstOf({ to, dev }: RelayItem): string | undefined {
    return this.app.sessions.untakenFirst(sessionAddress(to, dev));
  }

  #open(channel: RelayChannel, item: RelayItem, first: string): Promise<Answer> {
    const { sessions } = this.app;
    const running = this.#opening.get(first);
    if (running) return running;
    const opening = channel.deliver(item).then((answer) => {
      this.#opening.delete(first);
      if (answer !== "later")
        sessions.firstAnswered(sessionAddress(item.to, item.dev), first, answer === "taken");
      return answer;
    });
    this.#opening.set(first, opening);
    return opening;
  }
}

function again({ to, dev }: RelayItem, ciphertext: string): RelayItem {
  return { to, ciphertext, type: "seal", dev, wake: "none" };
}
