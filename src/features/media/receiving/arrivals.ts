import { Family } from "#core/family.ts";
import { RecentMap } from "#core/recent-map.ts";
import type { Conversation } from "#records/conversation.ts";
import { MediaAlbum } from "#records/media/media-album.ts";
import type { Message } from "#records/message.ts";

/** What follows when a message with a file has come, from a peer, a group or another device of the user. */
export class Arrivals extends Family {
  readonly #albumsNotified = new RecentMap<true>(200);

  /** For every message that has just been kept. Nothing is waited for, and one without a file is left alone. */
  handleIncomingMedia(conversation: Conversation, message: Message, poster?: Uint8Array): void {
    if (poster) this.app.aside("poster_adopt_fail", this.#adoptWirePoster(conversation, message, poster));
    this.app.media.downloads.downloadMedia(conversation, message);
  }

  /** Of an album, only the first item to arrive raises a notification. */
  albumShouldNotify(conversation: Conversation, message: Message): boolean {
    if (message.albumId === undefined) return true;
    const key = keyOf(conversation, message);
    if (this.#albumsNotified.has(key)) return false;
    this.#albumsNotified.set(key, true);
    return true;
  }

  /** All items that have come were taken back before the user saw them. The next one raises the notification. */
  albumIsUntold(conversation: Conversation, message: Message): void {
    this.#albumsNotified.delete(keyOf(conversation, message));
  }

  async #adoptWirePoster(conversation: Conversation, message: Message, poster: Uint8Array): Promise<void> {
    const { files, posters } = this.app.media;
    if (await posters.hasPoster(message)) return;
    await posters.keepPoster(message, poster);
    if (await files.isGoneFromHistory(conversation, message)) await files.erase(message);
  }
}

function keyOf({ contact }: Conversation, message: Message): string {
  return `${contact.id}|${MediaAlbum.groupKey(message)}`;
}
