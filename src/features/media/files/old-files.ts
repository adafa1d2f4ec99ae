import { Family } from "#core/family.ts";
import { newMediaKey } from "#crypto/media/media.ts";
import { logError } from "#platform/log-error.ts";
import type { Message } from "#records/message.ts";
import type { PageEnd } from "#storage/history/messages/media-rows.ts";
import { folderOf } from "./file-names.ts";

/** Files that lie elsewhere than new ones would: the data folder was moved, or an early version left them unsealed. */
export class OldFiles extends Family {
  #legacy: string | undefined;

  /** Before any message is read from the history, and after a backup was restored. */
  async repairMediaPaths(): Promise<void> {
    const { messageStore, storage } = this.app;
    this.#legacy = await storage.legacyMediaDir();
    await messageStore.repairMediaPaths({ root: storage.root, legacy: this.#legacy });
  }

  override storeOpened(): void {
    if (this.#legacy) this.app.aside("migrate_fail", this.#migrateLegacyMedia(this.#legacy));
  }

  /** The folder stays for as long as anything names a file in it. */
  async #migrateLegacyMedia(folder: string): Promise<void> {
    const { log, messageStore, program, storeBoot } = this.app;
    let moved = 0;
    let failed = 0;
    let after: PageEnd | undefined;
    do {
      const { found, next } = await messageStore.loadMediaIn(folder, after);
      for (const [chat, message] of found) {
        try {
          if (await this.#seal(chat, message)) moved++;
        } catch (error) {
          logError(log, "migrate_fail", error);
          failed++;
        }
      }
      after = next;
    } while (after);
    if (moved > 0) log("storage", "migrate_v7", { moved });
    // A history that the lock has closed lists nothing.
    const isDone = failed === 0 && storeBoot.isOpen && !(await this.#hasProfilePictures(folder));
    if (isDone) await program.platform.files.remove(folder);
  }

  /** False when its file isn't there. The plain file goes last, so that a crash in between loses nothing. */
  async #seal(chat: string, message: Message): Promise<boolean> {
    const { conversations, messageStore, program, storage } = this.app;
    const { files, jobs } = program.platform;
    const { id, mediaKey: key = newMediaKey(), mediaPath: old = "" } = message;
    if (!(await files.stat(old))) return false;
    const path = storage.sealedBlobPath(folderOf(message), `${old.split("/").at(-1)}.enc`);
    const mediaKey = await jobs.sealFile({ plain: old, sealed: path, key });
    await messageStore.updateMediaPath(chat, id, { path, mediaKey });
    const stored = await messageStore.messageRef(chat, `local:${id}`);
    if (stored?.mediaPath !== path) throw new Error("the history didn't take the new path");
    const loaded = conversations.byId(chat)?.messages.find((one) => one.id === id);
    if (loaded) this.app.changed(Object.assign(loaded, { mediaKey, mediaPath: path }));
    await files.remove(old);
    return true;
  }

  async #hasProfilePictures(folder: string): Promise<boolean> {
    const { rows, secureStore } = this.app;
    const paths = [
      await secureStore.selfAvatar.read(),
      ...[...rows.peerAvatars.all.values()].map(({ path }) => path),
    ];
    return paths.some((path) => path?.startsWith(folder));
  }
}
