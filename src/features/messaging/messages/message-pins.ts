import { Family } from "#core/family.ts";
import type { Conversation } from "#records/conversation.ts";
import type { Message } from "#records/message.ts";
import { compareMessages } from "#records/message-clock.ts";
import { preview } from "../kinds/message-kinds.ts";

/** Messages that the user marked in order to find them again. Nobody else learns of it. */
export class MessagePins extends Family {
  /** By the ids of chats. One without any has no entry. */
  #pins = new Map<string, Set<string>>();
  /** Pinned messages that lie further back than what is loaded. They go with their chat, also at the lock. */
  readonly #older = new WeakMap<Conversation, Message[]>();

  override async load(): Promise<void> {
    this.#pins = await this.app.secureStore.pins.read();
  }

  override chatDeleted({ contact }: Conversation): Promise<void> {
    return this.forget(contact.id);
  }

  isPinned({ contact }: Conversation, message: Message): boolean {
    return this.#pins.get(contact.id)?.has(nameOf(message)) ?? false;
  }

  async togglePin({ contact }: Conversation, message: Message): Promise<void> {
    const name = nameOf(message);
    const pins = this.#pins.get(contact.id) ?? new Set();
    const wasPinned = pins.delete(name);
    if (!wasPinned) pins.add(name);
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
    if (names.size === 0 || conversation.historyComplete) return;
    this.#older.set(conversation, await this.app.messageStore.messagesNamed(id, [...names]));
    this.app.changed();
  }

  /** In the order of the chat: the loaded ones, and those that `readOlder` has found. */
  pinnedIn(conversation: Conversation): Message[] {
    if (!this.#pins.has(conversation.contact.id)) return [];
    const { chatHistory, clock } = this.app;
    const { historyComplete, messages, removed } = conversation;
    const loaded = messages.filter((message) => this.isPinned(conversation, message));
    const older = (historyComplete ? [] : (this.#older.get(conversation) ?? [])).filter(
      (message) =>
        this.isPinned(conversation, message) &&
        !removed.has(message.id) &&
        !(message.expiresAt > 0 && message.expiresAt <= clock.now()) &&
        !loaded.some(({ id }) => id === message.id),
    );
    return [...older, ...loaded].sort((a, b) => compareMessages(a, b, chatHistory.messageOrder));
  }

  /** For what a whole group has pinned, which may not be loaded, or may be seen only once. */
  pinnedPreview({ messages }: Conversation, wireId: string): string {
    const message = messages.find((one) => one.wireId === wireId);
    return message && !message.viewOnce ? preview(message) : "Pinned message";
  }

  /** The chat was emptied, or is gone. */
  async forget(conversation: string): Promise<void> {
    if (this.#pins.delete(conversation)) await this.#save();
  }

  #save(): Promise<void> {
    return this.app.secureStore.pins.save(this.#pins);
  }
}

/** On all devices the same, where the message has left this one. */
function nameOf({ id, wireId }: Message): string {
  return wireId ?? id;
}
