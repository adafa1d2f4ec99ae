import { Family } from "#core/family.ts";
import { shortId } from "#platform/log-text.ts";
import type { Conversation } from "#records/conversation.ts";
import type { Group } from "#records/group.ts";
import type { Message } from "#records/message.ts";
import { bodyBytes } from "../sending/wire-body.ts";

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
    if (group && !group.echo && !group.ended) this.#sendToMembers(conversation, group);
  }

  #sendToPeer(conversation: Conversation, peer: string): void {
    const read = this.#takeUntold(conversation);
    if (read.length === 0) return;
    this.app.receipts.receiptOutBatch(peer, wiresOf(read), "read");
    this.app.log("msg", "receipt_out", { to: shortId(peer), kind: "read", n: read.length });
  }

  /** Each member learns only of what they wrote. */
  #sendToMembers(conversation: Conversation, { epoch, id, members }: Group): void {
    const bySender = new Map<string, Message[]>();
    for (const message of this.#takeUntold(conversation)) {
      const { senderId } = message;
      if (senderId) bySender.set(senderId, [...(bySender.get(senderId) ?? []), message]);
    }
    for (const [sender, read] of bySender) {
      if (!members.includes(sender)) continue;
      const body = { grp: { id, e: epoch }, ctl: { op: "grp_read", targets: wiresOf(read) } };
      this.app.aside("grp_read_fail", this.app.fanOut.pass(sender, bodyBytes(body), { exception: "member" }));
    }
    if (bySender.size > 0) this.app.log("group", "read_out", { senders: bySender.size });
  }

  /** Received messages whose authors haven't been told; they count as told from now on. */
  #takeUntold({ contact, messages }: Conversation): Message[] {
    const untold = messages.filter(
      ({ mine, readReceiptSent, wireId }) => !mine && wireId && !readReceiptSent,
    );
    if (untold.length === 0) return untold;
    for (const message of untold) message.readReceiptSent = true;
    const { messageStore } = this.app;
    this.app.aside("read_fail", messageStore.markReadReceiptSent(contact.id, idsOf(untold)));
    return untold;
  }
}

function idsOf(messages: Message[]): string[] {
  return messages.map(({ id }) => id);
}

function wiresOf(messages: Message[]): string[] {
  return messages.flatMap(({ wireId }) => wireId ?? []);
}
