import { Family } from "#core/family.ts";
import { shortId } from "#platform/log-text.ts";
import type { Conversation } from "#records/conversation.ts";
import type { Group } from "#records/group.ts";
import type { Message } from "#records/message.ts";
import { receiptDelay } from "../messages/receipts.ts";
import { whenThereIsRoom } from "../receiving/when-there-is-room.ts";
import type { Keep } from "../sending/outbox/outbox.ts";
import { joinRead, newItem } from "../sending/outbox/outbox-kinds.ts";

/** Notes what the user has seen and read, and tells those who wrote it. */
export class ReadMarks extends Family {
  markRead(conversation: Conversation): void {
    if (this.#read(conversation)) this.app.changed(conversation);
  }

  /** All chats of the list but those that are archived. Gives in how many there was something new. */
  markAllRead(): number {
    const { chatSettings, conversations } = this.app;
    const unread = conversations.chatConversations.filter(
      ({ contact, unread }) => unread > 0 && !chatSettings.isArchived(contact.accountId),
    );
    for (const conversation of unread) this.markRead(conversation);
    return unread.length;
  }

  /** Gives whether there was anything that the user hadn't seen before. */
  markSeen({ contact, messages }: Conversation): boolean {
    const { clock, messageStore } = this.app;
    const now = clock.now();
    const unseen = messages.filter(({ mine, seenAt, system }) => !mine && !system && seenAt === undefined);
    if (unseen.length === 0) return false;
    for (const message of unseen) message.seenAt = now;
    this.app.aside("seen_fail", messageStore.setReceiptTimes(contact.id, idsOf(unseen), { seen: now }));
    return true;
  }

  #read(conversation: Conversation): boolean {
    this.app.notices.clearMsgNotif(conversation);
    const wasUnread = conversation.unread > 0;
    conversation.unread = 0;
    this.app.aside("read_fail", this.#keep(conversation, wasUnread));
    return wasUnread;
  }

  /**
   * The receipts are one write with the count: a chat that doesn't count as unread any more may not be opened again, and nobody would
   * tell them.
   */
  async #keep(conversation: Conversation, wasUnread: boolean): Promise<void> {
    const { messageStore, quiet } = this.app;
    const isKept = !quiet.decoyActive && (await this.#sendReceipts(conversation));
    // Something new may have come meanwhile.
    if (wasUnread && !isKept) await messageStore.setUnread(conversation.contact.id, conversation.unread);
  }

  /** False when there is nobody to tell. */
  async #sendReceipts(conversation: Conversation): Promise<boolean> {
    const { chatHistory, requests } = this.app;
    const { accountId } = conversation.contact;
    const { group } = conversation;
    await chatHistory.loadWindow(conversation);
    if (requests.waits(conversation)) return false;
    if (accountId) return this.#sendToPeer(conversation, accountId);
    return group !== undefined && !group.echo && !group.ended && this.#sendToMembers(conversation, group);
  }

  async #sendToPeer(conversation: Conversation, to: string): Promise<boolean> {
    const { contact, messages } = conversation;
    const read = takeUntold(messages);
    if (read.length === 0) return false;
    const items = joinRead([newItem("read", { chat: contact.id, to }, { ids: wiresOf(read) })]);
    const keep = this.#keepRead(conversation, read);
    await whenThereIsRoom(this.app, () => this.app.outbox.addRead(items, keep, receiptDelay("read")));
    this.app.log("msg", "receipt_out", { to: shortId(to), kind: "read", n: read.length });
    return true;
  }

  /** Keeps what was read, with receipts that wait in the outbox: nobody would tell them again. */
  #keepRead(conversation: Conversation, read: Message[]): Keep {
    const { id } = conversation.contact;
    return (items) => this.app.messageStore.readAndQueue(items, id, idsOf(read), conversation.unread);
  }

  /** Each member learns only of what they wrote. */
  async #sendToMembers(conversation: Conversation, { members }: Group): Promise<boolean> {
    const { contact, messages } = conversation;
    const read = takeUntold(messages);
    if (read.length === 0) return false;
    const senders = new Set(read.flatMap(({ senderId }) => senderId ?? []));
    const items = members
      .filter((member) => senders.has(member))
      .map((to) => {
        const targets = wiresOf(read.filter(({ senderId }) => senderId === to));
        return newItem("control", { chat: contact.id, to }, { ctl: { op: "grp_read", targets } });
      });
    const keep = this.#keepRead(conversation, read);
    await whenThereIsRoom(this.app, () => this.app.outbox.add(items, keep));
    if (senders.size > 0) this.app.log("group", "read_out", { senders: senders.size });
    return true;
  }
}

/** Received messages whose authors haven't been told; they count as told from now on. */
function takeUntold(messages: readonly Message[]): Message[] {
  const untold = messages.filter(({ mine, readReceiptSent, wireId }) => !mine && wireId && !readReceiptSent);
  for (const message of untold) message.readReceiptSent = true;
  return untold;
}

function idsOf(messages: Message[]): string[] {
  return messages.map(({ id }) => id);
}

function wiresOf(messages: Message[]): string[] {
  return messages.flatMap(({ wireId }) => wireId ?? []);
}
