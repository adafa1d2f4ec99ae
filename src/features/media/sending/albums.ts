import { Family } from "#core/family.ts";
import { isCopy } from "#features/messaging/sending/outbox/redrive-rules.ts";
import { logError } from "#platform/log-error.ts";
import { type Conversation, isFocus } from "#records/conversation.ts";
import { MediaAlbum } from "#records/media/media-album.ts";
import type { Message } from "#records/message.ts";
import { retentionWindow } from "#records/relay-retention.ts";
import type { Origin } from "#storage/history/messages/proofs.ts";
import type { InBatch, PictureOptions } from "./sending.ts";

const albumSize = 10;
const noneSent: BatchOutcome = { sent: [], takenBack: [] };

/** One of several photos and videos that were chosen together. */
export type MediaBatchItem = {
  readonly name: string;
  readonly contentType: string;
  readonly size: number;
  readonly origin?: Origin | undefined;
} /** The plain copy is made when its turn has come, and is deleted here. */ & (
  | { readonly isVideo: true; readonly readCopy: () => Promise<string | undefined> }
  | { readonly isVideo: false; readonly readBytes: () => Promise<Uint8Array | undefined> }
);

export type BatchOptions = Omit<PictureOptions, "caption" | "inBatch" | "origin">;

/** All others couldn't be sent. */
export interface BatchOutcome {
  readonly sent: readonly MediaBatchItem[];
  /** Didn't follow those that the user had deleted or unsent by then. */
  readonly takenBack: readonly MediaBatchItem[];
}

/** Sends photos and videos in one go, so that the reader sees them as a grid and is woken once. */
export class Albums extends Family {
  /** The ids of albums that this device is still sending. */
  readonly #growing = new Set<string>();

  /** What is loaded of the message's album, in its order. A message that is in none comes alone. */
  albumOf(message: Message): readonly Message[] {
    const chat = this.app.conversations.all.find(({ messages }) => messages.includes(message));
    return chat ? MediaAlbum.membersOf(chat.messages, message) : [message];
  }

  /** Whether more of an album may still come. Nothing does to a notebook, nor once the relay has let go of what nobody fetched. */
  isGrowing({ contact }: Conversation, album: readonly Message[]): boolean {
    const [first] = album;
    if (first?.albumId === undefined || isFocus(contact)) return false;
    if (first.mine && !isCopy(first)) return this.#growing.has(first.albumId);
    return this.app.clock.now() - Math.max(...album.map(({ ts }) => ts)) < retentionWindow;
  }

  /**
   * Each item leaves as soon as it is kept, while the next is read. One that fails leaves a gap in its album, and a notice
   * for `takeSendNotice`.
   */
  async sendMediaBatch(
    conversation: Conversation,
    items: readonly MediaBatchItem[],
    caption: string,
    options: BatchOptions = {},
  ): Promise<BatchOutcome> {
    const { handovers, sending } = this.app.media;
    if (!sending.isOpenTo(conversation)) return noneSent;
    const kept = items.filter(({ isVideo, size }) =>
      sending.guardMediaSize(size, isVideo ? "This video" : "This photo", options),
    );
    if (kept.length === 0) return noneSent;
    const places = options.viewOnce ? [] : placesInAlbums(kept.length);
    const albums = new Set(places.flatMap((place) => place?.albumId ?? []));
    for (const id of albums) this.#growing.add(id);
    try {
      return await handovers.makingReady(conversation, () =>
        this.#sendAll(conversation, kept, places, caption, options),
      );
    } finally {
      for (const id of albums) this.#growing.delete(id);
      this.app.changed();
    }
  }

  async #sendAll(
    conversation: Conversation,
    items: readonly MediaBatchItem[],
    places: readonly InBatch["album"][],
    caption: string,
    { perms, reply, ...options }: BatchOptions,
  ): Promise<BatchOutcome> {
    const { ended, log, media, outgoing } = this.app;
    const batch = { id: MediaAlbum.newId(), perms: outgoing.permsOf(perms) };
    if (
      !options.safetyChecked &&
      !(await this.app.safety.sendCheck.mediaMayGo(conversation, items, options))
    ) {
      outgoing.giveBackSendPerms(batch.perms);
      return noneSent;
    }
    const sent = new Map<MediaBatchItem, Message>();
    const takenBack: MediaBatchItem[] = [];
    let failed = 0;
    for (const [index, item] of items.entries()) {
      // The user's words go with the first item that does go.
      const words = sent.size === 0 && { caption, reply };
      const album = places[index];
      const isOver = () => this.#isTakenBack(conversation, [...sent.values()], album?.albumId);
      const inBatch = { ...batch, album, isOver };
      const how = { ...options, ...words, inBatch, origin: item.origin, safetyChecked: true };
      try {
        const message = (await isOver()) ? undefined : await this.#send(conversation, item, how);
        if (message) sent.set(item, message);
        else if (sent.size > 0 && (await isOver())) takenBack.push(item);
      } catch (error) {
        if (ended.aborted) break;
        logError(log, "batch_prepare_fail", error);
        failed++;
      }
    }
    if (failed > 0) {
      outgoing.giveBackSendPerms(batch.perms);
      media.sending.notify(failureOf(failed, items.length), options);
    }
    log("media", "batch_sent", { n: items.length, album: places.some(Boolean) });
    return { sent: [...sent.keys()], takenBack };
  }

  async #send(
    conversation: Conversation,
    item: MediaBatchItem,
    options: PictureOptions,
  ): Promise<Message | undefined> {
    const { sending } = this.app.media;
    const { contentType, name } = item;
    if (item.isVideo) {
      const copy = await item.readCopy();
      if (!copy) throw new Error("the video can't be read");
      return sending.sendVideo(conversation, copy, { ...options, contentType });
    }
    const bytes = await item.readBytes();
    if (!bytes) throw new Error("the picture can't be read");
    return sending.sendImage(conversation, bytes, contentType, name, options);
  }

  /**
   * Whether the user has deleted or taken back all that is in the chat so far, on whichever device: then what is still being read
   * must not follow. The messages are those of the same album, or else all that were chosen together.
   */
  async #isTakenBack(
    { contact: { id } }: Conversation,
    placed: readonly Message[],
    albumId: string | undefined,
  ): Promise<boolean> {
    const { conversations, messages, messageStore, storeBoot, takenBack } = this.app;
    const album = placed.filter((message) => message.albumId === albumId);
    const wires = (album.length > 0 ? album : placed).flatMap(({ wireId }) => wireId ?? []);
    await storeBoot.whenOpen();
    const chat = conversations.byId(id);
    if (!chat) return true;
    const left = wires.filter((wire) => !takenBack.has(wire));
    if (left.length === 0) return wires.length > 0;
    if (chat.messages.some(({ wireId = "" }) => left.includes(wireId))) return false;
    // What was deleted a moment ago can still be brought back.
    await messages.decided();
    return storeBoot.whileOpen(() => messageStore.wereTakenAway(id, left));
  }
}

/** Gives each item its place in an album. A last one that is left over has none. */
function placesInAlbums(count: number): InBatch["album"][] {
  const places: InBatch["album"][] = [];
  for (let start = 0; start < count; start += albumSize) {
    const albumId = MediaAlbum.newId();
    const albumN = Math.min(albumSize, count - start);
    for (let albumIdx = 0; albumIdx < albumN; albumIdx++)
      places.push(albumN > 1 ? { albumId, albumIdx, albumN } : undefined);
  }
  return places;
}

function failureOf(failed: number, count: number): string {
  return count === 1 ? "This could not be sent." : `${failed} of the ${count} items could not be sent.`;
}
