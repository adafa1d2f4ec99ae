import type { AppState } from "#core/hall.ts";
import { type Answer, answerOfAll } from "#net/channel/relay-answer.ts";
import type { RelayChannel } from "#net/channel/relay-channel.ts";
import { mayWait, type RelayItem, type Terms } from "#net/channel/relay-item.ts";
import type { Opening } from "../sessions/opening.ts";
import { sessionAddress } from "../sessions/session-address.ts";

/**
 * Gives envelopes to the channel. Nobody can read a session without its first envelope, so until the relay has taken
 * that one it goes ahead of every other. A reader who has it already drops the repeat.
 */
export class HandOver {
  /** First envelopes whose answers are awaited, by their text. */
  readonly #opening = new Map<string, Promise<Answer>>();
  /** First envelopes that the channel repeats, by their text. It doesn't say what comes of that. */
  readonly #repeated = new Map<string, RelayItem>();

  constructor(private readonly app: AppState) {}

  /** Now or never. `envelope` is the item's ciphertext as its session wrote it. */
  async deliver(channel: RelayChannel, item: RelayItem, envelope: string): Promise<Answer> {
    const first = this.#firstOf(item)?.envelope;
    if (first === undefined) return channel.deliver(item);
    if (first === envelope) return this.#open(channel, item, first);
    const [opened, own] = await Promise.all([
      this.#open(channel, again(item, first), first),
      channel.deliver(item),
    ]);
    return opened === "later" ? answerOfAll([opened, own]) : own;
  }

  /** Delivers an envelope a second time. False when the connection ends under it. */
  async getsThrough(item: RelayItem, envelope: string): Promise<boolean> {
    const { clock, relayChannel } = this.app;
    const first = this.#firstOf(item);
    // Whether the message in that one may still leave is asked by whoever writes the next.
    const mayOpen = !first || first.envelope === envelope || (!first.about && mayWait(first, clock.now()));
    if (!relayChannel || !mayOpen) return true;
    const answer = await this.deliver(relayChannel, again(item, envelope), envelope);
    return answer !== "later" || relayChannel.carries;
  }

  /** Without an answer. What finds no connection waits in the channel, as long as its terms allow. */
  pass(channel: RelayChannel, item: RelayItem, envelope: string, terms: Terms): void {
    const first = this.#firstOf(item);
    const isFirst = first?.envelope === envelope;
    if (first && channel.carries) {
      const open = async () => {
        const answer = await this.#open(
          channel,
          isFirst ? item : again(item, first.envelope),
          first.envelope,
        );
        // The line was dead, and nobody knew.
        if (!isFirst || answer !== "later" || !mayWait(terms, this.app.clock.now())) return;
        this.#repeated.set(envelope, item);
        channel.sendBatch([item], terms);
      };
      this.app.aside("session_open_fail", open());
      if (isFirst) return;
    }
    // Sent after the first one even when that is on its way: on a dead line the channel repeats this, and must not do so ahead of it.
    channel.sendBatch(this.inOrder(item, envelope), first && !isFirst ? bothOf(first, terms) : terms);
  }

  /**
   * Hears from the relay whether it has what was repeated: a session that its reader uses by now must not give way to the one before,
   * which they may have dropped.
   */
  async joined(channel: RelayChannel): Promise<void> {
    if (this.#repeated.size === 0 || !(await channel.whenCarrying())) return;
    for (const [first, item] of this.#repeated) {
      this.#repeated.delete(first);
      const opening = this.#firstOf(item);
      if (opening?.envelope === first && mayWait(opening, this.app.clock.now()))
        await this.#open(channel, again(item, first), first);
    }
  }

  /** The item behind the first envelope of its session, as long as that may not be there yet. */
  inOrder(item: RelayItem, envelope: string): RelayItem[] {
    const first = this.#firstOf(item)?.envelope;
    return first === undefined || first === envelope ? [item] : [again(item, first), item];
  }

  #firstOf({ to, dev }: RelayItem): Opening | undefined {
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

/** What leaves only together leaves as long as each of the two may. */
function bothOf(one: Terms, other: Terms): Terms {
  return {
    until: Math.min(one.until, other.until),
    isWanted: () => one.isWanted?.() !== false && other.isWanted?.() !== false,
  };
}
