import { Family } from "#core/family.ts";
import type { MessagePlace } from "#storage/history/messages/watched.ts";

type Listener = (gone: readonly MessagePlace[]) => Promise<void>;

/** For those who quote messages outside their chats: the quote has to go with the message. */
export class WatchedMessages extends Family {
  readonly #listeners: Listener[] = [];

  override async load(): Promise<void> {
    await this.app.messageStore.onWatchedGone((gone) => {
      for (const listener of this.#listeners) this.app.aside("quote_fail", listener(gone));
    });
  }

  /** Hears of watched messages that were deleted, taken back or have expired, loaded or not. */
  follow(listener: Listener): void {
    this.#listeners.push(listener);
  }

  /** Until the history is closed, so ask again when it has been opened. One that is gone already is told of at once. */
  async watch(places: readonly MessagePlace[]): Promise<void> {
    if (places.length > 0) await this.app.messageStore.watchMessages([...places]);
  }
}
