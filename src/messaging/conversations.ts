import { Family } from "../app/family.ts";
import { unbuilt } from "../app/unbuilt.ts";
import { type Contact, type Conversation, newConversation } from "../records/conversation.ts";
import type { Message } from "../records/message.ts";
import { compareMessages, insertIndex, keyOf, type MessageOrder } from "../records/message-clock.ts";
import type { WithMessage } from "../storage/message-store.ts";

/** So many chats are read in one call, so that others get their turn at the history. */
const batch = 10;

/** How many messages a page of a chat has. */
const pageSize = 80;

/** The chats, and what can be done with one. */
export class Conversations extends Family {
  /** New ones come first. */
  all: Conversation[] = [];
  messageOrder: MessageOrder = "sent";
  /** One page at a time is read, whatever chat it is for. */
  olderLoading = false;

  async load(): Promise<void> {
    this.messageOrder = await this.app.secureStore.messageOrder.read();
  }

  byId(id: string): Conversation | undefined {
    return this.all.find(({ contact }) => contact.id === id);
  }

  /** The chat of two with this account. */
  byAccount(accountId: string): Conversation | undefined {
    return this.all.find(({ contact }) => contact.accountId === accountId);
  }

  /** Begins a chat and keeps it. */
  create(contact: Contact, more: Partial<Conversation> = {}): Conversation {
    const sortTs = this.app.clock.now();
    const conversation = newConversation(contact, sortTs, [], more);
    this.all.unshift(conversation);
    this.app.aside(
      "chat_fail",
      this.app.messageStore.upsertContact(contact, { sortTs, unread: conversation.unread }),
    );
    this.app.protection.inheritProtectDefault(conversation);
    return conversation;
  }

  /** Puts a message where it belongs among the loaded ones. */
  place(conversation: Conversation, message: Message): void {
    conversation.removed.delete(message.id);
    conversation.messages.splice(insertIndex(conversation.messages, message, this.messageOrder), 0, message);
  }

  /** Puts a new message where it belongs and tells the views; done when it is kept. */
  async add(conversation: Conversation, message: Message, more?: WithMessage): Promise<boolean> {
    this.place(conversation, message);
    this.app.changed(conversation);
    return this.app.messageStore.insertMessage(conversation.contact.id, message, more);
  }

  /** Takes messages out of memory and gives them; the history is up to the caller. */
  takeOut(conversation: Conversation, goes: (message: Message) => boolean): Message[] {
    const gone = conversation.messages.filter(goes);
    if (gone.length === 0) return gone;
    for (const { id } of gone) conversation.removed.add(id);
    conversation.messages = conversation.messages.filter(({ id }) => !conversation.removed.has(id));
    return gone;
  }

  /** Loads what these chats begin with, as after a start. Gives how many messages came. */
  async loadWindows(conversations: Conversation[]): Promise<number> {
    let added = 0;
    for (let next = 0; next < conversations.length; next += batch) {
      const chats = conversations.slice(next, next + batch);
      added += await this.#loadWindows(chats);
      this.app.changed();
    }
    return added;
  }

  async #loadWindows(chats: Conversation[]): Promise<number> {
    const order = this.messageOrder;
    const ids = chats.map(({ contact }) => contact.id);
    const windows = await this.app.messageStore.loadWindows(ids, order === "received");
    if (order !== this.messageOrder) return this.#loadWindows(chats);
    let added = 0;
    for (const chat of chats) {
      const window = windows.get(chat.contact.id);
      if (window) added += this.#takePage(chat, window.messages, window.complete);
    }
    return added;
  }

  /** Pages older messages in, and gives how many came: none while another page is being read. */
  async loadOlderMessages(conversation: Conversation): Promise<number> {
    if (this.olderLoading) return 0;
    this.olderLoading = true;
    try {
      let added = 0;
      // A page may hold nothing but messages that are loaded already.
      while (added === 0 && !conversation.historyComplete) added = await this.#loadPage(conversation);
      return added;
    } finally {
      this.olderLoading = false;
    }
  }

  async #loadPage(conversation: Conversation): Promise<number> {
    const order = this.messageOrder;
    const before = conversation.pagedTo ?? { at: Number.MAX_SAFE_INTEGER, id: "" };
    const page = await this.app.messageStore.loadOlderMessages(
      conversation.contact.id,
      before,
      order === "received",
    );
    if (order !== this.messageOrder) return 0;
    const added = this.#takePage(conversation, page, page.length < pageSize);
    if (added > 0) {
      const total = conversation.messages.length;
      this.app.log("perf", "older_page", { n: added, total });
      this.app.changed(conversation);
    }
    return added;
  }

  /** The chat may have been cleared since the page was asked for; then there is nothing that it could add. */
  #takePage(conversation: Conversation, page: Message[], complete: boolean): number {
    if (conversation.historyComplete) return 0;
    const { messages, removed } = conversation;
    const loaded = new Set(messages.map(({ id }) => id));
    const fresh = page.filter(({ id }) => !loaded.has(id) && !removed.has(id));
    conversation.messages = [...fresh, ...messages].sort((a, b) => compareMessages(a, b, this.messageOrder));
    const [oldest] = page;
    if (oldest) conversation.pagedTo = { at: keyOf(oldest, this.messageOrder), id: oldest.id };
    conversation.historyComplete = complete;
    return fresh.length;
  }

  /** Takes the chat away, with all that is kept for it. */
  async deleteConversation(_conversation: Conversation): Promise<void> {
    unbuilt();
  }

  /** Reads the list anew, when the history knows a chat that it lacks. */
  async reload(): Promise<void> {
    unbuilt();
  }
}
