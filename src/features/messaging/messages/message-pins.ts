import { Family } from "#core/family.ts";
import type { Conversation } from "#records/conversation.ts";
import { type Message, preview } from "#records/message.ts";

/** Messages that the user marked in order to find them again. Nobody else learns of it. */
export class MessagePins extends Family {
  /** By the ids of chats. One without any has no entry. */
  #pins = new Map<string, Set<string>>();

  override async load(): Promise<void> {
    this.#pins = await this.app.secureStore.pins.read();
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

  /** The loaded ones, in their order. */
  pinnedIn(conversation: Conversation): Message[] {
    if (!this.#pins.has(conversation.contact.id)) return [];
    return conversation.messages.filter((message) => this.isPinned(conversation, message));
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
