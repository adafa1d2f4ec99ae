import type { AppState } from "#core/hall.ts";
import { type Answer, answerOfAll } from "#net/channel/relay-answer.ts";
import type { RelayChannel } from "#net/channel/relay-channel.ts";
import { mayWait, type RelayItem, type Terms } from "#net/channel/relay-item.ts";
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

  /** Without an answer. What finds no connection waits in the channel, as long as its terms allow. */
  pass(channel: RelayChannel, item: RelayItem, envelope: string, terms: Terms): void {
    const first = this.#firstOf(item);
    if (first === undefined || !channel.carries) {
      channel.sendBatch(this.inOrder(item, envelope), terms);
      return;
    }
    const opening = first === envelope ? item : again(item, first);
    const open = async () => {
      const answer = await this.#open(channel, opening, first);
      // The line was dead, and nobody knew.
      if (answer === "later" && mayWait(terms, this.app.clock.now())) channel.sendBatch([opening], terms);
    };
    this.app.aside("session_open_fail", open());
    if (first !== envelope) channel.sendBatch([item], terms);
  }

  /** The item behind the first envelope of its session, as long as that may not be there yet. */
  inOrder(item: RelayItem, envelope: string): RelayItem[] {
    const first = this.#firstOf(item);
    return first === undefined || first === envelope ? [item] : [again(item, first), item];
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
