import { Family } from "#core/family.ts";
import { Links } from "#net/links/links.ts";
import type { Timer } from "#platform/clock.ts";
import { logError } from "#platform/log-error.ts";
import { type DataItem, fileItemOf, linkItemOf } from "#records/cards/data-item.ts";
import { type Conversation, isGone } from "#records/conversation.ts";
import type { Message } from "#records/message.ts";
import type { PageEnd } from "#storage/history/messages/media-rows.ts";

/** The message that an item stands for. */
export interface DataPick {
  readonly convo: Conversation;
  readonly message: Message;
}

type Shelf = "files" | "links";

/** All that was read of one history. The lock throws it away, and what was still being read lands in there too. */
interface Reading extends Record<Shelf, DataItem[]> {
  isRead: boolean;
  isBusy: boolean;
}

const askEvery = 1000;

/** The files and links of all chats, the newest first. They are read, and kept current, only while a view watches. */
export class DataIndex extends Family {
  #reading = unread();
  #listed: readonly DataItem[] = [];
  /** What `#hiddenMark` was when the list was made. */
  #mark = "";
  #watchers = 0;
  #timer: Timer | undefined;
  #stopListening: (() => void) | undefined;

  /** A new list after each change. */
  get items(): readonly DataItem[] {
    return this.#listed;
  }

  /** Whether all items were read. Until then, more is to come. */
  get isComplete(): boolean {
    return this.#reading.isRead;
  }

  override storeOpened(): void {
    this.storeClosed();
    if (this.#watchers > 0) void this.catchUp();
  }

  override storeClosed(): void {
    this.#reading = unread();
    this.#listed = [];
  }

  /** Gives what ends it. */
  watch(): () => void {
    if (this.#watchers++ === 0) {
      const hide = () => this.#hiddenMark() === this.#mark || this.#list();
      this.#stopListening = this.app.listen(hide);
      hide();
      this.#keepAsking();
    }
    return () => {
      if (--this.#watchers > 0) return;
      this.#stopListening?.();
      this.#timer?.stop();
    };
  }

  /** Reads all the first time, and later what has changed. It never fails. */
  async catchUp(): Promise<void> {
    const reading = this.#reading;
    if (reading.isBusy || !this.app.storeBoot.isOpen) return;
    reading.isBusy = true;
    try {
      if (!reading.isRead || !(await this.#takeChanges(reading))) await this.#readAll(reading);
    } catch (error) {
      logError(this.app.log, "data_changes_fail", error);
      // Nobody can tell what has changed meanwhile.
      reading.isRead = false;
    } finally {
      reading.isBusy = false;
    }
  }

  /** The object that its chat has, where that is loaded. Nothing when it has gone meanwhile. */
  async messageOf({ chat, id }: Pick<DataItem, "chat" | "id">): Promise<DataPick | undefined> {
    const { conversations, messageStore } = this.app;
    const convo = conversations.byId(chat);
    if (!convo) return undefined;
    const message =
      convo.messages.findLast((one) => one.id === id) ?? (await messageStore.messageRef(chat, `local:${id}`));
    return message && conversations.has(convo) && !isGone(convo, message) ? { convo, message } : undefined;
  }

  /** The messages of these items in their order, without those that have gone. */
  async messagesOf(items: readonly DataItem[]): Promise<DataPick[]> {
    const found: DataPick[] = [];
    for (let at = 0; at < items.length; at += 100) {
      const some = await Promise.all(items.slice(at, at + 100).map((item) => this.messageOf(item)));
      found.push(...some.filter((pick) => pick !== undefined));
    }
    return found;
  }

  /** The message of an item, for a view. The disk is asked only for what is drawn, so this is where an item without a file leaves. */
  async messageToShow(item: DataItem): Promise<DataPick | undefined> {
    const reading = this.#reading;
    const found = await this.messageOf(item);
    if (!found || item.kind === "link" || (await this.app.media.files.hasFile(found.message))) return found;
    const at = reading.files.indexOf(item);
    if (at >= 0) reading.files.splice(at, 1);
    this.#list();
    return undefined;
  }

  /** Asks for changes again and again. Views are often told of one before the history has it, so their moments wouldn't do. */
  #keepAsking(): void {
    void this.catchUp();
    this.#timer = this.app.clock.after(askEvery, () => this.#keepAsking());
  }

  async #readAll(reading: Reading): Promise<void> {
    const { messageStore } = this.app;
    Object.assign(reading, { files: [], links: [], isRead: false });
    await Promise.all([
      this.app.aside("data_changes_fail", messageStore.noteDataChanges()),
      this.#loadIndex(reading, "files"),
      this.#loadIndex(reading, "links"),
    ]);
    reading.isRead = true;
    this.#list();
  }

  async #loadIndex(reading: Reading, shelf: Shelf): Promise<void> {
    const { conversations, log, messageStore } = this.app;
    const isFiles = shelf === "files";
    let after: PageEnd | undefined;
    let listed = 0;
    try {
      do {
        const page = await (isFiles
          ? messageStore.loadAllMediaMessages(after)
          : messageStore.loadAllLinkMessages(after));
        reading[shelf].push(...this.#real(page.items));
        after = page.next;
        // The views go through the whole list each time, so they get it only when it has doubled.
        if (reading[shelf].length <= 2 * listed) continue;
        listed = reading[shelf].length;
        this.#list();
      } while (after && reading === this.#reading);
    } catch (error) {
      logError(log, isFiles ? "media_index_fail" : "link_index_fail", error);
      const itemOf = isFiles ? fileItemOf : linkItemOf;
      const loaded = conversations.all.flatMap(({ contact, messages }) =>
        messages.flatMap((message) => itemOf(contact.id, message) ?? []),
      );
      const keys = new Set(loaded.map(({ key }) => key));
      reading[shelf] = replaced(reading[shelf], keys, this.#real(loaded));
    }
  }

  /** False when they were too many. */
  async #takeChanges(reading: Reading): Promise<boolean> {
    const changes = await this.app.messageStore.takeDataChanges();
    if (!changes?.keys.length) return changes !== undefined;
    const keys = new Set(changes.keys);
    reading.files = replaced(reading.files, keys, changes.files);
    reading.links = replaced(reading.links, keys, this.#real(changes.links));
    this.#list();
    return true;
  }

  /** Without the texts that only look as if they held a link. */
  #real(items: DataItem[]): DataItem[] {
    const links = new Links(this.app.program.build);
    return items.filter(({ kind, text }) => kind !== "link" || links.allUrls(text).length > 0);
  }

  /** Leaves out what the history still has although the user has deleted it, since that can be undone for a while. */
  #list(): void {
    const { conversations } = this.app;
    const { files, links } = this.#reading;
    this.#mark = this.#hiddenMark();
    this.#listed = files
      .concat(links)
      .filter(({ chat, id }) => conversations.byId(chat)?.removed.has(id) === false);
    this.app.changed();
  }

  /** Changes when a chat comes or goes, and when a message is taken away or brought back. */
  #hiddenMark(): string {
    const { all } = this.app.conversations;
    return `${all.length} ${all.reduce((sum, { removed }) => sum + removed.size, 0)}`;
  }
}

function unread(): Reading {
  return { files: [], links: [], isRead: false, isBusy: false };
}

function replaced(items: DataItem[], keys: ReadonlySet<string>, by: DataItem[]): DataItem[] {
  const kept = items.filter(({ key }) => !keys.has(key));
  return by.length === 0 ? kept : kept.concat(by).sort((a, b) => b.ts - a.ts);
}
