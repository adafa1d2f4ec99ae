import { Family } from "#core/family.ts";
import type { Timer } from "#platform/clock.ts";
import type { Conversation } from "#records/conversation.ts";
import { MediaAlbum } from "#records/media-album.ts";
import type { Json, Message } from "#records/message.ts";

/** How long a message that was deleted here can be brought back. */
export const undoLasts = 6000;

/** An album is deleted as a whole, unless a single item of it is meant. */
export interface Extent {
  single?: boolean;
}

/** What can be done with a message that is there. However old it is, its author can change it and take it back. */
export class Messages extends Family {
  /** What was deleted here last: gone from its chat, and still in the history. */
  #pending:
    | { readonly conversation: string; readonly items: readonly Message[]; readonly timer: Timer }
    | undefined;

  async editMessage(conversation: Conversation, message: Message, newText: string): Promise<void> {
    const { log, messageStore } = this.app;
    const text = newText.trim();
    if (!isOwnText(message) || !text || text === message.text) return;
    message.text = text;
    message.edited = true;
    this.app.changed(message);
    log("msg", "edit", { wire: message.wireId });
    // At the same time, so that no end comes in between.
    await Promise.all([
      messageStore.updateMessageText(conversation.contact.id, message.id, text),
      this.#queueControl(conversation, message, { op: "edit", text }, { siblings: true }),
    ]);
  }

  /** Takes an own message away on both sides. */
  async unsend(conversation: Conversation, message: Message, extent?: Extent): Promise<void> {
    if (!message.mine || message.deleted) return;
    const items = itemsOf(conversation, message, extent);
    this.#takeOut(conversation, items);
    await Promise.all(
      items.flatMap((item) => [
        this.#erase(conversation.contact.id, item),
        this.#takeFromPeer(conversation, item),
      ]),
    );
  }

  /** Takes an own message away on the other side only. Nobody there can tell which of the two it was. */
  async deleteForThem(conversation: Conversation, message: Message, extent?: Extent): Promise<void> {
    if (!message.mine || message.deleted) return;
    await Promise.all(
      itemsOf(conversation, message, extent).map(async (item) => {
        this.app.outbox.giveUp(item);
        if (await this.#takeFromPeer(conversation, item))
          this.app.log("msg", "delete_for_them", { wire: item.wireId });
      }),
    );
  }

  /** Takes a message away here only. It can be brought back until the next one is deleted, or a little longer. */
  async deleteForMe(conversation: Conversation, message: Message, extent?: Extent): Promise<void> {
    const committed = this.commitPendingDelete();
    const items = itemsOf(conversation, message, extent);
    this.#takeOut(conversation, items);
    const timer = this.app.clock.after(undoLasts, () => this.commitPendingDelete());
    this.#pending = { conversation: conversation.contact.id, items, timer };
    this.app.log("msg", "delete_me_pending");
    await committed;
  }

  /** From now on it can't be brought back. */
  async commitPendingDelete(): Promise<void> {
    const pending = this.#takePending();
    if (!pending) return;
    await Promise.all(pending.items.map((item) => this.#erase(pending.conversation, item)));
    this.app.log("msg", "delete_me_committed");
  }

  /** False when there is nothing to bring back. */
  async undoDeleteForMe(): Promise<boolean> {
    const pending = this.#takePending();
    if (!pending) return false;
    const { conversations, log, messageStore, outbox } = this.app;
    // Receipts and changes have reached only what is stored, and its author may have taken it back.
    const stored = await Promise.all(
      pending.items.map(({ id }) => messageStore.messageRef(pending.conversation, `local:${id}`)),
    );
    const conversation = conversations.byId(pending.conversation);
    if (conversation) {
      for (const { message } of stored) if (message) conversations.place(conversation, message);
      this.app.changed(conversation);
    }
    // What hadn't left was passed over meanwhile.
    if (stored.some(({ message }) => message?.status === "sending"))
      this.app.aside("outbox_fail", outbox.flushOutbox());
    log("msg", "delete_me_undone");
    return true;
  }

  /** Uses up a message that may be looked at once. Unless the history keeps that, it fails and leaves it unopened. */
  async burnViewOnce({ contact: { id } }: Conversation, message: Message): Promise<void> {
    const { messageStore, storage } = this.app;
    const { mediaKey, mediaPath, text, viewed, viewOnce } = message;
    if (!viewOnce || viewed) return;
    Object.assign(message, { viewed: true, text: "", mediaPath: undefined, mediaKey: undefined });
    try {
      const [, stored] = await Promise.all([
        messageStore.burnMessage(id, message.id),
        messageStore.messageRef(id, `local:${message.id}`),
      ]);
      // What the history didn't take comes a second time, with the next start.
      if (!stored.message) throw new Error("the history doesn't have this message");
    } catch (error) {
      Object.assign(message, { viewed, text, mediaPath, mediaKey });
      throw error;
    } finally {
      this.app.changed(message);
    }
    await storage.deleteSealed(mediaPath);
  }

  /** The same one for a second time takes it away. In a group, everybody has one of their own. */
  async react(conversation: Conversation, message: Message, emoji: string | undefined): Promise<void> {
    const { messageStore, relayAccountId } = this.app;
    const { contact, group } = conversation;
    const member = group?.ended ? undefined : group && relayAccountId;
    if (message.deleted || (group && !member)) return;
    const { reactionsBy } = message;
    const before = member ? reactionsBy.get(member) : message.reaction;
    const reaction = emoji === before ? undefined : emoji;
    if (!member) message.reaction = reaction;
    else if (reaction) reactionsBy.set(member, reaction);
    else reactionsBy.delete(member);
    this.app.changed(message);
    await Promise.all([
      member
        ? messageStore.setReactionsBy(contact.id, message.id, reactionsBy)
        : messageStore.setReaction(contact.id, message.id, reaction),
      this.#queueControl(conversation, message, { op: "react", emoji: reaction ?? null }),
    ]);
  }

  #takeOut(conversation: Conversation, items: readonly Message[]): void {
    this.app.conversations.takeOut(conversation, ({ id }) => items.some((item) => item.id === id));
    this.app.changed(conversation);
  }

  #takePending() {
    const pending = this.#pending;
    pending?.timer.stop();
    this.#pending = undefined;
    return pending;
  }

  /** A reference in a notebook leaves the file to the message that it shows. */
  async #erase(conversation: string, { id, mediaPath, refWire }: Message): Promise<void> {
    const { clock, messageStore, storage } = this.app;
    await messageStore.deleteMessage(conversation, id, clock.now());
    if (!refWire) await storage.deleteSealed(mediaPath);
  }

  async #takeFromPeer(conversation: Conversation, message: Message): Promise<boolean> {
    if (message.wireId) this.app.outbox.withdrawn.add(message.wireId);
    return this.#queueControl(conversation, message, { op: "unsend" });
  }

  /** False when the other side can't know the message. */
  async #queueControl(
    conversation: Conversation,
    { wireId }: Message,
    operation: Json,
    whom?: { siblings: boolean },
  ): Promise<boolean> {
    if (!wireId) return false;
    await this.app.controls.queue(conversation, { ...operation, target: wireId }, whom);
    return true;
  }
}

function itemsOf({ messages }: Conversation, message: Message, { single }: Extent = {}): Message[] {
  return single ? [message] : MediaAlbum.membersOf(messages, message);
}

export function isOwnText({ deleted, mediaKind, mine, viewOnce }: Message): boolean {
  return mine && !deleted && !viewOnce && mediaKind === "none";
}
