import { minute } from "#core/durations.ts";
import { Family } from "#core/family.ts";
import type { ReplyRef } from "#features/media/sending/sending.ts";
import type { Timer } from "#platform/clock.ts";
import { logError } from "#platform/log-error.ts";
import { isOver } from "#platform/over.ts";
import { isRunning, liveLocText, locText, type Position, stoppedLocText } from "#records/cards/location.ts";
import type { Conversation } from "#records/conversation.ts";
import type { Message } from "#records/message.ts";
import { changeCard, currentCard } from "../change-card.ts";
import { sendCard } from "../send-card.ts";

const updateEvery = 25_000;
/** Some computers never answer when they are asked where they are. */
const positionPatience = 15_000;

/** A live share that this device keeps current. */
interface LiveOut {
  readonly conversation: Conversation;
  readonly message: Message;
  /** By the relay's clock, since it is in the card that the others have. */
  readonly until: number;
  /** Who was in the group when it began. Whoever is added since has no card, and isn't to learn where the user is. */
  readonly among: readonly string[] | undefined;
  readonly timers: readonly Timer[];
}

/** Tells where the user is: once, or again and again for a time. */
export class Locations extends Family {
  /** By wire id. In memory only, so that no position leaves after a restart. */
  readonly #liveOuts = new Map<string | undefined, LiveOut>();

  /** The others keep the card, and would go on taking it for live. */
  override chatDeleted({ contact }: Conversation): void {
    const { controls } = this.app;
    for (const { conversation, message } of [...this.#liveOuts.values()]) {
      if (conversation.contact.id !== contact.id) continue;
      this.#drop(message);
      const end = { op: "locend", target: message.wireId };
      const told = controls.queue(conversation, end, { siblings: true, takesBack: true });
      this.app.aside("live_loc_stop_fail", told);
    }
  }

  override async hangUp(): Promise<void> {
    const shares = [...this.#liveOuts.values()];
    if (shares.length === 0) return;
    await Promise.all(
      shares.map(({ conversation, message }) => this.stopLiveLocation(conversation, message)),
    );
    await this.app.outbox.flushOutbox();
  }

  override storeClosed(): void {
    for (const { message } of this.#liveOuts.values()) this.#drop(message);
  }

  /** Fails when the computer can't tell. */
  currentPosition(): Promise<Position> {
    const { clock, program } = this.app;
    return clock.within(positionPatience, () => program.platform.locator.position());
  }

  sendLocation(
    conversation: Conversation,
    reply: ReplyRef | undefined,
    at: Position,
  ): Promise<Message | undefined> {
    return sendCard(this.app, conversation, "location", locText(at), { reply, followsTimer: true });
  }

  async sendLiveLocation(conversation: Conversation, minutes: number, at: Position): Promise<void> {
    const { clock, connection, conversations, log } = this.app;
    const lasts = minutes * minute;
    const until = connection.sharedNow + lasts;
    const message = await sendCard(this.app, conversation, "location", liveLocText(until, at));
    if (!message || !conversations.has(conversation)) return;
    log("msg", "live_loc_start", { min: minutes });
    const end = () => this.stopLiveLocation(conversation, message);
    const timers = [
      clock.every(updateEvery, () => this.#update(share)),
      clock.at(clock.now() + lasts, end),
      // Otherwise it would go on for hours when the user sets the clock back.
      clock.after(lasts, end),
    ];
    const among = conversation.group?.members;
    const share: LiveOut = { conversation, message, until, among, timers };
    this.#liveOuts.set(message.wireId, share);
  }

  /** Ends sharing a position, also a share from before a restart, which only reads as running. */
  async stopLiveLocation(conversation: Conversation, message: Message): Promise<void> {
    const { log, outbox } = this.app;
    const { mine, wireId } = message;
    if (!mine || !wireId) return;
    this.#drop(message);
    // Of one that was deleted here, the others still have their copy.
    const card = (await currentCard(this.app, conversation, message)) ?? message;
    if (card.status === "sending") {
      // The waiting message holds the latest position. The end is told all the same: an earlier try may have arrived unanswered.
      outbox.withdraw(conversation.contact.id, wireId);
      if (!outbox.outboxStuck(card)) await outbox.notSent.refuse(wireId);
    }
    const text = isRunning(card.text) ? stoppedLocText(card.text) : card.text;
    await changeCard(this.app, conversation, card, text, { op: "locend", siblings: true });
    log("msg", "live_loc_stop");
  }

  /** The user has taken this message away from the others, so nobody is left to follow it. */
  async noteWithdrawn(conversation: Conversation, message: Message): Promise<void> {
    if (this.#liveOuts.has(message.wireId)) await this.stopLiveLocation(conversation, message);
  }

  /** Before the user leaves or ends a group: afterwards the members can't be told, and a card that waits would still go out. */
  async stopAllIn({ contact }: Conversation): Promise<void> {
    for (const { conversation, message } of [...this.#liveOuts.values()])
      if (conversation.contact.id === contact.id)
        await this.app.aside("live_loc_stop_fail", this.stopLiveLocation(conversation, message));
  }

  async #update(share: LiveOut): Promise<void> {
    const { controls, selfSync } = this.app;
    const { among, conversation, message, until } = share;
    if (!(await this.#cardOrEnd(share))) return;
    // Without a position the share goes on with the last one.
    const at = await this.currentPosition().catch(() => undefined);
    const card = at && (await this.#cardOrEnd(share));
    if (!at || !card || !this.#goesOn(share)) return;
    const before = card.text;
    const text = liveLocText(until, at);
    this.#show(card, text);
    const isKept = await this.#keep(conversation, card);
    const update = { op: "locup", target: message.wireId, lat: at.lat, lon: at.lon };
    const isWanted = () => this.#goesOn(share);
    const posted = await controls.sendControl(conversation, update, { late: 0, isWanted, among });
    // On a full disk nothing may leave either, and the card doesn't show more than the others see.
    if (!isKept && !posted && card.text === text) this.#show(card, before);
    if (posted) await selfSync.selfSyncNow(conversation, { ctl: update }, isWanted);
  }

  #show(card: Message, text: string): void {
    card.text = text;
    this.app.changed(card);
  }

  /** False when it can't be. The others are told all the same. */
  #keep({ contact }: Conversation, { id, text }: Message): Promise<boolean> {
    const { log, messageStore } = this.app;
    return messageStore.updateMessageBody(contact.id, id, text).then(
      () => true,
      (error) => {
        if (!isOver(error)) logError(log, "live_loc_fail", error);
        return false;
      },
    );
  }

  /** The share's message. Where it may not go on, it is ended instead. */
  async #cardOrEnd(share: LiveOut): Promise<Message | undefined> {
    const { conversation, message } = share;
    const card = await currentCard(this.app, conversation, message);
    // Another device of the user has ended it, and has told the others.
    if (card && !isRunning(card.text)) this.#drop(message);
    if (card && this.#goesOn(share)) return card;
    if (this.#liveOuts.has(message.wireId)) await this.stopLiveLocation(conversation, message);
    return undefined;
  }

  #goesOn({ conversation, message, until }: LiveOut): boolean {
    const { blocks, connection, conversations, groups } = this.app;
    const { contact, group, removed } = conversation;
    if (!this.#liveOuts.has(message.wireId) || connection.sharedNow >= until || removed.has(message.id))
      return false;
    if (!isRunning((conversations.asItStands(conversation, message) ?? message).text)) return false;
    return group ? !groups.sending.refusalFor(group) : !blocks.isBlocked(contact.accountId);
  }

  #drop({ wireId }: Message): void {
    for (const timer of this.#liveOuts.get(wireId)?.timers ?? []) timer.stop();
    this.#liveOuts.delete(wireId);
  }
}
