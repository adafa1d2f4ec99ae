import type { AppState } from "#core/hall.ts";
import { groupIdOf } from "#records/group.ts";
import type { OutboxItem } from "#records/outbox-item.ts";
import { answersTake } from "../../connection/absence.ts";

/** Whoever was away hears first what has waited for them, and then tells what they have written and changed meanwhile. */
const listeningFor = 4000;
/** Something that can't be opened doesn't keep them from it for ever. */
const longestListening = 30_000;
/** Some lines never last as long as that moment. After so many of them in a row, what waits leaves all the same. */
const mostReturns = 3;

/** After a return, keeps back what may be outdated until this device has heard what it missed. */
export class Listening {
  /** The chats in which something waits for that. */
  readonly #chats = new Set<string>();
  /** By chat, the times at which this device came back while something waited there. */
  readonly #returns = new Map<string, Set<number>>();

  constructor(private readonly app: AppState) {}

  /** The relay has let this device in. Once a line lasts, those before it don't count any more. */
  joined(): void {
    const { clock, connection } = this.app;
    const { letInAt } = connection;
    clock.after(this.#needed, () => {
      if (connection.channelJoined && connection.letInAt === letInAt) this.#returns.clear();
    });
  }

  /** What others have changed while this device was away may not all be here yet. */
  get isCatchingUp(): boolean {
    const backFor = this.#backFor;
    return backFor <= longestListening && (backFor < this.#needed || this.app.incoming.isBehind);
  }

  get #needed(): number {
    return this.app.absence.isAskingGroups ? answersTake : listeningFor;
  }

  get #backFor(): number {
    return this.app.clock.steady() - this.app.connection.backAt;
  }

  /**
   * Who is in a group may have changed while this device was away, what an answer quotes may be taken back, and a timer turned off. So what
   * it has to say waits until that is here: for a moment if it was written before this device came back, or is for a group after a long absence,
   * and always while something that came is being placed.
   */
  keepsBack(item: OutboxItem): boolean {
    const { absence, connection, incoming, outbox } = this.app;
    const { backAt } = connection;
    if (!this.isCatchingUp) return false;
    const returns = (this.#returns.get(item.chat) ?? new Set()).add(backAt);
    this.#returns.set(item.chat, returns);
    const mayWait = absence.isAskingGroups && groupIdOf(item.chat) !== undefined;
    const isDue = (!mayWait && outbox.wasWrittenSince(item, backAt)) || returns.size > mostReturns;
    const moment = isDue ? 0 : this.#needed - this.#backFor;
    if (moment <= 0 && !incoming.isBehind) return false;
    if (this.#chats.has(item.chat)) return true;
    this.#chats.add(item.chat);
    this.app.aside("outbox_flush_fail", this.#goOnIn(item.chat, moment));
    return true;
  }

  async #goOnIn(chat: string, moment: number): Promise<void> {
    const { clock, incoming, outbox } = this.app;
    // What waits for its sender's keys keeps nobody busy.
    if (moment > 0 || !incoming.isBusy) await clock.sleep(Math.max(moment, 500));
    await Promise.race([incoming.idle(), clock.sleep(longestListening)]);
    this.#chats.delete(chat);
    await outbox.flushMembers(chat, { heldUp: true });
    outbox.wakeChat(chat);
  }
}
