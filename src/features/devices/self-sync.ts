import { Family } from "#core/family.ts";
import { asObject } from "#core/json.ts";
import { readBase64 } from "#crypto/primitives/encoding.ts";
import { type ReadMessage, readMessage } from "#features/messaging/kinds/read-message.ts";
import { editTimes } from "#features/messaging/receiving/control.ts";
import { applyEarly } from "#features/messaging/receiving/early-controls.ts";
import { noLimit } from "#net/channel/relay-item.ts";
import { shortId } from "#platform/log-text.ts";
import type { Conversation } from "#records/conversation.ts";
import { byUser, type Json, type Message, newMessage } from "#records/message.ts";
import { clampSentAt } from "#records/message-clock.ts";
import { readAccountName } from "#records/wire-names.ts";

const webKeyLength = 20;

/** Copies of what this device sent, for the user's other devices. */
export class SelfSync extends Family {
  /**
   * Through the outbox, for what follows no message or control. `to` is whom the chat is with; the account itself for
   * what isn't part of a chat. Done once it is on the disk.
   */
  async selfSyncSent(to: string, item: Json): Promise<void> {
    const { conversations, outbox } = this.app;
    const items = outbox.copyOf({ chat: conversations.byAccount(to)?.contact.id ?? "", to }, item);
    if (items.length > 0) await outbox.add(items);
  }

  /** A control that the other devices apply as if it were their own. It may get lost. */
  async selfCtlSent(control: Json): Promise<void> {
    const { outgoing, relayAccountId } = this.app;
    if (relayAccountId) await outgoing.sendOnce(relayAccountId, { ctl: control }, { late: noLimit });
  }

  /** Does here what another device of the user did. */
  async handleSelfSync(copy: Json, relayAt: number | undefined): Promise<void> {
    if (asObject(copy.grp)) return this.app.groups.letters.handleGroupSelfSync(copy, relayAt);
    const to = readAccountName(copy.to);
    if (to === undefined) return;
    if (asObject(copy.cbg)) return this.app.media.chatPictures.handleIncomingChatPicture(to, copy.cbg, true);
    const control = asObject(copy.ctl);
    if (control) await this.app.incoming.applyOwnControl(to, control, relayAt);
    else {
      await this.#takeMessage(to, copy, relayAt);
      await applyEarly(this.app, to, copy.mid);
    }
  }

  async #takeMessage(to: string, copy: Json, relayAt: number | undefined): Promise<void> {
    const { chatSettings, connection, incoming, log, receipts } = this.app;
    const read = readMessage(copy);
    if (typeof read === "string") return log("msg", `letter_${read}`, { to: shortId(to) });
    const { wireId } = read.fields;
    chatSettings.maybeUnarchive(to);
    const conversation = incoming.connectedConversationFor(to);
    // The user has answered there.
    this.app.requests.letIn(conversation);
    if (await this.alreadyHaveMineWire(conversation, wireId)) return;
    await this.placeCopy(conversation, read, {
      sentAt: clampSentAt(connection.sharedNow, relayAt, copy.sts),
      changedAt: editTimes(this.app, copy, relayAt),
      status: wireId ? receipts.takeEarlyStatus(to, wireId) : "sent",
    });
    log("msg", "selfsync_recv", { to: shortId(to), wire: wireId });
  }

  /** Puts it into its chat as the user's own. */
  async placeCopy(conversation: Conversation, read: ReadMessage, more: Partial<Message>): Promise<void> {
    const { clock, conversations, outgoing } = this.app;
    const message = newMessage(outgoing.newCopyId(), true, read.fields.text, clock.now(), {
      ...read.fields,
      ...more,
      expiresAt: outgoing.expiryFrom(read.ttl),
    });
    await conversations.add(conversation, message);
    this.app.media.arrivals.handleIncomingMedia(conversation, message, read.poster);
  }

  /** Also when it isn't loaded, or was deleted since. */
  async alreadyHaveMineWire(conversation: Conversation, wireId: string | undefined): Promise<boolean> {
    if (!wireId) return false;
    if (conversation.messages.some((message) => message.mine && message.wireId === wireId)) return true;
    const known = await this.app.messageStore.knownWire(conversation.contact.id, wireId, byUser);
    return known === "mine" || known === "deleted";
  }

  /** The key by which all devices of the account let a browser in; null when that was switched off. */
  async adoptSiblingWebKey(key: unknown): Promise<void> {
    const { log, website } = this.app;
    const on = typeof key === "string";
    const isMeant = on ? readBase64(key)?.length === webKeyLength : (key ?? null) === null;
    if (!isMeant) return;
    await website.keepWebKey(on ? key : undefined);
    log("security", "web_key_sync", { on });
  }
}
