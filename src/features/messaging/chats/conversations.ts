import { Family } from "#core/family.ts";
import { retentionWindow } from "#net/channel/relay-retention.ts";
import { shortId } from "#platform/log-text.ts";
import {
  type Contact,
  type Conversation,
  isCallOnly,
  isFocus,
  newConversation,
} from "#records/conversation.ts";
import type { Message } from "#records/message.ts";
import { insertIndex } from "#records/message-clock.ts";
import type { WithMessage } from "#storage/message-store.ts";

/** The chats, and the messages that are loaded of them. */
export class Conversations extends Family {
  /** New ones come first. */
  all: Conversation[] = [];

  byId(id: string): Conversation | undefined {
    return this.all.find(({ contact }) => contact.id === id);
  }

  /** The chat of two with this account. */
  byAccount(accountId: string): Conversation | undefined {
    return this.all.find(({ contact }) => contact.accountId === accountId);
  }

  /** After a wait: the lock and an undone deletion leave other objects in its place. Nothing when it is gone. */
  asItStands({ contact }: Conversation, { id }: Message): Message | undefined {
    return this.byId(contact.id)?.messages.findLast((message) => message.id === id);
  }

  /** Those that the list of chats shows; notebooks and private Varos have screens of their own. */
  get chatConversations(): Conversation[] {
    return this.all.filter((chat) => !chat.group?.echo && !isFocus(chat.contact) && !isCallOnly(chat));
  }

  /** Those in which something from elsewhere can be sent. */
  get shareInTargets(): Conversation[] {
    const { blocks, contacts } = this.app;
    return this.chatConversations.filter(
      (chat) =>
        !blocks.isBlocked(chat.contact.accountId) &&
        (chat.group ? !chat.group.ended : contacts.isPickable(chat)),
    );
  }

  /** Begins a chat and keeps it. */
  create(contact: Contact, more: Partial<Conversation> = {}): Conversation {
    const sortTs = this.app.clock.now();
    const conversation = newConversation(contact, sortTs, [], more);
    this.all.unshift(conversation);
    this.app.aside("chat_fail", this.#keep(conversation));
    this.app.protection.inheritProtectDefault(conversation);
    return conversation;
  }

  /** When the history has a chat with this account that wasn't listed, the new one goes on there. */
  async #keep(conversation: Conversation): Promise<void> {
    const { chatHistory, log, messageStore } = this.app;
    const { contact, sortTs, unread } = conversation;
    const id = await messageStore.upsertContactId(contact, { sortTs, unread });
    if (id === undefined || id === contact.id) return;
    conversation.contact = { ...contact, id };
    conversation.historyComplete = false;
    await messageStore.mergeContactRows(contact.id, id);
    log("contact", "row_reconciled", { acct: shortId(contact.accountId) });
    await chatHistory.loadWindow(conversation);
  }

  /** Reads the list anew, when the history knows a chat that it lacks. */
  async reload(): Promise<void> {
    const { chatHistory, messageStore } = this.app;
    const stored = await messageStore.loadConversations(chatHistory.messageOrder === "received");
    const known = new Set(this.all.map(({ contact }) => contact.id));
    const missing = stored.filter(({ contact }) => !known.has(contact.id));
    this.all = [...missing, ...this.all];
    await chatHistory.loadWindows();
  }

  /** Puts a message where it belongs among the loaded ones. */
  place({ messages, removed }: Conversation, message: Message): void {
    removed.delete(message.id);
    messages.splice(insertIndex(messages, message, this.app.chatHistory.messageOrder), 0, message);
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

  /** Takes all messages away; the chat itself stays. */
  async clearChat(conversation: Conversation): Promise<void> {
    const { id } = conversation.contact;
    const { clock, messagePins, messageStore, notices } = this.app;
    notices.clearMsgNotif(conversation);
    this.takeOut(conversation, () => true);
    conversation.pagedTo = undefined;
    conversation.historyComplete = true;
    conversation.unread = 0;
    this.app.changed(conversation);
    const now = clock.now();
    // Asked in one go, so that a message which comes meanwhile stays.
    const [files] = await Promise.all([
      messageStore.mediaPathsFor(id),
      messageStore.clearMessages(id, now, now - retentionWindow),
      messageStore.setUnread(id, 0),
      messagePins.forget(id),
    ]);
    await this.#deleteFiles(files);
  }

  /** Takes the chat away, with all that is kept for it and for the person. */
  async deleteConversation(conversation: Conversation): Promise<void> {
    const { accountId, id } = conversation.contact;
    const { clock, home, messagePins, messageStore, notices } = this.app;
    notices.clearMsgNotif(conversation);
    this.all = this.all.filter((one) => one !== conversation);
    home.forget(id);
    this.app.changed();
    const now = clock.now();
    // In one go as well: the next letter from this person begins a chat of its own.
    const [files] = await Promise.all([
      messageStore.mediaPathsFor(id),
      messageStore.deleteContact(id, now, now - retentionWindow),
      messagePins.forget(id),
      accountId && this.#forgetPerson(accountId),
    ]);
    await this.#deleteFiles(files);
  }

  async #forgetPerson(accountId: string): Promise<void> {
    const { chatSettings, protection, requests, sessions } = this.app;
    await Promise.all([
      requests.forget(accountId),
      chatSettings.archived.put(accountId, false),
      protection.forgetPeer(accountId),
      sessions.forget(accountId),
    ]);
  }

  async #deleteFiles(paths: string[]): Promise<void> {
    for (const path of paths) await this.app.storage.deleteSealed(path);
  }
}
