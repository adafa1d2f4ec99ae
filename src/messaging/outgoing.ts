import { Family } from "../app/family.ts";
import { utf8 } from "../crypto/encoding.ts";
import type { Wake } from "../net/relay-item.ts";
import type { Conversation } from "../records/conversation.ts";
import type { LinkPreview } from "../records/link-preview.ts";
import { type Json, type Message, newMessage } from "../records/message.ts";
import { type LocalWord, localWords, MessageIds } from "./message-ids.ts";
import { textBody } from "./wire-body.ts";

export type { Wake };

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

export interface TextOptions {
  fwdHops?: number;
  linkPreview?: LinkPreview | undefined;
  /** The chat's own timer when it isn't given. */
  msgTtlSec?: number;
  replyToText?: string | undefined;
  replyToWire?: string | undefined;
  viewOnce?: boolean;
}

/** Writes messages and seals them for every device that should read them. */
export class Outgoing extends Family {
  #ids = new MessageIds(this.app.clock.now());

  async storeOpened(): Promise<void> {
    const { messageStore } = this.app;
    this.#ids.seed(
      await messageStore.largestNumber([...localWords]),
      await messageStore.largestNumber(["in"]),
    );
  }

  /** Returns once the message lies in its chat; it is sent beside that. */
  sendMessage(conversation: Conversation, text: string, options: TextOptions = {}): void {
    const trimmed = text.trim();
    const { accountId } = conversation.contact;
    if (!trimmed || !accountId || this.app.blocks.isBlocked(accountId)) return;
    this.app.aside("send_fail", this.#sendReal(conversation, accountId, trimmed, options));
  }

  async #sendReal(
    conversation: Conversation,
    peer: string,
    text: string,
    options: TextOptions,
  ): Promise<void> {
    const now = this.app.clock.now();
    const message = newMessage(this.newLocalId("m"), true, text, now, {
      status: "sending",
      sentAt: now,
      wireId: this.newWireId(),
      viewOnce: options.viewOnce ?? false,
      forwardHops: options.fwdHops ?? 0,
      linkPreview: options.linkPreview,
      replyToText: options.replyToText,
      replyToWire: options.replyToWire,
    });
    this.placeMessage(conversation, message);
    this.app.changed(conversation);
    // First of all, so that nothing that was accepted is lost.
    await this.app.messageStore.insertMessage(conversation.contact.id, message);
    const body = utf8(JSON.stringify(textBody(message, this.idWire(), 0)));
    if (await this.sealFanOut(peer, body, { wake: "msg" })) this.markSentIfLive(message);
  }

  /** A receipt that came first counts more. */
  markSentIfLive(message: Message): void {
    if (!this.app.relayChannel?.joined || message.status !== "sending" || !message.wireId) return;
    message.status = "sent";
    const { clock, messageStore } = this.app;
    this.app.aside("status_fail", messageStore.upgradeStatusByWire(message.wireId, "sent", clock.now()));
    this.app.changed(message);
  }

  placeMessage(conversation: Conversation, message: Message): void {
    this.app.conversations.place(conversation, message);
  }

  insertSystemNotice(conversation: Conversation, text: string): void {
    const notice = newMessage(this.newLocalId("sys"), false, text, this.app.clock.now(), { system: true });
    this.placeMessage(conversation, notice);
    this.app.aside("notice_fail", this.app.messageStore.insertMessage(conversation.contact.id, notice));
  }

  newLocalId(word: LocalWord): string {
    return this.#ids.local(word);
  }

  /** For a message that came in. */
  newIncomingId(): string {
    return this.#ids.incoming();
  }

  newWireId(): string {
    return this.#ids.wire(this.app.devices.deviceId);
  }

  /** Who writes, as peers may show it: what every body begins with. */
  idWire(): Json {
    return { h: this.app.handles.myHandle };
  }

  /** Gives whether an envelope left for at least one device. */
  async sealFanOut(
    peer: string,
    body: Uint8Array,
    options: SendOptions & { type?: string; onlyDev?: string } = {},
  ): Promise<boolean> {
    const { relayChannel, sessions } = this.app;
    if (!relayChannel) return false;
    const { type = "seal", wake = "none", ephemeral, ring, ringEnd, cid } = options;
    const ciphertext = await sessions.ratchetEncrypt(peer, body, { handshake: !ephemeral });
    if (ciphertext === undefined) return false;
    relayChannel.sendMessage(peer, ciphertext, wake, {
      type,
      ephemeral: ephemeral || undefined,
      ring: ring || undefined,
      ring_end: ringEnd || undefined,
      cid,
    });
    return true;
  }
}
