import { Family } from "#core/family.ts";
import { utf8 } from "#crypto/primitives/encoding.ts";
import { logError } from "#platform/log-error.ts";
import { PlatformError, type UserFolder } from "#platform/platform.ts";
import type { Conversation } from "#records/conversation.ts";
import { type Message, mayTakeOut } from "#records/message.ts";
import { isPhotoOrVideo, isSafeToOpen, outsideName } from "./outside-names.ts";

export interface Saved {
  readonly path: string;
  /** Without the number that it got where the name was taken. */
  readonly name: string;
}

/** Puts plain copies into the user's own folders. No save fails: each logs why it couldn't, and gives nothing. */
export class MediaSaving extends Family {
  #choosing: AbortController | undefined;

  override storeClosed(): void {
    this.#choosing?.abort();
  }

  override stop(): void {
    this.#choosing?.abort();
  }

  /**
   * Asks for a folder. On a computer that has no dialog for that, it is Downloads. The dialog is a window of the system, which may get lost
   * behind ours, so a new one closes the one before. The lock closes it too.
   */
  async chooseFolder(): Promise<UserFolder | undefined> {
    this.#choosing?.abort();
    this.#choosing = new AbortController();
    try {
      return await this.app.program.platform.exports.chooseFolder(this.#choosing.signal);
    } catch (error) {
      if (error instanceof PlatformError && error.code === "not-available") return "downloads";
      if (error instanceof PlatformError && error.code === "aborted") return undefined;
      throw error;
    }
  }

  /** The gallery of a computer is its folders for pictures and for videos. */
  async saveMediaToGallery(message: Message): Promise<boolean> {
    if (!isPhotoOrVideo(message)) return false;
    const folder = message.mediaKind === "video" ? "videos" : "pictures";
    const saved = await this.#save(message, folder, "gallery_save_fail");
    if (saved) this.app.log("media", "gallery_save_ok");
    return saved !== undefined;
  }

  /** Copies what has just been fetched to the user's downloads, if they want that. */
  async autoSaveIfWanted({ contact: { accountId }, group }: Conversation, message: Message): Promise<void> {
    const { chatSettings, log, protection } = this.app;
    if (message.mine || message.system || !mayTakeOut(message) || !this.#mayLieAround(message)) return;
    if (!chatSettings.savesToGallery(accountId) || protection.protectedByMe.has(accountId)) return;
    if (!this.#isAccepted(group ? message.senderId : accountId)) return;
    const ok = (await this.saveInto("downloads", message)) !== undefined;
    log("media", "auto_gallery", { ok, kind: message.mediaKind });
  }

  /**
   * Whether a file may be saved unasked. Some systems read or run one as soon as somebody looks at its folder, so those that could do harm
   * wait for a tap.
   */
  #mayLieAround(message: Message): boolean {
    const name = outsideName(message, this.app.media.files.copyNameOf(message));
    return isPhotoOrVideo(message) || (message.mediaKind === "file" && isSafeToOpen(name));
  }

  /** Gives where it lies. */
  async downloadMediaCopy(message: Message): Promise<string | undefined> {
    return (await this.saveInto("downloads", message))?.path;
  }

  saveInto(folder: UserFolder, message: Message): Promise<Saved | undefined> {
    return this.#save(message, folder, "file_save_fail");
  }

  async saveTextInto(folder: UserFolder, name: string, text: string): Promise<Saved | undefined> {
    const { log, program, storage } = this.app;
    const { exports, files } = program.platform;
    let copy: string | undefined;
    try {
      copy = await storage.newScratchFile(name);
      await files.write(copy, utf8(text));
      return { name, path: await exports.save(copy, folder, name) };
    } catch (error) {
      logError(log, "file_save_fail", error);
      return undefined;
    } finally {
      await storage.disposeTmp(copy);
    }
  }

  /** Whether the user has accepted this sender. Anybody can put the user into a group, so being in one with them doesn't count. */
  #isAccepted(sender = ""): boolean {
    const { blocks, contacts, requests } = this.app;
    return contacts.hasContact(sender) && !requests.isRequest(sender) && !blocks.isBlocked(sender);
  }

  async #save(message: Message, folder: UserFolder, failure: string): Promise<Saved | undefined> {
    const { log, media, program, storage } = this.app;
    let copy: string | undefined;
    try {
      copy = await media.files.mediaTmpPlain(message);
      if (!copy) return undefined;
      const name = outsideName(message, copy);
      return { name, path: await program.platform.exports.save(copy, folder, name) };
    } catch (error) {
      logError(log, failure, error);
      return undefined;
    } finally {
      await storage.disposeTmp(copy);
    }
  }
}
