import type { AppState } from "#core/hall.ts";
import type { MediaBatchItem } from "#features/media/sending/albums.ts";
import { labelOf } from "#features/media/sending/own-items.ts";
import type { ItemOptions } from "#features/media/sending/sending.ts";
import type { Attendant } from "#features/safety/send-check.ts";
import { logError } from "#platform/log-error.ts";
import { type SharedItem, sharedKindOf } from "#records/cards/shared-item.ts";
import type { Conversation } from "#records/conversation.ts";
import { isVisual, type ShareInBatchPlan } from "./batch-plans.ts";

/** All others have failed. What the user took back isn't kept for another try. */
interface Outcome {
  readonly sent: readonly SharedItem[];
  readonly takenBack?: readonly SharedItem[];
}

/**
 * Sends one item or album after the other to all chats, and keeps count. What fails doesn't stop the rest. What has reached a chat,
 * or never can, is removed before the next one goes: the window may close at any time, and would offer it again.
 */
export class ShareInDelivery {
  sent = 0;
  failed = 0;
  note: string | undefined;
  readonly #settled = new Set<string>();
  /** The user is asked once about each item or album, however many chats it goes to. */
  readonly #answers = new Map<object, Promise<boolean>>();

  constructor(
    private readonly app: AppState,
    private readonly targets: readonly Conversation[],
    private readonly ask: Attendant["onNudge"],
    private readonly remove: (ids: readonly string[]) => Promise<void>,
  ) {}

  async send({ album, caption, singles }: ShareInBatchPlan): Promise<void> {
    if (album.length > 0) await this.#toAll(album, (target) => this.#sendAlbum(target, album, caption));
    for (const item of singles)
      if (!item.file && !item.text?.trim()) await this.remove([item.id]);
      else
        await this.#toAll([item], async (target) => ({
          sent: (await this.#sendSingle(target, item, caption)) ? [item] : [],
        }));
  }

  async #toAll(
    items: readonly SharedItem[],
    send: (target: Conversation) => Promise<Outcome>,
  ): Promise<void> {
    for (const target of this.targets) await this.#count(target, items, send);
    await this.remove(items.flatMap(({ id }) => (this.#settled.has(id) ? id : [])));
  }

  async #count(
    target: Conversation,
    items: readonly SharedItem[],
    send: (target: Conversation) => Promise<Outcome>,
  ): Promise<void> {
    const { blocks, contacts, conversations, log, program } = this.app;
    let outcome: Outcome = { sent: [] };
    try {
      if (blocks.isBlocked(target.contact.accountId))
        this.note ??= program.lang.tx("You blocked {0}.", contacts.contactDisplay(target.contact));
      // The chat may have been deleted, or closed by the lock, since the user picked it.
      else if (conversations.has(target)) outcome = await send(target);
    } catch (error) {
      logError(log, "share_in_send_fail", error);
    }
    const { sent, takenBack = [] } = outcome;
    for (const { id } of [...sent, ...takenBack]) this.#settled.add(id);
    this.sent += sent.length;
    this.failed += items.length - sent.length - takenBack.length;
  }

  async #sendAlbum(target: Conversation, album: readonly SharedItem[], caption: string): Promise<Outcome> {
    const batch = new Map<MediaBatchItem, SharedItem>();
    for (const item of album) if (await this.#readyFile(item)) batch.set(this.#batchItemOf(item), item);
    const { albums } = this.app.media;
    const outcome = await albums.sendMediaBatch(target, [...batch.keys()], caption, this.#optionsFor(album));
    const itemsOf = (some: readonly MediaBatchItem[]) => some.flatMap((one) => batch.get(one) ?? []);
    return { sent: itemsOf(outcome.sent), takenBack: itemsOf(outcome.takenBack) };
  }

  #batchItemOf(item: SharedItem): MediaBatchItem {
    const { mime: contentType, name, size } = item;
    if (sharedKindOf(item) === "photo")
      return { isVideo: false, readBytes: () => this.#plainBytes(item), name, contentType, size };
    return { isVideo: true, readCopy: () => this.#plainCopy(item), name: "video.mp4", contentType, size };
  }

  /** Gives something truthy when it went. */
  async #sendSingle(target: Conversation, item: SharedItem, batchCaption: string): Promise<unknown> {
    const { linkCards, media } = this.app;
    const { file, mime, name, size, text = "" } = item;
    if (!file) return linkCards.sendMessageWithCard(target, text.trim());
    if (!(await this.#readyFile(item, { alone: true }))) return false;
    const kind = sharedKindOf(item);
    const options = { ...this.#optionsFor(item), caption: isVisual(item) ? batchCaption : item.caption };
    const inParts = media.limits.mediaWay(size) === "parts";
    if (kind === "photo" && !inParts) {
      const bytes = await this.#plainBytes(item);
      return bytes && media.sending.sendImage(target, bytes, mime, name, options);
    }
    const path = await this.#plainCopy(item);
    if (!path) return false;
    if (inParts) return media.sending.sendLargeItem(target, path, mime, name, kind === "video", options);
    return kind === "video"
      ? media.sending.sendVideo(target, path, { ...options, contentType: mime })
      : media.sending.sendFile(target, path, mime, name, options);
  }

  /** Whether a shared file can be sent now. One that needs parts can't go in an album, but may go alone the next time. */
  async #readyFile(item: SharedItem, { alone = false } = {}): Promise<boolean> {
    const { media, sharing, storage } = this.app;
    const isThere = await storage.hasSealed(sharing.waiting.pathOf(item));
    const way = media.limits.mediaWay(item.size);
    if (isThere && (way === "oneRequest" || (way === "parts" && alone))) return true;
    this.#tell(
      isThere
        ? media.limits.refusalOf(item.size, labelOf(item.name))
        : "The shared copy is gone — share it again.",
    );
    if (!isThere || way === undefined) this.#settled.add(item.id);
    return false;
  }

  #optionsFor(what: object): ItemOptions {
    const { ask } = this;
    const onNudge =
      ask &&
      (() => {
        const answer = this.#answers.get(what) ?? ask();
        this.#answers.set(what, answer);
        return answer;
      });
    return { onNudge, onNotice: (notice) => this.#tell(notice) };
  }

  #tell(notice: string): void {
    this.note ??= this.app.program.lang.tx(notice);
  }

  async #plainBytes(item: SharedItem): Promise<Uint8Array | undefined> {
    const { sharing, storage, storeBoot } = this.app;
    return storeBoot.isOpen ? storage.readSealed(sharing.waiting.pathOf(item), item.key) : undefined;
  }

  /** The send that it is given to deletes it, and so does the lock. */
  async #plainCopy(item: SharedItem): Promise<string | undefined> {
    const { sharing, storage, storeBoot } = this.app;
    const path = await storage.tmpPlainCopy(sharing.waiting.pathOf(item), item.key ?? "", item.name);
    if (storeBoot.isOpen) return path;
    await storage.disposeTmp(path);
    return undefined;
  }
}
