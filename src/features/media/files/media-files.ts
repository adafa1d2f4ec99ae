import { Family } from "#core/family.ts";
import { Rounds } from "#core/serial.ts";
import { isOver } from "#platform/over.ts";
import type { Conversation } from "#records/conversation.ts";
import { isAudioNote } from "#records/media/audio-note.ts";
import { admitPicture, type Picture } from "#records/media/picture.ts";
import { type Message, mayTakeOut } from "#records/message.ts";
import { downloadNamesOf, extOf, folderOf } from "./file-names.ts";

/** The sealed file of a message: where it lies, whether it is there, and what is in it. */
export class MediaFiles extends Family {
  /** Paths that a message names, and at which nothing was found. */
  readonly #missing = new Set<string>();
  readonly #sweeps = new Rounds(() => this.#deleteGone());

  override storeOpened(): void {
    this.app.aside("file_delete_fail", this.deleteGone());
  }

  override async storeClosed(): Promise<void> {
    await this.app.storage.forgetPlain();
  }

  override stop(): Promise<void> {
    return this.storeClosed();
  }

  /** Whether the lock is closed. Whoever still holds a message then has its key, and must not leave its content behind. */
  get #isLocked(): boolean {
    return this.app.appLock.locked && !this.app.storeBoot.isOpen;
  }

  /** For views, which can't wait for the disk: a file counts as there until a look at it has found otherwise. */
  isLocal({ mediaPath }: Message): boolean {
    return mediaPath !== undefined && !this.#missing.has(mediaPath);
  }

  /** Asks the disk, and tells the views when they believed otherwise. */
  async hasFile(message: Message): Promise<boolean> {
    const { mediaPath } = message;
    if (mediaPath === undefined) return false;
    const there = await this.app.storage.hasSealed(mediaPath);
    if (there !== this.#missing.has(mediaPath)) return there;
    if (there) this.#missing.delete(mediaPath);
    else this.#missing.add(mediaPath);
    this.app.changed(message);
    return there;
  }

  /** Notes that a download or a sealing has put a file at this path. */
  noteFound(path: string): void {
    this.#missing.delete(path);
  }

  /** Gives a loaded message the file that it has in the history since. False when it had that already. */
  follow(message: Message, { mediaGone, mediaPath }: Message): boolean {
    if (mediaPath === undefined) return false;
    const wasMissing = this.#missing.delete(mediaPath);
    if (mediaPath === message.mediaPath) return wasMissing;
    Object.assign(message, { mediaGone, mediaPath });
    return true;
  }

  /** Where its download lands, and where one in parts grows until then. Nothing without a blob. */
  downloadPathsOf(message: Message): { whole: string; part: string } | undefined {
    const names = downloadNamesOf(message);
    const pathOf = (name: string) => this.app.storage.sealedBlobPath(folderOf(message), name);
    return names && { whole: pathOf(names.whole), part: pathOf(names.part) };
  }

  /** Where its file lies, or will. A poster lies beside that. */
  videoHomePath(message: Message): string | undefined {
    return message.mediaPath ?? this.downloadPathsOf(message)?.whole;
  }

  /** The plain bytes, which are shared: don't change them. Nothing for an item in parts above 64 MiB. */
  async mediaBytes(message: Message): Promise<Uint8Array | undefined> {
    const { mediaKey, mediaPath } = message;
    if (!mediaPath || this.#isLocked) return undefined;
    const bytes = await this.app.storage.readSealed(mediaPath, mediaKey);
    if (!bytes) await this.hasFile(message);
    return bytes;
  }

  /** Nothing also when the bytes are no picture, or one that is too large to decode. */
  async mediaPicture(message: Message): Promise<Picture | undefined> {
    return admitPicture(await this.mediaBytes(message), "message");
  }

  /**
   * A plain copy for another program. Whoever asked disposes of it with `storage.disposeTmp`; the lock does so too.
   * With `export`, none is made of what is view-once, or what its sender doesn't want saved.
   */
  async mediaTmpPlain(
    message: Message,
    { export: leaves = true, mayGo = false } = {},
  ): Promise<string | undefined> {
    const { mediaKey, mediaPath, wireId } = message;
    if (!mediaPath || !mediaKey || this.#isLocked) return undefined;
    if (leaves && !mayTakeOut(message)) {
      this.app.log("trust", "save_blocked", { wire: wireId });
      return undefined;
    }
    const copy = await this.app.storage.tmpPlainCopy(mediaPath, mediaKey, this.copyNameOf(message), {
      mayGo,
    });
    if (!copy) await this.hasFile(message);
    if (!this.#isLocked) return copy;
    await this.app.storage.disposeTmp(copy);
    return undefined;
  }

  /** What the name of its plain copy ends with. */
  copyNameOf({ mediaName, mediaPath = "" }: Message): string {
    return mediaName ?? mediaPath.replace(/^.*\/|\.enc$/g, "");
  }

  async renameMedia({ contact }: Conversation, message: Message, newName: string): Promise<void> {
    const { mediaKind, mediaName } = message;
    let name = newName.trim();
    // Only by its ending is a sound that came as a file known as one, here and by other programs.
    if (name && mediaKind === "file" && !isAudioNote("", name)) name += extOf(mediaName);
    if (!name || name === mediaName) return;
    await this.app.messageStore.updateMediaName(contact.id, message.id, name);
    message.mediaName = name;
    this.app.changed(message);
  }

  /** Whether it was deleted or burnt. The message at hand may be an old copy that never heard of it. */
  async isGoneFromHistory({ contact }: Conversation, { id }: Message): Promise<boolean> {
    const stored = await this.app.messageStore.messageRef(contact.id, `local:${id}`);
    return !stored?.mediaKey || stored.deleted;
  }

  /** For whoever takes a message away: its download and its stream end, and its file, poster and part file go. */
  async erase(message: Message): Promise<void> {
    const { media, storage } = this.app;
    // A reference in a notebook leaves the file to the message that it shows.
    if (message.refWire) return;
    const paths = this.downloadPathsOf(message);
    await Promise.all([media.downloads.cancel(message), media.stream.end(message)]);
    for (const path of new Set([message.mediaPath, paths?.whole, paths?.part]))
      await storage.deleteSealed(path);
    await this.deleteGone();
  }

  /** All downloads end first, or each that ends would start the next one in the queue. */
  async eraseAll(messages: readonly Message[]): Promise<void> {
    await Promise.all(messages.map((message) => this.app.media.downloads.cancel(message)));
    await Promise.all(messages.map((message) => this.erase(message)));
  }

  /** Deletes the files of all messages that the history has deleted. What a kill cuts off goes on with the next start. */
  deleteGone(): Promise<void> {
    return this.#sweeps.run();
  }

  async #deleteGone(): Promise<void> {
    const { messageStore, storage } = this.app;
    for (;;) {
      // Behind the lock it is left for the unlock.
      const paths = await messageStore.loadGoneFiles().catch((error) => {
        if (isOver(error)) return [];
        throw error;
      });
      if (paths.length === 0) return;
      await Promise.all(paths.map((path) => storage.deleteSealed(path)));
      // Once the account is closed, nothing is deleted any more.
      if (this.app.ended.aborted) return;
      await messageStore.forgetGoneFiles(paths);
    }
  }
}
