import { Family } from "#core/family.ts";
import { randomLetters } from "#crypto/primitives/primitives.ts";
import { itemOf } from "#features/media/composing/file-items.ts";
import { contentTypeForExt, extOf, isVideoFile, videoTypeOf } from "#features/media/composing/file-types.ts";
import { logError } from "#platform/log-error.ts";
import type { ChosenFile } from "#platform/platform.ts";
import type { SharedItem } from "#records/cards/shared-item.ts";
import type { Picture } from "#records/media/picture.ts";
import { readPictureHeader } from "#records/media/picture-header.ts";

/** One thing that another program hands over. A text is only ever a text, whatever file it may name. */
export type Handed = { readonly text: string } | { readonly file: ChosenFile; readonly caption?: string };

const anyType = "application/octet-stream";

/** Keeps what other programs have handed over, sealed and over restarts, until it is sent or discarded. */
export class WaitingItems extends Family {
  /** The batches that are being sealed, each with what stops it. */
  readonly #arriving = new Map<string, AbortController>();
  #lastAt = 0;

  override storeOpened(): void {
    const { quiet, rows } = this.app;
    // Without the account's own rows, every file would look left behind.
    if (rows.isOpen && !quiet.decoyActive) this.app.aside("share_in_sweep_fail", this.#sweep());
  }

  override storeClosed(): void {
    for (const arriving of this.#arriving.values()) arriving.abort();
  }

  override stop(): void {
    this.storeClosed();
  }

  get isSealing(): boolean {
    return this.#arriving.size > 0;
  }

  /** In the order in which they came. */
  pending(): SharedItem[] {
    return [...this.app.rows.sharedItems.all.values()].sort((a, b) => (a.id < b.id ? -1 : 1));
  }

  pathOf({ file = "" }: Pick<SharedItem, "file">): string {
    return this.app.storage.sealedBlobPath("shared", file);
  }

  /** As one batch: all of them, or none when it fails. Gives false when the lock has taken none. */
  async keep(handed: readonly Handed[], { dropped = false } = {}): Promise<boolean> {
    const { clock, rows, sharing, storeBoot } = this.app;
    if (!storeBoot.isOpen) return false;
    this.#lastAt = Math.max(clock.now(), this.#lastAt + 1);
    const batch = `${this.#lastAt}${randomLetters("abcdefghijklmnopqrstuvwxyz", 6)}`;
    const idAt = (index: number) => `${batch}-${String(index).padStart(6, "0")}`;
    const arriving = new AbortController();
    this.#arriving.set(batch, arriving);
    this.app.changed();
    try {
      const items: SharedItem[] = [];
      for (const [index, one] of handed.entries()) {
        items.push({ ...(await this.#itemOf(one, idAt(index), batch, arriving.signal)), dropped });
        arriving.signal.throwIfAborted();
      }
      for (const item of items) rows.sharedItems.set(item.id, item);
      await rows.saved();
      return true;
    } catch (error) {
      await this.remove(handed.map((_, index) => idAt(index)));
      if (arriving.signal.aborted) return false;
      throw error;
    } finally {
      this.#arriving.delete(batch);
      sharing.shareIn.pollShareIn();
      this.app.changed();
    }
  }

  /** For what was sent and what was discarded alike. They are out of `pending` at once; never fails. */
  async remove(ids: readonly string[]): Promise<void> {
    const { log, rows, storage } = this.app;
    for (const id of ids) rows.sharedItems.delete(id);
    await rows.saved().catch((error) => logError(log, "share_in", error));
    for (const id of ids) await storage.deleteSealed(this.pathOf({ file: fileOf(id) }));
  }

  async #itemOf(handed: Handed, id: string, batch: string, signal: AbortSignal): Promise<SharedItem> {
    if ("text" in handed)
      return { id, batch, text: handed.text, mime: "text/plain", name: "shared", size: 0 };
    const { media, program, storage } = this.app;
    const { caption, file: chosen } = handed;
    const item = { id, batch, file: fileOf(id), name: chosen.name || "shared", size: chosen.size, caption };
    if (chosen.size > media.limits.mediaMaxBytes)
      return { ...item, mime: mimeOf(chosen), key: await this.#sealLarge(chosen, this.pathOf(item), signal) };
    const { bytes, name, picture } = await itemOf(program.platform, chosen, await chosen.read());
    const { key } = await storage.sealAndWrite("shared", item.file, bytes);
    return { ...item, name: name || item.name, size: bytes.length, mime: mimeOf(chosen, picture), key };
  }

  /** Seals a large file by way of a plain copy in "tmp", so that it is never in memory. */
  async #sealLarge(file: ChosenFile, sealed: string, signal: AbortSignal): Promise<string> {
    const { program, storage } = this.app;
    const plain = await storage.newScratchFile(file.name);
    try {
      await program.platform.files.copyIn(plain, file, { signal });
      return await program.platform.jobs.sealFile({ plain, sealed, signal });
    } finally {
      await storage.disposeTmp(plain);
    }
  }

  /** Deletes the files that a kill has left without their item. */
  async #sweep(): Promise<void> {
    const { program, rows, storage } = this.app;
    for (const { name } of await program.platform.files.list(storage.dirFor("shared"))) {
      const [batch = "", index] = name.split(/[-.]/);
      const isKept = this.#arriving.has(batch) || rows.sharedItems.has(`${batch}-${index}`);
      if (!isKept) await storage.deleteSealed(this.pathOf({ file: name }));
    }
  }
}

function fileOf(id: string): string {
  return `${id}.enc`;
}

/** A picture that the other side couldn't show counts as any other file. So does an empty video. */
function mimeOf(file: ChosenFile, picture?: Picture): string {
  if (isVideoFile(file)) return videoTypeOf(file);
  const header = picture && readPictureHeader(picture);
  if (header) return header.type;
  const type = file.type || contentTypeForExt(extOf(file.name));
  return /^(image|video)\//.test(type) ? anyType : type;
}
