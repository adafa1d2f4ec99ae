import type { AppState } from "./hall.ts";

/** What happens to an account as a whole. A family that has a part in one has a method of that name. */
export interface Moments {
  /** The application has just been built. */
  load(): void | Promise<void>;
  /** The encrypted history is open, and the chats are there. It comes again after each lock. */
  storeOpened(): void | Promise<void>;
  /** The relay has let this device in. */
  joined(): void | Promise<void>;
  /** The account is about to be left, locked or wiped: calls end, while the other side can still be told. */
  hangUp(): void | Promise<void>;
  /** The account is closed: its clock stands still, and nothing may be written afterwards. */
  stop(): void | Promise<void>;
}

/**
 * A group of operations with the fields that they own. When one is built the others may not be there yet, so
 * it only keeps the hall through which it finds them.
 */
export abstract class Family {
  constructor(protected readonly app: AppState) {}
}
