import type { PlacedChat } from "#platform/archives.ts";
import type { Database } from "#platform/database.ts";
import { type Contact, isGroup } from "#records/conversation.ts";
import type { Message } from "#records/message.ts";
import { writeContact } from "../history/contact-rows.ts";
import { knownWire } from "../history/messages/message-search.ts";
import { isDamage } from "../history/report.ts";
import { placeChats } from "../history/restore.ts";
import { authorOf, sharedKeyOf, syncWanted } from "./manifest.ts";

/** Decides what this device takes of that which another one of the user has sent. */
export class Admission {
  readonly #contacts = new Map<string, { contact: Contact; key: string }>();
  readonly #new = new Set<string>();
  /** Messages that lie here on a damaged page, and so come in anew. In a transaction, another look would fail all of it. */
  readonly #unreadable = new Set<string>();

  constructor(
    private readonly db: Database,
    private readonly official: string,
    private readonly now: number,
  ) {}

  /** Finds where the chats of these contacts are here or will be. Of groups only those that the user is in here too. */
  place(contacts: readonly Contact[]): Map<string, PlacedChat> {
    const taken = contacts.filter((contact) => {
      if (sharedKeyOf(contact, this.official) === undefined) return false;
      return (
        !isGroup(contact) || this.db.get("SELECT 1 FROM contacts WHERE id = ?", contact.id) !== undefined
      );
    });
    const places = placeChats(this.db, taken);
    for (const contact of taken) {
      const { id = contact.id, isNew } = places.get(contact.id) ?? {};
      if (isNew) this.#new.add(id);
      this.#contacts.set(id, { contact: { ...contact, id }, key: sharedKeyOf(contact, this.official) ?? "" });
    }
    return places;
  }

  /** Begins the chat with its first message. One that was deleted since isn't begun again. */
  begin(chat: string): void {
    const { contact } = this.#contacts.get(chat) ?? {};
    if (contact && this.#new.delete(chat)) writeContact(this.db, contact, {});
  }

  /** As things stand now: messages come and are deleted meanwhile. */
  wants(chat: string, message: Message): boolean {
    const { contact, key } = this.#contacts.get(chat) ?? {};
    if (!contact || key === undefined) return false;
    const { mine, senderId, wireId = "" } = message;
    const known = this.#known(chat, wireId, authorOf(mine, senderId, contact));
    const receiver = {
      holds: known === "mine" || known === "received",
      hasDeleted: known === "deleted",
      clearedAt: this.db.get<{ at: number }>("SELECT at FROM sync_cleared WHERE k = ?", key)?.at,
    };
    return syncWanted(message, receiver, this.now);
  }

  #known(chat: string, wire: string, author: string): ReturnType<typeof knownWire> {
    if (!wire || this.#unreadable.has(wire)) return undefined;
    try {
      return knownWire(this.db, chat, wire, author);
    } catch (error) {
      if (!isDamage(error)) throw error;
      this.#unreadable.add(wire);
      return undefined;
    }
  }
}
