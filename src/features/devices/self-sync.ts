import { Family } from "#core/family.ts";
import { asObject } from "#core/json.ts";
import { readBase64, utf8 } from "#crypto/primitives/encoding.ts";
import { readMessage } from "#features/messaging/kinds/read-message.ts";
import { logError } from "#platform/log-error.ts";
import { shortId } from "#platform/log-text.ts";
import type { Conversation } from "#records/conversation.ts";
import { byUser, type Json, newMessage } from "#records/message.ts";
import { clampSentAt } from "#records/message-clock.ts";
import { readAccountName } from "#records/wire-names.ts";

const webKeyLength = 20;

/** Copies of what this device sent, for the user's other devices. */
export class SelfSync extends Family {
  /** `to` is whom the chat is with; the account itself for what isn't part of a chat. Never fails. */
  async selfSyncSent(to: string, item: Json): Promise<void> {
    const n = await this.#sendToSiblings({ ss: { to, ...item } });
    if (n > 0) this.app.log("msg", "selfsync_sent", { n });
  }

  /** A control that the other devices apply as if it were their own. Never fails. */
  async selfCtlSent(control: Json): Promise<void> {
    await this.#sendToSiblings({ ctl: control });
  }

  /** Gives how many devices were written to. */
  async #sendToSiblings(content: Json): Promise<number> {
    const { devices, log, relayAccountId, relayChannel, sessions } = this.app;
    if (!relayAccountId || !relayChannel || !devices.deviceId) return 0;
    // Right after a start nobody has asked for them yet.
    if (devices.ownDevices.length === 0) await devices.refreshDevices();
    const body = utf8(JSON.stringify(content));
    let told = 0;
    for (const { device_id: dev } of devices.siblingDevices()) {
      try {
        const keys = devices.siblingKeys(dev);
        const envelope =
          keys &&
          (await sessions.ratchetEncryptToDevice(relayAccountId, dev, keys.identity, keys.signed, body));
        if (envelope === undefined) continue;
        relayChannel.sendMessage(relayAccountId, envelope, "none", { dev });
        told++;
      } catch (error) {
        logError(log, "selfsync_fail", error);
      }
    }
    return told;
  }

  /** Does here what another device of the user did. */
  async handleSelfSync(copy: Json, relayAt: number | undefined): Promise<void> {
    const to = readAccountName(copy.to);
    // What was sent in a group, and the picture of a chat, are for those who keep them.
    if (to === undefined || asObject(copy.grp) || asObject(copy.cbg)) return;
    const control = asObject(copy.ctl);
    if (control) await this.app.incoming.applyOwnControl(to, control, relayAt);
    else await this.#placeCopy(to, copy, relayAt);
  }

  async #placeCopy(to: string, copy: Json, relayAt: number | undefined): Promise<void> {
    const { chatSettings, clock, conversations, incoming, log, outgoing, receipts } = this.app;
    const read = readMessage(copy);
    if (typeof read === "string") return log("msg", `letter_${read}`, { to: shortId(to) });
    const { text, wireId } = read.fields;
    chatSettings.maybeUnarchive(to);
    const conversation = incoming.connectedConversationFor(to);
    if (await this.alreadyHaveMineWire(conversation, wireId)) return;
    const now = clock.now();
    const message = newMessage(outgoing.newCopyId(), true, text, now, {
      ...read.fields,
      sentAt: clampSentAt(now, relayAt, copy.sts),
      status: wireId ? receipts.takeEarlyStatus(to, wireId) : "sent",
      expiresAt: outgoing.expiryFrom(read.ttl),
    });
    const kept = await conversations.add(conversation, message);
    if (!kept) throw new Error("the history didn't take a message");
    log("msg", "selfsync_recv", { to: shortId(to), wire: wireId });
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
