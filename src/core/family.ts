import type { Conversation } from "#records/conversation.ts";
import type { Former } from "#records/former-keys.ts";
import type { Group } from "#records/group.ts";
import type { AppState } from "./hall.ts";

/**
 * A group of operations with the fields that they own. When one is built the others may not be there yet, so
 * it only keeps the hall through which it finds them.
 *
 * The optional methods are the moments: what happens to an account as a whole. A family overrides those that concern it.
 */
export abstract class Family {
  constructor(protected readonly app: AppState) {}

  /** For collections that are filled from the chats: the lock empties them as it closes the history. */
  protected untilLock<Kept extends { clear(): void }>(kept: Kept): Kept {
    this.app.untilLock.push(kept);
    return kept;
  }

  /** The application has just been built. */
  load?(): void | Promise<void>;
  /** The encrypted history is open, and the chats are there. It comes again after each lock. */
  storeOpened?(): void | Promise<void>;
  /**
   * The lock has taken the chats out of memory and closes the history: nothing of them may be kept or go on. What is made with
   * `untilLock` is emptied anyway.
   */
  storeClosed?(): void | Promise<void>;
  /** The relay has let this device in. */
  joined?(): void | Promise<void>;
  /**
   * The history has let go of this chat: whatever is kept under its id goes, in memory and on the disk. Drop it from memory
   * before the first `await`, since the next message from that person may begin a new chat under the same id.
   */
  chatDeleted?(chat: Conversation): void | Promise<void>;
  /**
   * Somebody whom the user knows has another account now, and has proved it. Their chat, if there is one, is with that already: whatever else is
   * kept by the id of their account goes along.
   */
  metAgain?(from: string, to: string): void | Promise<void>;
  /**
   * A group has become known here, or has changed, by the user's doing or anybody's, and that is on the disk. `before` is a
   * copy of what it was. This comes within the group's turn: whoever waits here for another turn waits for ever.
   */
  groupChanged?(group: Group, before: Group | undefined): void | Promise<void>;
  /** The user is out of this group and has no chat of it: what is kept for it goes. Within its turn as well. */
  groupForgotten?(groupId: string): void | Promise<void>;
  /** Other words are about to take this slot: what was learnt about the account at the relay no longer holds. */
  accountForgotten?(): void | Promise<void>;
  /** The relay has another account for the same words than before: whatever others know of this one, they have to be told again. */
  accountReplaced?(): void | Promise<void>;
  /** `app.identity` has new keys: what is kept in memory of the old ones is outdated. */
  identityReplaced?(): void | Promise<void>;
  /**
   * The account has moved to new words, on this device or another. The new keys are in force and the chats are open: whatever hangs on
   * the former ones is taken along here. It comes again until all families have done it, so doing it twice must be harmless.
   */
  keysLeft?(former: Former): void | Promise<void>;
  /**
   * The account is about to be left, locked or wiped: calls end, and what was just written leaves, while others can still be told.
   * It closes a second later at most. The lock covers the window already. `reopens`: only this window or its program goes, and the next
   * one has the account again.
   */
  hangUp?(reopens?: boolean): void | Promise<void>;
  /** The account is closed: its clock stands still, and nothing may be written afterwards. */
  stop?(): void | Promise<void>;
}

/** The one entry in the hall of a feature with several families. They are its public fields, and hear of every moment. */
export abstract class Door extends Family {}

export type Moments = Required<Family>;

/** The families of a hall or a door with their names, in the order in which they were built. */
export function familiesOf(hall: object): [name: string, family: Family][] {
  return Object.entries(hall).flatMap(([name, family]): [string, Family][] => {
    if (family instanceof Door) return [[name, family], ...familiesOf(family)];
    return family instanceof Family ? [[name, family]] : [];
  });
}

/** A word, and all that it becomes when one letter is left out. Two words that share one of these are a typo apart. */
type Typos<Word, Before extends string = ""> = Word extends `${infer First}${infer Rest}`
  ? `${Before}${Rest}` | Typos<Rest, `${Before}${First}`>
  : Before;

type LooksLikeMoment<Name> = Name extends keyof Moments
  ? never
  : [Typos<Lowercase<Name & string>> & Typos<Lowercase<keyof Moments>>] extends [never]
    ? never
    : Name;

type MethodsOf<Owner> = {
  [Name in keyof Owner]: Owner[Name] extends CallableFunction ? Name : never;
}[keyof Owner];

/** The methods of a hall's families that are a typo away from a moment. Without `override` nobody would notice them. */
export type MisspeltMoments<Hall> = { [Name in keyof Hall]-?: MisspeltIn<Hall[Name]> }[keyof Hall];

type MisspeltIn<Field> = Field extends Family
  ? LooksLikeMoment<MethodsOf<Field>> | MisspeltMoments<Field>
  : never;
