import { Family } from "#core/family.ts";
import { SerialByName } from "#core/serial.ts";
import { previewCrypto } from "#crypto/sessions/preview-crypto.ts";
import type { RelayItem, Wake } from "#net/channel/relay-item.ts";
import { shortId } from "#platform/log-text.ts";
import { type Conversation, isFocus, isSaved } from "#records/conversation.ts";
import type { LinkPreview } from "#records/link-preview.ts";
import { type Json, type Message, newMessage, noCopy, noForward, noSave } from "#records/message.ts";
import { kindOf } from "../kinds/message-kinds.ts";
import { EnvelopeStamps } from "./envelope-stamps.ts";
import { FanOut } from "./fan-out.ts";
import { type LocalWord, localWords, MessageIds } from "./message-ids.ts";
import { resendBody } from "./resend-body.ts";
import { bodyBytes, textBody } from "./wire-body.ts";

/** How an envelope travels. */
export interface SendOptions {
  /** Whether it may wake the device that it is for. */
  wake?: Wake | undefined;
  /** Worth nothing to a peer who isn't there. */
  ephemeral?: boolean | undefined;
  ring?: boolean | undefined;
  ringEnd?: boolean | undefined;
  cid?: string | undefined;
}

export interface EnvelopeOptions extends SendOptions {
  type?: string;
  /** A sealed preview for the notification. */
  pv?: string | undefined;
  /** Only this device of the peer gets it. */
  onlyDev?: string;
  /** Takes the envelopes in the place of the relay. */
  collect?: RelayItem[];
}

export interface TextOptions {
  fwdHops?: number;
  linkPreview?: LinkPreview | undefined;
  /** Seconds; the chat's own timer when it isn't given. */
  msgTtlSec?: number | undefined;
  replyToText?: string | undefined;
  replyToWire?: string | undefined;
  viewOnce?: boolean;
  /** For a message that had its name before it was written. */
  wireId?: string | undefined;
  /** What is still done with the message while it lies in its chat already. It leaves after that. */
  complete?: (message: Message) => Promise<void>;
}

/** Writes messages and seals them for every device that should read them. */
export class Outgoing extends Family {
  #armNoSave = false;
  readonly stamps = new EnvelopeStamps(this.app);
  readonly #fanOut = new FanOut(this.app);
  readonly #turns = new SerialByName();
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
    const { messageStore } = this.app;
    const local = await messageStore.largestNumber([...localWords]);
    const placed = await messageStore.largestNumber(["in", "ss"]);
    this.#ids.seed(local, Math.max(placed, await messageStore.lastWireNumber()));
  }

  /** Returns once the message lies in its chat; all else happens beside that. */
  sendMessage(conversation: Conversation, text: string, options?: TextOptions): void {
    this.app.aside("send_fail", this.write(conversation, text, options));
  }

  /** The same, for whoever needs to know that the message is kept. It may still be on its way then. */
  async write(conversation: Conversation, text: string, options: TextOptions = {}): Promise<void> {
    const { blocks, conversations, disappearing, log, quiet, requests } = this.app;
    const { contact } = conversation;
    const peer = contact.accountId;
    if (!text.trim() || blocks.isBlocked(peer)) return;
    requests.acceptRequest(conversation);
    const { complete = async () => {}, fwdHops = 0, replyToText, replyToWire, viewOnce = false } = options;
    const now = this.app.clock.now();
    const newText = (more: Partial<Message>) =>
      newMessage(this.newLocalId("m"), true, text.trim(), now, {
        ...{ forwardHops: fwdHops, replyToText, replyToWire, sentAt: now },
        linkPreview: viewOnce || quiet.decoyActive ? undefined : options.linkPreview,
        ...more,
      });

    const isNote = isSaved(contact) || isFocus(contact);
    if (isNote || !peer) {
      const message = newText(isNote ? { status: "read" } : { status: "sending", viewOnce });
      await conversations.add(conversation, message);
      if (!isNote) log("msg", "send_unconnected", { to: shortId(contact.id) });
      else log("msg", isFocus(contact) ? "focus_note" : "saved_note", {});
      this.app.aside("send_fail", complete(message));
    } else {
      const ttl = options.msgTtlSec ?? disappearing.disappearForId(contact.id);
      const { wireId = this.newWireId() } = options;
      const [perms, expiresAt] = [this.consumeSendPerms(), this.expiryFrom(ttl)];
      const message = newText({ status: "sending", viewOnce, wireId, perms, expiresAt });
      this.app.outbox.underWay.add(wireId);
      // Kept before anything is sent, so that nothing that was accepted is lost.
      await conversations.add(conversation, message);
      this.app.aside("send_fail", this.#send(conversation, peer, message, ttl, complete));
    }
  }

  async #send(
    conversation: Conversation,
    peer: string,
    written: Message,
    ttl: number,
    complete: (message: Message) => Promise<void>,
  ): Promise<void> {
    const { blocks, controls, conversations, log, outbox, profile } = this.app;
    const { wireId: wire = "" } = written;
    let message: Message | undefined;
    try {
      // Texts are completed side by side, but none overtakes one that was written before it.
      const completed = complete(written);
      await Promise.all([completed, this.#turns.run(peer, () => completed)]);
      message = conversations.asItStands(conversation, written);
      if (!message || outbox.withdrawn.has(wire) || blocks.isBlocked(peer)) return;
      const body = textBody(message, this.senderWire(peer), ttl);
      const pv = this.#previewFor(peer, message);
      if (!(await this.sealFanOut(peer, bodyBytes(body), { wake: "msg", pv }))) {
        log("error", "send_no_session", { to: shortId(peer) });
        return;
      }
      this.markSentIfLive(message);
      log("msg", "send", { to: shortId(peer), wire });
    } finally {
      outbox.underWay.delete(wire);
      // The outbox knows whether it was deleted, or is only out of sight since the lock.
      if (!message) await this.app.aside("outbox_fail", outbox.flushOutbox());
      controls.sendHeld(peer);
    }
    await this.copyToOwnDevices(peer, message);
    profile.maybeSendAvatar(peer);
  }

  /** They show texts; a copy that they have already is no second one. */
  async copyToOwnDevices(peer: string, message: Message): Promise<void> {
    const { clock, selfSync } = this.app;
    const copy = kindOf(message).toOwnDevices && resendBody(message, {}, clock.now());
    if (copy) await selfSync.selfSyncSent(peer, copy);
  }

  /** For the notification that the peer gets before the message can be opened. */
  #previewFor(peer: string, { text, viewOnce }: Message): string | undefined {
    const { contacts, sealing, settings } = this.app;
    if (!settings.richPreviews || viewOnce || !sealing.myNpkB64 || contacts.isOfficial(peer))
      return undefined;
    const key = previewCrypto.pairwiseNpk(sealing.myNpkB64, peer);
    return key && previewCrypto.seal(text, key);
  }

  /** Only while it is still on its way: a receipt may have come first. */
  markSentIfLive(message: Message): void {
    const { clock, messageStore, relayChannel } = this.app;
    if (!relayChannel?.joined || message.status !== "sending" || !message.wireId) return;
    message.status = "sent";
    this.app.aside("status_fail", messageStore.upgradeStatusByWire(message.wireId, "sent", clock.now()));
    this.app.changed(message);
  }

  insertSystemNotice(conversation: Conversation, text: string): void {
    const notice = newMessage(this.newLocalId("sys"), false, text, this.app.clock.now(), { system: true });
    this.app.aside("notice_fail", this.app.conversations.add(conversation, notice));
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

  /** Who writes, as peers may show it: part of every body. */
  idWire(): Json {
    return { h: this.app.handles.myHandle };
  }

  /** The same for messages, with what lets their sender in. */
  senderWire(peer: string): Json {
    return { ...this.idWire(), ...this.app.invites.preAuthWire(peer) };
  }

  /** When a message with such a timer is over; 0 for never. */
  expiryFrom(seconds: number): number {
    return seconds > 0 ? this.app.clock.now() + seconds * 1000 : 0;
  }

  /** What may not be done with the message that is being written. */
  consumeSendPerms(): number {
    if (!this.#armNoSave) return 0;
    this.#armNoSave = false;
    const perms = noSave | noForward | noCopy;
    this.app.log("trust", "nosave_applied", { p: perms });
    return perms;
  }

  /** Called each time a body is encrypted. */
  stampEnvelope(body: Uint8Array, peer: string): Promise<Uint8Array> {
    return this.stamps.stamp(body, peer);
  }

  /** Gives whether an envelope left for at least one device. */
  sealFanOut(peer: string, body: Uint8Array, options: EnvelopeOptions = {}): Promise<boolean> {
    return this.#fanOut.send(peer, body, options);
  }

  /** Gives whether it left for any of these accounts. */
  fanOutMany(members: readonly string[], body: Uint8Array, options: SendOptions = {}): Promise<boolean> {
    return this.#fanOut.sendToMany(members, body, options);
  }
}
