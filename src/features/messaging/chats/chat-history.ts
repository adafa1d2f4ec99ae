import { minute } from "#core/durations.ts";
import { Family } from "#core/family.ts";
import { SerialByName } from "#core/serial.ts";
import { StoredChoice } from "#core/settings/stored-choice.ts";
import { logError } from "#platform/log-error.ts";
import type { Conversation } from "#records/conversation.ts";
import { type Message, mediaKinds } from "#records/message.ts";
import { compareMessages, keyOf, type MessageOrder } from "#records/message-clock.ts";
import { followReactions } from "#records/reactions.ts";
import type { ChatPage } from "#storage/history/chats.ts";
import type { Found, SearchPart, SearchPlace } from "#storage/history/messages/message-search.ts";
import { cardSays, isMute } from "../kinds/cards.ts";
import { kindOf, messageKinds } from "../kinds/message-kinds.ts";

/** The kinds of messages whose text is data. */
const cards = mediaKinds.filter((kind) => messageKinds[kind].text === "data");

/** How many messages a page of a chat has at most. */
const pageSize = 80;

/** A chat that was read further back than this gives up all but a page. */
const mostKept = 1000;

/** The user may come right back. */
const closedFor = minute;

/** Brings messages back from the history, in the order that the user has chosen. */
export class ChatHistory extends Family {
  readonly #order = new StoredChoice<MessageOrder>(this.app, "sent", (order) =>
    this.app.secureStore.messageOrder.save(order),
  );
  /** By the ids of the chats. */
  readonly #paging = new SerialByName();
  /** The chats that are open, also below another page. One that is open twice stands here twice. */
  readonly #open: Conversation[] = [];

  get messageOrder(): MessageOrder {
    return this.#order.shown;
  }

  override async load(): Promise<void> {
    this.#order.loaded(await this.app.secureStore.messageOrder.read());
  }

  /** Loads the latest messages of all chats. Nobody waits for the chats that they don't look at. */
  override storeOpened(): void {
    this.app.aside("windows_fail", this.loadWindows());
  }

  orderTime(message: Message): number {
    return keyOf(message, this.messageOrder);
  }

  async setMessageOrder(order: MessageOrder): Promise<void> {
    if (order === this.messageOrder) return;
    const { conversations, log } = this.app;
    const stored = this.#order.choose(order);
    this.#reorder();
    try {
      await stored;
    } finally {
      if (order !== this.messageOrder) this.#reorder();
    }
    log("ui", "message_order", { o: order });
    const n = await this.#topUp(conversations.all.filter(({ historyComplete }) => !historyComplete));
    if (n > 0) log("perf", "order_topup", { n });
  }

  /** Dates anew what came while the clock was ahead. It would else stand below all that is new until then. */
  async dateNoLater(): Promise<void> {
    const { clock, connection, conversations, messageStore, storeBoot } = this.app;
    const dated = await storeBoot.whileOpen(() => {
      const now = clock.now();
      return messageStore.dateNoLater(now, now - connection.sharedNow);
    });
    for (const conversation of conversations.all) {
      const anew = dated.filter(({ chat }) => chat === conversation.contact.id);
      if (anew.length === 0) continue;
      const times = new Map(anew.map(({ id, sentAt }) => [id, sentAt]));
      for (const message of conversation.messages) message.sentAt = times.get(message.id) ?? message.sentAt;
      this.#sort(conversation);
      this.app.changed(conversation);
    }
  }

  #reorder(): void {
    for (const conversation of this.app.conversations.all) {
      conversation.pagedTo = undefined;
      this.#sort(conversation);
      this.app.changed(conversation);
    }
    this.app.changed();
  }

  /** Loads the latest messages again: in another order, others belong among them. */
  async #topUp(conversations: Conversation[]): Promise<number> {
    const order = this.messageOrder;
    const wanted = new Map(conversations.map((chat) => [chat, chat.messages.length]));
    let added = 0;
    for (const [chat, count] of wanted) {
      added += await this.loadWindow(chat);
      for (let read = pageSize; read < count && !chat.historyComplete; read += pageSize) {
        if (order !== this.messageOrder) return added;
        added += await this.#loadPage(chat);
      }
    }
    return added;
  }

  /** Loads what the chats begin with, those on top first. One at a time, so that others get their turn. */
  async loadWindows(): Promise<void> {
    const failed = new Set<Conversation>();
    const next = () => this.app.conversations.all.find((chat) => lacksWindow(chat) && !failed.has(chat));
    for (let chat = next(); chat; chat = next()) {
      try {
        await this.loadWindow(chat);
      } catch (error) {
        this.app.ended.throwIfAborted();
        logError(this.app.log, "window_fail", error);
        failed.add(chat);
      }
    }
  }

  /**
   * Loads what a chat begins with, unless it is there, and gives how many messages came. Whoever changes stored messages
   * waits for this first, or the old ones could still be on their way here.
   */
  async loadWindow(conversation: Conversation): Promise<number> {
    if (!lacksWindow(conversation)) return 0;
    const order = this.messageOrder;
    const { id } = conversation.contact;
    const page = await this.app.messageStore.loadWindow(id, order === "received");
    if (order !== this.messageOrder) return this.loadWindow(conversation);
    const added = this.#takePage(conversation, page);
    // All of it may have had its time.
    if (added === 0) return this.loadOlderMessages(conversation);
    this.app.changed(conversation);
    return added;
  }

  /**
   * Pages older messages in, after any page that is being read, and gives how many came: none when there are no more. Whoever
   * wants to get far asks for larger pages.
   */
  loadOlderMessages(conversation: Conversation, most?: number): Promise<number> {
    return this.#paging.run(conversation.contact.id, async () => {
      let added = 0;
      // A page may hold nothing but messages that are loaded already.
      while (added === 0 && !conversation.historyComplete) added = await this.#loadPage(conversation, most);
      if (added > 0) this.app.log("perf", "older_page", { n: added, total: conversation.messages.length });
      return added;
    });
  }

  async #loadPage(conversation: Conversation, most?: number): Promise<number> {
    const order = this.messageOrder;
    const before = conversation.pagedTo ?? { at: Number.MAX_SAFE_INTEGER, id: "" };
    const page = await this.app.messageStore.loadOlderMessages(
      conversation.contact.id,
      before,
      order === "received",
      most,
    );
    if (order !== this.messageOrder) return 0;
    const added = this.#takePage(conversation, page);
    if (added > 0) this.app.changed(conversation);
    return added;
  }

  /** The chat may have been cleared since the page was asked for; then there is nothing that it could add. */
  #takePage(conversation: Conversation, { albumsBefore, complete, messages: page }: ChatPage): number {
    if (conversation.historyComplete) return 0;
    const { messages, removed } = conversation;
    const loaded = new Map(messages.map((message) => [message.id, message]));
    // A restore may have brought some to messages that are there.
    for (const message of page) {
      const known = loaded.get(message.id);
      if (!known) continue;
      const hasFile = this.app.media.files.follow(known, message);
      if (followReactions(known, message) || hasFile) this.app.changed(known);
    }
    const fresh = [...albumsBefore, ...page].filter(
      (message) =>
        !loaded.has(message.id) &&
        !removed.has(message.id) &&
        !this.app.disappearing.hides(conversation, message),
    );
    conversation.messages = [...fresh, ...messages];
    this.#sort(conversation);
    const [oldest] = page;
    if (oldest) conversation.pagedTo = { at: this.orderTime(oldest), id: oldest.id };
    conversation.historyComplete = complete;
    conversation.glimpse = undefined;
    return fresh.length;
  }

  /**
   * Call when a chat is opened, and the result when it is closed. Whoever leaves a chat in which they have read far back leaves
   * megabytes of messages. They are read anew when they are wanted.
   */
  opened(conversation: Conversation): () => void {
    this.#open.push(conversation);
    return () => {
      this.#open.splice(this.#open.indexOf(conversation), 1);
      if (conversation.messages.length > mostKept) this.#letGoLater(conversation.contact.id);
    };
  }

  /** Lets go of a closed chat's messages after a while. The timer only has its id, or it would keep them in memory behind the lock. */
  #letGoLater(id: string): void {
    this.app.clock.after(closedFor, () => this.#paging.run(id, async () => this.#letGo(id)));
  }

  #letGo(id: string): void {
    const conversation = this.app.conversations.byId(id);
    // In the quiet session, some chats are nowhere else.
    if (!conversation || this.#open.includes(conversation) || this.app.quiet.decoyActive) return;
    const { messages } = conversation;
    if (messages.length <= mostKept) return;
    const page = messages.slice(-pageSize);
    const [oldest] = page;
    if (!oldest) return;
    // Albums stay whole, as when a page is read.
    const albums = new Set(page.flatMap(({ albumId }) => albumId ?? []));
    const before = messages.slice(0, -pageSize).filter(({ albumId = "" }) => albums.has(albumId));
    conversation.messages = [...before, ...page];
    conversation.pagedTo = { at: this.orderTime(oldest), id: oldest.id };
    conversation.historyComplete = false;
    this.app.changed(conversation);
  }

  #sort({ messages }: Conversation): void {
    messages.sort((a, b) => compareMessages(a, b, this.messageOrder));
  }

  /** By a text, by a label, or by both. Once nobody wants the answer any more, `ended` ends the search. */
  async searchChat(
    { contact: { id } }: Conversation,
    query: string,
    label?: string,
    ended?: AbortSignal,
  ): Promise<Message[]> {
    const { log, messageStore } = this.app;
    const text = query.trim().toLowerCase();
    const found =
      label === undefined
        ? (await inParts((from) => messageStore.searchMessages(id, query, cards.filter(isMute), from), ended))
            .map(([, message]) => message)
            .filter((message) => kindOf(message).text !== "data" || cardSays(message, text))
        : (await messageStore.messagesWithLabel(label, id))
            .map(([, message]) => message)
            .filter(({ text: body, mediaName = "" }) =>
              [body, mediaName].some((part) => part.toLowerCase().includes(text)),
            );
    if (text || label !== undefined)
      log("msg", "search", { n: found.length, starred: false, label: label !== undefined });
    return found;
  }

  /** Each with the id of its chat. Once nobody wants the answer any more, `ended` ends the search. */
  async searchAllChats(query: string, ended?: AbortSignal): Promise<Found[]> {
    return inParts((from) => this.app.messageStore.searchAllMessages(query, cards, from), ended);
  }
}

/** Between two parts, the history does what others have asked of it, such as keeping a text that was just written. */
async function inParts(
  search: (from?: SearchPlace) => Promise<SearchPart>,
  ended?: AbortSignal,
): Promise<Found[]> {
  const all: Found[] = [];
  let from: SearchPlace | undefined;
  do {
    const { found, next } = await search(from);
    all.push(...found);
    from = next;
  } while (from && !ended?.aborted);
  return all;
}

/** Whether not even the first page of a chat was read. */
function lacksWindow({ historyComplete, pagedTo }: Conversation): boolean {
  return !historyComplete && !pagedTo;
}
