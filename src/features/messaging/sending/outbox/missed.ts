import { day } from "#core/durations.ts";
import type { AppState } from "#core/hall.ts";
import { Serial } from "#core/serial.ts";
import { shortId } from "#platform/log-text.ts";
import { type Group, groupConversationId } from "#records/group.ts";
import { MediaAlbum } from "#records/media/media-album.ts";
import { retentionWindow } from "#records/relay-retention.ts";
import type { OwnMessage } from "#storage/history/messages/undelivered.ts";
import { newItem } from "./outbox-kinds.ts";
import { copyAge, isCopy } from "./redrive-rules.ts";
import { Repeats } from "./repeats.ts";

/** Whoever hasn't confirmed something for so long is away. In milliseconds. */
const longestReceipt = day;

/**
 * Sends people what the user has written and they never got, in their chat and in the groups that both are in. They had no device, were
 * away until the relay had forgotten it, or couldn't open it.
 */
export class Missed {
  readonly #repeats = new Repeats();
  readonly #turns = new Serial();

  constructor(private readonly app: AppState) {}

  /** Sends what somebody has missed who is back. What was written on another device of the user is left to that one at first. */
  send(account: string): Promise<void> {
    const { clock, rows } = this.app;
    rows.lacking.set(account, clock.now());
    return this.#send(account, ({ id }) => !isCopy({ id }));
  }

  /** What those who are back still lack. This device knows by now what the user's others have changed and taken back. */
  async sendRest(): Promise<void> {
    const { clock, rows } = this.app;
    for (const [account, since] of [...rows.lacking.all]) {
      if (Math.abs(clock.now() - since) < copyAge * 1000) continue;
      await this.#send(account, this.#isFromUser);
      rows.lacking.delete(account);
    }
  }

  /** Before the user leaves a group, since nobody sends it afterwards. Gives whether this member is away, and lacks something. */
  async sendLast(group: Group, member: string): Promise<boolean> {
    const { connection, groups, messageStore } = this.app;
    const chat = groupConversationId(group.id);
    const since = groups.hearsSince(group, member);
    const before = connection.sharedNow - longestReceipt;
    const missed = await messageStore.loadUnconfirmed(chat, member, since, before);
    if (missed.length > 0) await this.#send(member, this.#isFromUser, async () => [[chat, missed]]);
    return missed.length > 0;
  }

  readonly #isFromUser = ({ id, wire }: OwnMessage) =>
    !isCopy({ id }) || this.app.peerDevices.isFromUser(wire);

  /** Several devices of somebody may come at the same time. */
  #send(
    account: string,
    isMeant: (message: OwnMessage) => boolean,
    find: () => Promise<[chat: string, messages: OwnMessage[]][]> = () => this.#missedBy(account),
  ): Promise<void> {
    return this.#turns.run(async () => {
      const { log, messageStore, outbox, takenBack } = this.app;
      const batch = MediaAlbum.newId();
      const items = (await find()).flatMap(([chat, messages]) => {
        const waiting = outbox.waitingIn(chat, ({ kind, to }) => kind === "message" && to === account);
        const queued = new Set(waiting.map(({ wire }) => wire));
        return messages
          .filter((one) => isMeant(one) && !queued.has(one.wire) && !takenBack.has(one.wire))
          .filter(({ wire }) => this.#repeats.mayGo(account, wire))
          .map(({ wire }) => newItem("message", { chat, to: account, wire }, { batch }));
      });
      if (items.length === 0) return;
      await outbox.add(items, async (all) => {
        await messageStore.addToOutbox(all);
        for (const { wire = "" } of all) outbox.notSent.forget(wire);
      });
      this.#repeats.note(
        account,
        items.map(({ wire = "" }) => wire),
      );
      log("msg", "missed_again", { to: shortId(account), n: items.length });
    });
  }

  /** By chat. */
  async #missedBy(account: string): Promise<[chat: string, messages: OwnMessage[]][]> {
    const { calls, clock, conversations, gate, groups, messageStore, outbox } = this.app;
    const missed = await calls.vidovArs.cardsFor(account);
    const chat = conversations.byAccount(account)?.contact.id;
    if (chat !== undefined && gate.admits(account))
      missed.push([
        chat,
        await messageStore.loadForgotten(chat, clock.now() - retentionWindow, outbox.notSent.unreached),
      ]);
    // Nobody says of posts that they came.
    for (const group of groups.sharedWith(account).filter(({ echo }) => !echo)) {
      const chat = groupConversationId(group.id);
      const since = groups.hearsSince(group, account);
      missed.push([chat, await messageStore.loadUnconfirmed(chat, account, since)]);
    }
    return missed;
  }
}
