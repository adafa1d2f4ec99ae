import { Family } from "#core/family.ts";
import { logError } from "#platform/log-error.ts";
import { PlatformError } from "#platform/platform.ts";
import { type Conversation, isFocus, newConversation } from "#records/conversation.ts";
import { byUser, type Message } from "#records/message.ts";
import { compareMessages } from "#records/message-clock.ts";
import { isReservedName } from "#records/zidure/reserved-names.ts";
import type { TouchedEntry } from "#storage/history/messages/references.ts";
import { wholeChat } from "#storage/history/whole-chat.ts";
import { addToFocus } from "./filing.ts";

/** What a loaded reference takes over when its source changes. */
const mirroredFields = [
  "text",
  "edited",
  "mediaKind",
  "mediaPath",
  "mediaKey",
  "mediaName",
  "mediaSize",
  "contentType",
  "mediaGone",
  "blobId",
  "perms",
  "linkPreview",
  "expiresAt",
] as const satisfies (keyof Message)[];

/** The notebooks. The history keeps their references in step with the sources; this does the same for the loaded ones. */
export class Reruv extends Family {
  override async load(): Promise<void> {
    const { app } = this;
    await app.messageStore.onReferences((entries) => app.aside("focus_follow_fail", this.#follow(entries)));
  }

  /** The list of chats doesn't wait for this. */
  override storeOpened(): void {
    void this.#hydrateAllFocus();
  }

  get focusConversations(): Conversation[] {
    return this.app.conversations.all.filter(({ contact }) => isFocus(contact));
  }

  /** Nothing for a reserved name. Fails when the history doesn't take it. */
  async createFocus(name: string): Promise<Conversation | undefined> {
    const { clock, conversations, log, messageStore, outgoing, storeBoot } = this.app;
    const nickname = name.trim() || "Reruv";
    if (isReservedName(nickname)) return undefined;
    const id = `f:${outgoing.newWireId()}`;
    const contact = { id, nickname, handle: "Reruv · only on this device", online: false };
    const notebook = newConversation(contact, clock.now(), []);
    conversations.list(notebook);
    storeBoot.lastWriteError = "";
    try {
      if (!(await messageStore.upsertContact(contact, { sortTs: notebook.sortTs }))) {
        const isFull = storeBoot.lastWriteError.includes("disk is full");
        throw new PlatformError(isFull ? "full" : "not-available", "the history didn't take the notebook");
      }
    } catch (error) {
      conversations.unlist(notebook);
      throw error;
    } finally {
      this.app.changed();
    }
    log("msg", "focus_created");
    return notebook;
  }

  /** Files a message of a chat, or its whole album. Gives whether it is in the notebook afterwards. */
  addToFocus(notebookId: string, chat: Conversation, message: Message): Promise<boolean> {
    return this.app.media.handovers.during(() => addToFocus(this.app, notebookId, chat, message));
  }

  /** Checks every reference of a notebook against its source. Any other chat is left alone. Never fails. */
  async hydrateFocus({ contact }: Pick<Conversation, "contact">): Promise<void> {
    if (!isFocus(contact)) return;
    const { ended, log, messageStore } = this.app;
    try {
      const touched = await messageStore.resolveReferences(contact.id);
      const n = touched.filter(({ gone }) => gone).length;
      if (n > 0) log("msg", "focus_ref_gone", { n });
      await this.#follow(touched);
    } catch (error) {
      if (!ended.aborted) logError(log, "focus_hydrate_fail", error);
    }
  }

  /** The message that a reference shows, as its chat has it when it is loaded. Nothing when it is gone. */
  async sourceOf(reference: Message): Promise<{ conversation: Conversation; message: Message } | undefined> {
    const { conversations, messageStore } = this.app;
    const { filedFromAccount = byUser, filedFromChat = "", refWire = "" } = reference;
    const stored = refWire.startsWith("local:")
      ? await messageStore.messageRef(filedFromChat, refWire)
      : await messageStore.messageByWire(filedFromChat, refWire, filedFromAccount);
    const conversation = conversations.byId(filedFromChat);
    if (!conversation || !stored) return undefined;
    return { conversation, message: conversations.asItStands(conversation, stored) ?? stored };
  }

  /** Of all stored entries, without system lines. */
  focusMessageCount({ contact, removed }: Conversation): Promise<number> {
    return this.app.messageStore.countEntries(contact.id, [...removed]);
  }

  /** The first of all stored entries whose text, file name or sender holds the query. */
  findEntry({ contact, removed }: Conversation, query: string): Promise<Message | undefined> {
    return this.app.messageStore.findEntry(contact.id, [...removed], query);
  }

  /** All stored entries that aren't deleted or expired, in the order in which the notebook shows them. */
  async entriesOf(notebook: Conversation): Promise<Message[]> {
    const { chatHistory, connection, messageStore } = this.app;
    return (await wholeChat(messageStore, notebook, connection.sharedNow))
      .filter((entry) => !entry.deleted)
      .sort((a, b) => compareMessages(a, b, chatHistory.messageOrder));
  }

  async #hydrateAllFocus(): Promise<void> {
    for (const notebook of this.focusConversations) await this.hydrateFocus(notebook);
  }

  async #follow(touched: readonly TouchedEntry[]): Promise<void> {
    for (const notebook of this.focusConversations) {
      const own = touched.filter((entry) => entry.notebook === notebook.contact.id);
      if (own.length === 0) continue;
      const idsOf = (gone: boolean) => new Set(own.filter((one) => one.gone === gone).map(({ id }) => id));
      this.#focusSourceGone(notebook, idsOf(true));
      await this.#focusSourceChanged(notebook, idsOf(false));
      this.app.changed(notebook);
    }
  }

  #focusSourceGone(notebook: Conversation, ids: ReadonlySet<string>): void {
    this.app.conversations.takeOut(notebook, ({ id }) => ids.has(id));
    // A page that is on its way here may still have them.
    for (const id of ids) notebook.removed.add(id);
  }

  async #focusSourceChanged(notebook: Conversation, ids: ReadonlySet<string>): Promise<void> {
    const { chatHistory, messageStore } = this.app;
    await chatHistory.loadWindow(notebook);
    for (const entry of notebook.messages.filter(({ id }) => ids.has(id))) {
      const stored = await messageStore.messageRef(notebook.contact.id, `local:${entry.id}`);
      if (!stored) continue;
      Object.assign(entry, Object.fromEntries(mirroredFields.map((field) => [field, stored[field]])));
      this.app.changed(entry);
    }
  }
}
