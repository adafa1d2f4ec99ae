import { callOnly, type Group, groupConversationId } from "./group.ts";
import type { Message } from "./message.ts";

/** Whom a chat is with. */
export interface Contact {
  /** The conversation's id. It says nothing about the person: that is `accountId`. */
  id: string;
  nickname: string;
  handle: string;
  online: boolean;
  /** None for groups and notebooks. */
  accountId?: string | undefined;
}

/** A place in a chat: the time that the order goes by, and the id, which decides between equal times. */
export interface Place {
  at: number;
  id: string;
}

/** One chat, as the application holds it in memory. */
export interface Conversation {
  contact: Contact;
  /** The loaded ones, oldest first. */
  messages: Message[];
  /**
   * The beginning of a last message that was too heavy to come with the list of chats. It is kept out of `messages`, so
   * that nobody copies or sends it for the whole, and goes when the first page is there.
   */
  glimpse?: Message | undefined;
  unread: number;
  typing: boolean;
  /** All stored messages of the chat are loaded. */
  historyComplete: boolean;
  /**
   * The oldest message paged in from the history; undefined before the first page. Late arrivals may lie before it.
   */
  pagedTo?: Place | undefined;
  /** Ids of messages that were taken away in this run, so that a page doesn't bring them back. */
  removed: Set<string>;
  /** The removed messages of albums: the places that they had, as bits, by the names of their albums. */
  albumsGone: Map<string, number>;
  group?: Group | undefined;
  /** Last activity as stored; a chat's place in the list. */
  sortTs?: number | undefined;
  /** Members of a group who are typing. */
  typers: Set<string>;
  /** Counts its changes; see `ChangeNotifier`. */
  rev: number;
}

export function newConversation(
  contact: Contact,
  sortTs: number | undefined,
  messages: Message[],
  more: Partial<Conversation> = {},
): Conversation {
  return {
    contact,
    sortTs,
    messages,
    unread: 0,
    typing: false,
    historyComplete: true,
    removed: new Set(),
    albumsGone: new Map(),
    typers: new Set(),
    rev: 0,
    ...more,
  };
}

export function isGroup({ id }: Contact): boolean {
  return id.startsWith("g:");
}

export function groupContact({ id, name }: Group): Contact {
  return { id: groupConversationId(id), nickname: name, handle: `group:${id}`, online: false };
}

/** A notebook. */
export function isFocus({ id }: Pick<Contact, "id">): boolean {
  return id.startsWith("f:");
}

export function isSaved({ id }: Pick<Contact, "id">): boolean {
  return id === "saved-self";
}

/** What the user writes there reaches nobody else. */
export function isForNotes(contact: Pick<Contact, "id">): boolean {
  return isFocus(contact) || isSaved(contact);
}

/** Names a chat on all devices of an account, which have ids of their own for it. Notebooks have none. */
export function syncKeyFor(conversation: string, accountId: string | undefined): string | undefined {
  if (conversation.startsWith("g:")) return conversation;
  return accountId ? `a:${accountId}` : undefined;
}

export function syncKeyOf({ contact }: Conversation): string | undefined {
  return syncKeyFor(contact.id, contact.accountId);
}

export function isCallOnly({ group }: Conversation): boolean {
  return group !== undefined && (group.flags & callOnly) !== 0;
}

export function lastArrival({ messages }: Conversation): number | undefined {
  return messages.length ? messages.reduce((last, { ts }) => Math.max(last, ts), -Infinity) : undefined;
}

/** One row of the list of calls. */
export interface CallLogEntry {
  id?: number | undefined;
  /** An account id, or "g:" and the id of a group. */
  peer: string;
  video: boolean;
  incoming: boolean;
  connected: boolean;
  reason: string;
  ts: number;
  /** Seconds. */
  duration: number;
}

function answeredElsewhere({ reason }: Pick<CallLogEntry, "reason">): boolean {
  return reason === "answeredElsewhere";
}

export function missed(call: Pick<CallLogEntry, "connected" | "incoming" | "reason">): boolean {
  return call.incoming && !call.connected && !answeredElsewhere(call);
}

/** Whether a message that somebody still holds has since been deleted, unsent or has expired. */
export function isGone({ removed }: Conversation, { deleted, id }: Message): boolean {
  return deleted || removed.has(id);
}
