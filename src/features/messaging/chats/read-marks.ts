import { Family } from "#core/family.ts";
import { shortId } from "#platform/log-text.ts";
import type { Conversation } from "#records/conversation.ts";
import type { Group } from "#records/group.ts";
import type { Message } from "#records/message.ts";
import type { OutboxItem } from "#records/outbox-item.ts";
import { whenThereIsRoom } from "../receiving/when-there-is-room.ts";
import { newItem } from "../sending/outbox/outbox-kinds.ts";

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
    const { messageStore, notices, relayChannel } = this.app;
    notices.clearMsgNotif(conversation);
    if (relayChannel) this.app.aside("receipts_fail", this.#sendReceipts(conversation));
    if (conversation.unread === 0) return false;
    conversation.unread = 0;
    this.app.aside("unread_fail", messageStore.setUnread(conversation.contact.id, 0));
    return true;
  }

  async #sendReceipts(conversation: Conversation): Promise<void> {
    const { chatHistory, requests } = this.app;
    const { accountId } = conversation.contact;
    const { group } = conversation;
    await chatHistory.loadWindow(conversation);
    if (accountId && !requests.isRequest(accountId)) this.#sendToPeer(conversation, accountId);
    if (group && !group.echo && !group.ended) await this.#sendToMembers(conversation, group);
  }

  #sendToPeer(conversation: Conversation, peer: string): void {
    const read = takeUntold(conversation.messages);
    if (read.length === 0) return;
    this.app.aside(
      "read_fail",
      this.app.messageStore.markReadReceiptSent(conversation.contact.id, idsOf(read)),
    );
    this.app.receipts.receiptOutBatch(peer, wiresOf(read), "read");
    this.app.log("msg", "receipt_out", { to: shortId(peer), kind: "read", n: read.length });
  }

  /** Each member learns only of what they wrote. It waits in the outbox, since nobody would tell it again. */
  async #sendToMembers({ contact, messages }: Conversation, { members }: Group): Promise<void> {
    const { log, messageStore, outbox } = this.app;
    const read = takeUntold(messages);
    if (read.length === 0) return;
    const senders = new Set(read.flatMap(({ senderId }) => senderId ?? []));
    const items = members
      .filter((member) => senders.has(member))
      .map((to) => {
        const targets = wiresOf(read.filter(({ senderId }) => senderId === to));
        return newItem("control", { chat: contact.id, to }, { ctl: { op: "grp_read", targets } });
      });
    const keep = (entering: readonly OutboxItem[]) =>
      messageStore.readAndQueue(entering, contact.id, idsOf(read));
    await whenThereIsRoom(this.app, () => outbox.add(items, keep));
    if (senders.size > 0) log("group", "read_out", { senders: senders.size });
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
