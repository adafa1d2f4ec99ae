import { Family } from "../app/family.ts";
import type { Conversation } from "../records/conversation.ts";

/** The chats, and what can be done with one. */
export class Conversations extends Family {
  all: Conversation[] = [];

  byId(id: string): Conversation | undefined {
    return this.all.find(({ contact }) => contact.id === id);
  }

  /** The chat of two with this account. */
  byAccount(accountId: string): Conversation | undefined {
    return this.all.find(({ contact }) => contact.accountId === accountId);
  }
}
