import { Family } from "#core/family.ts";
import { Rounds } from "#core/serial.ts";
import { isExpired, retentionWindow } from "#net/channel/relay-retention.ts";
import { logError } from "#platform/log-error.ts";
import { shortId } from "#platform/log-text.ts";
import type { Conversation } from "#records/conversation.ts";
import type { Message } from "#records/message.ts";
import type { EnvelopeOptions } from "./outgoing.ts";
import { Redrive, type RedriveOptions } from "./redrive.ts";
import { resendBody } from "./resend-body.ts";
import { type Fails, givenUp, isGivenUp, isStuck } from "./stuck.ts";
import { bodyBytes } from "./wire-body.ts";

export type SentMessage = Message & { wireId: string };

/** Sends again what has not left or not arrived. */
export class Outbox extends Family {
  /** Wire ids of what is just being sent for the first time. */
  readonly underWay = new Set<string>();
  /** Wire ids of what the user took back from the other side. It must not get there again. */
  readonly withdrawn = new Set<string>();
  /** When a message left that had to wait for it, by wire id. */
  readonly leftAt = new Map<string, number>();
  #fails = new Map<string, Fails>();
  readonly #flushes = new Rounds(() => this.#flush());
  readonly #redrive = new Redrive(this.app);

  override async load(): Promise<void> {
    this.#fails = await this.app.secureStore.outboxFails.read();
  }

  /** The relay may have let this device in before the chats were there. */
  override storeOpened(): void {
    this.app.aside("outbox_fail", this.flushOutbox());
  }

  override joined(): void {
    this.#redrive.forgetStalePeers();
  }

  /** Something has not left yet. */
  get outboxBusy(): boolean {
    return this.app.conversations.all.some(({ messages }) =>
      messages.some(({ mine, deleted, status }) => mine && !deleted && status === "sending"),
    );
  }

  /** Tries all that hasn't left. Whoever has news while that is under way gets another round. */
  flushOutbox(): Promise<void> {
    return this.#flushes.run();
  }

  async #flush(): Promise<void> {
    const { log, relayChannel } = this.app;
    if (!relayChannel?.joined) return;
    let count = 0;
    for await (const [peer, message] of this.waiting("sending"))
      if (!this.outboxStuck(message) && (await this.#sendAgain(peer, message))) count++;
    if (count > 0) log("msg", "outbox_flushed", { count });
  }

  async #sendAgain(peer: string, message: SentMessage): Promise<boolean> {
    const { clock, log, outgoing } = this.app;
    const { wireId } = message;
    let sent = false;
    try {
      sent = await this.resendPending(peer, message, { wake: "msg" });
    } catch (error) {
      logError(log, "outbox_flush_fail", error, { wire: wireId });
    }
    if (sent) {
      outgoing.markSentIfLive(message);
      this.leftAt.set(wireId, clock.now());
      if (this.#fails.delete(wireId)) this.#saveFails();
      this.app.aside("self_sync_fail", outgoing.copyToOwnDevices(peer, message));
    } else if (this.app.relayChannel?.joined) this.#countFail(message);
    return sent;
  }

  /** Makes a body of a stored message and sends it under its own wire id, so that it isn't shown twice. */
  async resendPending(peer: string, message: SentMessage, options: EnvelopeOptions): Promise<boolean> {
    const { clock, outgoing, relayChannel } = this.app;
    if (!relayChannel?.joined) return false;
    const body = resendBody(message, outgoing.senderWire(peer), clock.now());
    return body !== undefined && outgoing.sealFanOut(peer, bodyBytes(body), options);
  }

  /**
   * Own messages of chats of two that have come so far and no further, each with the account that it is for, looked at
   * just before it is given. Those that aren't loaded count too.
   */
  async *waiting(status: "sending" | "sent"): AsyncGenerator<[peer: string, message: SentMessage]> {
    const { blocks, chatHistory, conversations } = this.app;
    const stored = await this.#storedByChat();
    for (const conversation of [...conversations.all]) {
      const { contact, group } = conversation;
      if (stored.has(contact.id)) await chatHistory.loadWindow(conversation);
      const { messages, removed } = conversation;
      const loaded = new Set(messages.map(({ id }) => id));
      const unloaded = stored.get(contact.id)?.filter(({ id }) => !loaded.has(id) && !removed.has(id)) ?? [];
      for (const message of [...unloaded, ...messages]) {
        const peer = contact.accountId;
        if (group || !peer || blocks.isBlocked(peer)) break;
        if (message.status === status && this.#maySend(message)) yield [peer, message];
      }
    }
  }

  async #storedByChat(): Promise<Map<string, Message[]>> {
    const { clock, messageStore } = this.app;
    const stored = new Map<string, Message[]>();
    for (const [chat, message] of await messageStore.loadUndelivered(clock.now() - retentionWindow)) {
      const others = stored.get(chat);
      if (others) others.push(message);
      else stored.set(chat, [message]);
    }
    return stored;
  }

  #maySend(message: Message): message is SentMessage {
    const { deleted, mine, wireId } = message;
    return mine && !deleted && !!wireId && !this.underWay.has(wireId) && !this.withdrawn.has(wireId);
  }

  /** It failed so often and for so long that only the user can have it tried again. */
  outboxStuck(message: Message): boolean {
    const { deleted, mine, status, wireId } = message;
    if (!mine || deleted || !wireId || status !== "sending") return false;
    return isStuck(this.#fails.get(wireId), this.app.clock.now());
  }

  #countFail(message: SentMessage): void {
    const { clock, log } = this.app;
    const { wireId } = message;
    const wasStuck = this.outboxStuck(message);
    const [count, first] = this.#fails.get(wireId) ?? [0, clock.now()];
    this.#fails.set(wireId, [count + 1, first]);
    this.#saveFails();
    if (wasStuck || !this.outboxStuck(message)) return;
    log("msg", "outbox_gave_up", { wire: wireId, tries: count + 1 });
    this.app.changed(message);
  }

  /** What hasn't left doesn't either after the next start, unless the user wants it to. */
  giveUp({ status, wireId }: Message): void {
    if (!wireId || status !== "sending") return;
    this.#fails.set(wireId, givenUp);
    this.#saveFails();
  }

  retryStuck(message: Message): void {
    const { wireId } = message;
    if (!wireId) return;
    if (isGivenUp(this.#fails.get(wireId))) this.#rename(message);
    this.#fails.delete(wireId);
    this.#saveFails();
    this.app.log("msg", "outbox_retry_asked", { wire: message.wireId });
    this.app.changed(message);
    this.app.aside("outbox_fail", this.flushOutbox());
  }

  /** The other side drops what has the old name, since it was taken back. */
  #rename(message: Message): void {
    const { conversations, messageStore, outgoing } = this.app;
    const chat = conversations.all.find(({ messages }) => messages.includes(message));
    message.wireId = outgoing.newWireId();
    if (chat) this.app.aside("outbox_fail", messageStore.insertMessage(chat.contact.id, message));
  }

  #saveFails(): void {
    this.app.aside("outbox_fails_fail", this.app.secureStore.outboxFails.save(this.#fails));
  }

  redriveUndelivered(options?: RedriveOptions): Promise<void> {
    return this.#redrive.redriveUndelivered(options);
  }

  /** The peer has other devices, or sessions, than those for which its messages were made. */
  redriveAnew(peer: string): void {
    const n = this.resetRedriveBudget(peer);
    if (n === 0) return;
    this.app.log("msg", "redrive_rearmed", { to: shortId(peer), n });
    this.app.aside("redrive_fail", this.redriveUndelivered({ onlyPeer: peer, minAgeSec: 0 }));
  }

  resendOpenedElsewhere(peer: string, device: string, since: unknown): Promise<void> {
    return this.#redrive.resendOpenedElsewhere(peer, device, since);
  }

  /** Gives how many messages for the peer may be tried as often as if they were new. */
  resetRedriveBudget(peer: string): number {
    return this.#redrive.resetBudget(peer);
  }

  /** A text that the relay has forgotten before anybody fetched it. */
  canResendUndelivered(message: Message): boolean {
    const { mediaKind, text, viewOnce } = message;
    return (
      isExpired(message, this.app.clock.now()) && !viewOnce && mediaKind === "none" && text.trim() !== ""
    );
  }

  /** Writes it anew, in the place of the old one. */
  resendUndelivered(conversation: Conversation, message: Message): void {
    const { blocks, clock, conversations, log, messageStore, outgoing } = this.app;
    if (!this.canResendUndelivered(message) || blocks.isBlocked(conversation.contact.accountId)) return;
    const { id, linkPreview, replyToText, replyToWire, text } = message;
    outgoing.sendMessage(conversation, text, { linkPreview, replyToText, replyToWire });
    conversations.takeOut(conversation, (one) => one === message);
    this.app.changed(conversation);
    this.app.aside("delete_fail", messageStore.deleteMessage(conversation.contact.id, id, clock.now()));
    log("msg", "resend_undelivered", {});
  }
}
