import { Family } from "#core/family.ts";
import { Lane } from "#core/lane.ts";
import { Rounds } from "#core/serial.ts";
import { isMediaV2 } from "#crypto/media/media-key.ts";
import { PlatformError } from "#platform/platform.ts";
import { type Conversation, isGone } from "#records/conversation.ts";
import { isOver, type Message } from "#records/message.ts";
import type { PageEnd } from "#storage/history/messages/media-rows.ts";
import { diskIsFull } from "#ui/attempt.ts";
import type { Retriable } from "../transfers.ts";
import { bytesToCome, Download, type Outcome } from "./download.ts";

/**
 * Why the file of a message isn't here, or that it is. "held" waits for a free link, "noRoom" for room on the disk, and "offered" for
 * the user to accept its sender. "coming" is under way, queued, or waiting for a retry.
 */
export type MediaState = "local" | "held" | "noRoom" | "offered" | "gone" | "coming";

interface Item {
  readonly conversation: Conversation;
  readonly message: Message;
}

/** Brings the files of messages onto this device: when they arrive, when somebody asks, and after every cut. */
export class Downloads extends Family implements Retriable {
  /** The downloads that run, by the path at which the file will lie. */
  readonly #running = new Map<string, { download: Download; done: Promise<Outcome> }>();
  readonly #waiting = new Map<string, Item>();
  /** Apart, so that no photo waits for a film. */
  readonly #lanes = { whole: new Lane(3), inParts: new Lane(2) };
  /** The ids of references in notebooks whose sources are being fetched for them. */
  readonly #askedFor = new Set<string>();
  readonly #drains = new Rounds(() => this.#drain());

  override storeOpened(): void {
    this.drainHeldMedia();
  }

  override joined(): void {
    this.drainHeldMedia();
  }

  override async storeClosed(): Promise<void> {
    await Promise.all([...this.#running.values()].map(({ download }) => download.cancel()));
    this.#waiting.clear();
  }

  override stop(): Promise<void> {
    return this.storeClosed();
  }

  /** For views. Whatever is "held", "offered" or "gone" is fetched by `ensureMediaLocal`. */
  stateOf(message: Message): MediaState {
    const { conversations, diskRoom, media } = this.app;
    const { files, link } = media;
    const { blobId, mediaGone, mediaKey, mediaPath, mine, status } = message;
    if (files.isLocal(message)) return "local";
    const path = files.downloadPathsOf(message)?.whole ?? "";
    const isBeingSealed = mine && status === "sending" && !mediaPath;
    if (this.#running.has(path) || this.#waiting.has(path) || isBeingSealed) return "coming";
    if (this.#askedFor.has(message.id)) return "coming";
    if (mediaGone || mediaPath || !blobId || !mediaKey) return "gone";
    if (conversations.all.some((chat) => this.isUnwelcome(chat) && chat.messages.includes(message)))
      return "offered";
    if (link.mediaHeldOnData(message)) return "held";
    return diskRoom.lacksRoomFor(bytesToCome(this.app, message)) ? "noRoom" : "coming";
  }

  /** For what has arrived. It isn't waited for, and on a metered link it is held. */
  downloadMedia(conversation: Conversation, message: Message): void {
    const { log, media } = this.app;
    if (!message.mediaKey || message.mediaPath || message.refWire || this.isUnwelcome(conversation)) return;
    if (media.link.mediaHeldOnData(message))
      log("media", "held_on_data", { kind: message.mediaKind, sz: message.mediaSize ?? 0 });
    else this.app.aside("download_fail", this.#fetchArrival({ conversation, message }));
  }

  /**
   * For whoever wants it now, also when it is held or was given up. Gives its path; nothing when it can't be had. Fails with "full" when
   * the disk has no room for it.
   */
  async ensureMediaLocal(conversation: Conversation, message: Message): Promise<string | undefined> {
    const item = { conversation, message };
    if (this.#isGone(item)) return undefined;
    if (await this.app.media.files.hasFile(message)) return message.mediaPath;
    return message.refWire ? this.#fetchSourceOf(item) : this.#fetchMedia(item, { hurry: true });
  }

  /**
   * Fetches the file of the message to which a reference in a notebook leads. The reference has no download of its own: nobody would ever
   * delete its file.
   */
  async #fetchSourceOf(item: Item): Promise<string | undefined> {
    const { message } = item;
    this.#askedFor.add(message.id);
    this.#change(item, {});
    try {
      const source = await this.app.reruv.sourceOf(message);
      const mediaPath = source && (await this.ensureMediaLocal(source.conversation, source.message));
      if (mediaPath) this.#change(item, { mediaPath, mediaGone: false });
      return mediaPath;
    } finally {
      this.#askedFor.delete(message.id);
      this.#change(item, {});
    }
  }

  /** Done once nothing more is written for it. */
  async cancel(message: Message): Promise<void> {
    const path = this.app.media.files.downloadPathsOf(message)?.whole ?? "";
    await this.#running.get(path)?.download.cancel();
    this.#waiting.delete(path);
    this.app.media.transfers.setProgress(message, undefined);
  }

  /** Fetches what the history names and this device lacks, whether it is loaded or not, but for what is still held. */
  drainHeldMedia(): void {
    this.app.media.chatPictures.fetchAwaited();
    this.app.aside("download_drain_fail", this.#lookAtLinkAndDrain());
  }

  get hasWaiting(): boolean {
    return this.#waiting.size > 0;
  }

  async retryWaiting(): Promise<void> {
    const items = [...this.#waiting.values()];
    this.#waiting.clear();
    await Promise.all(items.map((item) => this.#resume(item)));
  }

  async #resume(item: Item): Promise<void> {
    const { log, media } = this.app;
    if (!(await this.#fetchMedia(item))) return;
    media.transfers.resetRetries();
    log("media", "download_resumed", { kind: item.message.mediaKind });
    await media.saving.autoSaveIfWanted(item.conversation, item.message);
  }

  async #fetchArrival(item: Item): Promise<void> {
    if (await this.#fetchMedia(item))
      await this.app.media.saving.autoSaveIfWanted(item.conversation, item.message);
  }

  async #lookAtLinkAndDrain(): Promise<void> {
    await this.app.media.link.refreshLinkType();
    await this.#drains.run();
  }

  async #drain(): Promise<void> {
    const { connection, conversations, media, messageStore, storeBoot } = this.app;
    let after: PageEnd | undefined;
    while (storeBoot.isOpen && connection.channelJoined) {
      const { found, next } = await messageStore.loadMediaToFetch(after);
      const fetches = found.flatMap(([id, message]) => {
        const conversation = conversations.byId(id);
        const path = media.files.downloadPathsOf(message)?.whole ?? "";
        if (!conversation || this.#running.has(path) || this.#waiting.has(path)) return [];
        const isHeld = this.isUnwelcome(conversation) || media.link.mediaHeldOnData(message);
        return isHeld ? [] : this.#fetchMedia({ conversation, message });
      });
      if (!next) return;
      await Promise.all(fetches);
      after = next;
    }
  }

  /** All who ask for the same item share one download. */
  async #fetchMedia(item: Item, { hurry = false } = {}): Promise<string | undefined> {
    const { conversation, message } = item;
    const { blobId, mediaKey: key } = message;
    const paths = this.app.media.files.downloadPathsOf(message);
    if (!blobId || !key || !paths || this.#isGone(item)) return undefined;
    let running = this.#running.get(paths.whole);
    if (!running) {
      const lane = this.#lanes[isMediaV2(key) ? "inParts" : "whole"];
      const download = new Download(this.app, conversation, message, { blobId, key, ...paths }, lane);
      running = { download, done: this.#finish(item, download, { blobId, ...paths }) };
      this.#waiting.delete(paths.whole);
      this.#running.set(paths.whole, running);
      this.#change(item, {});
    }
    if (hurry) running.download.hurry();
    const outcome = await running.done;
    if (outcome === "noRoom" && hurry) throw new PlatformError("full", diskIsFull);
    if (outcome !== "here" || this.#isGone(item)) return undefined;
    // The asker may hold a copy of the message that neither the chat nor the first asker has.
    if (message.mediaPath !== paths.whole) this.#change(item, { mediaPath: paths.whole, mediaGone: false });
    return paths.whole;
  }

  async #finish(
    item: Item,
    download: Download,
    { blobId, part, whole }: { blobId: string; part: string; whole: string },
  ): Promise<Outcome> {
    const { connection, log, media, messageStore, program, storage } = this.app;
    const { conversation, message } = item;
    const outcome = await download.outcome;
    // Off the relay, a refusal may have come from anybody on the way, such as the login page of a hotel.
    const isLost = outcome === "refused" && connection.channelJoined;
    this.#running.delete(whole);
    if (outcome !== "later") media.transfers.setProgress(message, undefined);
    if (outcome === "here") {
      media.files.noteFound(whole);
      this.#change(item, { mediaPath: whole, mediaGone: false });
      // The blob's end would tell a stranger that the user has seen it.
      if (program.countedBlobs.takeCounted(blobId) && !this.isUnwelcome(conversation))
        void media.held.sayHeld(blobId, message.mine);
      if (!isMediaV2(message.mediaKey)) void media.posters.posterForIncoming(message);
      void this.app.safety.verdicts.ensureMediaVerdict(message, { inSight: false });
    } else if (isLost) {
      const v = isMediaV2(message.mediaKey) ? 2 : undefined;
      if (!message.mediaGone) log("media", "media_gone", { kind: message.mediaKind, v });
      this.#change(item, { mediaGone: true });
      await Promise.all([
        messageStore.setMediaGone(conversation.contact.id, message.id, true),
        storage.deleteSealed(part),
      ]);
    } else if (outcome === "noRoom") this.#change(item, {});
    else if (outcome !== "dropped") this.#wantDownload(item, whole);
    return outcome;
  }

  #wantDownload(item: Item, path: string): void {
    this.#waiting.set(path, item);
    this.app.log("media", "download_waits", { kind: item.message.mediaKind });
    this.app.media.transfers.scheduleTransferRetry();
  }

  /** The message at hand may be a copy from the history, beside the one that its chat shows. */
  #change({ conversation, message }: Item, change: Partial<Message>): void {
    for (const one of new Set([
      message,
      this.app.conversations.asItStands(conversation, message) ?? message,
    ])) {
      Object.assign(one, change);
      this.app.changed(one);
    }
  }

  /**
   * Nothing is fetched unasked from a stranger, who could fill the disk and the gallery, and would see at the relay that
   * the user is online. To block them doesn't make them a contact, and to put the user into a group is no way round it.
   */
  isUnwelcome(chat: Conversation): boolean {
    const { blocks, requests } = this.app;
    return requests.waits(chat) || blocks.isBlocked(chat.contact.accountId);
  }

  #isGone({ conversation, message }: Item): boolean {
    const { connection, conversations } = this.app;
    const { viewed, viewOnce } = message;
    const isUsedUp = (viewOnce && viewed) || isOver(message, connection.sharedNow);
    return isUsedUp || isGone(conversation, message) || !conversations.has(conversation);
  }
}
