import { Family } from "#core/family.ts";
import { decodeMediaKey } from "#crypto/media/media-key.ts";
import type { OpenStream } from "#platform/platform.ts";
import { shownType } from "#platform/shown-type.ts";
import type { Conversation } from "#records/conversation.ts";
import type { Message } from "#records/message.ts";

/** A sealed sound of fewer bytes plays from the page's memory. */
const mostInPage = 262_144;

interface Source {
  readonly messageId: string;
  /** Its message goes before it plays. */
  readonly viewOnce?: boolean;
  /** None for one that plays from memory. */
  readonly stream?: OpenStream;
}

/**
 * Addresses that a player can load. No plain file lies behind them: the host opens what a player asks for, and only a small
 * sound plays from the page's memory. Each asker gets an address of their own, and all of them end with the lock.
 */
export class MediaStream extends Family {
  /** By their addresses. */
  readonly #sources = new Map<string, Source>();

  override storeClosed(): Promise<void> {
    return this.#release(() => true);
  }

  override chatDeleted({ messages }: Conversation): Promise<void> {
    const ids = new Set(messages.map(({ id }) => id));
    return this.#release(({ messageId }) => ids.has(messageId));
  }

  override stop(): Promise<void> {
    return this.#release(() => true);
  }

  /** Whether it is a video that plays and seeks without being downloaded first. */
  canStream(message: Message): boolean {
    const { blobId, mediaGone, mediaKind } = message;
    if (mediaKind !== "video" || !isInParts(message)) return false;
    return this.app.media.files.isLocal(message) || (blobId !== undefined && !mediaGone);
  }

  /** For any video or sound that is here, or that can be streamed. Give it back with `releasePlayable`. */
  async mediaPlayable(message: Message): Promise<string | undefined> {
    const { ended, storeBoot } = this.app;
    const address = await ((await this.#isSmall(message))
      ? this.#fromMemory(message)
      : this.#streamed(message));
    if (storeBoot.isOpen && !ended.aborted) return address;
    await this.releasePlayable(address);
    return undefined;
  }

  /** Never fails. */
  async releasePlayable(address: string | undefined): Promise<void> {
    const source = address && this.#sources.get(address);
    if (!source) return;
    this.#sources.delete(address);
    if (source.stream) await this.app.aside("stream_close_fail", source.stream.close());
    else URL.revokeObjectURL(address);
  }

  /** Ends what plays of a message that is gone. What may be seen once is left to its player, and so is what plays from memory. */
  end({ id }: Message): Promise<void> {
    return this.#release(({ messageId, stream, viewOnce }) => messageId === id && !!stream && !viewOnce);
  }

  async #isSmall(message: Message): Promise<boolean> {
    if (isInParts(message) || !message.mediaPath) return false;
    const file = await this.app.program.platform.files.stat(message.mediaPath);
    return file !== undefined && file.size < mostInPage;
  }

  async #streamed(message: Message): Promise<string | undefined> {
    const { log, media, ownRelay, program, relay } = this.app;
    const { blobId, id, mediaKey = "", mediaPath, mine, viewOnce } = message;
    if (!this.canStream(message) && !media.files.isLocal(message)) return undefined;
    const download = media.files.downloadPathsOf(message);
    const stream = await program.platform.streams.open({
      key: mediaKey,
      contentType: typeOf(message),
      // The part before the whole: when it is renamed between the two looks, the second one finds it.
      paths: [mediaPath, download?.part, download?.whole].filter((path) => path !== undefined),
      ...(blobId && {
        fetchRange: (first, last) => (mine ? ownRelay : relay).fetchRange(blobId, first, last),
      }),
    });
    this.#sources.set(stream.address, { messageId: id, stream, viewOnce });
    log("media", "stream_open", { v: 2 });
    return stream.address;
  }

  async #fromMemory(message: Message): Promise<string | undefined> {
    const bytes = await this.app.media.files.mediaBytes(message);
    if (!bytes) return undefined;
    const address = URL.createObjectURL(new Blob([bytes as BlobPart], { type: shownType(typeOf(message)) }));
    this.#sources.set(address, { messageId: message.id });
    return address;
  }

  async #release(goes: (source: Source) => boolean): Promise<void> {
    const gone = [...this.#sources].filter(([, source]) => goes(source));
    await Promise.all(gone.map(([address]) => this.releasePlayable(address)));
  }
}

function isInParts({ mediaKey = "" }: Message): boolean {
  return decodeMediaKey(mediaKey) !== undefined;
}

function typeOf({ contentType, mediaKind }: Message): string {
  return contentType ?? (mediaKind === "video" ? "video/mp4" : "audio/mp4");
}
