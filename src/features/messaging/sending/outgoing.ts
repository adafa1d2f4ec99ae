import { Family } from "#core/family.ts";
import { shortId } from "#platform/log-text.ts";
import type { LinkPreview } from "#records/cards/link-preview.ts";
import { type Conversation, isFocus, isForNotes } from "#records/conversation.ts";
import {
  type Json,
  type Message,
  newMessage,
  noCopy,
  noForward,
  noSave,
  setStatus,
} from "#records/message.ts";
import type { Origin } from "#storage/history/messages/proofs.ts";
import { EnvelopeStamps } from "./envelope-stamps.ts";
import type { SendOnce, SendOptions } from "./fan-out.ts";
import { type LocalWord, localWords, MessageIds } from "./message-ids.ts";
import { addresseeOf, newItem, previewFor } from "./outbox/outbox-kinds.ts";
import type { Posted } from "./roads.ts";
import { bodyBytes, textBody } from "./wire-body.ts";

/** What a message's reader may not do with it. The composer takes what the user has armed for their next message; nobody else does. */
export type Perms = number | "armed";

export interface TextOptions {
  fwdHops?: number;
  /** The note of origin that a forwarded text came with. */
  origin?: Origin | undefined;
  perms?: Perms | undefined;
  linkPreview?: LinkPreview | undefined;
  /** Seconds; the chat's own timer when it isn't given. */
  msgTtlSec?: number | undefined;
  replyToText?: string | undefined;
  replyToWire?: string | undefined;
  viewOnce?: boolean;
  /** The post of a private Varo that it answers. */
  parentWire?: string | undefined;
  /** For a message that had its name before it was written. */
  wireId?: string | undefined;
  /** What is still done with the message while it lies in its chat already. It leaves after that. */
  complete?: ((message: Message) => Promise<void>) | undefined;
}

interface QueueOptions extends Pick<TextOptions, "complete" | "origin"> {
  /** What the item has that takes the message to its reader. */
  content?: Json;
  /** Seconds, or "none" for what stays whatever its chat's timer is. That timer when it isn't given. */
  timer?: number | "none" | undefined;
}

/** Writes messages, and gives them to the outbox. */
export class Outgoing extends Family {
  #armNoSave = false;
  readonly stamps = new EnvelopeStamps(this.app);
  readonly #ids = new MessageIds(this.app.clock.now());

  /** The next message may not be saved, forwarded or copied. */
  get armNoSave(): boolean {
    return this.#armNoSave;
  }

  set armNoSave(on: boolean) {
    if (on === this.#armNoSave) return;
    this.#armNoSave = on;
    this.app.log("trust", on ? "nosave_armed" : "nosave_disarmed");
    this.app.changed();
  }

  /** Numbers new messages above all that is stored, or they would take its place. */
  async reseedCounters(): Promise<void> {
    const { clock, messageStore, quiet } = this.app;
    // What is done to a message of the real account is repeated in the quiet history, and must find none of these there.
    const least = quiet.decoyActive ? clock.now() : 0;
    const local = Math.max(least, await messageStore.largestNumber([...localWords]));
    const placed = await messageStore.largestNumber(["in", "ss"]);
    this.#ids.seed(local, Math.max(placed, await messageStore.lastWireNumber()));
  }

  /** Numbers new messages above those of a backup that is about to be restored. */
  numberAbove({ local, placed }: { local: number; placed: number }): void {
    this.#ids.seed(local, placed);
  }

  /**
   * The message lies in its chat at once, and this settles when it is on the disk: from then on it arrives, or shows as
   * not sent. Fails, and leaves nothing behind, when it can't be kept. Gives whether there is a message.
   */
  async sendMessage(conversation: Conversation, text: string, options: TextOptions = {}): Promise<boolean> {
    const { blocks, conversations, log, quiet, zidure } = this.app;
    const { contact } = conversation;
    const peer = contact.accountId;
    if (!text.trim() || blocks.isBlocked(peer) || this.refusesIn(conversation)) return false;
    const { complete, fwdHops = 0, origin, parentWire, replyToText, replyToWire, viewOnce = false } = options;
    const { group } = conversation;
    const inVaro = group?.echo && { echoTag: zidure.privateVaros.echoTagFor(group.id), parentWire };
    const now = this.app.clock.now();
    const newText = (more: Partial<Message>) =>
      newMessage(this.newLocalId("m"), true, text.trim(), now, {
        forwardHops: fwdHops,
        replyToText,
        replyToWire,
        ...inVaro,
        linkPreview: viewOnce || quiet.decoyActive ? undefined : options.linkPreview,
        ...more,
      });

    const isNote = isForNotes(contact);
    const perms = isNote ? 0 : this.permsOf(options.perms);
    if (isNote || addresseeOf(conversation) === undefined) {
      const message = newText(isNote ? { status: "read" } : { status: "sending", viewOnce, perms });
      await conversations.add(conversation, message);
      if (!isNote) log("msg", "send_unconnected", { to: shortId(contact.id) });
      else log("msg", isFocus(contact) ? "focus_note" : "saved_note", {});
      if (complete) this.app.aside("send_fail", complete(message));
    } else {
      const { msgTtlSec: timer, wireId = this.newWireId() } = options;
      const message = newText({ status: "sending", viewOnce, wireId, perms });
      try {
        await this.queue(conversation, message, { complete, origin, timer });
      } catch (error) {
        if (options.perms === "armed") this.giveBackSendPerms(perms);
        throw error;
      }
    }
    return true;
  }

  /**
   * Keeps a new message of any kind together with the item that takes it to its reader. Its timer is set here, so that no
   * kind can forget what its chat and the user's organisation ask.
   */
  async queue(
    conversation: Conversation,
    message: Message,
    { complete, content, origin, timer }: QueueOptions = {},
  ): Promise<void> {
    const { conversations, disappearing, outbox, requests } = this.app;
    const chat = conversation.contact.id;
    const to = addresseeOf(conversation);
    const lasts = timer === "none" ? 0 : disappearing.timerFor(chat, timer);
    message.expiresAt = message.status === "sending" ? 0 - lasts * 1000 : this.expiryFrom(lasts);
    if (timer === undefined) message.timerSetAt = disappearing.settingOf(chat);
    if (to === undefined) return conversations.add(conversation, message);
    if (this.app.contacts.isOfficial(to)) {
      const { assistant } = this.app.help;
      setStatus(message, assistant.asks(message) ? "delivered" : "read", this.app.connection.sharedNow);
      await conversations.add(conversation, message);
      if (complete) this.app.aside("send_fail", complete(message));
      return assistant.assistantReply(conversation, message);
    }
    requests.acceptRequest(conversation);
    const item = newItem("message", { chat, to, wire: message.wireId }, content);
    const release = complete && outbox.hold(item);
    try {
      await outbox.add([item], (items) =>
        conversations.add(conversation, message, { outbox: items, origin }),
      );
    } catch (error) {
      release?.();
      throw error;
    }
    if (complete) this.app.aside("send_fail", complete(message).finally(release));
  }

  /**
   * Whether this is a group in which the user can't write any more. If so, a notice says why: once for all that was sent together. While this
   * device hears what it has missed, they may still be let in again, and what they write waits for that.
   */
  refusesIn(conversation: Conversation): boolean {
    const { groups, incoming, outbox } = this.app;
    const { group } = conversation;
    if (!group?.ended && outbox.listening.isCatchingUp && incoming.isBehind) return false;
    const refusal = group && groups.sending.refusalFor(group);
    if (refusal && conversation.messages.at(-1)?.text !== refusal)
      this.insertSystemNotice(conversation, refusal);
    return refusal !== undefined;
  }

  /** `sentAt` is for what has happened earlier than this device hears of it. */
  insertSystemNotice(conversation: Conversation, text: string, more?: Partial<Message>): void {
    this.app.aside("notice_fail", this.storeSystemNotice(conversation, text, more));
  }

  /** Settles once the notice is on the disk. */
  async storeSystemNotice(conversation: Conversation, text: string, more?: Partial<Message>): Promise<void> {
    const notice = newMessage(this.newLocalId("sys"), false, text, this.app.clock.now(), {
      system: true,
      ...more,
    });
    await this.app.conversations.add(conversation, notice);
  }

  newLocalId(word: LocalWord): string {
    return this.#ids.local(word);
  }

  /** For a message that came in. */
  newIncomingId(): string {
    return this.#ids.incoming();
  }

  /** For the copy of a message that another device of the user sent. */
  newCopyId(): string {
    return this.#ids.copy();
  }

  newWireId(): string {
    return this.#ids.wire(this.app.devices.deviceId);
  }

  /** Who writes, as peers may show it: part of every body. Those who write to a work account learn who keeps it. */
  idWire(): Json {
    const { handles, orgs } = this.app;
    const h = handles.myHandle;
    if (orgs.backupMode === undefined) return { h };
    return { h, oa: orgs.archiveOn ? (orgs.name ?? "") : "" };
  }

  /** Who writes a message, as peers may show it, with what lets the writer in. */
  senderWire(peer: string): Json {
    return { ...this.idWire(), ...this.app.invites.preAuthWire(peer) };
  }

  /** When a message that has just come with such a timer is over; 0 for never. */
  expiryFrom(seconds: number): number {
    return seconds > 0 ? this.app.connection.sharedNow + seconds * 1000 : 0;
  }

  permsOf(given: Perms | undefined): number {
    return given === "armed" ? this.consumeSendPerms() : (given ?? 0);
  }

  /** What may not be done with the message that is being written. */
  consumeSendPerms(): number {
    if (!this.#armNoSave) return 0;
    this.#armNoSave = false;
    const perms = noSave | noForward | noCopy;
    this.app.log("trust", "nosave_applied", { p: perms });
    return perms;
  }

  /** For a message that wasn't sent: the next try must not go without what the user chose for it. */
  giveBackSendPerms(perms: number | undefined): void {
    if (perms) this.armNoSave = true;
  }

  /** Called each time a body is encrypted. */
  stampEnvelope(body: Uint8Array, peer: string): Promise<Uint8Array> {
    return this.stamps.stamp(body, peer);
  }

  /**
   * Says something beside the outbox: to a chat, to an account (the user's own stands for their other devices), or to several. Settles
   * once its envelopes are on their way or wait for a connection, so that the next word can follow; nothing when none was made.
   * `answer` is what the relay made of it, and "later" for what may wait.
   */
  async sendOnce(
    to: Conversation | string | readonly string[],
    body: Json,
    how: SendOnce,
  ): Promise<Posted | undefined> {
    const { fanOut, groups } = this.app;
    if (typeof to === "string") return fanOut.postOnce(to, bodyBytes(body), how);
    if (!("contact" in to)) return fanOut.fanOutMany(to, bodyBytes(body), how);
    const { contact, group } = to;
    if (group) return groups.sending.sendGroupControl(group.id, body, how);
    return contact.accountId ? fanOut.postOnce(contact.accountId, bodyBytes(body), how) : undefined;
  }

  /** A text beside its chat and the outbox. */
  sendTextOnce(peer: string, message: Message, how: SendOnce): Promise<Posted | undefined> {
    const body = textBody(message, this.senderWire(peer), 0);
    return this.sendOnce(peer, body, { wake: "msg", pv: previewFor(this.app, peer, message), ...how });
  }

  /** Now or never. Gives whether the relay has taken it. */
  async sealFanOut(peer: string, body: Json, options: SendOptions = {}): Promise<boolean> {
    return (await (await this.sendOnce(peer, body, { ...options, late: 0 }))?.answer) === "taken";
  }
}
