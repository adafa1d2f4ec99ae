import { Family } from "#core/family.ts";
import { asObject, asText } from "#core/json.ts";
import { copyResend } from "#crypto/sessions/copy-resend.ts";
import { type ReadMessage, readMessage } from "#features/messaging/kinds/read-message.ts";
import { editTimes } from "#features/messaging/receiving/control.ts";
import { applyEarly } from "#features/messaging/receiving/early-controls.ts";
import { admitted } from "#features/messaging/receiving/received-message.ts";
import { whenThereIsRoom } from "#features/messaging/receiving/when-there-is-room.ts";
import { copyAnew, newItem } from "#features/messaging/sending/outbox/outbox-kinds.ts";
import { isCopy } from "#features/messaging/sending/outbox/redrive-rules.ts";
import { longestWay, Repeats } from "#features/messaging/sending/outbox/repeats.ts";
import { shortId } from "#platform/log-text.ts";
import type { Conversation } from "#records/conversation.ts";
import { byUser, type Json, type Message, newMessage } from "#records/message.ts";
import { clampSentAt } from "#records/message-clock.ts";
import type { OutboxItem } from "#records/outbox-item.ts";
import { retentionWindow } from "#records/relay-retention.ts";
import { readAccountName } from "#records/wire-names.ts";

/** So many copies are remembered for a device that turns out to have missed them. */
const mostRemembered = 200;
/** Settings that are never copied again: they have no time, so an old copy would undo what was chosen since. */
const undated = ["keeporig", "webkey"];

interface SentCopy {
  readonly item: OutboxItem;
  /** By the relay's clock. */
  readonly at: number;
}

/** Copies of what this device sent, for the user's other devices. */
export class SelfSync extends Family {
  /** Copies that were sent to the user's other devices. Those of messages are in the history too, so that they outlive the lock and the end. */
  #sent: SentCopy[] = [];
  readonly #repeats = new Repeats();

  override storeClosed(): void {
    this.#sent = [];
  }

  override chatDeleted({ contact }: Conversation): void {
    this.#sent = this.#sent.filter(({ item }) => item.chat !== contact.id);
  }

  noteSent(item: OutboxItem): void {
    if (undated.includes(asText(asObject(item.content.ctl)?.op) ?? "")) return;
    this.#sent = [...this.#sent, { item, at: this.app.connection.sharedNow }].slice(-mostRemembered);
  }

  /**
   * Sends copies again, since another device of the user couldn't open what came since then, as when the data folder of either was set
   * back. Nothing else would bring it the copies, since they have no receipts.
   */
  async copyAgain(device: string, since: unknown): Promise<void> {
    if (typeof since !== "number") return;
    const from = this.#repeats.missingSince(device, since);
    const remembered = this.#sent.filter(({ at }) => at >= from - longestWay).map(({ item }) => item);
    const wires = new Set(remembered.map(({ content }) => content.mid));
    const written = (await this.#writtenSince(from)).filter(({ content }) => !wires.has(content.mid));
    const nameOf = ({ content, id }: OutboxItem) => asText(content.mid) ?? id;
    const missed = [...written, ...remembered].filter((item) => this.#repeats.mayGo(device, nameOf(item)));
    if (missed.length === 0) return;
    const again = missed.map((item) => newItem("copy", item, { ...item.content, onlyDev: device }));
    await whenThereIsRoom(this.app, () => this.app.outbox.add(again));
    this.#repeats.note(device, missed.map(nameOf));
    this.app.log("msg", "selfsync_again", { n: missed.length });
  }

  /** Copies of the latest messages that have left this device since then, the oldest first. */
  async #writtenSince(since: number): Promise<OutboxItem[]> {
    const { connection, contacts, conversations, messageStore } = this.app;
    const floor = copyResend.floorOf(since, connection.sharedNow, retentionWindow);
    if (floor === undefined) return [];
    const found = await messageStore.loadUndelivered(floor);
    for (const { contact } of conversations.all)
      for (const message of await messageStore.loadDelivered(contact.id, floor))
        found.push([contact.id, message]);
    const timeOf = ({ sentAt, ts }: Message) => sentAt ?? ts;
    return found
      .sort(([, one], [, other]) => timeOf(one) - timeOf(other))
      .flatMap(([id, message]) => {
        const chat = conversations.byId(id);
        const isGone = !chat || chat.removed.has(message.id) || contacts.isOfficial(chat.contact.accountId);
        return isGone || isCopy(message) ? [] : copyAnew(this.app, chat, message);
      })
      .slice(-mostRemembered);
  }

  /**
   * Through the outbox, for what follows no message or control. `to` is whom the chat is with; the account itself for
   * what isn't part of a chat. Done once it is on the disk.
   */
  async selfSyncSent(to: string, item: Json): Promise<void> {
    const { conversations, outbox } = this.app;
    const items = outbox.copyOf({ chat: conversations.byAccount(to)?.contact.id ?? "", to }, item);
    if (items.length > 0) await outbox.add(items);
  }

  /** What is soon out of date, of a chat. It leaves now or never. */
  async selfSyncNow({ contact, group }: Conversation, item: Json, isWanted: () => boolean): Promise<void> {
    const { devices, outgoing, relayAccountId } = this.app;
    if (!relayAccountId || devices.siblingDevices().length === 0) return;
    const about = group ? { grp: { id: group.id, e: group.epoch } } : { to: contact.accountId };
    await outgoing.sendOnce(relayAccountId, { ss: { ...about, ...item } }, { late: 0, isWanted });
  }

  /** A control that the other devices apply as if it were their own. Done once it is on the disk. */
  async selfCtlSent(control: Json): Promise<void> {
    const { outbox, relayAccountId: to = "" } = this.app;
    const items = outbox.copyOf({ chat: "", to }, { to: undefined, ctl: control });
    if (items.length > 0) await outbox.add(items);
  }

  /** Does here what another device of the user did. */
  async handleSelfSync(copy: Json, relayAt: number | undefined, device?: string): Promise<void> {
    if (asObject(copy.grp)) return this.app.groups.letters.handleGroupSelfSync(copy, relayAt, device);
    const to = readAccountName(copy.to);
    if (to === undefined) return;
    if (asObject(copy.cbg))
      return this.app.media.chatPictures.handleIncomingChatPicture(to, copy.cbg, { byMe: true, relayAt });
    const control = asObject(copy.ctl);
    if (control) await this.app.incoming.applyOwnControl(to, control, relayAt);
    else {
      await this.#takeMessage(to, copy, relayAt, device);
      await applyEarly(this.app, to, copy.mid);
    }
  }

  async #takeMessage(to: string, copy: Json, relayAt: number | undefined, device?: string): Promise<void> {
    const { chatSettings, connection, conversations, incoming, log, receipts, relayAccountId } = this.app;
    const read = readMessage(copy);
    if (typeof read === "string") return log("msg", `letter_${read}`, { to: shortId(to) });
    const { wireId } = read.fields;
    // Before anything else, since a copy that comes again must neither bring a deleted chat back nor take one out of the archive.
    if (await this.alreadyHaveMineWire(conversations.byAccount(to), wireId)) return;
    const sentAt = clampSentAt(connection.sharedNow, relayAt, copy.sts);
    if (!(await admitted(this.app, relayAccountId ?? "", read, { sentAt }))) return;
    chatSettings.maybeUnarchive(to);
    const conversation = incoming.connectedConversationFor(to);
    // The user has answered there.
    this.app.requests.letIn(conversation);
    this.app.profile.toldElsewhere(to);
    await this.placeCopy(conversation, read, device, {
      sentAt,
      changedAt: editTimes(this.app, copy, relayAt),
      ...receipts.takeEarlyReceipt(to, wireId),
    });
    log("msg", "selfsync_recv", { to: shortId(to), wire: wireId });
  }

  /** Puts it into its chat as the user's own. `device` has told of it. */
  async placeCopy(
    conversation: Conversation,
    read: ReadMessage,
    device: string | undefined,
    more: Partial<Message>,
  ): Promise<void> {
    const { clock, conversations, disappearing, outgoing } = this.app;
    const { wireId } = read.fields;
    const message = newMessage(outgoing.newCopyId(), true, read.fields.text, clock.now(), {
      ...read.fields,
      ...more,
      wireId: this.#isAnothers(wireId, device) ? undefined : wireId,
      ...(await disappearing.timerOf(conversation, read, more.sentAt)),
    });
    await conversations.add(conversation, message);
    this.app.media.arrivals.handleIncomingMedia(conversation, message, read.poster);
  }

  /**
   * Whether a copy names another device as its writer than the one that has sent it. This device sends the user's own texts again to friends
   * who lack them, and whoever has found a lost device could so have it send theirs.
   */
  #isAnothers(wire = "", device = ""): boolean {
    return this.app.peerDevices.isFromUser(wire) && !wire.endsWith(`-${device}`);
  }

  /** Whether this device already has a message of the user's, also when it isn't loaded, or was deleted since. */
  async alreadyHaveMineWire(
    conversation: Conversation | undefined,
    wireId: string | undefined,
  ): Promise<boolean> {
    if (!wireId) return false;
    if (conversation?.messages.some((message) => message.mine && message.wireId === wireId)) return true;
    const known = await this.app.messageStore.knownWire(conversation?.contact.id ?? "", wireId, byUser);
    return known === "mine" || known === "deleted";
  }
}
