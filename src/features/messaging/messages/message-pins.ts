import { Family } from "#core/family.ts";
import type { Conversation } from "#records/conversation.ts";
import { byUser, isOver, type Message } from "#records/message.ts";
import { compareMessages } from "#records/message-clock.ts";
import { preview } from "../kinds/message-kinds.ts";

/** Messages that the user marked in order to find them again. Nobody else learns of it. */
export class MessagePins extends Family {
  /** By the ids of chats. One without any has no entry. */
  #pins = new Map<string, Set<string>>();
  /** Pinned messages that lie further back than what is loaded. They go with their chat, also at the lock. */
  readonly #older = new WeakMap<Conversation, Message[]>();
  /** Of what a whole group has pinned: the wire ids of messages that were taken back or have disappeared. */
  readonly #gone = new WeakMap<Conversation, ReadonlySet<string>>();

  override async load(): Promise<void> {
    this.#pins = await this.app.secureStore.pins.read();
  }

  override chatDeleted({ contact }: Conversation): Promise<void> {
    return this.forget(contact.id);
  }

  isPinned({ contact }: Conversation, message: Message): boolean {
    const pins = this.#pins.get(contact.id);
    return pins !== undefined && namesOf(message).some((name) => pins.has(name));
  }

  async togglePin({ contact }: Conversation, message: Message): Promise<void> {
    const pins = this.#pins.get(contact.id) ?? new Set();
    const wasPinned = namesOf(message).filter((name) => pins.delete(name)).length > 0;
    if (!wasPinned) pins.add(nameOf(message));
    if (pins.size > 0) this.#pins.set(contact.id, pins);
    else this.#pins.delete(contact.id);
    this.app.log("msg", wasPinned ? "pin_remove" : "pin_add");
    this.app.changed();
    await this.#save();
  }

  /** Reads the pinned messages that aren't loaded from the history. To be called again when the chat has changed. */
  async readOlder(conversation: Conversation): Promise<void> {
    const { id } = conversation.contact;
    const names = new Set(this.#pins.get(id));
    if (names.size > 0) for (const message of conversation.messages) names.delete(nameOf(message));
    const forAll = conversation.group?.pins ?? [];
    const wanted = new Set([...[...names].map(withoutAuthor), ...forAll]);
    if (wanted.size === 0 || (conversation.historyComplete && forAll.length === 0)) return;
    const older = await this.app.messageStore.messagesNamed(id, [...wanted]);
    this.#older.set(conversation, older);
    if (forAll.length > 0) this.#gone.set(conversation, await this.#goneAmong(forAll, older));
    this.app.changed();
  }

  /** What a whole group has pinned, the last one last. Only an admin can change that, so each device leaves out what is gone. */
  pinnedForAll(conversation: Conversation): string[] {
    const gone = this.#gone.get(conversation);
    return conversation.group?.pins.filter((wire) => !gone?.has(wire)) ?? [];
  }

  async #goneAmong(wires: readonly string[], there: readonly Message[]): Promise<ReadonlySet<string>> {
    const { messageStore, peerDevices } = this.app;
    const named = (wire: string) => there.filter(({ wireId }) => wireId === wire);
    const lacking = wires.filter((wire) => named(wire).length === 0);
    const deletions = lacking.length > 0 ? await messageStore.deletionsAmong(lacking) : [];
    const known = deletions.filter(
      ({ ahead, author, wire }) => !ahead || peerDevices.hasGiven(author ?? "", wire),
    );
    const marked = wires.filter(
      (wire) => named(wire).length > 0 && named(wire).every(({ deleted }) => deleted),
    );
    return new Set([...known.map(({ wire }) => wire), ...marked]);
  }

  /** In the order of the chat: the loaded ones, and those that `readOlder` has found. */
  pinnedIn(conversation: Conversation): Message[] {
    if (!this.#pins.has(conversation.contact.id)) return [];
    return this.#find(conversation, (message) => this.isPinned(conversation, message)).sort((a, b) =>
      compareMessages(a, b, this.app.chatHistory.messageOrder),
    );
  }

  /**
   * For what a whole group has pinned, which may not be here, may be seen only once or may be covered. Such a pin names no author, so
   * when several members have used its wire id, none of them is quoted.
   */
  pinnedPreview(conversation: Conversation, wireId: string): string {
    const [message, another] = this.#find(conversation, (one) => one.wireId === wireId);
    const { contact } = conversation;
    const isKept = !message || another || message.viewOnce;
    // What is covered in its bubble isn't read above it.
    if (isKept || this.app.safety.texts.shouldBlurAbusive(contact.accountId, message))
      return "Pinned message";
    return preview(message);
  }

  #find(conversation: Conversation, isMeant: (message: Message) => boolean): Message[] {
    const { historyComplete, messages, removed } = conversation;
    const loaded = messages.filter(isMeant);
    const older = (historyComplete ? [] : (this.#older.get(conversation) ?? [])).filter(
      (message) =>
        isMeant(message) &&
        !removed.has(message.id) &&
        !isOver(message, this.app.connection.sharedNow) &&
        !loaded.some(({ id }) => id === message.id),
    );
    return [...older, ...loaded];
  }

  /** The chat was emptied, or is gone. */
  async forget(conversation: string): Promise<void> {
    if (this.#pins.delete(conversation)) await this.#save();
  }

  #save(): Promise<void> {
    return this.app.secureStore.pins.keep(this.#pins);
  }
}

/** Anybody can reuse a wire id, so its author stands before it. In a chat of two, the other side is just "peer". */
function nameOf({ id, mine, senderId = "peer", wireId }: Message): string {
  return wireId === undefined ? id : `${mine ? byUser : senderId}|${wireId}`;
}

/** A pin may have been stored by the wire id alone, as other programs do. One that looks like a name with an author would take over that pin. */
function namesOf(message: Message): string[] {
  const { wireId } = message;
  return wireId === undefined || wireId.includes("|") ? [nameOf(message)] : [nameOf(message), wireId];
}

function withoutAuthor(name: string): string {
  return name.slice(name.indexOf("|") + 1);
}
