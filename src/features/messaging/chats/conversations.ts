import { Family } from "#core/family.ts";
import { Serial } from "#core/serial.ts";
import { randomLetters } from "#crypto/primitives/primitives.ts";
import { shortId } from "#platform/log-text.ts";
import {
  type Contact,
  type Conversation,
  isCallOnly,
  isFocus,
  newConversation,
} from "#records/conversation.ts";
import { MediaAlbum } from "#records/media/media-album.ts";
import { attachable, beginningId, type Message } from "#records/message.ts";
import { insertIndex } from "#records/message-clock.ts";
import type { WithMessage } from "#storage/message-store.ts";
import { lowerUnread } from "./unread-count.ts";

interface Index {
  readonly byId: ReadonlyMap<string, Conversation>;
  readonly byAccount: ReadonlyMap<string | undefined, Conversation>;
}

/** The chats, and the messages that are loaded of them. */
export class Conversations extends Family {
  #all: readonly Conversation[] = [];
  /** Built when it is first needed after a change, so that no envelope has to walk the list. */
  #index: Index | undefined;
  /** New chats that the history didn't take. A message without its chat would be gone after a restart. */
  readonly #unkept = new WeakSet<Conversation>();
  readonly #deletions = new Serial();

  override storeOpened(): void {
    this.app.aside("chat_fail", this.#finishDeletions());
  }

  /** New ones come first. */
  get all(): readonly Conversation[] {
    return this.#all;
  }

  /** For the opening of the history, and for the lock. */
  replaceAll(chats: readonly Conversation[]): void {
    this.#all = chats;
    this.#index = undefined;
  }

  byId(id: string): Conversation | undefined {
    this.#index ??= indexOf(this.#all);
    return this.#index.byId.get(id);
  }

  /** The chat of two with this account. */
  byAccount(accountId: string): Conversation | undefined {
    this.#index ??= indexOf(this.#all);
    return this.#index.byAccount.get(accountId);
  }

  /** False once the chat was deleted, or the lock has taken it out of memory. */
  has(conversation: Conversation): boolean {
    return this.byId(conversation.contact.id) === conversation;
  }

  /** In memory only: the history is up to the caller. */
  list(conversation: Conversation): void {
    this.replaceAll([conversation, ...this.#all]);
  }

  unlist(conversation: Conversation): void {
    this.replaceAll(this.#all.filter((one) => one !== conversation));
  }

  /** The way to change a chat's id or its account, by which it is found. */
  reassign(conversation: Conversation, contact: Contact): void {
    conversation.contact = contact;
    this.#index = undefined;
  }

  /**
   * An id that no other person has had. A counter would give that of a deleted chat again, and with it whatever was
   * left under it. The number is beyond those from which messages are counted on.
   */
  newChatId(): string {
    return `c9${randomLetters("0123456789", 17)}`;
  }

  /** After a wait: the lock and an undone deletion leave other objects in its place. Nothing when it is gone. */
  asItStands({ contact }: Conversation, { id }: Message): Message | undefined {
    return this.byId(contact.id)?.messages.findLast((message) => message.id === id);
  }

  /** The chats that the list of chats shows. Notebooks and private Varos have screens of their own. */
  get chatConversations(): Conversation[] {
    return this.all.filter((chat) => !chat.group?.echo && !isFocus(chat.contact) && !isCallOnly(chat));
  }

  /** The chats to which something from elsewhere can be sent. */
  get shareInTargets(): Conversation[] {
    const { blocks, contacts, groups } = this.app;
    return this.chatConversations.filter(
      (chat) =>
        !blocks.isBlocked(chat.contact.accountId) &&
        (chat.group ? !groups.sending.refusalFor(chat.group) : contacts.isPickable(chat)),
    );
  }

  /** Begins a chat and keeps it. */
  create(contact: Contact, more: Partial<Conversation> = {}): Conversation {
    const conversation = newConversation(contact, more.sortTs ?? this.app.clock.now(), [], more);
    this.list(conversation);
    this.app.aside("chat_fail", this.#keep(conversation));
    this.app.protection.inheritProtectDefault(conversation);
    this.app.aside("book_fail", this.app.book.chatBegun(conversation));
    if (contact.accountId) this.app.avatars.peers.catchUp(contact.accountId);
    return conversation;
  }

  /** Keeps a new chat. When the history has one with this account that wasn't listed, the new one goes on there, under its name. */
  async #keep(conversation: Conversation): Promise<void> {
    const { chatHistory, log, messageStore } = this.app;
    const { contact, sortTs, unread } = conversation;
    this.#unkept.add(conversation);
    const id = await messageStore.upsertContactId(contact, { sortTs, unread });
    if (id !== undefined) this.#unkept.delete(conversation);
    if (id === undefined || id === contact.id) return;
    this.reassign(conversation, { ...contact, id });
    conversation.historyComplete = false;
    await messageStore.mergeContactRows(contact.id, id);
    log("contact", "row_reconciled", { acct: shortId(contact.accountId) });
    await chatHistory.loadWindow(conversation);
    const stored = await messageStore.loadConversations(chatHistory.messageOrder === "received");
    const { nickname = contact.nickname } = stored.find((chat) => chat.contact.id === id)?.contact ?? {};
    this.reassign(conversation, { ...conversation.contact, nickname });
    this.app.changed(conversation);
  }

  /** Reads the list anew, when the history knows a chat that it lacks. */
  async reload(): Promise<void> {
    const { chatHistory, messageStore } = this.app;
    const stored = await messageStore.loadConversations(chatHistory.messageOrder === "received");
    for (const { contact, sortTs } of stored) {
      const known = this.byId(contact.id);
      if (known) known.sortTs = sortTs;
    }
    // Somebody may have written just now: their chat here is about to go on under the stored id.
    const missing = stored.filter(
      ({ contact: { accountId, id } }) => !this.byId(id) && !(accountId && this.byAccount(accountId)),
    );
    this.replaceAll([...missing, ...this.#all]);
    this.app.changed();
    await chatHistory.loadWindows();
  }

  /** Reads what a restore has added to the history, also to chats that are loaded. */
  async readRestored(): Promise<void> {
    for (const chat of this.#all) {
      chat.historyComplete = false;
      chat.pagedTo = undefined;
      // The note of the chat's beginning may stand above what has come.
      chat.messages = chat.messages.filter(({ id }) => id !== beginningId);
    }
    await this.reload();
  }

  /** Puts a message where it belongs among the loaded ones. */
  place({ albumsGone, messages, removed }: Conversation, message: Message): void {
    removed.delete(message.id);
    const gone = (albumsGone.get(MediaAlbum.groupKey(message)) ?? 0) | (message.albumGone ?? 0);
    message.albumGone = gone || undefined;
    messages.splice(insertIndex(messages, message, this.app.chatHistory.messageOrder), 0, message);
  }

  /**
   * Puts a new message where it belongs and tells the views. Done when it is kept; one that can't be goes again. What says nothing
   * of when it was sent is dated by the relay's clock here, or it would lie in another order than what others have written.
   */
  async add(conversation: Conversation, message: Message, more?: WithMessage): Promise<void> {
    message.sentAt ??= this.app.connection.toShared(message.ts);
    this.place(conversation, message);
    this.app.changed(conversation);
    try {
      if (this.#unkept.has(conversation)) await this.#keep(conversation);
      await this.app.messageStore.insertMessage(conversation.contact.id, message, more);
    } catch (error) {
      this.takeOut(conversation, (one) => one === message);
      this.app.changed(conversation);
      throw error;
    }
    if (attachable.has(message.mediaKind) && !message.system)
      this.app.aside("call_attachment_fail", this.app.calls.attachments.fileLate(conversation, message));
  }

  /** Takes messages out of memory and gives them; the history is up to the caller. */
  takeOut(conversation: Conversation, goes: (message: Message) => boolean): Message[] {
    if (conversation.glimpse && goes(conversation.glimpse)) conversation.glimpse = undefined;
    const gone = conversation.messages.filter(goes);
    if (gone.length === 0) return gone;
    for (const message of gone) {
      conversation.removed.add(message.id);
      MediaAlbum.noteGone(conversation.albumsGone, message);
    }
    conversation.messages = conversation.messages.filter(({ id }) => !conversation.removed.has(id));
    // Otherwise its row in the list would say nothing, although there are older ones.
    if (conversation.messages.length === 0)
      this.app.aside("window_fail", this.app.chatHistory.loadOlderMessages(conversation));
    return gone;
  }

  /** Takes messages that the user deletes out of memory, and gives those that were loaded. Nothing tells of any of them any more. */
  takeAway(conversation: Conversation, messages: readonly Message[]): Message[] {
    const ids = new Set(messages.map(({ id }) => id));
    this.app.aside("unread_fail", lowerUnread(this.app, conversation, messages));
    const loaded = this.takeOut(conversation, ({ id }) => ids.has(id));
    // A viewer may hold one that isn't loaded.
    for (const id of ids) conversation.removed.add(id);
    for (const message of messages) this.app.notices.retractMsgNotif(conversation, message);
    this.app.changed(conversation);
    return loaded;
  }

  /** Takes all messages away; the chat itself stays. What can't be deleted is shown again, with its pins. */
  async clearChat(conversation: Conversation): Promise<void> {
    const { id } = conversation.contact;
    const { connection, messagePins, messageStore, notices } = this.app;
    const { unread } = conversation;
    notices.clearMsgNotif(conversation);
    const cleared = this.takeOut(conversation, () => true);
    conversation.pagedTo = undefined;
    conversation.historyComplete = true;
    conversation.unread = 0;
    this.app.changed(conversation);
    // Asked in one go, so that a message which comes meanwhile stays.
    const clearing = Promise.all([
      messageStore.unfetchedMediaFor(id),
      messageStore.clearMessages(id, connection.sharedNow),
      messageStore.setUnread(id, 0),
    ]);
    const [unfetched] = await clearing.catch(async (error) => {
      await this.app.aside("chat_fail", this.#showCleared(conversation, cleared, unread));
      throw error;
    });
    await Promise.all([messagePins.forget(id), this.#deleteFiles(unfetched)]);
  }

  /** Shows again what was cleared. It is read anew, since what has changed meanwhile has reached only the history. */
  async #showCleared(conversation: Conversation, cleared: Message[], unread: number): Promise<void> {
    if (!this.has(conversation)) return;
    for (const { id } of cleared) conversation.removed.delete(id);
    conversation.historyComplete = false;
    conversation.unread += unread;
    this.app.changed(conversation);
    await this.app.chatHistory.loadWindow(conversation);
  }

  /** Takes messages away here for good, loaded or not. When they can't be deleted, they are shown again. */
  async deleteMessages(conversation: Conversation, messages: readonly Message[]): Promise<void> {
    const { clock, log, media, messageStore, outbox } = this.app;
    const chat = conversation.contact.id;
    const ids = messages.map(({ id }) => id);
    // As after any deletion, the one before it can't be undone any more.
    this.app.aside("delete_fail", this.app.messages.commitPendingDelete());
    const { unread } = conversation;
    const loaded = this.takeAway(conversation, messages);
    const unreadGone = unread - conversation.unread;
    try {
      await messageStore.deleteMessage(chat, ids, clock.now());
    } catch (error) {
      for (const id of ids) conversation.removed.delete(id);
      conversation.unread += unreadGone;
      // Read anew, since what has changed meanwhile has reached only the history.
      const stored = await Promise.all(loaded.map(({ id }) => messageStore.messageRef(chat, `local:${id}`)));
      for (const message of stored) if (message) this.place(conversation, message);
      this.app.changed(conversation);
      throw error;
    } finally {
      // A deleted message that hadn't left may have held up its chat.
      outbox.wakeChat(chat);
    }
    log("msg", "delete_me_committed");
    await media.files.eraseAll(messages);
  }

  /**
   * Takes the chat away, and then every family drops what it keeps for it. One that can't be deleted is listed again, as
   * it was: a request must not come back as an accepted chat.
   */
  async deleteConversation(conversation: Conversation): Promise<void> {
    const { id } = conversation.contact;
    const { connection, messageStore } = this.app;
    this.unlist(conversation);
    this.app.changed();
    const deleting = Promise.all([
      messageStore.unfetchedMediaFor(id),
      messageStore.deleteContact(id, connection.sharedNow),
    ]);
    // It fails where it is waited for.
    deleting.catch(() => {});
    const { unfetched, dropping } = await this.#deletions.run(async () => {
      const [unfetched] = await deleting.catch(async (error) => {
        await this.app.aside("chat_fail", this.reload());
        throw error;
      });
      // Not waited for in here: the families forget it at once, and letters needn't wait for their disks.
      return { unfetched, dropping: this.app.announceAtOnce("chatDeleted", conversation) };
    });
    this.app.changed();
    const dropped = dropping.then(() => messageStore.forgetGoneChat(id));
    await Promise.all([dropped, this.#deleteFiles(unfetched)]);
  }

  /** What the last run began to delete, or the lock has cut off. The person may have a new chat since. */
  async #finishDeletions(): Promise<void> {
    const { messageStore } = this.app;
    for (const { accountId: account, id } of await messageStore.loadGoneChats()) {
      const { dropping } = await this.#deletions.run(async () => {
        const accountId = account && !this.byAccount(account) ? account : undefined;
        const gone = newConversation({ id, nickname: "", handle: "", online: false, accountId }, 0, []);
        return { dropping: this.byId(id) ? undefined : this.app.announceAtOnce("chatDeleted", gone) };
      });
      await dropping;
      await messageStore.forgetGoneChat(id);
    }
  }

  /**
   * Settles when deletions are done. Whoever may begin a chat waits for this, or the new one would lose what the families drop for the old
   * one.
   */
  deletionsDone(): Promise<void> {
    return this.#deletions.idle();
  }

  async #deleteFiles(unfetched: readonly Message[]): Promise<void> {
    await this.app.media.files.eraseAll(unfetched);
    await this.app.media.files.deleteGone();
  }
}

function indexOf(chats: readonly Conversation[]): Index {
  // Of two with the same name the first counts, and in a map the last one wins.
  const reversed = chats.toReversed();
  return {
    byId: new Map(reversed.map((chat) => [chat.contact.id, chat])),
    byAccount: new Map(reversed.map((chat) => [chat.contact.accountId, chat])),
  };
}
